/*
 * Checks what becomes of a chat's unsent texts when their sending is cancelled or the chat is
 * removed. Each test plays one or two windows, writes texts whose delivery never ends, takes them
 * back, and compares the text field with what is left in the outbox. Time is faked, so nothing
 * moves on until a test advances the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PlayedService } from '../testing/played-service';
import { PlayedWindow, playLocks, SAFE } from '../testing/played-window';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const pause = (ms = 5_000) => vi.advanceTimersByTimeAsync(ms);

/** Nothing goes out. */
const stuck = () => ({
  locks: playLocks(),
  protectedChats: {
    // Never settles, so the first text stays under way and holds back the later ones of its chat.
    send: () => new Promise<string>(() => {}),
    unsentMessages: async () => [],
    cancelPending: async () => 'cancelled' as const,
  },
});

test.each([
  ['their sending is cancelled', (tab: PlayedWindow) => tab.composer(SAFE).cancelPendingSend()],
  ['their chat is lost', (tab: PlayedWindow) => tab.writing.outbox.removeChat(SAFE)],
])('texts on their way are in the field again, in order, when %s', async (_, takeBack) => {
  const service = new PlayedService();
  const options = stuck();
  const other = new PlayedWindow(service, options);
  await pause();
  for (const text of ['один', 'два', 'три', 'четыре']) await other.say(SAFE, text);
  await pause();
  // Shares the disk and the locks with the first window, which stays open with its delivery still
  // under way.
  const tab = new PlayedWindow(service, { ...options, disk: other.disk });
  await pause();
  // This tab hasn't heard of it yet.
  const { outbox } = other.writing;
  // Index 1 is «два», so the result must lack it although this tab may still list it.
  await outbox.discard(SAFE, outbox.itemsOf(SAFE)[1]!.id);
  await takeBack(tab);
  expect([tab.text(SAFE), tab.writing.outbox.itemsOf(SAFE)]).toEqual(['один\n\nтри\n\nчетыре', []]);
});

test('texts that come back are not called sent because one before them is out', async () => {
  const sent: string[] = [];
  const { protectedChats, locks } = stuck();
  // Reads the array at each call, so the id added after writing is found too.
  const localHistory = async () => sent.map((messageId) => ({ messageId })) as never;
  const tab = new PlayedWindow(new PlayedService(), {
    locks,
    protectedChats: { ...protectedChats, localHistory, cancelPending: async () => 'accepted' as const },
  });
  await pause();
  for (const text of ['один', 'два', 'три']) await tab.say(SAFE, text);
  sent.push(tab.writing.outbox.itemsOf(SAFE)[0]!.id);
  await tab.composer(SAFE).cancelPendingSend();
  expect(tab.composer(SAFE).state.getState()).toMatchObject({ text: 'два\n\nтри', composerError: null });
});

test('whoever cancels twice finds their texts in the order in which they wrote them', async () => {
  const tab = new PlayedWindow(new PlayedService(), stuck());
  await pause();
  for (const text of ['один', 'два', 'три', 'четыре']) await tab.say(SAFE, text);
  let last: Promise<unknown> = Promise.resolve();
  tab.disk.store.before = () => {
    // Chains the delays: three calls made at once end after 10, 20 and 30 ms, so the second cancel
    // comes while the first is still working.
    last = last.then(() => new Promise((resolve) => setTimeout(resolve, 10)));
    return last;
  };
  void tab.composer(SAFE).cancelPendingSend();
  await pause(30);
  void tab.composer(SAFE).cancelPendingSend();
  await pause();
  expect(tab.text(SAFE)).toBe('один\n\nдва\n\nтри\n\nчетыре');
});

test('cancelled texts that are too long for one draft stay in the chat, and outlive a restart', async () => {
  const service = new PlayedService();
  const tab = new PlayedWindow(service, stuck());
  await pause();
  const texts = ['а', 'б', 'в'].map((letter) => letter.repeat(40_000));
  for (const text of texts) await tab.say(SAFE, text);
  await tab.composer(SAFE).cancelPendingSend();
  expect(tab.composer(SAFE).state.getState().composerError).toContain('нет места');
  const after = new PlayedWindow(service, { ...stuck(), disk: tab.kill() });
  await pause();
  const left = after.writing.outbox.itemsOf(SAFE);
  // Two texts make 80,002 characters with the separator and the third stays behind; the joined
  // comparison shows that none is lost, doubled or moved.
  expect([after.text(SAFE), ...left.map(({ text }) => text)].join('\n\n')).toBe(texts.join('\n\n'));
  expect(left).toMatchObject([{ state: 'error', failureCode: 'SEND_STOPPED' }]);
});
