/*
 * Checks the platform from two sides: through its own API, as a host uses it, and through
 * Playwright, which attaches to the same engine by its debugging port and acts as the user. Most
 * tests share one headless platform with fake media devices, but open windows of their own and
 * close them again, because one test counts the engine's pages. Scripts run in the page through
 * inPage and reach the host by the bridge. Message handlers are removed after use, so they cannot
 * answer for a later test.
 */
import { readFileSync } from 'node:fs';
import { createServer, type IncomingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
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
let driver: Browser;

beforeAll(async () => {
  // Port 0 lets the system choose a free port, which the engine then writes into its
  // DevToolsActivePort file.
  platform = await startPlatform({ remoteDebuggingPort: 0, fakeMedia: true });
  // The port is the first line of this file. The pattern below wants a line break after the
  // digits, so a half-written number does not pass; without a match, [0] throws and waitFor tries
  // again.
  const portFile = join(platform.app.userDataPath, 'browser/DevToolsActivePort');
  // The engine may write it after its first answer.
  const port = await vi.waitFor(() => /^\d+(?=\n)/.exec(readFileSync(portFile, 'utf8'))![0]);
  // To Playwright a timeout of 0 means no limit.
  driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: 0 });
});
// The driver lets go first, while the engine it is connected to still runs.
afterAll(async () => {
  await driver.close();
  await platform.stop();
});

/** The user's hands on the page with this title. */
async function pageOf(title: string): Promise<Page> {
  // The error at the end makes waitFor try again, as a page may get its title later than its
  // window is created. The first match wins, so a title looked for here has to be unique among the
  // open windows.
  return vi.waitFor(async () => {
    for (const page of driver.contexts().flatMap((context) => context.pages())) {
      if ((await page.title()) === title) return page;
    }
    throw new Error(`No page is called "${title}".`);
  });
}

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
    // Plain JSON would lose or change undefined, NaN and a Uint8Array. The page checks them itself
    // and returns only booleans, text and plain arrays, so the verdict does not depend on how
    // inPage carries such values. NaN is told by being unequal to itself.
    const answer = await inPage(
      window,
      `api.invoke('echo', { text: 'привет', $: 1, bytes: new Uint8Array([1, 2, 255]) }, undefined, NaN)
        .then(([first, second, third]) => [
          first.text, first.$, first.bytes instanceof Uint8Array, [...first.bytes], second === undefined, third !== third,
        ])`,
    );
    expect(answer).toEqual(['привет', 1, true, [1, 2, 255], true, true]);
    // The single entry also shows that the handler ran only once.
    expect(seen).toEqual([window]);
    undo();
  });

  test('the largest protected attachment fits into one call', async () => {
    // Answers with the length alone, so the large text travels in one direction only.
    const undo = platform.messages.handle('measure', (_sender, text) => String(text).length);
    // Base64 makes 4 characters of every 3 bytes and pads the last group: 32 MiB are 33554432
    // bytes, thus 11184811 groups and 44739244 characters.
    const length = Math.ceil((32 * 1024 * 1024) / 3) * 4;
    // On a busy machine this can take so long that a visible page would count as stuck.
    window.hide();
    expect(await inPage(window, `api.invoke('measure', 'A'.repeat(${length}))`)).toBe(length);
    window.show();
    undo();
  });

  test('a handler’s error reaches the page with exactly its text', async () => {
    const undo = platform.messages.handle('refuse', () => {
      throw new Error('Нет доступа.');
    });
    // The text is compared whole, so a prefix added on the way to the page would show.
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
    // Swallows one console error, the one expected from the 'broken' handler.
    vi.spyOn(console, 'error').mockImplementationOnce(() => {});
    // The bytes are spread into a plain array to leave the page as numbers. Doubling keeps them
    // within a byte: 100 gives 200, whereas 128 would wrap to 0.
    expect(
      await inPage(window, `[[...api.sendSync('double', new Uint8Array([1, 100]))], api.sendSync('broken')]`),
    ).toEqual([[2, 200], null]);
    for (const each of undo) each();
  });

  test('events reach the page, also those sent while it reloads', async () => {
    await inPage(window, `api.on('news', (text) => document.body.dataset.news = text)`);
    window.send('news', 'раз');
    await vi.waitFor(async () => expect(await inPage(window, 'document.body.dataset.news')).toBe('раз'));
    // A reload makes a new document without the listener and the data set above, so the bridge has
    // to be put in place again.
    await window.reload();
    expect(await inPage(window, 'typeof api.invoke')).toBe('function');
  });

  test('the page cannot change what the bridge exposes', async () => {
    // Strict mode is needed here: in sloppy code, writing to a frozen property fails silently and
    // the catch would never run.
    expect(
      await inPage(window, `(() => { 'use strict'; try { api.invoke = 1 } catch { return 'frozen' } })()`),
    ).toBe('frozen');
  });
});

