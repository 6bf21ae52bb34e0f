/*
 * Exercises the send queue through updateOutbox, and its handling of large documents through
 * encodeProtectedJson, on states held in memory. The helpers build items from small numbers, so an
 * id tells which put made it. Tests of refused input compare the whole state with its earlier
 * value, because an operation must fail before it changes anything.
 */
import { expect, test } from 'vitest';
import { emptyOutbox, type OutboxItem, type OutboxState, outboxCodec, updateOutbox } from './outbox-state';
import { encodeProtectedJson, MAX_PROTECTED_JSON_BYTES } from './protected-json-state';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
/**
 * The offset of 100,000 keeps event ids apart from item ids. Order and state are left out because
 * the queue assigns them.
 */
const newItem = (number: number, changes: object = {}) => ({
  id: id(number),
  clientEventId: id(number + 100_000),
  route: `chat:${id(1)}`,
  text: 'Привет',
  sourceText: '',
  contentFormat: 'plain',
  createdAt: '2026-01-01T00:00:00.000Z',
  ...changes,
});
/**
 * This helper and the next return the queue's own object, not a copy, so a later patch also shows
 * in an item obtained earlier.
 */
const put = (state: OutboxState, number: number, changes?: object) =>
  (updateOutbox(state, 'outbox_put', { item: newItem(number, changes) }) as { item: OutboxItem }).item;
const patch = (state: OutboxState, number: number, changes: unknown) =>
  (updateOutbox(state, 'outbox_patch', { id: id(number), patch: changes }) as { item: OutboxItem }).item;

test('a repeated put gives what is stored, even when the queue is full', () => {
  const state = emptyOutbox();
  // The given order and state must be ignored: if "accepted" were kept, old items would be trimmed
  // and the queue would never fill.
  for (let number = 1; number <= 1000; number++) put(state, number, { order: 5, state: 'accepted' });
  expect(state.items.map((item) => item.order)).toEqual(
    Array.from({ length: 1000 }, (_, index) => index + 1),
  );
  patch(state, 7, { state: 'error', failureCode: 'SEND_HTTP_EVENTS_503' });

  // sourceText is not compared, so this counts as the same message and returns the stored item
  // unchanged. A different text or messageData under the same id is refused.
  expect(put(state, 7, { sourceText: 'другое' })).toMatchObject({ state: 'error', order: 7, sourceText: '' });
  expect(() => put(state, 7, { text: 'другое' })).toThrow('SECURITY_OUTBOX_ID_REUSED');
  expect(() => put(state, 7, { messageData: {} })).toThrow('SECURITY_OUTBOX_ID_REUSED');
  expect(() => put(state, 1001)).toThrow('Очередь заполнена. Дождитесь отправки сообщений.');
});

test('accepted items are final and only the last 128 of them stay', () => {
  const state = emptyOutbox();
  for (let number = 1; number <= 130; number++) put(state, number);
  // Accepting in reverse separates storage order from order of acceptance. 129 items are accepted,
  // one more than may stay, and the next put drops id(2): stored earliest among them, though
  // accepted last.
  for (let number = 130; number >= 2; number--) patch(state, number, { state: 'accepted' });
  expect(state.items).toHaveLength(130);
  put(state, 131);
  expect(state.items.map((item) => item.id).slice(0, 2)).toEqual([id(1), id(3)]);
  expect(state.items).toHaveLength(130);

  // A patch that would reopen an accepted item is dropped whole, so its error is not stored
  // either. Without a state, as with chatId below, it still applies.
  expect(patch(state, 3, { state: 'waiting', error: 'x' })).toMatchObject({ state: 'accepted' });
  expect(patch(state, 3, { state: 'waiting', error: 'x' })).not.toHaveProperty('error');
  expect(patch(state, 3, { chatId: id(9) }).chatId).toBe(id(9));
  expect(() => patch(state, 2, {})).toThrow('Сообщение отсутствует в очереди.');
});

