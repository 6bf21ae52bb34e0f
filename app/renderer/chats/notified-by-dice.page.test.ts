/*
 * Plays random but repeatable sequences of user actions against two windows of one account and
 * checks which messages each window announces. A seed drives the dice, so a failing run can be
 * played again. The play notes every expected announcement and every disturbing change with its
 * time, then keeps the messages that no change came close to. The test judges those strictly,
 * while it checks all announcements for repeats.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { playDice } from '../testing/play-dice';
import { isChatMuted } from './list/muting';
import { PlayedAccount, type PlayedChat, PlayedWindow, playTime } from './testing/played-account';

beforeEach(playTime);
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const NIGHT_MS = 8 * 3_600_000;
/** A message that comes so shortly before or after something else may be announced, or not. */
const BEFORE_MS = 60_000;
const AFTER_MS = 10_000;

/** The user at two computers and others do what they might, as the dice fall. */
async function play(seed: number) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const account = new PlayedAccount(roll);
  const windows = [new PlayedWindow(account), new PlayedWindow(account)];
  await pause(10_000);
  const written: { id: string; chat: PlayedChat; window: PlayedWindow; at: number; isWanted: boolean }[] = [];
  const steps: Record<string, (chat: PlayedChat, window: PlayedWindow) => unknown> = {
    write(chat) {
      account.write(chat);
      const [id, at] = [chat.messages.at(-1)!.id, Date.now()];
      // A window that is cut off gets no expectation for this message. For the others it is
      // settled now, by the mute and the shown chat at the moment of writing.
      for (const window of windows.filter(({ isCut }) => !isCut)) {
        const isWanted = !isChatMuted(chat.settings) && window.shown !== chat.id;
        written.push({ id, chat, window, at, isWanted });
      }
    },
    look: ({ id }, window) => window.show(id),
    lookAway: (_, window) => window.show(null),
    mute: ({ id }, { chats }) => chats.list.mute(id, any(['forever', { hours: 2 }])),
    unmute: ({ id }, { chats }) => chats.list.unmute(id),
    changeNetwork: (_, window) => window.changeNetwork(),
    restart: (_, window) => window.restart(),
    sleep() {
      // Windows already cut stay so; toggling them would connect them. The clock then jumps 8
      // hours without firing the timers in between.
      for (const window of windows) if (!window.isCut) window.changeNetwork();
      vi.setSystemTime(Date.now() + NIGHT_MS);
    },
  };
  const done: string[] = [];
  const changes: { at: number; what: readonly unknown[] }[] = [];
  for (let count = 0; count < 20; count += 1) {
    // Writing fills 4 of the 11 places, so that enough messages come between the other steps.
    const name = any([...Object.keys(steps), 'write', 'write', 'write']);
    const [chat, window, ms] = [any(account.chats), any(windows), any([60, 700, 3_000, 70_000])];
    done.push(`${name} ${chat.id} ${windows.indexOf(window)} ${ms}`);
    if (name !== 'write') changes.push({ at: Date.now(), what: name === 'sleep' ? windows : [chat, window] });
    // Not awaited, since a step may wait for a timer that moves only with the pause below.
    void steps[name]!(chat, window);
    await pause(ms);
  }
  for (const window of windows) if (window.isCut) window.changeNetwork();
  await pause(130_000);
  for (const window of windows) window.stop();
  // A message at 100 s is dropped if its chat or window changed after 90 s and before 160 s.
  const isClear = ({ chat, window, at }: (typeof written)[number]) =>
    !changes.some(
      (change) =>
        change.at > at - AFTER_MS &&
        change.at < at + BEFORE_MS &&
        (change.what.includes(chat) || change.what.includes(window)),
    );
  return { done, windows, clear: written.filter(isClear) };
}

test('announces once what comes while nobody looks, and nothing that is muted', async () => {
  for (let seed = 1; seed <= 40; seed += 1) {
    const { done, windows, clear } = await play(seed);
    for (const { announced } of windows)
      expect({ seed, announced }).toEqual({ seed, announced: [...new Set(announced)] });
    // The facts stand on both sides of the comparison, so a failure prints the seed and the steps
    // that led to it.
    for (const { id, window, isWanted } of clear) {
      const facts = { seed, done, id, place: windows.indexOf(window) };
      expect({ ...facts, isAnnounced: window.announced.includes(id) }).toEqual({
        ...facts,
        isAnnounced: isWanted,
      });
    }
  }
});
