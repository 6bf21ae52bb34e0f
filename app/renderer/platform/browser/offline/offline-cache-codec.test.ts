/*
 * Checks what the offline cache keeps and for how long: the limits on age, number and size, and
 * the input it refuses. The tests send operations through one helper, which changes the shared
 * cache object in place, and then look at what is left in it. The clock is a fake one that stands
 * still until a test moves it, so ages and the order of opening are exact.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OfflineCacheResult } from './offline-cache';
import { MAX_SAVED_CHATS, type OfflineChatCache, offlineCacheCodec } from './offline-cache-codec';

const DAY_MS = 86_400_000;
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const chat = (number: number, fields = {}) => ({
  id: id(number),
  type: 'direct',
  title: `Чат ${number}`,
  cryptoMode: 'e2ee_required',
  ...fields,
});
const position = { messageId: 'm', offset: -12.5, atEnd: false };

let cache: OfflineChatCache;
const run = (op: string, input = {}) => offlineCacheCodec.update(cache, op, input) as OfflineCacheResult;
const savedIds = () => Object.keys(cache.entries);

beforeEach(() => {
  vi.useFakeTimers({ now: 1_800_000_000_000 });
  cache = offlineCacheCodec.empty();
});
afterEach(() => void vi.useRealTimers());

test('chats and the user are forgotten when the time is over that the user has chosen', () => {
  run('verify', { user: { id: id(0), email: 'a', phone: '+7' }, trustedDeviceId: id(9) });
  run('open', { chat: chat(1) });
  vi.advanceTimersByTime(1);
  run('open', { chat: chat(2) });
  expect(cache.user).toMatchObject({ id: id(0), phone: null });
  // Exactly seven days have now passed since the user was verified and chat 1 opened, which is
  // enough to be forgotten; chat 2 is a millisecond younger and stays.
  vi.advanceTimersByTime(7 * DAY_MS - 1);
  run('read');
  expect([savedIds(), cache.user, cache.trustedDeviceId]).toEqual([[id(2)], null, null]);

  run('policy', { days: 30 });
  vi.advanceTimersByTime(2 * DAY_MS);
  run('read');
  expect(savedIds()).toEqual([id(2)]);
  // Chat 2 is almost nine days old: well within 30 days, but a policy of one day drops it at once,
  // without a read.
  run('policy', { days: 1 });
  expect(savedIds()).toEqual([]);
});

test('the chat that was opened longest ago makes room, and opening one again keeps its position', () => {
  for (let number = 1; number <= MAX_SAVED_CHATS; number++) {
    run('open', { chat: chat(number) });
    vi.advanceTimersByTime(1);
  }
  run('position', { chatId: id(1), position });
  // Chat 1 becomes the latest again, so chat 2 is now the oldest and goes when one more comes.
  run('open', { chat: chat(1, { title: 'Новое имя' }) });
  vi.advanceTimersByTime(1);
  run('open', { chat: chat(1000) });
  expect(savedIds()).toHaveLength(MAX_SAVED_CHATS);
  expect(cache.entries[id(1)]).toMatchObject({ position, chat: { title: 'Новое имя' } });
  expect(cache.entries[id(2)]).toBeUndefined();
});

test('chats with long titles push out the ones opened before them', () => {
  // Two such titles fit and a third doesn't: chat 3 pushes out chat 1, and chat 4 pushes out chat
  // 2.
  const title = 'я'.repeat(200_000);
  for (let number = 1; number <= 4; number++) {
    run('open', { chat: chat(number, { title }) });
    vi.advanceTimersByTime(1);
  }
  expect(savedIds()).toEqual([id(3), id(4)]);
});

test.each([
  ['open', { chat: chat(1, { cryptoMode: 'legacy_plain' }) }],
  ['open', { chat: chat(1, { id: '../1' }) }],
  ['position', { chatId: id(1), position: { ...position, offset: 100_001 } }],
  ['position', { chatId: id(1), position: { ...position, messageId: 'm'.repeat(129) } }],
  ['verify', { user: { id: id(0) }, trustedDeviceId: null }],
  ['policy', { days: 2 }],
  ['delete', {}],
])('refuses %s with %j', (op, input) => {
  expect(() => run(op, input)).toThrow('Invalid');
  // Refused input must leave no trace, not even a part of it.
  expect(cache).toEqual(offlineCacheCodec.empty());
});

test('a position of a chat that is not saved is not kept', () => {
  run('position', { chatId: id(1), position });
  expect(savedIds()).toEqual([]);
});
