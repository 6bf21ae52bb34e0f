/*
 * Drives the whole shell in memory against a local test feed and checks what the page, the log and
 * the installation see of an update. Each test gets its own temporary folder, running feed and
 * captured log; start() builds the application around a real UpdateClient and a real Updates, and
 * only the installation is a fake that notes its calls. Tests speak through page channels and read
 * the result from the returned states, the messages sent to the window and the `installed` list.
 * Much of it hangs on time: installing begins 750 ms after a download, within the 1000 ms that
 * vi.waitFor waits by default.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { startApplication } from '../application';
import type { DesktopUpdateState } from '../bridge/types';
import { MemoryPlatform, type MemoryWindow } from '../testing/memory-platform';
import { createTestServices } from '../testing/test-services';
import { TestFeed } from './test-feed';
import { UpdateClient } from './update-client';
import { Updates } from './update-service';

let folder: string;
let feed: TestFeed;
let log: string[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-updates-'));
  mkdirSync(join(folder, 'host/bridge'), { recursive: true });
  writeFileSync(join(folder, 'host/bridge/main-window.bridge.js'), '');
  log = [];
  // Only the first argument of each call is kept, so `log` holds whole lines as text. The error
  // spy goes to the same array, which keeps telemetry and failures in the order they were written.
  vi.spyOn(console, 'info').mockImplementation((line) => void log.push(line));
  vi.spyOn(console, 'error').mockImplementation((line) => void log.push(line));
  feed = new TestFeed();
  await feed.start();
  feed.offer(Buffer.from('package'));
});
afterEach(() => {
  feed.stop();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true, force: true });
});

/** The whole shell with real updates, in an installation that notes what it is asked for. */
async function start(
  setup: { os?: string; isPackaged?: boolean; isPilot?: boolean; updatable?: boolean } = {},
) {
  // The defaults describe an installation in which updates run: Linux, packaged, not a pilot, with
  // a client. A test overrides just the condition it is about.
  const platform = new MemoryPlatform(join(folder, 'data'));
  platform.app.os = setup.os ?? 'linux';
  platform.app.isPackaged = setup.isPackaged ?? true;
  // Records 'restart' and installed versions in call order. UpdateClient.finish calls
  // startAfterEnd before install, so an update with a restart reads ['restart', '1.1.0'] and one
  // without it reads ['1.1.0'].
  const installed: string[] = [];
  const installation = {
    downloadFolder: join(folder, 'downloads'),
    cleanUp: () => undefined,
    unpack: async () => '',
    install: async (version: string) => void installed.push(version),
    startAfterEnd: () => void installed.push('restart'),
  };
  // Downloading and checksums are real and work on the `downloads` folder on the disk; only
  // unpacking, installing and restarting are replaced. The client keeps this same installation
  // object, so a test can swap one of its methods later.
  const client = new UpdateClient({ feed: feed.settings, runningVersion: '1.0.0', installation });
  const { services } = createTestServices({ image: null, stream: null });
  await startApplication({
    platform,
    environment: {},
    hostFolder: join(folder, 'host'),
    resourcesFolder: folder,
    apiOrigin: 'http://127.0.0.1:3000',
    createServices: (context) => {
      services.updates = new Updates(
        { ...context, isPilotBuild: setup.isPilot ?? false },
        { client: setup.updatable === false ? null : client, currentVersion: '1.0.0' },
      );
      return services;
    },
  });
  const window = platform.windows.all()[0] as MemoryWindow;
  const call = (channel: string, ...args: unknown[]) =>
    platform.call(window, channel, ...args) as Promise<DesktopUpdateState>;
  // What the page was told, in order, as opposed to updates.state(), which is the present state
  // only.
  const states = () =>
    window.sent.filter(([name]) => name === 'updater:state').map(([, state]) => state as DesktopUpdateState);
  const { updates } = services;
  return { platform, window, call, states, updates, installation, installed };
}

type Application = Awaited<ReturnType<typeof start>>;

/**
 * The check that finds the offer is made by the application's own start, so a test must wait for
 * it; a download asked for earlier would be turned away by the stage.
 */
async function startWithOffer() {
  const application = await start();
  await vi.waitFor(() => expect(application.updates.state().stage).toBe('available'));
  return application;
}

