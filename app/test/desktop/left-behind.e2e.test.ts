/*
 * Checks what becomes of something a page began once that page can no longer finish it: a key
 * capture whose window is hidden or whose page is reloaded, and a stream viewer whose feeding page
 * is reloaded. Each test starts the application in an installation of its own, which is removed
 * afterwards, so no settings carry over. The hotkey tests start a capture, take the page away,
 * press a key and read the settings file on the disk instead of asking the application.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { Installation, type RunningApplication, waitUntil } from '../support/application';

const KEY_E = 18;

let installation: Installation;
let application: RunningApplication;

beforeEach(async () => {
  installation = new Installation();
  application = await installation.start();
});
afterEach(() => installation.remove());

/** The hotkey after somebody has typed a letter in another program. */
async function hotkeyAfterTyping() {
  application.pressKey(KEY_E, 'keydown');
  application.pressKey(KEY_E, 'keyup');
  // The expected result is that nothing happens, so there is no event to wait for. Without this
  // pause the check could pass before a wrongly recorded key had reached the file.
  await new Promise((resolve) => setTimeout(resolve, 500));
  const file = join(installation.folder, 'input-settings.json');
  // A settings file that was never written counts as no hotkey, just like a stored null.
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')).bindings['microphone-toggle'] : null;
}

async function reload() {
  // The timer lets this call return before the reload destroys the page context in which it runs.
  await application.page.evaluate('void setTimeout(() => location.reload(), 10)');
  await new Promise((resolve) => setTimeout(resolve, 2000));
}

it('records no hotkey while the window is hidden', async () => {
  expect(await application.api('startKeybindingCapture', 'microphone-toggle')).toBe(true);
  await application.api('setCloseBehavior', 'minimize_to_tray');
  await application.clickClose();
  await waitUntil('the window is hidden', async () => !(await application.isVisible()));
  expect(await hotkeyAfterTyping()).toBeNull();
});

it('records no hotkey for a page that is gone', async () => {
  expect(await application.api('startKeybindingCapture', 'microphone-toggle')).toBe(true);
  await reload();
  expect(await hotkeyAfterTyping()).toBeNull();
});

it('says that a stream is over when the page that fed it is gone', async () => {
  const { page } = application;
  await application.api('openStreamViewer', { streamId: 'a', title: 'Анна', channelName: 'Голос' });
  const viewer = await waitUntil('the viewer is open', () =>
    page
      .context()
      .browser()
      ?.contexts()
      .flatMap((context) => context.pages())
      .find((one) => one.url().includes('stream-viewer')),
  );
  await viewer.waitForLoadState();
  await page.evaluate(() => {
    const { desktopApi } = globalThis as unknown as {
      desktopApi: { sendStreamViewerFrame(id: string, frame: Uint8Array): void };
    };
    desktopApi.sendStreamViewerFrame('a', new Uint8Array([255, 216]));
  });
  // Waits only until the picture has lost its hidden attribute, which shows that the viewer took
  // the frame. Two bytes need not give anything visible.
  await viewer.locator('#picture:not([hidden])').waitFor({ state: 'attached' });
  await reload();
  expect(await viewer.locator('#state').isVisible()).toBe(true);
  expect(await viewer.locator('#state').textContent()).toBe('Трансляция завершена');
});
