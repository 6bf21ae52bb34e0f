/*
 * Drives the real application as Anna against a local service, while Boris acts on that service
 * directly through its requests. The hooks give every test a new installation, data folder and
 * service in module variables, which the helpers read. A test founds its groups first, then starts
 * the application with the service's origin and signs in. From there it checks which chat is open
 * and where the keyboard focus is.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type LocalService, startLocalService } from '@nadri/local-service';
import { PEOPLE } from '@nadri/local-service/demonstration/conversations';
import {
  DEMONSTRATION_PASSWORD,
  emailOf,
  type People,
  signUp,
} from '@nadri/local-service/demonstration/players';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import {
  Installation,
  keepRecoverySet,
  logIn,
  type RunningApplication,
  waitUntil,
} from './support/application';

/**
 * Assigned anew before each test, so the helpers below work only from inside a running test.
 */
let installation: Installation;
let dataFolder: string;
let service: LocalService;
let people: People<'anna' | 'boris'>;

beforeEach(async () => {
  installation = new Installation();
  dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
  // Port 0 asks for any free port, which is why the tests take the address from `service.origin`.
  service = await startLocalService({ dataFolder, port: 0 });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  // Each adds the other, which has to wait for the ids that the sign-up returns.
  await people.anna('POST', `/contacts/${people.ids.boris}`);
  await people.boris('POST', `/contacts/${people.ids.anna}`);
});
// The application goes first, while its service still answers, and the folder goes last, once the
// service has let go of it.
afterEach(async () => {
  await installation.remove();
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

/**
 * Boris founds the group, so that Anna, who sits at the screen, gets it as a participant.
 */
async function foundGroup(title: string): Promise<string> {
  const participantIds = [people.ids.anna];
  const group = await people.boris('POST', '/chats/group', {
    title,
    participantIds,
    cryptoMode: 'legacy_plain',
  });
  return group.chatId;
}

/**
 * A new id for each call keeps two messages with the same text apart.
 */
const write = (chatId: string, text: string) =>
  people.boris('POST', `/chats/${chatId}/messages`, { text, clientMessageId: randomUUID() });

async function signIn(page: Page): Promise<void> {
  await logIn(page, emailOf('anna'), DEMONSTRATION_PASSWORD);
  await keepRecoverySet(page);
}

/**
 * A heading counts once it is visible, and a part of its text is enough to match.
 */
const openChat = (page: Page, title: string) => page.getByRole('heading', { name: title }).waitFor();

/**
 * The second callback runs one frame after the first, so whatever the page had put off until its
 * next frame has happened by then.
 */
const nextFrames = (page: Page) =>
  page.evaluate('new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))');

async function clickNotification(application: RunningApplication, text: string): Promise<void> {
  const index = await waitUntil('the message is notified', async () => {
    const { notifications } = await application.report();
    const at = notifications.findIndex(({ body }) => body.includes(text));
    // Wrapped in an object because a bare index of 0 would be as falsy as the `false` for "not
    // there yet".
    return at >= 0 && { at };
  });
  application.play({ clickNotification: index.at });
}

// The link is given at the start, when nobody is signed in, and has to be kept until the sign-in
// is complete.
it('follows a link from before the sign-in, then a notification, and leaves a chat that is gone', async () => {
  const work = await foundGroup('Работа');
  const application = await installation.start({
    args: ['nadri://user/boris'],
    environment: { NADRI_API_ORIGIN: service.origin },
  });
  const { page } = application;
  await signIn(page);
  await openChat(page, 'Борис Громов');

  await write(work, 'Сборка готова');
  // The count shows that the message arrived while another chat was open.
  await page.getByRole('button', { name: 'Работа, непрочитанных сообщений: 1' }).waitFor();
  await clickNotification(application, 'Сборка готова');
  await openChat(page, 'Работа');

  await people.boris('DELETE', `/chats/${work}`);
  // With the open chat deleted, the one opened before it comes back.
  await openChat(page, 'Борис Громов');
  // `count()` doesn't wait, so it is asked only after the other chat has appeared.
  expect(await page.getByRole('button', { name: /^Работа/ }).count()).toBe(0);
});

it('keeps the keyboard in a meeting when a notification opens a chat behind it', async () => {
  const work = await foundGroup('Работа');
  await write(work, 'Когда сборка?');
  const application = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  const { page } = application;
  await signIn(page);
  // Exact, since 'Чат' would otherwise also match 'Создать чат или встречу'.
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.getByRole('button', { name: /^Работа/ }).click();
  // A draft with a reply asks for the focus as well.
  await page.getByRole('main').getByText('Когда сборка?').click({ button: 'right' });
  await page.getByRole('menuitem', { name: 'Ответить' }).click();
  await page.getByLabel('Новое сообщение').fill('Сейчас');
  // Another chat is opened so that the notification has to switch back to the one with the draft.
  await foundGroup('Отдых');
  await page.getByRole('button', { name: /^Отдых/ }).click();

  await button('Создать чат или встречу').click();
  await page.getByRole('menuitem', { name: 'Создать встречу' }).click();
  await button('Создать встречу').click();
  await button('Войти во встречу').click();
  await button('Продолжить').click();
  await button('Чат').click();
  // Exact here too: 'Сообщение' is contained in 'Новое сообщение' when case is ignored.
  const hasFocus = (label: string) =>
    page.getByLabel(label, { exact: true }).evaluate((field) => field.matches(':focus'));
  await waitUntil("the meeting's chat has the focus", () => hasFocus('Сообщение'));
  await write(work, 'Сборка готова');
  await clickNotification(application, 'Сборка готова');
  // The chat lies behind the meeting, where a role query finds it only with `includeHidden`. This
  // button proves that the draft with its reply has been opened.
  await page.getByRole('button', { name: 'Отменить ответ', includeHidden: true }).waitFor();
  // Gives a late request for the focus time to act; without it the next check could pass too
  // early.
  await nextFrames(page);
  expect(await hasFocus('Сообщение')).toBe(true);

  // Who leaves the meeting writes in the chat that they have chosen.
  await button('Закрыть').click();
  await waitUntil('the draft has the focus', () => hasFocus('Новое сообщение'));
});

type Point = readonly [number, number];

/** As a finger does on a real touch screen, where the browser may take a movement for scrolling. */
async function touchScreen(page: Page) {
  const session = await page.context().newCDPSession(page);
  await session.send('Emulation.setTouchEmulationEnabled', { enabled: true });
  // The points are the fingers still on the screen, hence the empty list at the end of a touch.
  return (type: 'touchStart' | 'touchMove' | 'touchEnd', touchPoints: { x: number; y: number }[]) =>
    session.send('Input.dispatchTouchEvent', { type, touchPoints });
}

async function tap(page: Page, [x, y]: Point): Promise<void> {
  const touch = await touchScreen(page);
  // Sent together: with a pause between them it would be a long press.
  await Promise.all([touch('touchStart', [{ x, y }]), touch('touchEnd', [])]);
}

async function swipe(page: Page, [fromX, fromY]: Point, [toX, toY]: Point): Promise<void> {
  const touch = await touchScreen(page);
  await touch('touchStart', [{ x: fromX, y: fromY }]);
  // Ten even steps: from x = 6 to 300 the first move goes to 35.4 and the last to exactly 300.
  for (let step = 1; step <= 10; step++) {
    const along = (from: number, to: number) => from + ((to - from) * step) / 10;
    await touch('touchMove', [{ x: along(fromX, toX), y: along(fromY, toY) }]);
  }
  await touch('touchEnd', []);
}

/**
 * Waits two frames first, so that `false` means the focus stayed away and not that it was still on
 * its way.
 */
async function isWriting(page: Page): Promise<boolean> {
  await nextFrames(page);
  return page.getByLabel('Новое сообщение').evaluate((field) => field.matches(':focus'));
}

it('shows the list or the chat where there is no room for both, and takes the focus along', async () => {
  await foundGroup('Работа');
  await foundGroup('Отдых');
  const { page } = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  await signIn(page);
  const entry = page.getByRole('button', { name: /^Работа/ });
  // The keyboard goes on in the list, the mouse leads to the text field.
  await entry.press('Enter');
  await openChat(page, 'Работа');
  expect(await isWriting(page)).toBe(false);
  await page.getByRole('button', { name: /^Отдых/ }).click();
  await openChat(page, 'Отдых');
  await waitUntil('she can write', () => isWriting(page));

  // Too narrow for both, so from here on the list and the chat replace each other.
  await page.setViewportSize({ width: 390, height: 844 });
  await page.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  await entry.press('Enter');
  await openChat(page, 'Работа');
  await entry.waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Вернуться к списку чатов' }).click();
  await waitUntil('the entry has the focus', () => entry.evaluate((element) => element.matches(':focus')));

  // The entry has just received the focus, so it is visible and has a box. The tap lands 20 pixels
  // inside its corner.
  const { x, y } = (await entry.boundingBox())!;
  await tap(page, [x + 20, y + 20]);
  await openChat(page, 'Работа');
  expect(await isWriting(page)).toBe(false);
  // Starts 6 pixels from the left edge and drifts only 10 down, which brings the list back.
  await swipe(page, [6, 400], [300, 410]);
  await entry.waitFor();
});
