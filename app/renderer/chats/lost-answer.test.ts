/*
 * Checks that MessageNotifier asks again when reading a message fails, gives up after some
 * attempts, and stops when it is cleared. The fake clock lets minutes of waiting pass at once.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { MessageNotifier } from './message-notifier';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('a message is announced although one answer about it was lost', async () => {
  const shown: (string | undefined)[] = [];
  const notification = vi.fn(async (chatId: string, sequence: number) => {
    // Only the first call fails, the one for boris; hence vera is shown before him.
    if (notification.mock.calls.length === 1) throw new Error('network');
    return { eventId: `${chatId} ${sequence}`, chatId, title: 'Nadri', body: '', kind: 'message' };
  });
  const notifier = new MessageNotifier({
    storage: { getItem: () => null },
    protectedChats: { notification } as never,
    show: async ({ eventId }) => shown.push(eventId),
    playSound: () => {},
    isVisible: () => false,
  });
  notifier.protectedEvent({ chatId: 'boris', sequence: 7 });
  notifier.protectedEvent({ chatId: 'vera', sequence: 3 });
  await vi.advanceTimersByTimeAsync(60_000);
  expect(shown).toEqual(['vera 3', 'boris 7']);

  // What can never be read is given up, and nothing is read for an account that has gone.
  notification.mockClear().mockRejectedValue(new Error('404'));
  notifier.protectedEvent({ chatId: 'lost', sequence: 1 });
  await vi.advanceTimersByTimeAsync(600_000);
  // Three calls in ten minutes: the message isn't asked for without end.
  expect(notification).toHaveBeenCalledTimes(3);
  notifier.protectedEvent({ chatId: 'lost', sequence: 2 });
  await vi.advanceTimersByTimeAsync(100);
  notifier.clear();
  await vi.advanceTimersByTimeAsync(600_000);
  // The fourth call came before clear(), and no further attempt follows it.
  expect(notification).toHaveBeenCalledTimes(4);
});
