/*
 * Follows a session through restarts, several tabs, slow answers and changes of account. Tabs of
 * one profile share what the browser keeps, so most tests let one tab sign out or in while a
 * request of another is held back, delayed or refused, and then look at whose e-mail address is
 * shown. Two means are used for this: routes in the browser, which hold a request until the test
 * answers it, and faults in the service, which delay the answer. Every test gets a new service and
 * a new profile. The last tests open an invitation, ask for paths that must not be served, and
 * start the window with damaged answers.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { DeviceRoster } from '@nadri/shared/e2ee/roster-trust';
import type { Page, Route } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { keepRecoverySet, logIn, signOut, waitUntil } from '../support/application';
import { BrowserProfile } from './browser';

let service: LocalService;
let profile: BrowserProfile;

beforeEach(async () => {
  service = await startTestService({
    webFolder: join(import.meta.dirname, '../../dist/web'),
  });
  profile = new BrowserProfile();
});
afterEach(async () => {
  await profile.remove();
  await service.close();
});

/**
 * The sign that somebody is signed in. The exact match keeps longer texts that contain the address
 * from counting.
 */
const accountLine = (page: Page, { email }: TestClient) => page.getByText(email, { exact: true });

it('signs in, is still signed in and the same device after a restart, and forgets the session in all tabs at sign-out', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  let page = (await profile.start()).pages()[0]!;
  await page.goto(service.origin);
  await page.getByRole('button', { name: 'Войти в Nadri' }).waitFor();
  // Nobody was signed in before.
  expect(await page.getByText('Сессия истекла').count()).toBe(0);
  await logIn(page, anna.email, PASSWORD);
  await accountLine(page, anna).waitFor();
  await keepRecoverySet(page);

  // Closing the browser keeps the profile's data, unlike remove, so the next start has to find the
  // session without another logIn.
  await profile.close();
  page = (await profile.start()).pages()[0]!;
  await page.goto(service.origin);
  await accountLine(page, anna).waitFor();
  // One device may appear in several events. Collected in a Set the same id counts once, while a
  // second device made by the restart would give a size of 2.
  const deviceIds = ((await anna.get('/crypto/devices')).body as DeviceRoster).events.map(
    ({ targetDeviceId }) => targetDeviceId,
  );
  expect(new Set(deviceIds).size).toBe(1);

  const otherTab = await page.context().newPage();
  await otherTab.goto(service.origin);
  await accountLine(otherTab, anna).waitFor();
  // The service ends the other tab's connection before this one hears that it is signed out.
  const leaving = new Promise<Route>((resolve) => {
    // The handler is the promise's own resolve, so the request stays unanswered until the test has
    // received it and decides.
    void page.route('**/auth/logout-session', resolve);
  });
  await signOut(page);
  const request = await leaving;
  // The service now carries out the sign-out, but the first tab doesn't get the answer yet. The
  // other tab has to show the sign-in form in the meantime, without complaining of an expired
  // session.
  const response = await request.fetch();
  await otherTab.getByLabel('Электронная почта').waitFor();
  expect(await otherTab.getByText('Сессия истекла').count()).toBe(0);
  // Only now does the first tab learn the result.
  await request.fulfill({ response });
  await page.getByLabel('Электронная почта').waitFor();

  await logIn(page, anna.email, PASSWORD);
  await accountLine(page, anna).waitFor();
  // The last words are held up, and the tab is closed meanwhile.
  await page.route('**/crypto/**', () => {});
  await signOut(page);
  await page.close();
  // The tab that signed out is gone and can't finish anything, so the remaining one has to find no
  // session by itself.
  await otherTab.reload();
  await otherTab.getByLabel('Электронная почта').waitFor();
  expect(await accountLine(otherTab, anna).count()).toBe(0);
});

it.each<[string, (page: Page) => Promise<unknown>]>([
  ['loads the page again', (page) => page.reload()],
  ['goes to another page', (page) => page.goto(`${service.origin}/legal/terms`)],
])('signs out whoever %s while the service is asked', async (_, leave) => {
  const anna = await TestClient.register(service.origin, 'Анна');
  const page = (await profile.start()).pages()[0]!;
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  // Three seconds leave time to move on while the request is under way, and three times covers
  // repeated requests.
  service.faults!.add({ path: '/auth/logout-session', delayMs: 3_000, times: 3 });
  // Begun before the sign-out, since a request sent earlier than the waiting starts would be
  // missed.
  const asked = page.waitForRequest('**/auth/logout-session');
  await signOut(page);
  await asked;
  await leave(page);
  await page.goto(service.origin);
  // Waits for either outcome first. On a page still loading, the count below would be 0 whatever
  // happened.
  await accountLine(page, anna).or(page.getByLabel('Электронная почта')).first().waitFor();
  expect(await accountLine(page, anna).count()).toBe(0);
});

