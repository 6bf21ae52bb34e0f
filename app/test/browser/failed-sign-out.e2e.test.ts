/*
 * Checks that a user whose sign-out got no answer is still notified once she goes back to a chat.
 * The setup joins the browser to a push service and registers two users; the helpers read the
 * variables it fills, so they work only inside a test. Anna is brought to one group first, and
 * Boris then writes to the other one, which her page does not show.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { NOTIFICATIONS_LOCK } from '../../renderer/platform/browser/push/notification-turn';
import { workspaceMenu } from '../support/application';
import { BrowserProfile } from './browser';
import { enableNotifications, PushService } from './push-service';

let pushes: PushService;
let service: LocalService;
let profile: BrowserProfile;
let context: BrowserContext;
let anna: TestClient;
let boris: TestClient;

beforeEach(async () => {
  // Comes first because the service takes its send function at the start, while join needs both
  // the open browser and the origin of the running service.
  pushes = new PushService();
  service = await startTestService({
    webFolder: process.env['WEB'] ?? join(import.meta.dirname, '../../dist/web'),
    pushSender: pushes.send,
  });
  profile = new BrowserProfile([], 'whole');
  context = await profile.open();
  await pushes.join(context, service.origin);
  anna = await TestClient.register(service.origin, 'Анна');
  boris = await TestClient.register(service.origin, 'Борис');
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

/** What the system shows. */
const shown = (page: Page) =>
  page.evaluate(async (lock) => {
    const registration = await navigator.serviceWorker.getRegistration();
    // Holding the lock that the application names for its notifications keeps this reading apart
    // from other holders of it. Without a registration the result is undefined, which becomes an
    // empty list below.
    const notifications = await navigator.locks.request(lock, async () => registration?.getNotifications());
    return (notifications ?? []).map(({ title, body }) => `${title}: ${body}`);
  }, NOTIFICATIONS_LOCK);

const enable = (client: TestClient) => enableNotifications(context, service, client);

/** Pages let the service know by their sockets which chat they show: a message may be faster. */
const isShownTo = ({ id }: TestClient, chatId: string) =>
  expect.poll(() => service.service.pushes.isShown(id, chatId)).toBe(true);

/** Anna, who has notifications, is in two groups with Boris. She reads the second one. */
async function openNotes() {
  const createGroup = async (title: string) =>
    (await boris.post('/chats/group', { title, participantIds: [anna.id] })).body.chatId as string;
  const [trip, notes] = [await createGroup('Поход'), await createGroup('Заметки')];
  const page = await enable(anna);
  // The dialog must have left the page before a chat is clicked, or it could take the click.
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /^Заметки/ }).click();
  await page.getByRole('heading', { name: 'Заметки' }).waitFor();
  await isShownTo(anna, notes);
  return { page, trip, notes };
}

it('is notified again after a sign-out that the service has not confirmed', async () => {
  const { page, trip } = await openNotes();
  // The answer is lost.
  await page.route('**/auth/logout*', (route) => route.abort());
  await workspaceMenu(page).click();
  await page.getByRole('menuitem', { name: 'Выйти' }).click();
  await page.getByText('Не удалось подтвердить выход').waitFor();
  await page.getByRole('button', { name: /^Заметки/ }).click();
  // Each poll sends one more message before it counts. One that comes before the page has its
  // notifications back may therefore be lost: with a poll every second for 20 seconds, it is
  // enough that a later one is shown.
  const isNotified = async () => {
    await boris.post(`/chats/${trip}/messages`, { text: 'выходим в шесть' });
    return (await shown(page)).length;
  };
  await expect.poll(isNotified, { interval: 1000, timeout: 20_000 }).toBeGreaterThan(0);
});
