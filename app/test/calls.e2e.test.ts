/*
 * Runs two installations of the application, Anna's and Boris's, against one local service and
 * makes real audio calls between them. Everything is set up once and shared, so a test has to
 * leave both sides without a call: expectEnd waits for that, and talk relies on it. Sound is
 * judged by helpers that need the WATCH_MEDIA script in the page. The last test replaces the
 * service under the running applications, on the same port and data.
 */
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
import { afterAll, beforeAll, expect, it } from 'vitest';
import {
  expectShown,
  Installation,
  keepRecoverySet,
  logIn,
  type RunningApplication,
  signOut,
  waitUntil,
  workspaceMenu,
} from './support/application';
import { expectSilence, expectSound, openCaptures, WATCH_MEDIA } from './support/heard';
import { playRoom } from './support/room-playback';

/**
 * Used for both the key binding and the simulated key presses, which must agree.
 */
const F5 = 63;

const installations = [new Installation(), new Installation()];
const dataFolder = mkdtempSync(join(tmpdir(), 'nadri-service-'));
let service: LocalService;
let people: People<'anna' | 'boris'>;
let application: RunningApplication;
let anna: Page;
let boris: Page;

beforeAll(async () => {
  service = await startLocalService({ dataFolder, port: 0, faults: true });
  people = await signUp(service, { anna: PEOPLE.anna, boris: PEOPLE.boris });
  // The direct chat exists before the applications start, so Anna can open it from her list at the
  // end of this set-up.
  await people.anna('POST', '/chats/direct/enroll', { participantUserId: people.ids.boris });
  const [first, second] = await Promise.all([
    open(installations[0]!, 'anna'),
    open(installations[1]!, 'boris'),
  ]);
  // Anna's application is kept as a whole, since the push-to-talk test needs its api and pressKey
  // besides the page.
  application = first;
  anna = first.page;
  boris = second.page;
  await anna
    .getByRole('button', { name: /^Борис/ })
    .first()
    .click();
});
afterAll(async () => {
  await Promise.all(installations.map((installation) => installation.remove()));
  await service.close();
  rmSync(dataFolder, { recursive: true, force: true });
});

async function signIn(page: Page, name: 'anna' | 'boris'): Promise<void> {
  await logIn(page, emailOf(name), DEMONSTRATION_PASSWORD);
}

async function open(installation: Installation, name: 'anna' | 'boris'): Promise<RunningApplication> {
  const application = await installation.start({ environment: { NADRI_API_ORIGIN: service.origin } });
  const { page } = application;
  // An init script takes effect from the next load of the page, so the reload must follow it, and
  // both come before the sign-in.
  await page.addInitScript(WATCH_MEDIA);
  await application.reload();
  await signIn(page, name);
  await keepRecoverySet(page);
  return application;
}

/** The answer lets that part of what the page sends and receives get lost. Only later calls are concerned. */
async function mediaLoss(page: Page): Promise<(percent: number) => Promise<unknown>> {
  const devTools = await page.context().newCDPSession(page);
  // A throughput of -1 means no limit, so the loss of packets is what the callers vary.
  const conditions = { offline: false, latency: 1, downloadThroughput: -1, uploadThroughput: -1 };
  const lose = (packetLoss: number) =>
    devTools.send('Network.emulateNetworkConditions', { ...conditions, packetLoss });
  // Emulation is switched on with no loss before a call begins, so that this call can be disturbed
  // later.
  await lose(0);
  return lose;
}

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
const callWindow = (page: Page) => page.getByRole('dialog');

/** How the call ended is shown for a few seconds, in which neither side can be called again. */
async function expectEnd(texts: [Page, string][], end: () => Promise<unknown>): Promise<void> {
  // The action is handed over uncalled, which lets expectShown watch for the texts before they can
  // appear; they are gone again after a few seconds.
  await expectShown(texts, end, '[role=dialog]');
  // Both sides are checked even if a text is expected on one. The next call needs both windows
  // closed, and a microphone that stays open would spoil later counts.
  for (const page of [anna, boris]) {
    await callWindow(page).waitFor({ state: 'detached' });
    await expect.poll(() => openCaptures(page)).toBe(0);
  }
}