test('the update found at start is downloaded, installed and restarted, and the page follows each step', async () => {
  const { call, states, installed, platform } = await startWithOffer();
  expect(await call('updater:download')).toMatchObject({ stage: 'downloaded', percent: 100 });
  // The download call returns before the install delay has passed, so the application must still
  // be running here.
  expect(platform.hasEnded).toBe(false);
  await vi.waitFor(() => expect(installed).toEqual(['restart', '1.1.0']));
  const stages = states().map(({ stage }) => stage);
  // Progress reports repeat 'downloading'. The Set drops the repeats and keeps the order in which
  // stages first appeared.
  expect([...new Set(stages)]).toEqual(['checking', 'available', 'downloading', 'downloaded']);
  // Consecutive numbers prove that no change was lost on its way to the page: if the first
  // revision sent is 3, the next must be 4, then 5.
  const revisions = states().map(({ revision }) => revision);
  expect(revisions).toEqual(revisions.map((_, index) => revisions[0]! + index));
  // Compared as one exact text, so the order of the keys counts too: JSON.stringify writes them in
  // the order in which logTelemetry adds them.
  expect(log.find((line) => line.includes('"available"'))).toBe(
    '[updater-telemetry] {"event":"available","currentVersion":"1.0.0","channel":"latest",' +
      '"targetVersion":"1.1.0","reason":"startup","notificationSuppressed":false}',
  );
});

test.each([
  ['was closed', (page: Application) => page.call('crypto:recovery-screen', false)],
  ['went with its page', (page: Application) => page.window.emit('load-start')],
])('while the recovery kit is shown the update waits, and goes on when the kit %s', async (_, end) => {
  const application = await startWithOffer();
  const { call, updates, installed, platform, window } = application;
  call('crypto:recovery-screen', true);
  await call('updater:download');
  // The quit for the update has reached the window, which is asked to close, but the open kit
  // holds it back. Nothing is installed yet, since installing belongs to the final quit.
  await vi.waitFor(() => expect(window.sent).toContainEqual(['app-close:requested']));
  expect(platform.hasEnded).toBe(false);
  expect(installed).toEqual([]);
  expect(updates.state().stage).toBe('downloaded');
  // Either way of ending the kit must lead to recoveryScreenClosed, which repeats the install
  // because it was requested before.
  end(application);
  await vi.waitFor(() => expect(installed).toEqual(['restart', '1.1.0']));
});

// Both cases strike after the download was verified and before the delayed install, so
// prepareInstall has to notice them. 'changed' is seven bytes long, like 'package'; it is the
// checksum that gives it away.
test.each<[string, (application: Application) => void]>([
  ['changed on the disk', () => writeFileSync(join(folder, 'downloads/package'), 'changed')],
  [
    'does not fit on the disk',
    ({ installation }) => {
      // Reaches the client because it looks `unpack` up on the shared object at the time of the
      // call.
      installation.unpack = () => Promise.reject(new Error('ENOSPC: no space left on device'));
    },
  ],
])('an update that %s is given up, and the application goes on', async (_, spoil) => {
  const application = await startWithOffer();
  const { call, updates, installed, platform, window } = application;
  await call('updater:download');
  spoil(application);
  await vi.waitFor(() => expect(updates.state().stage).toBe('error'));
  expect(updates.state().message).toBe('Не удалось обновить приложение. Попробуйте ещё раз.');
  // prepareInstall removes the folder when it fails, so a new attempt downloads the package again.
  expect(existsSync(join(folder, 'downloads'))).toBe(false);
  expect(platform.hasEnded).toBe(false);
  // Without a reason to quit, the close button asks what to do.
  call('app-close:renderer-ready');
  expect(window.clickClose()).toBe(false);
  expect(installed).toEqual([]);
});

