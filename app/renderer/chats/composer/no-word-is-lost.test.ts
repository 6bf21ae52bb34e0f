/*
 * Plays random sessions of one user in two windows and checks that the words written end up sent
 * once, or still stand in a composer or an outbox. Both windows share one played service and one
 * set of protected chats, so a step in one can meet the other's work. The play makes twelve
 * dice-chosen steps with pauses between them, then restores the network, lets a minute pass and
 * compares the words with what was said and what is still written. Time is faked, so the long
 * pauses cost nothing.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Message } from '../../content/message';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { playDice } from '../../testing/play-dice';
import { PlayedService } from './testing/played-service';
import { PLAIN, PlayedWindow, SAFE } from './testing/played-window';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const pause = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const sent = { id: 'm1', senderId: 'anna', text: 'опечатко', contentFormat: 'markdown' } as Message;

function playProtected(service: PlayedService): Partial<ProtectedChats> {
  // Attempts are kept by message id from before they settle, so that a cancellation can wait for
  // the one under way. Asking the service earlier could answer 'empty' for a message that arrives
  // a moment later.
  const attempts = new Map<string, Promise<unknown>>();
  return {
    async send(chatId, text, { messageId = '' } = {}) {
      const attempt = service.sendMessage(chatId, text, { clientMessageId: messageId });
      attempts.set(messageId, attempt);
      await attempt;
      return messageId;
    },
    unsentMessages: async () => [],
    async cancelPending(_, id = '') {
      await attempts.get(id)?.catch(() => {});
      return service.messages.some(({ clientMessageId }) => clientMessageId === id) ? 'accepted' : 'empty';
    },
  };
}

/** Does what a user might, as the dice fall, and returns what became of the words. */
async function play(chat: string, seed: number) {
  const roll = playDice(seed);
  const service = new PlayedService();
  const protectedChats = playProtected(service);
  const phone = new PlayedWindow(service, { protectedChats });
  let desk = new PlayedWindow(service, { protectedChats });
  for (const window of [phone, desk]) window.composer(chat).show();
  const words: string[] = [];
  const write = (window: PlayedWindow) => {
    const { editingMessageId, draftConflict } = window.composer(chat).state.getState();
    if (editingMessageId || draftConflict) return;
    // The brackets keep words apart in a plain text search: without them 1 would also be found in
    // 10 and 11.
    words.push(`<${words.length}>`);
    window.write(chat, window.text(chat) + words.at(-1));
  };
  const steps = {
    write: () => write(desk),
    // It is what people mostly do.
    writeOn: () => write(desk),
    writeElsewhere: () => write(phone),
    hear: () => desk.hearOfDraft(chat),
    send: () => desk.composer(chat).submit(),
    takeBack: async () => {
      const { outbox } = desk.writing;
      const [item] = outbox.itemsOf(chat).filter(({ state }) => state !== 'accepted');
      if (item) await outbox.discard(chat, item.id);
    },
    loseChat: () => desk.writing.outbox.removeChat(chat),
    correct: () => desk.composer(chat).startEdit(sent),
    cancelEdit: () => desk.composer(chat).cancelEdit(),
    changeNetwork: () => {
      service.isReachable = !service.isReachable;
    },
    kill: () => {
      // The new window gets the disk that the killed one hands back; what was only in its memory
      // is gone.
      desk = new PlayedWindow(service, { protectedChats, disk: desk.kill() });
      desk.composer(chat).show();
    },
  };
  const names = Object.keys(steps) as (keyof typeof steps)[];
  const done: string[] = [];
  for (let count = 0; count < 12; count += 1) {
    const name = names[roll(names.length)]!;
    const ms = [0, 4, 12, 400, 5_000][roll(5)]!;
    done.push(`${name} ${ms}`);
    // Not awaited, so a step may begin while earlier ones are still running, above all after a
    // pause of 0 or 4 ms.
    void steps[name]();
    await pause(ms);
  }
  service.isReachable = true;
  await pause(60_000);
  desk.composer(chat).cancelEdit();
  const said = service.messages.map(({ text }) => text).join();
  const written = [phone, desk].flatMap((window) => {
    const { text, draftConflict } = window.composer(chat).state.getState();
    return [
      text,
      draftConflict?.value?.text,
      ...window.writing.outbox.itemsOf(chat).map((item) => item.text),
    ];
  });
  for (const window of [phone, desk]) window.kill();
  // Splitting at a word gives one part more than it has occurrences: said once gives 2 parts, said
  // twice gives 3.
  return {
    done,
    lost: words.filter((word) => !said.includes(word) && !written.join().includes(word)),
    saidTwice: words.filter((word) => said.split(word).length > 2),
  };
}

test.each([PLAIN, SAFE])('whatever the user does, no word is lost or said twice: %s', async (chat) => {
  for (let seed = 1; seed <= 50; seed += 1) {
    const { done, lost, saidTwice } = await play(chat, seed);
    // The seed and the steps are compared with themselves only so that a failure prints them.
    expect({ seed, done, lost, saidTwice }).toEqual({ seed, done, lost: [], saidTwice: [] });
  }
});
