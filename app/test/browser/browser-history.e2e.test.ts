/*
 * Walks the built web application in a real browser and checks where each step back leads. Opening
 * a chat, a dialog, settings or a picture puts a numbered step into the browser's history, and
 * `steps` reads that number from the history state. The tests compare it with what is on the
 * screen after the browser's back, the application's own buttons, a swipe or Escape. Some hold
 * back an answer of the service to see that a late one doesn't upset the order. Service, profile
 * and accounts are made anew for each test, so no history or saved session carries over.
 */
import { join } from 'node:path';
import type { LocalService } from '@nadri/local-service';
import { paintLandscape } from '@nadri/local-service/demonstration/pictures';
import { PASSWORD, startTestService, TestClient } from '@nadri/local-service/testing/client';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { keepRecoverySet, logIn, workspaceMenu } from '../support/application';
import { BrowserProfile } from './browser';

/**
 * The narrow sizes show the list and the chat in turn, which makes an open chat a step of its own;
 * in the wide one the test moves from chat to chat.
 */
const PHONE = { width: 390, height: 800 };
const TABLET = { width: 700, height: 800 };
const WIDE = { width: 1280, height: 800 };

let service: LocalService;
let profile: BrowserProfile;
let page: Page;
let anna: TestClient;

// The service must run before anyone can register, and the groups must exist before the page
// loads. They are made one after the other, which leaves «Работа» as the later one.
beforeEach(async () => {
  service = await startTestService({ webFolder: join(import.meta.dirname, '../../dist/web') });
  profile = new BrowserProfile();
  anna = await TestClient.register(service.origin, 'Анна');
  for (const title of ['Дача', 'Работа']) await anna.post('/chats/group', { title, participantIds: [] });
  // A persistent context opens with a page of its own, so that one is used.
  page = (await profile.start()).pages()[0]!;
});
// The browser goes first, so that no page still talks to the service while it closes.
afterEach(async () => {
  await profile.remove();
  await service.close();
});

/**
 * `entry` finds a chat in the list and `openChat` the header of the chat on display, so waiting
 * for one or the other tells which of the two layers is showing.
 */
const entry = (name: string) =>
  page.getByRole('navigation', { name: 'Чаты' }).getByText(name, { exact: true });
const openChat = (name: string) =>
  page.locator('main').getByRole('button', { name: 'Открыть информацию о группе' }).filter({ hasText: name });
/** How many steps "back" has before it leaves the application. */
const steps = (tab = page) => tab.evaluate(() => history.state?.nadriNavigation?.index);

/** Makes a plain group with one picture in it, and returns its id. */
async function sharePicture(title: string): Promise<string> {
  // In a plain group the client can post the picture and the message as they are, without
  // encrypting anything here.
  const group = { title, participantIds: [], cryptoMode: 'legacy_plain' };
  const { chatId } = (await anna.post('/chats/group', group)).body;
  const view = {
    sky: [80, 120, 180],
    horizon: [250, 200, 160],
    hills: [50, 70, 90],
    sun: [0.5, 0.3],
  } as const;
  const picture = new Uint8Array(paintLandscape(view, { width: 90, height: 60 }));
  const form = new FormData();
  form.append('displayMode', 'media');
  form.append('file', new Blob([picture], { type: 'image/png' }), 'озеро.png');
  // The upload has to come first, because the message refers to the attachment by the id that the
  // service returns.
  const { attachment } = (await anna.post(`/chats/${chatId}/attachments`, form)).body;
  const message = { attachmentIds: [attachment.id], clientMessageId: crypto.randomUUID() };
  await anna.post(`/chats/${chatId}/messages`, message);
  return chatId;
}

/** From the left edge, with a finger whose movement the browser may take for scrolling. */
async function swipeBack(): Promise<void> {
  // The gesture goes through the DevTools protocol, so the browser handles it as real touch input
  // instead of events made by a script in the page.
  const session = await page.context().newCDPSession(page);
  const touch = (type: 'touchStart' | 'touchMove' | 'touchEnd', x?: number) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints: x === undefined ? [] : [{ x, y: 600 }] });
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  await touch('touchStart', 6);
  // Eleven moves from 30 to 270 carry the finger, put down at 6, across more than half of the 390
  // pixels of a phone.
  for (let x = 30; x <= 270; x += 24) await touch('touchMove', x);
  await touch('touchEnd');
  await session.detach();
}

