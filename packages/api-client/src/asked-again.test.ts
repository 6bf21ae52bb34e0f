/*
 * Follows the chat list through the whole client when its first request is never answered, then
 * shows that pinning a chat isn't repeated.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatsClient } from './chats-client';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('one lost answer keeps the chat list away for seconds, not for a minute', async () => {
  const signals: (AbortSignal | null | undefined)[] = [];
  const fetch = vi.fn((_url: string, { signal }: RequestInit) => {
    signals.push(signal);
    if (signals.length === 1) return new Promise<Response>(() => {});
    return Promise.resolve(Response.json({ chats: [], legacyHistoryPurged: false }));
  });
  const client = new ChatsClient('http://service', {}, { fetch });
  let list: unknown;
  void client.getChats().then((answer) => {
    list = answer;
  });
  // The repeat goes out after 10 s and is answered at once.
  await vi.advanceTimersByTimeAsync(15_000);
  expect(list).toEqual({ chats: [], legacyHistoryPurged: false });
  // The lost request is given up, the answered one isn't.
  expect(signals.map((signal) => signal?.aborted)).toEqual([true, false]);

  // What changes something is never sent twice.
  fetch.mockClear().mockReturnValue(new Promise(() => {}));
  client.pinChat('a').catch(() => {});
  // Well past the 10 s after which a reading request would be repeated.
  await vi.advanceTimersByTimeAsync(25_000);
  expect(fetch).toHaveBeenCalledTimes(1);
});
