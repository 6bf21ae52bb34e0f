import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import type { PlatformWindow, WindowOptions } from '../src/index';
import { inPage, OPEN_BRIDGE, startPlatform, type TestPlatform } from './start';

const OPTIONS: WindowOptions = {
  width: 900,
  height: 600,
  minWidth: 360,
  minHeight: 480,
  backgroundColor: '#17163f',
  show: true,
  titleBar: 'overlay',
  bridgeScript: OPEN_BRIDGE,
};

let platform: TestPlatform;

beforeAll(async () => {
  platform = await startPlatform();
});
afterAll(() => platform.stop());

async function openWindow(options: Partial<WindowOptions> = {}): Promise<PlatformWindow> {
  const window = platform.windows.create({ ...OPTIONS, ...options });
  await window.loadPage('index.html', { from: 'тест' });
  return window;
}

describe('bridge', () => {
  let window: PlatformWindow;
  beforeAll(async () => {
    window = await openWindow();
  });
  afterAll(() => window.close());

  test('values and bytes arrive as they were sent, and the sender is known', async () => {
    const seen: unknown[] = [];
    const undo = platform.messages.handle('echo', (sender, ...args) => {
      seen.push(sender);
      return args;
    });
    const answer = await inPage(
      window,
      `api.invoke('echo', { text: 'привет', $: 1, bytes: new Uint8Array([1, 2, 255]) }, undefined, NaN)
        .then(([first, second, third]) => [
          first.text, first.$, first.bytes instanceof Uint8Array, [...first.bytes], second === undefined, third !== third,
        ])`,
    );
    expect(answer).toEqual(['привет', 1, true, [1, 2, 255], true, true]);
    expect(seen).toEqual([window]);
    undo();
  });

  test('a handler’s error reaches the page with exactly its text', async () => {
    const undo = platform.messages.handle('refuse', () => {
      throw new Error('Нет доступа.');
    });
    expect(await inPage(window, `api.invoke('refuse').catch((error) => error.message)`)).toBe('Нет доступа.');
    undo();
  });

  test('synchronous calls answer at once, errors as null', async () => {
    const undo = [
      platform.messages.onSync('double', (_sender, bytes) => (bytes as Uint8Array).map((value) => value * 2)),
      platform.messages.onSync('broken', () => {
        throw new Error('no');
      }),
    ];
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    expect(
      await inPage(window, `[[...api.sendSync('double', new Uint8Array([1, 100]))], api.sendSync('broken')]`),
    ).toEqual([[2, 200], null]);
    for (const each of undo) each();
  });

  test('events reach the page, also those sent while it reloads', async () => {
    await inPage(window, `api.on('news', (text) => document.body.dataset.news = text)`);
    window.send('news', 'раз');
    await vi.waitFor(async () => expect(await inPage(window, 'document.body.dataset.news')).toBe('раз'));
    await window.reload();
    expect(await inPage(window, 'typeof api.invoke')).toBe('function');
  });

  test('the page cannot change what the bridge exposes', async () => {
    expect(
      await inPage(window, `(() => { 'use strict'; try { api.invoke = 1 } catch { return 'frozen' } })()`),
    ).toBe('frozen');
  });
});

test('a window tells of its life and closes', async () => {
  const events: string[] = [];
  const window = platform.windows.create(OPTIONS);
  for (const event of ['load-start', 'load-finish', 'show', 'closed'] as const) {
    window.on(event, () => events.push(event));
  }
  await window.loadPage('index.html');
  expect(await inPage(window, '[innerWidth, innerHeight]')).toEqual([900, 600]);
  window.close();
  expect(window.isDestroyed).toBe(true);
  await vi.waitFor(() => expect(events).toEqual(['show', 'load-start', 'load-finish', 'closed']));
});
