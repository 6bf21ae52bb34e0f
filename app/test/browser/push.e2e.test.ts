/*
 * Follows notifications from a message that is written to what the browser shows, opens and
 * withdraws. Each test gets a fresh service whose push sender is `pushes.send`, and a fresh
 * profile that is joined to it before the application opens. What the system shows is read with
 * `shown`, and clicks are raised inside the service worker. The service decides by its own view of
 * connections and shown chats whom it notifies, so `hasLeft` and `isShownTo` wait for that view
 * before the next message is written.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { BrowserContext, Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { NOTIFICATIONS_LOCK } from '../../renderer/platform/browser/push/notification-turn';
import { keepRecoverySet, logIn, signOut } from '../support/application';
import { BrowserProfile } from './browser';
import { enableNotifications, PushService } from './push-service';

let pushes: PushService;
let service: LocalService;
let profile: BrowserProfile;
let context: BrowserContext;
let anna: TestClient;
let boris: TestClient;

beforeEach(async () => {
  pushes = new PushService();
  service = await startTestService({
    webFolder: join(import.meta.dirname, '../../dist/web'),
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
    // Asks under the lock that the application itself uses, so a change under way is finished
    // before the list is read. Without a registration the list counts as empty.
    const notifications = await navigator.locks.request(lock, async () => registration?.getNotifications());
    return (notifications ?? []).map(({ title, body }) => `${title}: ${body}`);
  }, NOTIFICATIONS_LOCK);

const enable = (client: TestClient) => enableNotifications(context, service, client);

/** While a page shows a chat, nobody is notified of it. */
const hasLeft = () => expect.poll(() => service.service.realtime.isUserConnected(anna.id)).toBe(false);

/** Pages let the service know by their sockets which chat they show: a message may be faster. */
const isShownTo = ({ id }: TestClient, chatId: string) =>
  expect.poll(() => service.service.pushes.isShown(id, chatId)).toBe(true);

/** As if the user clicked the notification. The page is not brought to the front, which takes a real click. */
const click = () =>
  expect
    .poll(() =>
      context.serviceWorkers()[0]!.evaluate(`(async () => {
        const list = () => registration.getNotifications();
        const [notification] = await navigator.locks.request('${NOTIFICATIONS_LOCK}', list);
        return !!notification && dispatchEvent(new NotificationEvent('notificationclick', { notification }));
      })()`),
    )
    .toBe(true);

/** Anna, who has notifications, is in two groups with Boris. She reads the second one. */
async function openNotes() {
  const createGroup = async (title: string) =>
    (await boris.post('/chats/group', { title, participantIds: [anna.id] })).body.chatId as string;
  const [trip, notes] = [await createGroup('Поход'), await createGroup('Заметки')];
  const page = await enable(anna);
  // `enable` ends in the settings, and their dialog must be gone before the list behind it can be
  // clicked.
  await page.keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('button', { name: /^Заметки/ }).click();
  await page.getByRole('heading', { name: 'Заметки' }).waitFor();
  await isShownTo(anna, notes);
  return { page, trip, notes };
}

it('shows a message, leads to it and is withdrawn when the message is read elsewhere', async () => {
  const { page, trip, notes } = await openNotes();
  await boris.post(`/chats/${notes}/messages`, { text: 'уже видно' });
  await page.getByText('уже видно').last().waitFor();
  await boris.post(`/chats/${trip}/messages`, { text: 'выходим в шесть' });
  // Exactly one entry: the message to the open chat has raised none, and the notification does not
  // tell the words of the other.
  await expect.poll(() => shown(page)).toEqual(['Nadri: Новое сообщение']);
  await click();
  await page.getByRole('heading', { name: 'Поход' }).waitFor();
  await expect.poll(() => shown(page)).toEqual([]);
  // The open chat has changed. Without this wait the service could still take "Заметки" for the
  // one on show and notify nobody of the next message.
  await isShownTo(anna, trip);

  await boris.post(`/chats/${notes}/messages`, { text: 'ещё одно' });
  await expect.poll(() => shown(page)).toHaveLength(1);
  // A notification alone must not move the page; it still shows the chat that the click led to.
  expect(await page.getByRole('heading', { name: 'Поход' }).count()).toBe(1);
  // Marks the chat as read through the service and not through the page, as another device of
  // Anna's would.
  await anna.patch(`/chats/${notes}/read`, {});
  await expect.poll(() => shown(page)).toEqual([]);
});