// Each case has a name, the moment to wait for, and whether the tab is closed then. For the first,
// waiting means only that the route is set up; its handler does nothing, so the requests hang.
it.each<[string, (page: Page) => Promise<unknown>, boolean]>([
  ['closed the tab while the last words were held up', (page) => page.route('**/crypto/**', () => {}), true],
  [
    'closed the tab while the service was asked',
    (page) => page.waitForRequest('**/auth/logout-session'),
    true,
  ],
  ['left the tab open', (page) => page.waitForRequest('**/auth/logout-session'), false],
])(
  'keeps the next user signed in, however late the service ends the session of whoever %s',
  async (_, reach, isClosed) => {
    const [anna, boris] = await Promise.all([
      TestClient.register(service.origin, 'Анна'),
      TestClient.register(service.origin, 'Борис'),
    ]);
    const context = await profile.start();
    const annasTab = context.pages()[0]!;
    await annasTab.goto(service.origin);
    await logIn(annasTab, anna.email, PASSWORD);
    await keepRecoverySet(annasTab);
    // The same number is used for the waiting below. The request is delayed from the moment it
    // reaches the service, so a full delay counted after the next sign-in surely outlasts it.
    const delayMs = 8_000;
    service.faults!.add({ path: '/auth/logout-session', delayMs, times: 3 });
    // Started before signing out, and awaited after it, so that neither the route nor the request
    // comes too late.
    const reached = reach(annasTab);
    await signOut(annasTab);
    await reached;
    // Opened before the first tab is closed, so that the browser always has a tab left.
    const page = await context.newPage();
    if (isClosed) await annasTab.close();

    await page.goto(service.origin);
    await logIn(page, boris.email, PASSWORD);
    await accountLine(page, boris).waitFor();
    await new Promise((resolve) => setTimeout(resolve, delayMs));
    // A page already open might go on showing the account; loading it again asks for the session
    // anew.
    await page.reload();
    await accountLine(page, boris).waitFor();
  },
);

it('belongs to the account that signed in last, whatever another tab still waits for', async () => {
  const [anna, boris] = await Promise.all([
    TestClient.register(service.origin, 'Анна'),
    TestClient.register(service.origin, 'Борис'),
  ]);
  const context = await profile.start();
  const [annasTab, borisTab] = [context.pages()[0]!, await context.newPage()];
  await Promise.all([annasTab, borisTab].map((page) => page.goto(service.origin)));
  const held = new Promise<Route>((resolve) => {
    // Takes a single request for the list itself: "/chats" and "/chats?limit=5" match, "/chats/7"
    // doesn't.
    void annasTab.route(/\/chats(?:\?.*)?$/, resolve, { times: 1 });
  });
  await logIn(annasTab, anna.email, PASSWORD);
  await accountLine(annasTab, anna).waitFor();
  const request = await held;
  await logIn(borisTab, boris.email, PASSWORD);
  await accountLine(borisTab, boris).waitFor();
  // The other tab's sign-in has to send this one back to the form although its request is still
  // open.
  await annasTab.getByLabel('Электронная почта').waitFor();

  const refreshes: string[] = [];
  // Listens only from here on, so that what the tab asked for earlier doesn't count.
  annasTab.on('request', (sent) => refreshes.push(new URL(sent.url()).pathname));
  // A late refusal for Anna reaches a tab whose browser now holds the session of Boris. Trying to
  // renew the session in answer would show up in the list.
  await request.fulfill({ status: 401, json: { statusCode: 401 } });
  await borisTab.reload();
  await accountLine(borisTab, boris).waitFor();
  expect(refreshes).not.toContain('/auth/refresh');
});

it('posts nothing of Anna in the name of Boris, who has signed in while her tab was asleep', async () => {
  const [anna, boris] = await Promise.all([
    TestClient.register(service.origin, 'Анна'),
    TestClient.register(service.origin, 'Борис'),
  ]);
  // In this mode the service's answer has the text in plain form, which the last check compares.
  const group = { title: 'Поход', participantIds: [boris.id], cryptoMode: 'legacy_plain' };
  const { chatId } = (await anna.post('/chats/group', group)).body;
  const context = await profile.start();
  const [annasTab, borisTab] = [context.pages()[0]!, await context.newPage()];
  // A sleeping tab is told nothing: its next token is that of Boris.
  await annasTab.addInitScript("addEventListener('storage', (event) => event.stopImmediatePropagation())");
  await borisTab.goto(service.origin);
  // Opened after the script was added, so its listener is registered ahead of the page's own and
  // can keep the event from them.
  await annasTab.goto(service.origin);
  await logIn(annasTab, anna.email, PASSWORD);
  await keepRecoverySet(annasTab);
  await annasTab.getByRole('button', { name: /^Поход/ }).click();
  const sending = `**/chats/${chatId}/messages`;
  // The message can't leave, so it stays waiting in the tab and is still shown in the chat.
  await annasTab.route(sending, (route) => route.abort());
  await annasTab.getByPlaceholder('Введите сообщение').fill('Это пишет Анна');
  await annasTab.getByRole('button', { name: 'Отправить сообщение' }).click();
  await annasTab.locator('main').getByText('Это пишет Анна').waitFor();

  await logIn(borisTab, boris.email, PASSWORD);
  await keepRecoverySet(borisTab);
  // The way has to be free before the event below makes the tab try again.
  await annasTab.unroute(sending);
  await annasTab.evaluate("dispatchEvent(new Event('online'))");
  // On waking the tab has to turn to the account that is signed in now, instead of sending under
  // it.
  await accountLine(annasTab, boris).waitFor();
  expect(await accountLine(borisTab, boris).isVisible()).toBe(true);

  await signOut(borisTab);
  await logIn(borisTab, anna.email, PASSWORD);
  // Nothing is sent until Anna is back, in the other tab. An empty list gives undefined, and the
  // asking goes on.
  const message = await waitUntil('the message is sent', async () => {
    const { messages } = (await boris.get(`/chats/${chatId}/messages`)).body;
    return messages[0];
  });
  // The sender's id is what matters: the text alone would also be right if Boris had sent it.
  expect(message).toMatchObject({ text: 'Это пишет Анна', senderId: anna.id });
});

