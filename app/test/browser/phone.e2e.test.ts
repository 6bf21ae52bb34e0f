/*
 * Drives two browsers against one local service: what Anna writes has to reach `phone`, the page
 * of Марта, which is then tried at several window sizes. The service, the profiles and `phone` are
 * shared, and the tests build on each other in order. The first signs both in and fills the chat,
 * the second opens it from the list, and the later ones work in that open chat. The viewer test
 * needs the photo that the test before it has sent.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { send, signIn, writeFirst } from './signed-in';

let service: LocalService;
let phone: Page;
const profiles = [new BrowserProfile(), new BrowserProfile([], 'whole')] as const;

beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await Promise.all(profiles.map((profile) => profile.remove()));
  await service.close();
});

const chats = () => phone.getByRole('navigation', { name: 'Чаты' });
const field = async () => (await phone.getByPlaceholder('Введите сообщение').boundingBox())!;

it('shows in the list what came while the page was closed', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  phone = await signIn(profiles[1], await TestClient.register(service.origin, 'Марта'));
  const page = await signIn(profiles[0], anna);
  await writeFirst(page, 'Марта', 'Ты дома?');
  await chats().getByText('Ты дома?').waitFor();
  // There no chat is open after the start.
  await phone.setViewportSize({ width: 390, height: 780 });
  await phone.goto('about:blank');
  await send(page, 'Еду к тебе');
  await page.getByLabel('Отправлено').last().waitFor();
  // From here on the sender's page is gone too, so the phone has to get the text from what the
  // service has kept.
  await page.goto('about:blank');
  // Which of the two comes first is left to chance otherwise: the list, or what reads the messages.
  service.faults!.add({ path: '/crypto/devices/[^/]+/mark$', delayMs: 5_000 });
  await phone.goto(service.origin);
  // It took a minute.
  await chats().getByText('Еду к тебе').waitFor({ timeout: 30_000 });
});

it('leaves the text room on a phone that enlarges everything to 150 %', async () => {
  await chats().getByText('Анна', { exact: true }).click();
  // 390 by 780 divided by 1.5: at 150 % a phone of that size has 260 by 520 pixels left for the
  // layout.
  await phone.setViewportSize({ width: 260, height: 520 });
  await expect.poll(async () => (await field()).width, { timeout: 5_000 }).toBeGreaterThan(150);
});

it('shows the text field on a phone that lies on its side with its keyboard open', async () => {
  await phone.setViewportSize({ width: 780, height: 190 });
  // The lower edge of the field. It has to stay above 190, the height of the window, or the field
  // would be cut off.
  const end = async () => {
    const { y, height } = await field();
    return y + height;
  };
  await expect.poll(end, { timeout: 5_000 }).toBeLessThan(190);
});

it.each([
  ['a phone', { width: 390, height: 780 }, 0],
  ['a computer', { width: 1280, height: 800 }, 12],
])('on %s, pressing "Отправить" again a second later does not cancel the photo', async (_, size, below) => {
  await phone.setViewportSize(size);
  const photos = phone.locator('main [data-slot="message-scroller-item"] img');
  // The second size finds the photo of the first run already in the chat, so only a higher count
  // proves that this one was sent.
  const before = await photos.count();
  const downloads: string[] = [];
  phone.on('request', (request) => {
    if (request.method() === 'GET' && request.url().includes('/attachments/')) downloads.push(request.url());
  });
  // The wait starts before the click, because a chooser that opens while nobody waits for it would
  // be missed.
  const chooser = phone.waitForEvent('filechooser');
  await phone.getByRole('button', { name: 'Прикрепить файлы' }).click();
  const buffer = await phone.screenshot();
  await (await chooser).setFiles([{ name: 'Класс.png', mimeType: 'image/png', buffer }]);
  const dialog = phone.getByRole('dialog');
  await dialog.locator('img').waitFor();
  await phone.waitForTimeout(500);
  // The upload is held for 4 s and the second press comes after 1 s, so it falls while the photo
  // is still on its way.
  service.faults!.add({ path: '/attachments', delayMs: 4_000 });
  // Measured once: the second press has to hit the same spot, whatever is there by then. Looking
  // for the button again would follow it if it moved.
  const { x, y, width, height } = (await dialog.getByRole('button', { name: 'Отправить' }).boundingBox())!;
  const press = () => phone.mouse.click(x + width / 2, y + height / 2 + below);
  await press();
  await phone.waitForTimeout(1_000);
  await press();
  await dialog.waitFor({ state: 'detached' });
  await expect.poll(() => photos.count()).toBeGreaterThan(before);
  // The device has it: on a slow line its sender would look at an empty box.
  expect(downloads).toEqual([]);
});

it('closes the viewer with the first tap beside the photo, also after a drag that closes nothing', async () => {
  await phone.setViewportSize({ width: 390, height: 780 });
  await phone.getByRole('button', { name: 'Открыть Класс.png' }).last().click();
  const viewer = phone.locator('[data-slot="image-viewer-surface"]');
  await viewer.getByAltText('Класс.png').waitFor();
  // Playwright's own touchscreen can only tap; a drag takes single touch events, sent over the
  // DevTools protocol.
  const session = await phone.context().newCDPSession(phone);
  const touch = (type: string, ...touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type: type as 'touchStart', touchPoints });
  await touch('touchStart', { x: 200, y: 390 });
  // The finger goes 40 pixels down and returns to 390, where it began, so the drag ends without
  // any distance covered.
  for (const y of [410, 430, 410, 390]) await touch('touchMove', { x: 200, y });
  await touch('touchEnd');
  // Until then a click would still belong to the drag.
  await phone.waitForTimeout(1_000);
  expect(await viewer.isVisible()).toBe(true);
  // The last photo is a screenshot of 1280 by 800. Fitted to a width of 390 and centred it spans
  // about 268 to 512, so the drag at 390 is on it and this tap at 700 is below it.
  await touch('touchStart', { x: 200, y: 700 });
  await touch('touchEnd');
  await viewer.waitFor({ state: 'detached', timeout: 5_000 });
});
