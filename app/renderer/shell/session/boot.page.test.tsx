/*
 * Runs boot() with an App that throws while it renders, and expects the error on the page and in
 * the console. boot is imported after the mocks, so it gets the replaced modules.
 */
import { afterEach, expect, test, vi } from 'vitest';

vi.mock('../../core/page-services', () => ({ connectionTelemetry: { initialize: vi.fn() } }));
vi.mock('../../messages/emoji/load-emoji-picker', () => ({ preloadEmojiPicker: async () => {} }));
vi.mock('../window/viewport-environment', () => ({ installViewportEnvironment: vi.fn() }));
vi.mock('./form-texts', () => ({ installFormTexts: vi.fn() }));
vi.mock('../app', () => ({
  App: () => {
    throw new Error('<b>broken</b>');
  },
}));
const { boot } = await import('./boot');

afterEach(() => {
  document.body.replaceChildren();
  vi.restoreAllMocks();
});

test('a component that fails is reported in place of the application, as plain text', async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  document.body.innerHTML = '<div id="root"></div>';
  // What it listens to as long as the page is open would change what later tests see there.
  vi.spyOn(window, 'addEventListener').mockImplementation(() => {});
  boot();
  // The failure is shown in a microtask after React has reported it, hence the polling. The tags
  // must survive in textContent: inserted as markup, they would be parsed and only the word broken
  // would remain.
  await vi.waitFor(() =>
    expect(document.getElementById('root')?.textContent).toBe('Error rendering app:\nError: <b>broken</b>'),
  );
  expect(log).toHaveBeenCalledWith('[Renderer] Failed to render App:', expect.any(Error));
});
