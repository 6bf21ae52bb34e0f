/*
 * Opens a picture in the viewer, optionally swipes or drags first, and then expects a single tap
 * beside the picture to close it. The earlier gesture is what the cases differ in: it must not
 * leave anything behind that swallows the tap. Touches are sent through the browser's debugging
 * protocol, the drag through the mouse, and both act on the page shared by all functions here.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { paintLandscape } from '@nadri/local-service/demonstration/pictures';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { keepRecoverySet, logIn } from '../support/application';
import { BrowserProfile } from './browser';

let service: LocalService;
let profile: BrowserProfile;
let page: Page;
let anna: TestClient;

beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
  anna = await TestClient.register(service.origin, 'Анна');
  page = (await profile.start()).pages()[0]!;
  // Missing elements are reported after six seconds instead of the library's longer default.
  page.setDefaultTimeout(6000);
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

/**
 * Both pictures go into one message, in the order of their upload, so the viewer opened on the
 * first has a next one to swipe to.
 */
async function sharePictures(title: string): Promise<void> {
  const group = { title, participantIds: [], cryptoMode: 'legacy_plain' };
  const { chatId } = (await anna.post('/chats/group', group)).body;
  const view = {
    sky: [80, 120, 180],
    horizon: [250, 200, 160],
    hills: [50, 70, 90],
    sun: [0.5, 0.3],
  } as const;
  const ids: string[] = [];
  for (const name of ['озеро.png', 'горы.png']) {
    const picture = new Uint8Array(paintLandscape(view, { width: 900, height: 300 }));
    const form = new FormData();
    form.append('displayMode', 'media');
    form.append('file', new Blob([picture], { type: 'image/png' }), name);
    ids.push((await anna.post(`/chats/${chatId}/attachments`, form)).body.attachment.id);
  }
  await anna.post(`/chats/${chatId}/messages`, { attachmentIds: ids, clientMessageId: crypto.randomUUID() });
}

/**
 * Without x no touch point is sent, which is how the protocol describes a finger being lifted.
 */
type Finger = (type: 'touchStart' | 'touchMove' | 'touchEnd', x?: number, y?: number) => Promise<unknown>;

it.each<[string, (finger: Finger) => Promise<void>]>([
  ['at once', async () => {}],
  [
    'after a swipe to the next picture',
    async (finger) => {
      await finger('touchStart', 300);
      // Eleven moves of 20 pixels, from 280 down to 80: a finger travelling left, not a jump that
      // might not count as a swipe.
      for (let x = 280; x >= 80; x -= 20) await finger('touchMove', x);
      await finger('touchEnd');
    },
  ],
  [
    'after moving an enlarged picture with the mouse',
    async () => {
      // Enlarged, the picture is wider than the window, so there is something to move.
      await page.getByRole('button', { name: 'Показать в масштабе 100%' }).click();
      await page.mouse.move(200, 400);
      await page.mouse.down();
      await page.mouse.move(100, 400, { steps: 5 });
      await page.mouse.up();
    },
  ],
])('a tap beside the picture closes the viewer %s', async (_name, before) => {
  await sharePictures('Отпуск');
  await page.setViewportSize({ width: 390, height: 800 });
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('navigation', { name: 'Чаты' }).getByText('Отпуск', { exact: true }).click();
  await page.getByRole('button', { name: 'Открыть озеро.png' }).click();
  const viewer = page.locator('[data-slot="image-viewer-surface"]');
  // The button exists before it can be used; waiting until it is enabled keeps the gestures from
  // coming too early.
  await viewer.getByRole('button', { name: 'Показать в масштабе 100%', disabled: false }).waitFor();
  const session = await page.context().newCDPSession(page);
  // The default height of 400 is the middle of the window, which is 800 high.
  const finger: Finger = (type, x, y = 400) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: x === undefined ? [] : [{ x, y }] });
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  await before(finger);
  // Lets the earlier gesture and its movement come to an end, so that the tap counts as a new one.
  await page.waitForTimeout(1500);
  // The picture is 900 by 300, so fitted to a width of 390 it is only 130 high. A point 250 below
  // the middle of the window lies outside it.
  await finger('touchStart', 200, 650);
  await finger('touchEnd');
  // One tap has to be enough, as no second one follows.
  await expect.poll(() => viewer.count(), { timeout: 2000 }).toBe(0);
});