const hangUp = () => button(boris, 'Завершить звонок').click();

/**
 * Returns when both sides show the timer, which means that the call is established and not merely
 * accepted by Boris.
 */
async function talk(): Promise<void> {
  await button(anna, 'Начать аудиозвонок').click();
  await button(boris, 'Принять звонок').click();
  await Promise.all([anna, boris].map((page) => page.getByRole('timer').waitFor()));
}

/** Whether a click reaches the button at the moment when it appears. */
const takesClickAtOnce = (page: Page, name: string): Promise<boolean> =>
  page.evaluate(`new Promise((resolve) => {
    new MutationObserver((_, observer) => {
      const button = document.querySelector('[aria-label="${name}"]');
      if (!button) return;
      observer.disconnect();
      const { x, y, width, height } = button.getBoundingClientRect();
      resolve(button.contains(document.elementFromPoint(x + width / 2, y + height / 2)));
    }).observe(document.body, { childList: true, subtree: true });
  })`);

it('lets no second click reach what the window shows after the first', async () => {
  // Started before the call and not awaited, because the observer has to be in place when the
  // button appears. It tests the middle of the button: at x 100 with a width of 40 that is 120.
  // The answer is false if another element lies on top there.
  const takesClick = takesClickAtOnce(boris, 'Завершить звонок');
  await talk();
  expect(await takesClick).toBe(false);
  await expectEnd([[anna, 'Аудиозвонок завершён']], hangUp);
});

it('lets two people hear each other, also after the service was away, until one hangs up', async () => {
  await talk();
  await Promise.all([anna, boris].map(expectSound));

  await anna.getByRole('combobox', { name: 'Микрофон' }).click();
  await anna.getByRole('option', { name: /Fake/ }).last().click();
  await waitUntil('the chosen microphone is open', () =>
    anna.evaluate(
      "captures.at(-1).readyState === 'live' && captures.at(-1).getSettings().deviceId !== 'default'",
    ),
  );
  // Checked after the new microphone is live, since a count of 1 would also be true before the
  // change. Together the two checks show that one capture has replaced the other.
  await waitUntil('the other one is closed', async () => (await openCaptures(anna)) === 1);
  await expectSound(boris);

  // The call must outlive the loss of both connections to the service: the timer and the sound are
  // expected again without a new call.
  await fetch(`${service.origin}/faults/cut-connections`, { method: 'POST' });
  await Promise.all([anna, boris].map((page) => page.getByRole('timer').waitFor()));
  await Promise.all([anna, boris].map(expectSound));
  // The return type makes each entry a pair. Without it TypeScript would infer an array of mixed
  // elements, which expectEnd does not take.
  const texts = [anna, boris].map((page): [Page, string] => [page, 'Аудиозвонок завершён']);
  await expectEnd(texts, hangUp);
});

it('lets the user be heard only while the key is held, whatever window has the focus', async () => {
  await talk();
  await application.api('setKeybinding', 'push-to-talk', { kind: 'keyboard', keycode: F5, modifiers: [] });
  await application.api('setMicrophoneActivationMode', 'push-to-talk');
  // Silence is expected before the first key press, so the changed mode alone must already mute
  // Anna.
  await expectSilence(boris);
  // The key goes to the application and not to the page, so the test does not depend on which
  // window has the focus.
  application.pressKey(F5, 'keydown');
  await expectSound(boris);
  application.pressKey(F5, 'keyup');
  await expectSilence(boris);
  // The setting belongs to the shared application. Left at push-to-talk, it would keep Anna silent
  // in the later tests that expect to hear her.
  await application.api('setMicrophoneActivationMode', 'automatic');
  await expectEnd([[anna, 'Аудиозвонок завершён']], hangUp);
});