it('opens the page of an invitation in the browser, also for somebody who has to sign in first', async () => {
  const [anna, boris] = await Promise.all([
    TestClient.register(service.origin, 'Анна'),
    TestClient.register(service.origin, 'Борис'),
  ]);
  const { chatId } = (await boris.post('/chats/group', { title: 'Поход', participantIds: [] })).body;
  const { token } = (await boris.post(`/chats/${chatId}/invites`)).body.invite;
  const page = (await profile.start()).pages()[0]!;
  // Nobody is signed in yet, so the invitation has to survive the sign-in form.
  await page.goto(`${service.origin}/invite/${token}`);
  await page.getByRole('link', { name: 'Открыть в браузере' }).click();
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('button', { name: 'Присоединиться к чату' }).click();
  await page.getByRole('button', { name: 'Открыть информацию о группе' }).waitFor();
  // Once used, the invitation must be gone from the address.
  expect(new URL(page.url()).searchParams.has('invite')).toBe(false);
});

it('serves nothing but the pages, and no page inside a frame', async () => {
  // An encoded slash isn't decoded when the address is parsed, so "/..%2Fmain.js" reaches the
  // service with its dots.
  const answers = ['/', '/assets/', '/..%2Fmain.js', '/%2e%2e/main.js', '/.env', '/assets/none.js'].map(
    async (path) => (await fetch(service.origin + path)).status,
  );
  expect(await Promise.all(answers)).toEqual([200, 404, 404, 404, 404, 404]);
  const { headers } = await fetch(service.origin);
  expect(headers.get('content-security-policy')).toContain("frame-ancestors 'none'");
});

it('opens a window that works, whatever the service says of one chat and one community, and without emojis', async () => {
  const anna = await TestClient.register(service.origin, 'Анна');
  // Two of each, so that one can be spoiled while the other stays whole.
  for (const title of ['Дача', 'Работа']) await anna.post('/chats/group', { title, participantIds: [] });
  for (const name of ['Причал', 'Маяк']) await anna.post('/communities', { name });
  const page = (await profile.start()).pages()[0]!;
  // Keeps the id and replaces every other value: { id: 7, title: 'Дача' } becomes { id: 7, title:
  // {} }.
  const spoil = (entry: object) =>
    Object.fromEntries(Object.entries(entry).map(([name, value]) => [name, name === 'id' ? value : {}]));
  // The port directly before the name limits this to the two lists themselves; addresses below
  // them pass untouched.
  await page.route(/:\d+\/(?:chats|communities)$/, async (route) => {
    const response = await route.fetch();
    const answer = Object.entries<object[]>(await response.json());
    // Only the first entry of each list is spoiled, which needs at least one entry. Whatever isn't
    // a list is passed on as it is.
    const json = answer.map(([name, list]) => [
      name,
      Array.isArray(list) ? list.with(0, spoil(list[0]!)) : list,
    ]);
    await route.fulfill({ response, json: Object.fromEntries(json) });
  });
  // A private window may have no service worker, which would keep the page's files.
  await page.addInitScript('delete Navigator.prototype.serviceWorker');
  await page.route(/emoji-picker/, (route) => route.abort());
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  // Which chat comes first is up to the service, so either title will do. The spoiled one has lost
  // its title, which leaves a single match to click.
  await page
    .getByRole('navigation', { name: 'Чаты' })
    .getByText(/Дача|Работа/)
    .click();
  await page.getByRole('button', { name: 'Открыть информацию о группе' }).waitFor();
  const field = page.getByPlaceholder('Введите сообщение');
  await field.fill('Привет');
  await page.getByRole('button', { name: 'Открыть выбор эмодзи' }).click();
  const picker = page.getByRole('dialog', { name: 'Выбор эмодзи' });
  const retry = picker.getByRole('button', { name: 'Повторить' });
  await retry.waitFor();
  // The button has to work without loading the page again, now that the files can be had.
  await page.unroute(/emoji-picker/);
  await retry.click();
  await picker.getByText('😀').first().click();
  // The emoji joins the text already in the field and doesn't replace it.
  expect(await field.inputValue()).toBe('Привет😀');
  await page.getByRole('button', { name: /^Открыть голосовые пространства/ }).click();
  await page.getByRole('button', { name: /^Открыть сообщество (?:Причал|Маяк)/ }).waitFor();
});
