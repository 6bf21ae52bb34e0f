/*
 * Deletes a message while its requests can't get through, leaves the page, and checks that the
 * application finishes the deletion when it is opened again. The same tab is used throughout, so
 * the unfinished work can only come from what the browser has stored.
 */
import { join } from 'node:path';
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { World } from '../protected-chats/world';
import { BrowserProfile } from './browser';
import { send, signIn, writeFirst } from './signed-in';

let world: World;
const profile = new BrowserProfile();

beforeAll(async () => {
  world = await World.start({ webFolder: join(import.meta.dirname, '../../dist/web') });
});
afterAll(async () => {
  await profile.remove();
  await world.close();
});

it('goes on with a deletion that the closed page had begun', async () => {
  await world.register('Борис');
  const page = await signIn(profile, await TestClient.register(world.service.origin, 'Анна'));
  await writeFirst(page, 'Борис', 'Привет');
  await send(page, 'Ой, это не тебе');
  const last = page.locator('[data-slot="message-scroller-item"]').last();
  await last.getByLabel('Отправлено').waitFor();

  await last.getByText('Ой, это не тебе').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Удалить' }).click();
  // The handler neither answers nor passes anything on, so these requests hang and the deletion
  // stays unfinished.
  await page.route('**/crypto/**', () => {});
  const asked = page.waitForRequest('**/crypto/**');
  await page.getByRole('button', { name: 'Да', exact: true }).click();
  await last.getByText('Сообщение удалено').waitFor();
  await asked;
  await page.goto('about:blank');
  await page.unrouteAll();

  // Begins to listen before the page loads, as the application may send the deletion right at its
  // start.
  const deleted = page.waitForResponse(
    (response) => response.request().method() === 'POST' && response.url().endsWith('/events'),
  );
  await page.goto(world.service.origin);
  expect((await deleted).ok()).toBe(true);
  await last.getByText('Сообщение удалено').waitFor();
});
