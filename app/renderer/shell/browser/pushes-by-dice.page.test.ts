/*
 * Plays 320 games in which two people share a browser, then checks that notifications reach only
 * the one signed in. play takes 25 random steps, brings the browser back to a working state and
 * signs in the second person. The test looks first at what is still shown, then at what new
 * messages bring up. Each failure names its seed and the steps taken.
 */
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { playDice } from '../../testing/play-dice';
import { playedDatabase } from './testing/played-browser';
import { type Person, SharedBrowser } from './testing/shared-browser';

vi.mock('../../platform/browser/push/push-database', () => ({
  openPushMetaDatabase: async () => playedDatabase,
}));

// Loaded while the timers are still real, before beforeEach replaces them.
beforeAll(() => vi.importActual('../../web/service-worker/notifications'));
beforeEach(() => {
  vi.useFakeTimers();
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const NIGHT_MS = 8 * 3_600_000;
/**
 * Added to the 16 step names when a step is drawn: write then fills 5 of 26 places, signIn 4, and
 * sleep 1.
 */
const OFTEN = [
  'write',
  'write',
  'write',
  'write',
  'signIn',
  'signIn',
  'signIn',
  'turnOn',
  'turnOn',
  'openPage',
];

/** Two people who share a browser do what they might, as the dice fall. */
async function play(seed: number) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const played = new SharedBrowser(roll);
  const { browser, people } = played;
  const steps: Record<string, (person: Person) => unknown> = {
    write: (person) => played.write(person),
    readElsewhere: (person) => played.readElsewhere(person),
    read: () => played.read(),
    lookAway: () => played.lookAway(),
    click: () => browser.click(),
    signIn: (person) => played.signIn(person),
    signOut: () => played.signOut(),
    endSession: () => played.endSession(),
    turnOn: () => played.set((webPush, client) => webPush.enable(client)),
    turnOff: () => played.set((webPush, client) => webPush.disable(client)),
    choose: () =>
      played.set((webPush, client) => webPush.updatePreferences(client, { messagesEnabled: roll(2) === 1 })),
    changePermission: () => browser.setPermission(browser.permission === 'granted' ? 'denied' : 'granted'),
    changeNetwork: () => played.changeNetwork(),
    closePage: () => played.closePage(),
    openPage: () => played.openPage(),
    // Moves the clock without running the timers in between, as when a machine sleeps.
    sleep: () => vi.setSystemTime(Date.now() + NIGHT_MS),
  };
  const done: string[] = [];
  const take = async (name: string, person: Person, ms: number) => {
    done.push(`${name} ${person.id[0]} ${ms}`);
    // Not awaited, so with a pause of 0 or 60 ms the next step can begin while this one is under
    // way.
    void steps[name]!(person);
    await pause(ms);
  };
  await take('signIn', people[0], 5_000);
  await take('turnOn', people[0], 10_000);
  for (let count = 0; count < 25; count += 1) {
    await take(any([...Object.keys(steps), ...OFTEN]), any(people), any([0, 60, 700, 3_000, 20_000]));
  }
  // Whatever the dice left behind, the end begins with a network, a permission and an open page.
  if (browser.isCut) played.changeNetwork();
  browser.setPermission('granted');
  played.openPage();
  await pause(60_000);
  played.signIn(people[1]);
  const isTurnedOn = roll(2) === 1;
  // After 60 ms turning on may still be running when the refresh below starts.
  if (isTurnedOn) await take('turnOn', people[1], any([60, 700, 60_000]));
  // The user comes back, and looks into the settings.
  browser.focus();
  played.set((webPush, client) => webPush.refresh(client));
  await pause(60_000);
  return { done, played, isTurnedOn };
}

test('notifies whoever is signed in of what they have not read, if the settings say so, and nobody else', async () => {
  for (let seed = 1; seed <= 320; seed += 1) {
    const { done, played, isTurnedOn } = await play(seed);
    const { browser, people, session, leaks, webPush } = played;
    const { owner } = session!;
    const shown = () => browser.notifications.map(({ tag }) => tag);
    // Wrong is a notification for the other person, or one for the owner with nothing unread.
    const wrong = shown().filter((id) => id !== owner.id || owner.unreadCount === 0);
    // The seed and the steps stand on both sides, so they cannot differ but are printed with a
    // failure.
    expect({ seed, done, leaks, wrong }).toEqual({ seed, done, leaks: [], wrong: [] });

    played.lookAway();
    for (const notification of browser.notifications) notification.close();
    // Both are written to, though only the owner may be notified.
    for (const person of people) played.write(person);
    await pause(60_000);
    const { verification, subscription } = webPush.state.getState();
    if (isTurnedOn) expect({ seed, done, verification }).toEqual({ seed, done, verification: 'active' });
    // Of an unverified one the settings say that it may be so, or not.
    if (verification !== 'unverified') {
      // Active with messages switched off must show nothing, just as a subscription that is not
      // active must.
      const isOn = verification === 'active' && subscription?.messagesEnabled;
      expect({ seed, done, shown: shown() }).toEqual({ seed, done, shown: isOn ? [owner.id] : [] });
    }
    played.closePage();
  }
});