test('a call that is accepted during the download is not cut off, and the next start is the new version', async () => {
  const { call, installed, installation, platform } = await startWithOffer();
  // The spy still calls the fake beneath it, so unpacking succeeds and is merely observed.
  const unpack = vi.spyOn(installation, 'unpack');
  const downloading = call('updater:download');
  // Must come after the download call, which sets installAfterDownload to true; a postpone sent
  // first would be overwritten.
  call('updater:postpone');
  expect((await downloading).stage).toBe('available');
  // While the application runs: whoever starts it again at once would find the old version.
  await vi.waitFor(() => expect(unpack).toHaveBeenCalled());
  expect(platform.hasEnded).toBe(false);
  platform.app.quit();
  // No 'restart' in the list: the user quit by themselves, so the quit reason is not 'update'.
  await vi.waitFor(() => expect(installed).toEqual(['1.1.0']));
});

test('after such a call the update is installed without a second download', async () => {
  const { call, installed } = await startWithOffer();
  const downloading = call('updater:download');
  call('updater:postpone');
  await downloading;
  // With the package gone from the feed, a second transfer would fail. The client returns early
  // instead, because the offered sha512 equals that of the package it holds.
  feed.files.delete('/package.tgz');
  await call('updater:download');
  await vi.waitFor(() => expect(installed).toEqual(['restart', '1.1.0']));
});

test('who quits right after the download gets the update, but no new window', async () => {
  const { call, installed, platform } = await startWithOffer();
  await call('updater:download');
  platform.app.quit();
  await vi.waitFor(() => expect(installed).toEqual(['1.1.0']));
  // Longer than the 750 ms install delay, so the timer left over from the download has fired by
  // the time the list is compared again.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(installed).toEqual(['1.1.0']);
});

test('failures are shown in words and logged without addresses; both can be tried again', async () => {
  const { call } = await startWithOffer();
  feed.files.delete('/package.tgz');
  expect(await call('updater:download')).toMatchObject({
    stage: 'error',
    message: 'Не удалось загрузить обновление. Попробуйте ещё раз.',
  });
  // afterEach stops the feed once more, so stop() has to bear a second call.
  feed.stop();
  const failed = await call('updater:check');
  expect(failed).toMatchObject({
    stage: 'error',
    message: 'Не удалось проверить обновления. Попробуйте ещё раз.',
    checkReason: 'manual',
  });
  expect(log).toContain('[updater] check failed (network)');
  // The feed runs on the loopback address, so this text would show up if an address or a raw error
  // message were logged.
  expect(log.join()).not.toContain('127.0.0.1');
});

describe('where updates cannot run', () => {
  // The last column is the number of revisions one check adds. A pilot build returns before it
  // touches the state, hence 0; the other rows patch 'disabled' anew, hence 1.
  test.each([
    [{ isPilot: true }, 'Автообновление отключено в пилотной сборке RNNoise.', 0],
    [{ os: 'darwin' }, 'Автообновление пока отключено в версии Nadri для macOS.', 1],
    [{ isPackaged: false }, 'Проверка обновлений доступна только в установленной версии Nadri.', 1],
    [{ updatable: false }, 'Обновления этой установки ставит система.', 1],
  ])('%o', async (setup, message, revisionsPerCheck) => {
    const { call, updates } = await start(setup);
    const { revision } = updates.state();
    const state = await call('updater:check');
    expect(state).toMatchObject({ stage: 'disabled', message, revision: revision + revisionsPerCheck });
    // Compared by identity: a download that is turned away must hand back the very same state
    // object, without a new revision.
    expect(await call('updater:download')).toBe(state);
    call('updater:install');
    expect(updates.state()).toBe(state);
  });
});

test('what the page showed is logged, with a version only when it looks like one', async () => {
  const { call } = await startWithOffer();
  // Drops the telemetry of the start, so that the final comparison covers these three reports
  // alone.
  log.length = 0;
  call('updater:ui-delivered', 'available', '1.1.0');
  // One character over the limit of 64. The version becomes undefined and JSON.stringify leaves
  // the key out, while the report itself is still logged.
  call('updater:ui-delivered', 'available', 'x'.repeat(65));
  // A stage whose delivery is not reported, so it yields no line and two are expected for three
  // calls.
  call('updater:ui-delivered', 'checking', '1.1.0');
  const line =
    '[updater-telemetry] {"event":"ui-state-delivered","currentVersion":"1.0.0","channel":"latest",';
  expect(log).toEqual([`${line}"stage":"available","targetVersion":"1.1.0"}`, `${line}"stage":"available"}`]);
});
