import { afterEach, expect, test, vi } from 'vitest';
import { LiveTab } from './live-tab';

afterEach(() => vi.unstubAllGlobals());

test('a guest whose browser keeps nothing of websites is let into a meeting, and stays there', async () => {
  const refuse = async () => {
    throw new DOMException('Access to the Locks API is denied in this context.', 'SecurityError');
  };
  vi.stubGlobal('navigator', { locks: { query: refuse, request: refuse } });
  const tab = new LiveTab();
  expect(await tab.isTakenElsewhere()).toBe(false);
  const taken = vi.fn();
  tab.take(taken);
  await new Promise((resolve) => setTimeout(resolve));
  expect(taken).not.toHaveBeenCalled();
});
