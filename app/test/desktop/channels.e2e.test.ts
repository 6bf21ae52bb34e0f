/*
 * Calls every channel of the bridge from four windows and checks that the wrong window and
 * malformed arguments are refused before a service is reached. The application starts inside the
 * test process with recording services, and its windows get a script that exposes the whole bridge
 * to the page. Playwright then connects to the engine from outside and sorts the pages by kind, so
 * that `call` can speak for any of them. The list of recorded calls is emptied after the setup and
 * has to be empty still after all refusals.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createDesktopPlatform, type PlatformWindow } from '@nadri/desktop-platform';
import { type Browser, chromium, type Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { startApplication } from '../../src/application';
import { type Channel, type ChannelName, channels } from '../../src/bridge/contract';
import { REFUSALS, SOUND_ARGUMENTS } from '../../src/testing/channel-cases';
import { createTestServices } from '../../src/testing/test-services';
import { debuggingAddress, waitUntil } from '../support/application';

/** Gives the page every channel, which no window of the application ever gets. */
const OPEN_BRIDGE = "bridge.expose('openBridge', bridge);";

const folder = mkdtempSync(join(tmpdir(), 'nadri-channels-'));
/**
 * Handed to `createTestServices` while both fields are still null; `beforeAll` fills them in once
 * the viewer windows are open.
 */
const viewer = { image: null as PlatformWindow | null, stream: null as PlatformWindow | null };
const { services, calls } = createTestServices(viewer);
let endApplication = () => {};
let ended: Promise<void>;
let browser: Browser;
const pages: Partial<Record<'main' | 'stranger' | 'image-viewer' | 'stream-viewer', Page>> = {};

beforeAll(async () => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
  mkdirSync(join(folder, 'bridge'));
  // The main window takes its bridge script from this file, whereas the windows opened further
  // down receive the same text directly.
  writeFileSync(join(folder, 'bridge/main-window.bridge.js'), OPEN_BRIDGE);
  writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Test</title>');

  let exit = () => {};
  // This has to come before the platform is created: the executor replaces `exit` at once, and the
  // options below take over the value it has at that moment. `ended` then settles when the
  // platform exits.
  ended = new Promise((resolve) => {
    exit = resolve;
  });
  const platform = createDesktopPlatform({
    appName: 'nadri-test',
    userDataPath: join(folder, 'data'),
    resourcesPath: folder,
    isPackaged: false,
    argv: ['node', 'main.js'],
    headless: true,
    devSecretKeyFile: join(folder, 'secret.key'),
    remoteDebuggingPort: 0,
    exit,
  });
  endApplication = () => platform.app.quit();
  await startApplication({
    platform,
    environment: {},
    hostFolder: folder,
    resourcesFolder: folder,
    apiOrigin: 'http://127.0.0.1:3000',
    createServices: () => services,
  });
  // The kind goes into the page's address, which is how the page is recognised later from the
  // outside.
  const open = async (kind: string) => {
    const window = platform.windows.create({
      width: 300,
      height: 200,
      backgroundColor: '#000000',
      show: true,
      titleBar: 'none',
      bridgeScript: OPEN_BRIDGE,
    });
    await window.loadPage('index.html', { kind });
    return window;
  };
  await open('stranger');
  viewer.image = await open('image-viewer');
  viewer.stream = await open('stream-viewer');

  const address = await waitUntil('the engine can be reached', () => debuggingAddress(join(folder, 'data')));
  // A timeout of 0 switches off Playwright's own limit for connecting.
  browser = await chromium.connectOverCDP(address, { timeout: 0 });
  await waitUntil('all four pages are there', () => {
    for (const page of browser.contexts().flatMap((context) => context.pages())) {
      // The main window's address carries no kind, so it falls back to 'main'. Repeated rounds
      // only write the same entries again, until there are four.
      const kind = new URL(page.url()).searchParams.get('kind') ?? 'main';
      if (page.url().includes('index.html')) pages[kind as keyof typeof pages] = page;
    }
    return Object.keys(pages).length === 4;
  });
  await call('main', 'save-session', [{ accessToken: 'access', refreshToken: 'refresh' }]);
  // Empties the shared array in place, so that saving the session does not count as a call that
  // slipped through.
  calls.length = 0;
});

afterAll(async () => {
  // The browser is missing if the setup failed early.
  await browser?.close();
  endApplication();
  // The folder holds the application's data, so it may be deleted only after the exit.
  await ended;
  rmSync(folder, { recursive: true, force: true, maxRetries: 20 });
});

/** Playwright hands over no byte arrays, so the arguments travel as source text. */
function toSource(value: unknown): string {
  // Has to precede the test for objects, since a byte array is one too. Only the length travels,
  // the bytes become zeros: `{ id: 'x', part: new Uint8Array(3) }` turns into
  // `{"id":"x","part":new Uint8Array(3)}`.
  if (value instanceof Uint8Array) return `new Uint8Array(${value.byteLength})`;
  if (Array.isArray(value)) return `[${value.map(toSource).join(',')}]`;
  if (typeof value === 'object' && value !== null) {
    return `{${Object.entries(value).map(([name, field]) => `${JSON.stringify(name)}:${toSource(field)}`)}}`;
  }
  // `JSON.stringify(undefined)` gives no text at all, so the word itself is written out.
  return JSON.stringify(value) ?? 'undefined';
}

/** What the page gets from a call; a failure as an error. A one-way message gives nothing. */
async function call(from: keyof typeof pages, name: ChannelName, args: unknown[]): Promise<unknown> {
  const { kind } = channels[name] as Channel;
  const method = { request: 'invoke', 'one-way': 'send', synchronous: 'sendSync' }[kind];
  // The error is caught inside the page and returned as data, so a refusal by the bridge can be
  // told from a failure of `evaluate` itself, which still rejects.
  const outcome = (await pages[from]?.evaluate(`(async () => {
    try {
      return { answer: await openBridge.${method}(${JSON.stringify(name)}, ...${toSource(args)}) };
    } catch (error) {
      return { error: error.message };
    }
  })()`)) as { answer?: unknown; error?: string };
  return outcome.error === undefined ? (outcome.answer ?? null) : new Error(outcome.error);
}

it('refuses every channel to the wrong window and to bad arguments, each in its own way', async () => {
  const check = async (name: ChannelName) => {
    // A channel that names no window belongs to the main one.
    const permitted = (channels[name] as Channel).from ?? 'main';
    const { stranger, malformed = [] } = REFUSALS[name];
    for (const from of ['main', 'stranger', 'image-viewer', 'stream-viewer'] as const) {
      if (from === permitted) continue;
      // The arguments are sound here, so only the window can be the reason for the refusal.
      expect(await call(from, name, SOUND_ARGUMENTS[name] ?? []), `${name} from ${from}`).toEqual(stranger);
    }
    // The reverse case: the window is the right one and only the arguments are wrong.
    for (const [args, answer] of malformed) expect(await call(permitted, name, args), name).toEqual(answer);
  };
  await Promise.all((Object.keys(REFUSALS) as ChannelName[]).map(check));
  // One-way messages have arrived when a later request of the same page is answered.
  for (const from of ['main', 'stranger', 'image-viewer', 'stream-viewer'] as const) {
    await call(from, 'updater:get-state', []);
  }
  expect(calls).toEqual([]);
  // The token from the setup is still in place, and a proper call does get through.
  expect(await call('main', 'get-token', [])).toBe('access');
});