it('leads on a phone from the newest layer to the list, however the user goes back', async () => {
  await page.setViewportSize(PHONE);
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  // The list is the bottom step, number 0. An open chat makes 1, and whatever opens above the chat
  // makes 2.
  await expect.poll(steps).toBe(0);

  await entry('Дача').click();
  await expect.poll(steps).toBe(1);
  // Kept for the second tab below, which opens this chat straight from its address.
  const address = page.url();
  // The browser keeps the history state through a reload, so the information about the group must
  // still come out as step 2 and not start counting anew.
  await page.reload();
  await openChat('Дача').click();
  await expect.poll(steps).toBe(2);
  await page.goBack();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  // The search within a chat is a layer too. It gets number 2 again, because the dialog before it
  // has given its step back.
  await page.getByRole('button', { name: 'Поиск по сообщениям чата' }).click();
  await expect.poll(steps).toBe(2);
  await page.goBack();
  await page.getByRole('search').waitFor({ state: 'detached' });
  await openChat('Дача').waitFor();
  await page.goBack();
  await entry('Работа').waitFor();

  // Settings are step 1 and the sound page is step 2. Going back once shows the list of settings
  // again, and the button for the chats then has to end at 0.
  await page.getByRole('button', { name: 'Открыть настройки' }).click();
  await page.getByRole('button', { name: 'Звук' }).click();
  await expect.poll(steps).toBe(2);
  await page.goBack();
  await page.getByRole('button', { name: 'Приватность' }).waitFor();
  await page.getByRole('button', { name: 'Открыть чаты' }).click();
  await expect.poll(steps).toBe(0);

  // The application's own way back leaves nothing behind that the browser's would have to pass.
  await entry('Работа').click();
  await expect.poll(steps).toBe(1);
  await page.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  await expect.poll(steps).toBe(0);

  // Forward must not bring back the chat that was left with the button: the number stays 0 and the
  // list stays on display.
  await page.goForward();
  await expect.poll(steps).toBe(0);
  await entry('Работа').waitFor();
  const link = await page.context().newPage();
  await link.setViewportSize(PHONE);
  await link.goto(address);
  await link.getByRole('button', { name: 'Открыть информацию о группе' }).waitFor();
  // A tab that starts at a chat's address still counts it as step 1, so that back leads to the
  // list and not out of the application.
  await expect.poll(() => steps(link)).toBe(1);
  await link.goBack();
  await link.getByRole('button', { name: 'Открыть настройки' }).waitFor();

  const lakeId = await sharePicture('Озеро');
  await page.bringToFront();
  await entry('Озеро').click();
  const shared = page.getByRole('button', { name: 'Открыть медиа, файлы и ссылки чата' });
  await shared.click();
  await page.getByRole('dialog').getByRole('button', { name: 'Открыть озеро.png' }).click();
  const picture = page.locator('[data-slot="image-viewer-surface"]');
  await picture.getByAltText('озеро.png').waitFor();
  // Chat, media dialog and viewer make three steps, and the swipe takes away only the topmost,
  // which leaves 2.
  await expect.poll(steps).toBe(3);
  await swipeBack();
  await picture.waitFor({ state: 'detached' });
  await expect.poll(steps).toBe(2);
  // Choosing a tab adds no step: the next swipe closes the whole dialog. Opened again, the dialog
  // still has the files selected.
  await page.getByRole('tab', { name: 'Файлы' }).click();
  await swipeBack();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await shared.click();
  await page.getByRole('tab', { name: 'Файлы', selected: true }).waitFor();

  // The keyboard goes on at the chat that was left, also far down the list. Its ends are always there.
  for (let number = 1; number <= 50; number++) {
    await anna.post('/chats/group', { title: `Чат ${number}`, participantIds: [] });
  }
  await link.bringToFront();
  await link.goto(`${service.origin}/?chat=${lakeId}`);
  await link.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  const focused = () => link.evaluate(() => document.activeElement?.getAttribute('aria-label'));
  // Only the beginning is compared, so the label may say more about the chat after its title.
  await expect.poll(focused).toMatch(/^Озеро/);
});

it('leads from a profile that a link opens late back to the settings under it', async () => {
  await anna.patch('/users/me', { username: 'anna' });
  await page.setViewportSize(PHONE);
  // A promise runs its function at once, so `findUser` is already the real release when the route
  // is set up.
  let findUser = () => {};
  const isFound = new Promise<void>((resolve) => {
    findUser = resolve;
  });
  // The lookup of the user is held until `findUser` is called, which gives the test time to open
  // two layers first. It must be in place before the page loads.
  await page.route('**/users/by-username/*', (route) => isFound.then(() => route.continue()));
  await page.goto(`${service.origin}?user=anna`);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('button', { name: 'Открыть настройки' }).click();
  await page.getByRole('button', { name: 'Звук' }).click();
  findUser();
  await page.getByRole('dialog', { name: 'Профиль пользователя' }).waitFor();
  // Settings 1, sound 2, and the late profile on top of them 3, although the address had asked for
  // it first.
  await expect.poll(steps).toBe(3);
  await page.goBack();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  const isFocused = (name: string) =>
    page.getByRole('button', { name }).evaluate((button) => button.matches(':focus'));
  await expect.poll(() => isFocused('Звук')).toBe(true);
  // One press for each layer that is left, first the sound page and then the settings. The focus
  // has to end on the button that opened them.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  await expect.poll(() => isFocused('Открыть настройки')).toBe(true);
});

