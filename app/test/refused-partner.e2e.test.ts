/*
 * Drives two browser pages, Olga's and Igor's, against one local service after Olga has limited
 * writing to her contacts. The setup exchanges messages and a picture first and changes the
 * privacy setting last. The tests share these pages and build on one another in order: the text
 * typed in the first is looked for in the last, and the dialog opened in the third is closed in
 * the fourth.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { BrowserProfile } from './browser/browser';
import { reload, send, signIn, writeFirst } from './browser/signed-in';

let service: LocalService;
const profiles = [new BrowserProfile(), new BrowserProfile()] as const;
let own: TestClient;
let olga: Page;
let igor: Page;

const PICTURE = join(import.meta.dirname, '../../packages/local-service/media/lake.jpg');
const openChat = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Чаты' }).getByRole('button', { name }).click();
/**
 * The notice in Igor's page that he may not write. Waiting for it makes sure that his page knows
 * of the refusal before a test goes on.
 */
const gate = () =>
  igor.getByText('Пользователь запретил писать тем, кто не находится в списке его контактов');

/** Olga has answered Igor; then she lets only her contacts write to her, and he isn't one. */
beforeAll(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../dist/web') });
  own = await TestClient.register(service.origin, 'Ольга');
  olga = await signIn(profiles[0], own);
  igor = await signIn(profiles[1], await TestClient.register(service.origin, 'Игорь'));
  await writeFirst(igor, 'Ольга', 'Купи хлеб');
  await openChat(olga, 'Игорь');
  // Whoever writes first may always be answered.
  await olga.getByRole('main').getByText('Купи хлеб').waitFor();
  await send(olga, 'Хорошо');
  // The wait has to start before the click that opens the chooser, or the event could pass
  // unnoticed.
  const chooser = olga.waitForEvent('filechooser');
  await olga.getByRole('button', { name: 'Прикрепить файлы' }).click();
  await (await chooser).setFiles(PICTURE);
  await olga
    .getByRole('button', { name: /Отправить/ })
    .last()
    .click();
  // Igor must have the picture before the permission changes, as a later test looks for it among
  // his materials.
  await igor.getByRole('main').getByRole('button', { name: 'Открыть lake.jpg' }).waitFor();
  await own.patch('/users/me/privacy', { messagePermission: 'contacts' });
});
afterAll(async () => {
  await Promise.all(profiles.map((profile) => profile.remove()));
  await service.close();
});

it('lets nobody who may not write correct a message instead, whatever the service would take', async () => {
  // Collects the message requests of Igor's page. An empty list at the end shows that the page
  // itself held the correction back, not that the service refused it.
  const sent: string[] = [];
  igor.on('request', (request) => {
    if (request.method() === 'POST' && request.url().endsWith('/events')) sent.push(request.url());
  });
  // The wheel acts where the pointer is, so the pointer goes over the messages first; then they
  // are scrolled up towards the oldest one, which is Igor's own.
  await igor.getByRole('main').hover();
  await igor.mouse.wheel(0, -5000);
  await igor.getByRole('main').getByText('Купи хлеб', { exact: true }).click({ button: 'right' });
  await igor.getByRole('menuitem', { name: 'Изменить' }).click();
  // This text is never sent. It stays behind as the draft that the last test expects.
  await igor.locator('main textarea').last().fill('Ответь мне');
  await igor.keyboard.press('Enter');
  await gate().waitFor();
  expect(sent).toEqual([]);
});

it('shows nobody that a message was read which the other one cannot see', async () => {
  await reload(igor);
  await gate().waitFor();
  // Each text must turn up in Igor's chat list before the next is sent, which shows that his page
  // has received it although the chat itself is closed to him.
  for (const text of ['Настя в больнице', 'Позвони врачу']) {
    await send(olga, text);
    // A receipt for the first one would be out before the second one comes.
    await igor.getByRole('navigation', { name: 'Чаты' }).getByText(text).waitFor();
  }
  // Both new messages must still be marked as merely sent. A read receipt for one would leave a
  // count of 1.
  await expect.poll(() => olga.getByRole('main').getByLabel('Отправлено').count()).toBe(2);
});

it('takes a deleted picture out of the open materials although the messages are not shown', async () => {
  await reload(igor);
  await gate().waitFor();
  await igor.getByRole('button', { name: 'Открыть медиа, файлы и ссылки чата' }).click();
  // Proves that the picture was listed before it is deleted; otherwise the empty list at the end
  // would say nothing.
  await igor.getByRole('dialog').getByRole('button', { name: 'Открыть lake.jpg' }).waitFor();
  await olga.getByRole('main').getByRole('button', { name: 'Открыть lake.jpg' }).click({ button: 'right' });
  await olga.getByRole('menuitem', { name: 'Удалить' }).click();
  await olga.getByRole('button', { name: 'Да', exact: true }).click();
  // The dialog has stayed open and the page was not reloaded, so the deletion must have reached
  // the list by itself.
  await igor.getByRole('dialog').getByText('Пока нет фото').waitFor();
});

it('keeps what was typed until its author may write again', async () => {
  await own.patch('/users/me/privacy', { messagePermission: 'everyone' });
  // Closes the materials dialog that the previous test left open.
  await igor.keyboard.press('Escape');
  await reload(igor);
  // Polled, because the draft may come back some time after the page has loaded.
  await expect.poll(() => igor.locator('main textarea').last().inputValue()).toBe('Ответь мне');
});