it('leads who comes back to the chat of the only notification, but nobody who goes on writing', async () => {
  const { page, trip } = await openNotes();
  // The page has not really lost the focus, so the event is raised by hand.
  const comeBack = () => page.evaluate(() => window.dispatchEvent(new Event('focus')));
  const field = page.getByPlaceholder('Введите сообщение');
  await field.click();
  await page.keyboard.type('Борису об этом ни слова: ');
  await boris.post(`/chats/${trip}/messages`, { text: 'выходим в шесть' });
  await expect.poll(() => shown(page)).toHaveLength(1);
  await comeBack();
  // Twenty characters at 100 ms each take about 2 s, time enough for an unwanted change of chat to
  // happen in the middle of the typing.
  await page.keyboard.type('мы дарим ему палатку', { delay: 100 });
  // Had the page gone over to "Поход", the rest of the sentence would have ended up in the wrong
  // chat.
  expect(await field.inputValue()).toBe('Борису об этом ни слова: мы дарим ему палатку');
  expect(await page.locator('main').getByRole('heading', { name: 'Заметки' }).count()).toBe(1);
  // The same return now does lead to the chat: the difference is that the user is no longer in the
  // text field.
  await field.blur();
  await comeBack();
  await page.locator('main').getByRole('heading', { name: 'Поход' }).waitFor();
});

it('withdraws what was read elsewhere while the page was offline, and nothing else with a fast clock', async () => {
  const { page, trip, notes } = await openNotes();
  await page.evaluate(() => {
    // The original function is taken out first; if `ahead` asked the replaced Date, it would call
    // itself without end.
    const { now } = Date;
    const ahead = () => now() + 600_000;
    globalThis.Date = class extends Date {
      static override now = ahead;
      constructor(...time: [number]) {
        // Just a date without arguments is moved, by ten minutes; one made from a given time keeps
        // it.
        super(...(time.length > 0 ? time : ([ahead()] as [number])));
      }
    } as DateConstructor;
  });
  for (const [name, chatId] of [
    [/^Поход/, trip],
    [/^Заметки/, notes],
  ] as const) {
    // "Поход" is visited under the fast clock and then left for "Заметки". The message that
    // follows is newer than this visit, though the page's clock puts the visit ten minutes later,
    // and its notification must stay.
    await page.getByRole('button', { name }).click();
    await isShownTo(anna, chatId);
  }
  await boris.post(`/chats/${trip}/messages`, { text: 'выходим в шесть' });
  await expect.poll(() => shown(page)).toHaveLength(1);
  // The page looks through its notifications then.
  await page.evaluate(() => window.dispatchEvent(new Event('blur')));
  expect(await shown(page)).toHaveLength(1);

  await context.setOffline(true);
  // The service must have noticed the lost connection first. Then the reading below happens while
  // the page cannot hear of it, and it has to find out after its return.
  await hasLeft();
  await anna.patch(`/chats/${trip}/read`, {});
  await context.setOffline(false);
  await expect.poll(() => shown(page)).toEqual([]);
});

it('opens what was clicked while no page was open, and is silent after the sign-out', async () => {
  const group = { title: 'Поход', participantIds: [anna.id] };
  const { chatId } = (await boris.post('/chats/group', group)).body;
  const write = () => boris.post(`/chats/${chatId}/messages`, { text: 'выходим в шесть' });
  const notes = { title: 'Заметки', participantIds: [], cryptoMode: 'legacy_plain' };
  const { chatId: notesId } = (await anna.post('/chats/group', notes)).body;
  let page = await enable(anna);
  await page.close();
  await hasLeft();
  await write();
  // Makes "Заметки" the chat with the latest message. If "Поход" opens all the same, that is due
  // to the click and not to the order of the list.
  await anna.post(`/chats/${notesId}/messages`, { text: 'это новее' });
  await click();
  // This page did not exist when the click came, so the target has to have been kept for it.
  page = await context.newPage();
  const openedChats: string[] = [];
  page.on('request', (request) => {
    // Takes the chat from the address of a request for messages: "/chats/abc/messages" gives
    // "abc", and other addresses give nothing.
    const [, chatId] = /chats\/([^/]+)\/messages/.exec(request.url()) ?? [];
    if (chatId) openedChats.push(chatId);
  });
  await page.goto(service.origin);
  await page.getByRole('heading', { name: 'Поход' }).waitFor();
  await page.locator('main').getByText('выходим в шесть').waitFor();
  // The right heading at the end would not show a detour; the requests do, had the newer chat been
  // loaded first.
  expect(openedChats).not.toContain(notesId);
  // The service keeps the trace of the click up to its end.
  for (const stage of ['HISTORY_MUTATION', 'MESSAGE_JUMP_COMPLETED', 'TARGET_ACK_RESULT']) {
    const traced = () =>
      service.service.database.get('SELECT 1 FROM pushTraces WHERE event LIKE ?', `%${stage}%`);
    await expect.poll(traced, { message: stage }).toBeTruthy();
  }

  await page.evaluate(() => {
    // Leads to the settings through the address, with a new id for each intent.
    const target = JSON.stringify({ kind: 'settings', intentId: crypto.randomUUID() });
    location.assign(`/?pushTarget=${encodeURIComponent(target)}`);
  });
  await page.getByRole('button', { name: 'Проверить уведомления' }).click();
  await expect.poll(() => shown(page)).toEqual(['Nadri: Уведомления работают.']);
  await page.keyboard.press('Escape');
  await signOut(page);
  await page.getByLabel('Электронная почта').waitFor();
  expect(await shown(page)).toEqual([]);
  // Counted at the sender, so a push that goes out but shows nothing in the browser would be
  // noticed too.
  const { sent } = pushes;
  await write();
  expect(pushes.sent).toBe(sent);
});