test('a window tells of its life and closes', async () => {
  const events: string[] = [];
  const window = platform.windows.create(OPTIONS);
  // The listeners are added in the same turn as the window is created, before the load begins,
  // because 'show' is expected ahead of 'load-start'.
  for (const event of ['load-start', 'load-finish', 'show', 'closed'] as const) {
    window.on(event, () => events.push(event));
  }
  await window.loadPage('index.html');
  // The page gets the full 900 by 600, so the overlay title bar takes no room away from it.
  expect(await inPage(window, '[innerWidth, innerHeight]')).toEqual([900, 600]);
  // The window counts as destroyed as soon as close() returns, whereas its closed event may come
  // later and is waited for.
  window.close();
  expect(window.isDestroyed).toBe(true);
  await vi.waitFor(() => expect(events).toEqual(['show', 'load-start', 'load-finish', 'closed']));
});

describe('a window in the hands of its user', () => {
  let window: PlatformWindow;
  let page: Page;
  beforeAll(async () => {
    window = await openWindow({ title: 'Главное окно' });
    page = await pageOf('Главное окно');
  });
  afterAll(() => window.close());

  test('its close button asks first', async () => {
    const asked = vi.fn((event) => event.preventDefault());
    const undo = window.on('close', asked);
    // The point lies 23 pixels from the right edge of the 900 pixel wide window, on the close
    // button in the title bar.
    await page.mouse.click(877, 22);
    await vi.waitFor(() => expect(asked).toHaveBeenCalledOnce());
    expect(window.isDestroyed).toBe(false);
    undo();
  });

  test('edit commands reach the text', async () => {
    await page.locator('#text').fill('раз');
    await page.locator('#text').press('End');
    await page.keyboard.type(' два');
    await window.editCommand('selectAll');
    await window.editCommand('cut');
    expect(await page.locator('#text').inputValue()).toBe('');
    await window.editCommand('paste');
    await window.editCommand('paste');
    // The cut has put "раз два" on the clipboard. Pasted twice, the copies stand side by side
    // without a space, hence "двараз" in the middle.
    expect(await page.locator('#text').inputValue()).toBe('раз двараз два');
  });

  test('no other site and no other window opens', async () => {
    const before = await inPage(window, 'location.href');
    // Five ways out follow: a foreign address, another file of the same site, open(), a link with
    // a new target and a foreign frame. None may change the page's address or leave a second page
    // behind.
    await inPage(window, `location.href = 'http://127.0.0.1:9/'`);
    await inPage(window, `location.href = '/page.css'`);
    await inPage(window, `open('/index.html')`);
    await inPage(
      window,
      `Object.assign(document.createElement('a'), { href: '/index.html', target: '_blank' }).click()`,
    );
    await inPage(
      window,
      `document.body.append(Object.assign(document.createElement('iframe'), { src: 'http://127.0.0.1:9/' }))`,
    );
    expect(await inPage(window, 'location.href')).toBe(before);
    // The void keeps the evaluation from returning a value. The reload shows that the page may
    // still load itself again and gets its bridge back.
    await inPage(window, 'void location.reload()');
    await vi.waitFor(async () => expect(await inPage(window, 'typeof api.invoke')).toBe('function'));
    // The count covers the whole engine, so it is 1 only because earlier tests have closed their
    // windows.
    await vi.waitFor(() => expect(driver.contexts().flatMap((context) => context.pages())).toHaveLength(1));
  });

  test('a crashed page comes back with its bridge', async () => {
    const crashed = new Promise<void>((resolve) => window.on('crashed', resolve));
    // This address kills the page's process, so goto cannot finish properly; its rejection is
    // swallowed, and the crashed event tells when to go on.
    page.goto('chrome://crash').catch(() => {});
    await crashed;
    await window.reload();
    expect(await inPage(window, 'typeof api.invoke')).toBe('function');
  });
});

