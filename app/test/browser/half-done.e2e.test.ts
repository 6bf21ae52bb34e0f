// Needs a build: npm run build
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { BrowserProfile } from './browser';
import { registerReachable, send, signIn, writeFirst } from './signed-in';

let service: LocalService;
let profile: BrowserProfile;

beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

// The page shows the deletion before the service has answered. Reloading at that moment ends the
// script that was carrying it out, so the deletion has to outlive the page that began it.
it('deletes a message also when the page is reloaded before the service has heard of it', async () => {
  await registerReachable(service.origin, 'Борис');
  const page = await signIn(profile, await TestClient.register(service.origin, 'Анна'));
  await writeFirst(page, 'Борис', 'Привет');
  await send(page, 'Ой, это не тебе');
  const list = page.locator('[data-slot="message-scroller-viewport"]');
  const last = list.locator('[data-slot="message-scroller-item"]').last();
  // The message must have been sent before the delay is set, or its own sending would be slowed
  // instead of the deletion.
  await last.getByLabel('Отправлено').waitFor();
  // A delay of 60 seconds against a reload after half a second leaves the deletion unanswered. The
  // high count covers repeated requests as well.
  service.faults!.add({ path: '/crypto/', delayMs: 60_000, times: 1_000 });
  await last.getByText('Ой, это не тебе').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Удалить' }).click();
  await page.getByRole('button', { name: 'Да', exact: true }).click();
  await list.getByText('Сообщение удалено').waitFor();
  await page.waitForTimeout(500);
  service.faults!.clear();
  await page.reload();
  await list.getByText('Привет').waitFor();
  await list.getByText('Сообщение удалено').waitFor({ timeout: 30_000 });
  // Not only on this page.
  await page.waitForTimeout(3_000);
  await page.reload();
  // The count below does not wait, and a list that is still empty would give 0 too. The greeting
  // proves that the messages are there.
  await list.getByText('Привет').waitFor();
  expect(await list.getByText('Ой, это не тебе').count()).toBe(0);
});

it('sends no photo that was taken back before the page was closed', async () => {
  await registerReachable(service.origin, 'Борис');
  const page = await signIn(profile, await TestClient.register(service.origin, 'Анна'));
  await writeFirst(page, 'Борис', 'Привет');
  const list = page.locator('[data-slot="message-scroller-viewport"]');
  await list.locator('[data-slot="message-scroller-item"]').last().getByLabel('Отправлено').waitFor();
  // Slow for the photo, and for the word that takes it back.
  for (const path of ['/attachments', '/cancel$']) service.faults!.add({ path, delayMs: 60_000, times: 99 });
  // The name of the file is what the list is searched for at the end: 'не тебе' is found within
  // 'не тебе.txt', but not in the greeting.
  const photo = { name: 'не тебе.txt', mimeType: 'text/plain', buffer: Buffer.from('фото') };
  await page.locator('input[type=file]').first().setInputFiles(photo);
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('button', { name: 'Отправить', exact: true }).click();
  // Time for the sending to get under way, so that it is taken back in the middle.
  await page.waitForTimeout(2_000);
  await dialog.getByRole('button', { name: 'Отменить незавершённую отправку' }).click();
  await page.waitForTimeout(2_000);
  await page.reload();
  // Lifted only after the reload, unlike in the test above: the old page gets no quick answer to
  // its cancelling before it goes.
  service.faults!.clear();
  await list.getByText('Привет').waitFor();
  // A sending that the new page took up again would need a while to appear, and the count is read
  // only once.
  await page.waitForTimeout(8_000);
  expect(await list.getByText('не тебе').count()).toBe(0);
});