it('keeps nothing for whoever uses the browser next, however the session ended', async () => {
  const group = { title: 'Поход', participantIds: [anna.id] };
  const { chatId } = (await boris.post('/chats/group', group)).body;
  const write = () => boris.post(`/chats/${chatId}/messages`, { text: 'секрет' });
  // Counts what the application has stored about notifications, which `shown` cannot tell. The
  // page has to be on the service's origin, since the database belongs to it.
  const records = () =>
    page.evaluate(
      () =>
        new Promise((resolve) => {
          const opening = indexedDB.open('nadri-push-meta');
          opening.onsuccess = () => {
            const { result } = opening;
            const count = result.transaction('notifications').objectStore('notifications').count();
            count.onsuccess = () => {
              // A connection left open would hold up whoever wants to upgrade or delete the
              // database.
              result.close();
              resolve(count.result);
            };
          };
        }),
    );
  const page = await enable(anna);
  await page.goto('about:blank');
  await hasLeft();
  await write();
  // A document of the same origin in which the application does not run: the notifications can be
  // read from here, and no page code withdraws them.
  await page.goto(`${service.origin}/manifest.webmanifest`);
  await expect.poll(() => shown(page)).toHaveLength(1);

  // A lost laptop: the account signs out everywhere from another device.
  await anna.post('/auth/logout-all');
  const sent = pushes.sent;
  await write();
  expect(pushes.sent).toBe(sent);
  // Boris is in the same group, but the notification was not his: he starts with his latest chat.
  const notes = (await boris.post('/chats/group', { title: 'Заметки', participantIds: [] })).body.chatId;
  await boris.post(`/chats/${notes}/messages`, { text: 'купить верёвку' });
  await page.goto(service.origin);
  await logIn(page, boris.email, PASSWORD);
  await keepRecoverySet(page);
  await expect.poll(() => shown(page)).toEqual([]);
  await expect.poll(records).toBe(0);
  await page.getByRole('heading', { name: 'Заметки' }).waitFor();
});

it('ends the notifications of whoever closes the tab while signing out without a connection', async () => {
  const { page, trip } = await openNotes();
  await boris.post(`/chats/${trip}/messages`, { text: 'выходим в шесть' });
  await expect.poll(() => shown(page)).toHaveLength(1);
  const worker = context.serviceWorkers()[0]!;
  // The played subscriptions reach pages but not the worker, so it gets one of its own, whose end
  // leaves a mark that can be read later.
  await worker.evaluate(`PushManager.prototype.getSubscription = async () => ({
    unsubscribe: async () => { self.isUnsubscribed = true; },
  })`);
  // The sign-out is refused by the service as well, so the session does not end there at once.
  service.faults?.add({ method: 'POST', path: '/auth/logout-session', status: 503 });
  // The last words are held up, and the tab is closed meanwhile.
  await page.route('**/crypto/**', () => {});
  await signOut(page);
  await page.close();
  // With the page closed and the service refusing, it is left to the worker to give up the
  // subscription and to clear what is shown.
  await expect.poll(() => worker.evaluate('self.isUnsubscribed')).toBe(true);
  await expect.poll(() => worker.evaluate('registration.getNotifications()')).toEqual([]);
});
