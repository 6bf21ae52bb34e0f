import { execFileSync } from 'node:child_process';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { TestDesktop } from '../src/system/test-desktop';
import { inPage, startPlatform, type TestPlatform } from './start';

let desktop: TestDesktop;
let platform: TestPlatform;

const windowList = () => execFileSync('wmctrl', ['-l'], { encoding: 'utf8' });

beforeAll(async () => {
  desktop = await TestDesktop.start();
  desktop.run('openbox', []);
  platform = await startPlatform({ headless: false });
});
afterAll(async () => {
  await platform?.stop();
  await desktop?.stop();
});

test('whoever saves a file of the page, as a recorded meeting, is asked where', async () => {
  const window = platform.windows.create({
    width: 800,
    height: 600,
    backgroundColor: '#17163f',
    show: true,
    titleBar: 'overlay',
    bridgeScript: '',
  });
  await window.loadPage('index.html');
  await inPage(
    window,
    `Object.assign(document.createElement('a'), {
      href: URL.createObjectURL(new Blob(['a recording'])),
      download: 'meeting.mp4',
    }).click()`,
  );
  await vi.waitFor(() => expect(windowList()).toContain('Save File'), { timeout: 10_000, interval: 100 });
});
