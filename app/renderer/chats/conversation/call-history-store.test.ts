/*
 * Checks how a call history is gathered page by page through a cursor, when reading stops, and
 * what happens when the service has no calls endpoint. Each test gives the store fake readers and
 * looks at `list` and at the number of requests after one or more calls of `load`.
 */
import type { MessagePage } from '@nadri/api-client';
import { afterEach, expect, it, vi } from 'vitest';
import { CallHistoryStore } from './call-history-store';

afterEach(() => void vi.restoreAllMocks());

/**
 * Takes single digits only, as the number is pasted behind a zero to make the day.
 */
const callRow = (number: number) => {
  const startedAt = `2026-03-0${number}T10:00:00.000Z`;
  const call = {
    id: `c${number}`,
    chatId: 'chat',
    callerId: 'anna',
    calleeId: 'boris',
    status: 'completed',
    startedAt,
    endedAt: startedAt,
  };
  return { id: `c${number}`, senderId: 'anna', createdAt: startedAt, eventType: 'call', call };
};

const page = (numbers: number[], nextCursor: string | null = null) =>
  ({ messages: numbers.map(callRow), hasMore: nextCursor !== null, nextCursor }) as unknown as MessagePage;

const gone = Object.assign(new Error('404'), { status: 404 });

it('reads the whole history once, and then only what is new', async () => {
  const pages: Record<string, MessagePage> = { '': page([4, 3], 'x'), x: page([2, 1]) };
  const getCalls = vi.fn(async (_: string, { cursor = '' }: { cursor?: string } = {}) => pages[cursor]!);
  const store = new CallHistoryStore('chat', { getCalls, getMessages: vi.fn() });
  await store.load();
  expect(new Set(store.list().map(({ id }) => id))).toEqual(new Set(['c1', 'c2', 'c3', 'c4']));
  await store.load();
  // Two requests for the two pages of the first load, and one for the second, which stops at the
  // first page because it knows all its calls.
  expect(getCalls).toHaveBeenCalledTimes(3);

  // The older page now leads back to itself. The load must stop at c4, which it knows, and add
  // just c5.
  pages['x'] = page([2], 'x');
  pages[''] = page([5, 4], 'x');
  await expect(store.load()).resolves.toBeUndefined();
  expect(store.list()).toHaveLength(5);
});

it('reads a long history over a slow network, however long that takes', async () => {
  let now = 0;
  const limits: { end: number; limit: AbortController }[] = [];
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((milliseconds) => {
    const limit = new AbortController();
    limits.push({ end: now + milliseconds, limit });
    return limit.signal;
  });
  const pages: Record<string, MessagePage> = { '': page([3], 'x'), x: page([2], 'y'), y: page([1]) };
  const getCalls = async (
    _: string,
    { cursor = '', signal }: { cursor?: string; signal?: AbortSignal } = {},
  ) => {
    // Three pages take 27,000 ms together, so a single time limit for the whole load could run
    // out, while one set anew for each page has to last just 9,000.
    now += 9_000;
    for (const { end, limit } of limits) if (end <= now) limit.abort();
    signal?.throwIfAborted();
    return pages[cursor]!;
  };
  const store = new CallHistoryStore('chat', { getCalls, getMessages: vi.fn() });
  await store.load();
  expect(store.list()).toHaveLength(3);
});

it('ends with a failure where the pages go round in a circle', async () => {
  const store = new CallHistoryStore('chat', {
    // Every page names the same next cursor, so without a check the load would never end.
    getCalls: async () => page([1], 'x'),
    getMessages: vi.fn(),
  });
  await expect(store.load()).rejects.toThrow('Не удалось загрузить историю звонков.');
});

it('looks among the messages only where the service really has no other place', async () => {
  const getCalls = vi.fn(async () => Promise.reject(gone));
  const getMessages = vi.fn(async (): Promise<MessagePage> => Promise.reject(gone));
  const store = new CallHistoryStore('chat', { getCalls, getMessages });
  await expect(store.load()).rejects.toBe(gone);
  getMessages.mockResolvedValue(page([1]));
  await store.load();
  await store.load();
  // One request in each of the first two loads. The third goes straight to the messages, since
  // they have answered once; the first load, where both failed, did not settle that.
  expect(getCalls).toHaveBeenCalledTimes(2);
  expect(store.list()).toHaveLength(1);
});