test('a cancelled message can be removed, however often that is asked; an accepted one stays', () => {
  const state = emptyOutbox();
  const remove = (number: number) => updateOutbox(state, 'outbox_remove', { id: id(number) });
  for (const number of [1, 2, 3]) put(state, number);
  patch(state, 1, { state: 'error', retryable: false });
  patch(state, 2, { state: 'accepted' });
  expect([1, 1, 2, 3].map(remove)).toEqual([true, true, false, true].map((removed) => ({ removed })));
  expect(state.items.map((item) => item.id)).toEqual([id(2)]);
  // Order numbers are not reused: the counter stands at 4 although one item is left.
  expect(put(state, 4).order).toBe(4);
});

test.each([
  { text: '' },
  { text: 'a'.repeat(100_001) },
  { sourceText: undefined },
  { id: 'x' },
  { route: `chat:${id(1)}x` },
  { contentFormat: 'html' },
  { createdAt: 'someday' },
])('an item with %o is refused', (changes) => {
  const state = emptyOutbox();
  expect(() => put(state, 1, changes)).toThrow('Некорректное сообщение в очереди.');
  expect(state).toEqual(emptyOutbox());
});

test.each([
  [null, 'Invalid outbox update'],
  [{ text: 'x' }, 'Invalid outbox update'],
  [{ failureCode: 'SEND_HTTP_EVENTS_302' }, 'Invalid send failure code'],
  [{ deferredRekeyRecoveryAttempted: false }, 'Invalid deferred recovery marker'],
  [{ state: 'gone' }, 'Invalid outbox state'],
  [{ state: null }, 'Invalid outbox state'],
  [{ chatId: 'x' }, 'Invalid outbox chat'],
])('a patch of %o fails with %s', (changes, message) => {
  const state = emptyOutbox();
  put(state, 1);
  // Items are patched in place, so a mere reference would change along and the comparison would
  // prove nothing.
  const before = structuredClone(state);
  expect(() => patch(state, 1, changes)).toThrow(message);
  expect(state).toEqual(before);
});

test('delivered long messages make room for new ones, waiting ones never do', () => {
  const state = emptyOutbox();
  // "Ж" takes two bytes in UTF-8, so each item needs a little over 400,000 bytes. 41 of them fit
  // into 16,777,216 bytes; 42 need at least 16,800,000, and dropping id(2) is enough.
  const long = { text: 'Ж'.repeat(100_000), sourceText: 'Ж'.repeat(100_000) };
  const store = (result: { item: OutboxItem }) => encodeProtectedJson(outboxCodec, state, result);
  put(state, 1, long);
  for (let number = 2; number <= 41; number++) {
    put(state, number, long);
    patch(state, number, { state: 'accepted' });
  }
  const text = store({ item: put(state, 42, long) });
  expect(Buffer.byteLength(text)).toBeLessThanOrEqual(MAX_PROTECTED_JSON_BYTES);
  expect(JSON.parse(text).items.map((item: OutboxItem) => item.id)).toEqual([
    id(1),
    ...Array.from({ length: 40 }, (_, index) => id(index + 3)),
  ]);

  // The item that was just delivered stays, even if it is the only one that could be removed.
  for (const item of state.items) item.state = 'waiting';
  // The 41 items left still fit, but 400,000 more bytes of error text exceed the maximum, and the
  // only accepted item is the one this patch returned.
  const accepted = patch(state, 1, { state: 'accepted', error: 'x'.repeat(400_000) });
  expect(() => store({ item: accepted })).toThrow('Защищённое локальное хранилище заполнено.');
});

test('a damaged document is refused by every operation', () => {
  const damaged = { ...emptyOutbox(), version: 2 } as unknown as OutboxState;
  expect(() => updateOutbox(damaged, 'outbox_list', undefined)).toThrow('Повреждена очередь отправки.');
  expect(() => updateOutbox(emptyOutbox(), 'outbox_clear', {})).toThrow('Invalid outbox operation');
});
