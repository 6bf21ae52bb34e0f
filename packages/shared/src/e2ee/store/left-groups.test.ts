/*
 * Checks when a device forgets the group keys of a chat that was left. `chats_left` records the
 * leaving, and later calls of `forget_left_groups` decide, from the present chat list, the date,
 * the group's checkpoint and its members, whether the core is told to forget. `leave` sets up a
 * case in which forgetting is due after a month, and the other tests change one circumstance that
 * has to prevent it.
 */
import { expect, test } from 'vitest';
import type { CryptoRecord } from '../crypto-record';
import { chatId, message, TestStore, userId } from './store-fixture';

const DAY = 86_400_000;
const group = { groupId: 'group', sequence: 7 };
const other = '00000000-0000-4000-8000-000000000009';
const membersOf = (count: number) => ({
  members: Array.from({ length: count }, (_, index) => ({ deviceId: `device ${index}` })),
});

async function leave() {
  const store = new TestStore();
  // Later looks are measured against this start: left on day 1 at sequence 7, in a group of 16.
  store.replies.get_checkpoint = group;
  store.replies.members = membersOf(16);
  await store.run('chats_left', { chatIds: [chatId], now: DAY });
  return store;
}

/** Whether the keys are gone after a look at the account's chats. */
async function isForgotten(store: TestStore, day = 32, chatIds = [other]): Promise<boolean> {
  // Counts from here, so that a `forget_group` from an earlier look isn't taken for a new one.
  const before = store.requests.length;
  await store.run('forget_left_groups', { chatIds, now: day * DAY });
  return store.requests.slice(before).some(({ op }) => op === 'forget_group');
}

test('the keys of a chat that was left go after a month, once', async () => {
  const store = await leave();
  // Day 30 is 29 days after leaving, which is too early; the default day 32 is 31 days after. The
  // single write is the one by `chats_left`.
  expect(await isForgotten(store, 30)).toBe(false);
  expect(store.writes).toBe(1);
  expect(await isForgotten(store)).toBe(true);
  expect(store.requests.at(-1)).toMatchObject({ op: 'forget_group', chatId, identity: store.record.id });
  expect(store.record).toMatchObject({ state: 'new>forget_group', leftChats: {} });
  expect(await isForgotten(store, 99)).toBe(false);
});

test('those of many chats go one at a time, since messages wait meanwhile', async () => {
  const store = await leave();
  await store.run('chats_left', { chatIds: [other], now: DAY });
  // Both chats are overdue, yet each look forgets one: `left` is the number of chats that remain
  // afterwards.
  for (const left of [1, 0]) {
    expect(await isForgotten(store, 32, [])).toBe(true);
    expect(Object.keys(store.record.leftChats!)).toHaveLength(left);
  }
});

const upload = { chatId } as CryptoRecord['attachmentUpload'];
const deferredSend = { chatId, messageId: 'id', payload: message() };

// Pending sends and commits hold the keys back even when they concern another chat; the remaining
// cases concern the chat itself.
test.each<[string, Partial<CryptoRecord>]>([
  ['a message of any chat is on its way', { pendingSend: { chatId: other } as CryptoRecord['pendingSend'] }],
  ['a change of any group is', { pendingCommit: { chatId: other } as CryptoRecord['pendingCommit'] }],
  ['a message waits to be encrypted again', { deferredSend }],
  ['something of the chat is set aside', { setAside: { [chatId]: { deferredSend } } }],
  ['files wait to be sent', { attachmentUpload: upload }],
  ['the first message waits', { initialSends: { [chatId]: { messageId: 'id' } as never } }],
  ['messages are withheld', { withheldMessages: { [chatId]: [{}] as never } }],
])('they stay while %s', async (_, fields) => {
  const store = await leave();
  const { record } = store;
  store.record = { ...record, ...fields };
  expect(await isForgotten(store)).toBe(false);
  // With the earlier record back, the same look succeeds, so it was the added field that held the
  // keys back.
  store.record = record;
  expect(await isForgotten(store)).toBe(true);
});

test('they stay for good with whoever has come back, whatever the service lists later', async () => {
  const listed = await leave();
  // Being listed on day 3 cancels the leaving for good: on day 32 the chat is missing from the
  // list again, but its keys stay.
  expect(await isForgotten(listed, 3, [chatId])).toBe(false);
  expect(await isForgotten(listed)).toBe(false);
  const neverListed = await leave();
  // Sequence 8 instead of 7 shows that the group has moved on since the leaving, even though the
  // chat was never listed again.
  neverListed.replies.get_checkpoint = { ...group, sequence: 8 };
  expect(await isForgotten(neverListed)).toBe(false);
});

test('those of a small group stay for good: perhaps nobody else could let others in', async () => {
  const store = await leave();
  // One member fewer than in `leave` is enough to keep the keys. The number changes after the
  // leaving, so it is the size at the time of the look that counts.
  store.replies.members = membersOf(15);
  expect(await isForgotten(store)).toBe(false);
});

test('those of the own devices stay, even if the service names their group as a channel', async () => {
  const store = await leave();
  await store.run('chats_left', { chatIds: [`self:${userId}`], now: DAY });
  expect(Object.keys(store.record.leftChats!)).toEqual([chatId]);
});

test('they stay when the service alone says that the chat is gone', async () => {
  const store = new TestStore();
  store.replies.get_checkpoint = group;
  // `chats_left` never ran here, so neither an empty chat list nor 99 days lead to forgetting.
  expect(await isForgotten(store, 99, [])).toBe(false);
});