test('a page that is stuck loses its process, one that answers keeps it', async () => {
  // Only intervals are faked, so the test can hurry them while timeouts and real messages run as
  // usual. This comes before startPlatform, so that intervals started by the new platform are
  // already the fake ones.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const own = await startPlatform();
  try {
    const open = async () => {
      const window = own.windows.create(OPTIONS);
      await window.loadPage('index.html');
      return window;
    };
    const [stuck, working] = [await open(), await open()];
    const crashed = vi.fn();
    working.on('crashed', crashed);
    let hasEnded = false;
    stuck.on('crashed', () => {
      hasEnded = true;
    });
    // The loop occupies the page's thread for good, so this call is not awaited and its rejection
    // is swallowed.
    inPage(stuck, 'for (;;);').catch(() => {});
    // Each round moves the fake clock on by a second and then waits for a real answer from the
    // working page. Without that await the event loop would never get to deliver 'crashed', and
    // the working page would have no time to prove that it answers.
    while (!hasEnded) {
      vi.advanceTimersByTime(1000);
      await inPage(working, '0');
    }
    await stuck.reload();
    expect(await inPage(stuck, 'typeof api.invoke')).toBe('function');
    expect(crashed).not.toHaveBeenCalled();
  } finally {
    // Real timers return even after a failure, and before stop(), which may need them.
    vi.useRealTimers();
    await own.stop();
  }
});

test('a message box answers with its button and its check box', async () => {
  const answer = platform.dialogs.message({
    title: 'Вопрос',
    message: 'Закрыть приложение?',
    buttons: ['Да', 'Нет'],
    defaultId: 0,
    cancelId: 1,
    checkbox: { label: 'Запомнить', checked: false },
  });
  // The box is itself a page of the engine, so the driver finds it by its title like any window.
  const box = await pageOf('Вопрос');
  await box.getByLabel('Запомнить').check();
  await box.getByRole('button', { name: 'Да' }).click();
  expect(await answer).toEqual({ button: 0, checkboxChecked: true });

  const cancelled = platform.dialogs.message({
    title: 'Ещё вопрос',
    message: 'Точно?',
    buttons: ['Да', 'Нет'],
    defaultId: 0,
    cancelId: 1,
  });
  // The box is gone before the key is up again.
  await (await pageOf('Ещё вопрос')).keyboard.press('Escape').catch(() => {});
  // Escape answers with cancelId, here 1, and a box without a check box reports it as unchecked.
  expect(await cancelled).toEqual({ button: 1, checkboxChecked: false });
});

test('a message box that has become pointless closes', async () => {
  const pointless = new AbortController();
  const answer = platform.dialogs.message({
    title: 'Пустой вопрос',
    message: 'Ждать?',
    buttons: ['Да', 'Нет'],
    defaultId: 0,
    cancelId: 1,
    signal: pointless.signal,
  });
  // Waits until the box is up, so that the abort closes an open box and does not merely prevent
  // one.
  await pageOf('Пустой вопрос');
  pointless.abort();
  expect(await answer).toEqual({ button: 1, checkboxChecked: false });
});

