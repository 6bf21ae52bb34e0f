/*
 * Lets a page download a file and checks what the host's saveDownload receives and what stays on
 * the disk. One platform and one window serve both cases. Each case sets the shared mock for a
 * single call and resets it at the end, or the next case would take the earlier call for its own.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { EngineOptions, PlatformWindow } from '../src/index';
import { inPage, startPlatform, type TestPlatform } from './start';

const saveDownload = vi.fn<EngineOptions['saveDownload']>();
let platform: TestPlatform;
let window: PlatformWindow;

beforeAll(async () => {
  platform = await startPlatform({}, { saveDownload });
  window = platform.windows.create({
    width: 800,
    height: 600,
    backgroundColor: '#17163f',
    show: true,
    titleBar: 'overlay',
    bridgeScript: '',
  });
  await window.loadPage('index.html');
});
afterAll(() => platform?.stop());

test.each([
  ['saved', true],
  ['refused', false],
])('a file that a page downloads can be %s, and nothing else is left of it', async (_, isWanted) => {
  const saved: string[] = [];
  saveDownload.mockImplementationOnce(async ({ name, file }) => {
    // The file comes as a promise of a path. The refusing case returns without awaiting it, and
    // the folder must become empty all the same.
    if (isWanted) saved.push(name, readFileSync(await file, 'utf8'));
  });
  await inPage(
    window,
    `Object.assign(document.createElement('a'), {
      href: URL.createObjectURL(new Blob(['a recording'])),
      download: 'meeting.mp4',
    }).click()`,
  );
  await vi.waitFor(() => expect(saveDownload).toHaveResolved(), { timeout: 10_000 });
  expect(saved).toEqual(isWanted ? ['meeting.mp4', 'a recording'] : []);
  // Polled, since the folder need not be empty at the moment saveDownload resolves.
  await vi.waitFor(() => expect(readdirSync(join(platform.app.userDataPath, 'downloads'))).toEqual([]));
  saveDownload.mockReset();
});