it('opens in a narrow window the channel that the address names as soon as a slow service responds', async () => {
  const { community } = (await anna.post('/communities', { name: 'Причал' })).body;
  const boats = { name: 'лодки', type: 'text', categoryId: null, cryptoMode: 'legacy_plain' };
  const { channel } = (await anna.post(`/communities/${community.id}/channels`, boats)).body;
  await page.setViewportSize(PHONE);
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  const savedAccount = () => page.evaluate(() => localStorage.getItem('nadri:offline-account:v1'));
  // The loads below begin while the session can't be renewed, so the account must have been saved
  // locally before them.
  await expect.poll(savedAccount).toBeTruthy();

  for (const size of [PHONE, TABLET]) {
    await page.setViewportSize(size);
    let respond = () => {};
    const isReady = new Promise<void>((resolve) => {
      respond = resolve;
    });
    // The second round adds another route for the same address. Playwright asks the newest one
    // first, so the gate opened in the first round doesn't let the request through.
    await page.route('**/auth/refresh', (route) => isReady.then(() => route.continue()));
    await page.goto(`${service.origin}/?workspace=voice&community=${community.id}&channel=${channel.id}`);
    // Waiting for the failure to show makes sure that the answer comes after a first attempt has
    // been given up.
    await page.getByText('Не удалось загрузить сообщество').waitFor();
    respond();
    await page.getByRole('heading', { name: 'лодки' }).waitFor();
    // The address must still name the channel, and not have been replaced while it couldn't be
    // loaded.
    await expect.poll(() => new URL(page.url()).searchParams.get('channel')).toBe(channel.id);
  }
});

it('leads from a profile back to the search that it was opened from', async () => {
  await TestClient.register(service.origin, 'Борис');
  await page.setViewportSize(PHONE);
  await page.goto(service.origin);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  await page.getByRole('button', { name: 'Создать чат или встречу' }).click();
  await page.getByRole('menuitem', { name: 'Новый личный чат' }).click();
  const search = page.getByRole('dialog', { name: 'Новый личный чат' });
  await search.locator('input').fill('Борис');
  await search.getByRole('button', { name: 'Найти' }).click();
  await search.getByRole('button', { name: 'Открыть профиль Борис' }).click();
  await page.getByRole('dialog', { name: 'Профиль пользователя' }).waitFor();
  // The search is step 1 and the profile step 2. Back must show the search with its results still
  // in place, and back again closes it.
  await expect.poll(steps).toBe(2);
  await page.goBack();
  await search.getByRole('button', { name: 'Открыть профиль Борис' }).waitFor();
  await page.goBack();
  await search.waitFor({ state: 'detached' });
  expect(await steps()).toBe(0);
});

it('leads in a wide window from chat to chat, and past chats that are not the user’s', async () => {
  const boris = await TestClient.register(service.origin, 'Борис');
  // Anna isn't among the participants, so the address below names a chat that she can't open.
  const { body } = await boris.post('/chats/group', { title: 'Чужой', participantIds: [] });
  await page.setViewportSize(WIDE);
  await page.goto(`${service.origin}?chat=${body.chat?.id ?? body.id}`);
  await logIn(page, anna.email, PASSWORD);
  await keepRecoverySet(page);
  // In its place is the first of the user's own.
  await openChat('Работа').waitFor();
  // The address follows a moment later.
  await expect.poll(() => page.url()).not.toContain(body.chat?.id ?? body.id);
  const address = page.url();
  await entry('Дача').click();
  await expect.poll(() => page.url()).not.toBe(address);
  await entry('Работа').click();
  await expect.poll(() => page.url()).toBe(address);
  // The history now holds «Работа», «Дача», «Работа», so back leads to «Дача» and forward to the
  // last one again.
  await page.goBack();
  await openChat('Дача').waitFor();
  await page.goForward();
  await openChat('Работа').waitFor();
  expect(page.url()).toBe(address);

  let sendList = () => {};
  const isSent = new Promise<void>((resolve) => {
    sendList = resolve;
  });
  // Matches only addresses that end in `/chats`, with or without a query: `/chats?limit=5` waits,
  // `/chats/group` passes.
  await page.route(/\/chats(?:\?.*)?$/, (route) => isSent.then(() => route.continue()));
  await page.reload();
  await workspaceMenu(page).waitFor();
  // The user goes back while the list is still on its way. Once it arrives, the chat of the
  // current address must open, not the one that the reload began with.
  await page.goBack();
  sendList();
  await openChat('Дача').waitFor();
});
