/*
 * Opens windows of a headed platform on a test desktop under conditions that could keep a new
 * window from loading its page. The desktop and its window manager start first and stop last,
 * while each test starts and stops a platform of its own. The tests interfere from outside, by a
 * patched DevTools call, a deleted file or a signal to the engine's process, and then let open()
 * judge by the path that the page itself reports.
 */
import { readlinkSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { DevTools } from '../src/engine/devtools';
import type { PlatformWindow } from '../src/index';
import { TestDesktop } from '../src/system/test-desktop';
import { inPage, startPlatform, type TestPlatform } from './start';

let desktop: TestDesktop;

beforeAll(async () => {
  desktop = await TestDesktop.start();
  desktop.run('openbox', []);
});
afterAll(() => desktop?.stop());

const create = (platform: TestPlatform): PlatformWindow =>
  platform.windows.create({
    width: 640,
    height: 480,
    backgroundColor: '#000000',
    show: true,
    titleBar: 'none',
    bridgeScript: '',
  });

async function open(platform: TestPlatform): Promise<void> {
  const window = create(platform);
  await window.loadPage('index.html');
  expect(await inPage(window, 'location.pathname')).toBe('/index.html');
}

test('a window opens although its blank page has loaded before anybody listens', async () => {
  const { send } = DevTools.prototype;
  const isLoaded = { expression: "document.readyState === 'complete' && location.pathname !== 'blank'" };
  // Holds Page.enable back until the page reports that it is complete, so its load events are over
  // before anybody can hear them. The check calls the original send directly, past this spy.
  vi.spyOn(DevTools.prototype, 'send').mockImplementation(async function (this: DevTools, ...command) {
    const [method, , page] = command;
    const hasLoaded = async () =>
      expect((await send.call(this, 'Runtime.evaluate', isLoaded, page)).result.value).toBe(true);
    if (method === 'Page.enable') await vi.waitFor(hasLoaded);
    return send.apply(this, command);
  });
  const platform = await startPlatform({ headless: false });
  await open(platform);
  await platform.stop();
  vi.restoreAllMocks();
});

// Side by side, since most of the time they wait.
describe.concurrent('a window still opens', () => {
  test('after the system has deleted old temporary files', async () => {
    // The test names the folder itself because it needs the engine's files in it; stop() leaves a
    // folder given this way alone.
    const userDataPath = join(desktop.home, 'cleaned');
    const platform = await startPlatform({ headless: false, userDataPath });
    await open(platform);
    // It keeps the socket beside it, which is in use.
    const socket = readlinkSync(join(userDataPath, 'browser/SingletonSocket'));
    // The link's target shows which temporary folder the engine uses, and the cookie is deleted
    // from there.
    rmSync(join(dirname(socket), 'SingletonCookie'));
    await open(platform);
    await platform.stop();
  });

  test('after the engine has stood still for so long that an earlier one was given up', async () => {
    const userDataPath = join(desktop.home, 'still');
    const platform = await startPlatform({ headless: false, userDataPath });
    await open(platform);
    // The lock is a link whose target ends in a hyphen and the process id: "my-host-4321" gives
    // 4321, since only the last part counts.
    const engine = Number(readlinkSync(join(userDataPath, 'browser/SingletonLock')).split('-').at(-1));
    process.kill(engine, 'SIGSTOP');
    // The stopped engine cannot finish this window, and its closed event tells that it was given
    // up. Only then may the engine go on, so the next window meets whatever the abandoned one left
    // behind.
    await new Promise<void>((resolve) => create(platform).on('closed', resolve));
    process.kill(engine, 'SIGCONT');
    await open(platform);
    await platform.stop();
  });
});
