/*
 * Plays sixty games by dice with two windows of one account and checks that they end with the same
 * chats as the account itself. Each seed gives twenty steps, with pauses from none to three
 * seconds between them, so that changes and answers can overlap. The clock is a fake one, which
 * pause moves on.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { playDice } from '../../testing/play-dice';
import { PlayedAccount, type PlayedChat, PlayedWindow, playTime } from '../testing/played-account';

beforeEach(playTime);
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** The user in two windows and others do what they might, as the dice fall. */
async function play(seed: number) {
  const roll = playDice(seed);
  const any = <Item>(items: readonly Item[]) => items[roll(items.length)]!;
  const account = new PlayedAccount(roll);
  const windows = [new PlayedWindow(account), new PlayedWindow(account)];
  await pause(10_000);
  const steps: Record<string, (chat: PlayedChat, window: PlayedWindow) => unknown> = {
    write: (chat) => account.write(chat),
    look: ({ id }, window) => window.show(id),
    lookAway: (_, window) => window.show(null),
    pin: ({ id }, { chats }) => chats.list.togglePinned(id),
    mute: ({ id }, { chats }) => chats.list.mute(id, 'forever'),
    unmute: ({ id }, { chats }) => chats.list.unmute(id),
    changeNetwork: (_, window) => window.changeNetwork(),
    restart: (_, window) => window.restart(),
  };
  const done: string[] = [];
  for (let count = 0; count < 20; count += 1) {
    // Eight steps and three extra entries: writing has three chances in eleven, looking two, the
    // others one.
    const name = any([...Object.keys(steps), 'write', 'write', 'look']);
    const [chat, place, ms] = [any(account.chats), roll(2), any([0, 60, 700, 3_000])];
    done.push(`${name} ${chat.id} ${place} ${ms}`);
    // Not awaited, so that the next step can begin while this one is still under way.
    void steps[name]!(chat, windows[place]!);
    await pause(ms);
  }
  // A window that is still cut gets its network changed once more before the final wait.
  for (const window of windows) if (window.isCut) window.changeNetwork();
  await pause(130_000);
  for (const window of windows) window.stop();
  return { done, account };
}

test('whatever happens, all windows show in the end the same chats, and nothing is announced twice', async () => {
  for (let seed = 1; seed <= 60; seed += 1) {
    const { done, account } = await play(seed);
    for (const { chats, announced } of account.windows) {
      const { chats: list, chatListError: error } = chats.list.state.getState();
      expect({ seed, done, list, error }).toEqual({ seed, done, list: account.list(true), error: null });
      // A Set keeps the first of equal entries in their order, so the lists are equal only without
      // repeats.
      expect({ seed, done, announced }).toEqual({ seed, done, announced: [...new Set(announced)] });
    }
  }
});