it('lets somebody accept a call whose window still shows the meeting that they have left', async () => {
  await button(boris, 'Создать чат или встречу').click();
  await boris.getByRole('menuitem', { name: 'Создать встречу' }).click();
  await button(boris, 'Создать встречу').click();
  await button(boris, 'Войти во встречу').click();
  await button(boris, 'Выйти из встречи').waitFor();
  await button(anna, 'Начать аудиозвонок').click();
  await boris.getByText('Сначала закройте встречу, чтобы принять звонок').waitFor();
  // The call window is put aside to reach the meeting's own button. After leaving, Boris accepts
  // without closing what the meeting still shows.
  await button(boris, 'Свернуть окно звонка').click();
  await button(boris, 'Выйти из встречи').click();
  await button(boris, 'Принять звонок').click();
  await Promise.all([anna, boris].map((page) => page.getByRole('timer').waitFor()));
  await expectEnd([[anna, 'Аудиозвонок завершён']], hangUp);
});

it('finds a new way for the sound when the old one is lost', async () => {
  // Prepared before talk, because conditions set during a call would not reach it.
  const lose = await mediaLoss(anna);
  await talk();
  // Losing everything on Anna's side stops both directions, so both windows must say that they are
  // connecting. The call itself has to survive until the loss is back at 0.
  await lose(100);
  await Promise.all([anna, boris].map((page) => callWindow(page).getByText('Соединение…').waitFor()));
  await lose(0);
  await Promise.all([anna, boris].map((page) => page.getByRole('timer').waitFor()));
  await Promise.all([anna, boris].map(expectSound));
  await expectEnd([[anna, 'Аудиозвонок завершён']], hangUp);
});

it('makes a participant of a room louder as soon as something is heard', async () => {
  // The whole list is compared, so a missing, additional or misplaced event fails. The fallback
  // starts after the timeout, and the enhanced playback follows once the participant speaks.
  expect(await playRoom(anna)).toEqual([
    'remote_track_subscribed',
    'remote_track_native_started',
    'remote_track_enhanced_signal_timeout',
    'remote_track_fallback_started',
    'speaks',
    'remote_track_enhanced_started',
    'back to 80 %',
    'remote_track_cleanup',
  ]);
});

it('ends a call that is declined, given up or left by signing out on both sides', async () => {
  await button(anna, 'Начать аудиозвонок').click();
  await expectEnd(
    [
      [anna, 'Аудиозвонок отклонён'],
      [boris, 'Аудиозвонок отклонён'],
    ],
    () => button(boris, 'Отклонить звонок').click(),
  );

  await button(anna, 'Начать аудиозвонок').click();
  // The call must have reached Boris before Anna gives it up, or he would have no missed call to
  // be told about.
  await button(boris, 'Принять звонок').waitFor();
  await expectEnd(
    [
      [anna, 'Аудиозвонок отменён'],
      [boris, 'Пропущенный аудиозвонок'],
    ],
    () => button(anna, 'Отменить звонок').click(),
  );

  await button(anna, 'Начать аудиозвонок').click();
  await button(boris, 'Принять звонок').waitFor();
  await button(anna, 'Свернуть окно звонка').click();
  // Anna's own text is not expected, as she is leaving her account. Her window and microphone are
  // still checked by expectEnd.
  await expectEnd([[boris, 'Пропущенный аудиозвонок']], () => signOut(anna));
  // The following test calls from Anna's page again, so she has to be signed in.
  await signIn(anna, 'anna');
  await workspaceMenu(anna).waitFor();
});

it('ends a call that the service has lost, with the true reason on both sides', async () => {
  await talk();
  // Read while the service runs, because the applications keep the origin they were started with
  // and the new service has to answer there.
  const port = Number(new URL(service.origin).port);
  const texts = [anna, boris].map((page): [Page, string] => [page, 'Аудиозвонок прерван']);
  await expectEnd(texts, async () => {
    await service.close();
    // The same data folder keeps the accounts and the chat. The shared variable is replaced too,
    // so the clean-up closes the service that is running then.
    service = await startLocalService({ dataFolder, port, faults: true });
  });
});