test('requests to the given address carry the headers of that moment, others do not', async () => {
  const seen: [path: string | undefined, headers: IncomingHttpHeaders][] = [];
  const api = createServer((request, response) => {
    seen.push([request.url, request.headers]);
    // The page comes from another origin, so its script may read this answer only with the header
    // given here.
    response.writeHead(200, { 'Access-Control-Allow-Origin': '*' }).end('ok');
  });
  await new Promise<void>((resolve) => api.listen(0, '127.0.0.1', resolve));
  const origin = `http://127.0.0.1:${(api.address() as AddressInfo).port}`;
  // The callback reads this variable anew for a request. Once it is null, /attachments/2 goes
  // without the header although its address still matches.
  let token: string | null = 'Bearer first';
  await platform.session.setRequestHeaders(
    `${origin}/attachments/`,
    (): Record<string, string> => (token ? { authorization: token } : {}),
  );
  const window = await openWindow();
  await inPage(window, `fetch('${origin}/attachments/1').then((answer) => answer.text())`);
  await inPage(window, `fetch('${origin}/other').then((answer) => answer.text())`);
  token = null;
  await inPage(window, `fetch('${origin}/attachments/2').then((answer) => answer.text())`);
  // Exactly three entries also mean that no preflight request was sent: the page's own fetch
  // carries no authorization header that would call for one.
  expect(seen.map(([path, headers]) => [path, headers.authorization])).toEqual([
    ['/attachments/1', 'Bearer first'],
    ['/other', undefined],
    ['/attachments/2', undefined],
  ]);
  window.close();
  api.close();
});

describe('devices', () => {
  let window: PlatformWindow;
  beforeAll(async () => {
    window = await openWindow();
  });
  afterAll(() => window.close());

  // Gives the sorted kinds of the tracks, or the name of the error after a refusal, so both
  // outcomes can be compared as plain values. Each track is stopped at once, so no capture runs on
  // into the next check.
  const tracks = (request: string) =>
    inPage(
      window,
      `navigator.mediaDevices.${request}.then(
        (stream) => stream.getTracks().map((track) => (track.stop(), track.kind)).sort(),
        (error) => error.name,
      )`,
    );

  test('microphone and camera are granted without a question', async () => {
    expect(await tracks('getUserMedia({ audio: true, video: true })')).toEqual(['audio', 'video']);
  });

  test('a page captures only what the host names', async () => {
    // Puts one made-up screen in place of the sources, so the host has something to name. The
    // first request still fails, because no handler is set yet.
    platform.control!.captureSources = [{ id: 'screen:0', name: 'Экран', thumbnail: '', appIcon: null }];
    expect(await tracks('getDisplayMedia({ video: true })')).toBe('NotAllowedError');
    const handler = vi.fn(async () => ({ sourceId: 'screen:0', systemAudio: false }));
    platform.capture.setRequestHandler(handler);
    // The page asks for sound too, but the host's systemAudio: false leaves it with the picture
    // alone.
    expect(await tracks('getDisplayMedia({ video: true, audio: true })')).toEqual(['video']);
    expect(handler).toHaveBeenCalledWith({
      userGesture: false,
      videoRequested: true,
      audioRequested: true,
      window,
    });
    // The handler now names a source that is not in the list, which must end in a refusal like
    // having no handler.
    platform.capture.setRequestHandler(async () => ({ sourceId: 'window:9', systemAudio: false }));
    expect(await tracks('getDisplayMedia({ video: true })')).toBe('NotAllowedError');
  });

  test('a frame inside the page finds no way around the host', async () => {
    // A new frame has a navigator and globals of its own, and the page can reach into it because
    // both share an origin. If getDisplayMedia were present there, a page could ask for a capture
    // through the frame instead.
    expect(
      await inPage(
        window,
        `(() => {
          const frame = document.body.appendChild(document.createElement('iframe'));
          return [typeof frame.contentWindow.navigator.mediaDevices.getDisplayMedia, typeof frame.contentWindow.api];
        })()`,
      ),
    ).toEqual(['undefined', 'undefined']);
  });
});
