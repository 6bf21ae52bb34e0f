/*
 * Runs a store that withholds messages while their sender's new keys are undecided. `receive` puts
 * a message in and expects no payload back, `decide` names the devices' owners and those still
 * undecided, and `texts` reads what the history then shows. On these helpers the tests check when
 * messages are released, how they travel to another device, and how much of them is kept.
 */
import { expect, test } from 'vitest';
import { recordApplications } from '../message-actions';
import { workingCopy } from './record-copy';
import { merge, packageOf } from './record-merge';
import { chatId, message, TestStore, userId } from './store-fixture';

const vera = '00000000-0000-4000-8000-000000000003';
const gleb = '00000000-0000-4000-8000-000000000004';
const device = 'new computer';
const owners = { [device]: vera, 'new phone': gleb };

/** Reads a message of somebody whose new keys are still to be decided on. */
async function receive(store: TestStore, sequence: number, text: string, fields = {}, author = vera) {
  const payload = message(text, { senderUserId: author, ...fields });
  const senderDeviceId = author === vera ? device : 'new phone';
  store.replies['receive'] = { state: 'read', payload, senderDeviceId };
  const answer = await store.run('receive', {
    ...{ chatId, sequence, createdAt: `2026-01-0${sequence}`, senderUserId: author },
    routing: { applicationKind: payload.kind, ...payload },
    ...{ expectedSenderDeviceId: senderDeviceId, expectedClientEventId: payload.clientEventId },
    ...{ skipInvalid: true, isSenderUndecided: true },
  });
  expect(answer.payload).toBeNull();
}

async function withMessage(text: string, fields = {}): Promise<TestStore> {
  const store = new TestStore();
  await receive(store, 1, text, fields);
  return store;
}

/**
 * By default both devices belong to their senders, so only the `undecided` list holds messages
 * back.
 */
const decide = (store: TestStore, undecided: string[], by: Record<string, string> = owners) =>
  store.run('bind_history_owners', { chatId, owners: by, undecided });

async function texts(store: TestStore): Promise<string[]> {
  const { messages } = await store.run('get_history', { chatId });
  return messages.map(({ textSource }: { textSource: string }) => textSource);
}

test('a withheld message is shown once its sender is believed, and not because the service names no owner', async () => {
  const store = await withMessage('это я');
  // Three reasons to go on withholding: the device is undecided, no owner is named for it, or the
  // named owner is not the sender.
  for (const [undecided, by] of [[[device]], [[], {}], [[], { [device]: userId }]] as const) {
    await decide(store, [...undecided], by);
    expect(await texts(store)).toEqual([]);
  }
  await decide(store, []);
  expect(await texts(store)).toEqual(['это я']);
});

test('a chat says since when it withholds messages that somebody has to read', async () => {
  const store = new TestStore();
  const since = async () => (await store.run('get_history', { chatId, since: null })).withheldSince;
  const target = { targetMessageId: 'm', targetSequence: 1 };
  // A reaction is withheld too, but it is not something to read, so it sets no date.
  await receive(store, 2, '', { kind: 'reaction', emoji: '👍', operation: 'toggle', ...target });
  expect(await since()).toBeUndefined();
  // Received out of order, so the answer must be the earliest date and not that of the first
  // arrival.
  for (const sequence of [4, 3, 5]) await receive(store, sequence, 'это я');
  expect(await since()).toBe('2026-01-03');
  await decide(store, []);
  expect(await since()).toBeUndefined();
});

test('another device gets withheld messages with the backup, and shows each once', async () => {
  const store = await withMessage('это я');
  const other = new TestStore();
  // The trip through JSON leaves the two records no objects in common, as with a real backup.
  const copy = async () => {
    const record = structuredClone(other.record);
    merge(userId, record, JSON.parse(JSON.stringify(packageOf(userId, store.record))));
    other.record = record;
  };
  await copy();
  // The second copy must add nothing, because events with a known `clientEventId` are skipped.
  await copy();
  await decide(other, [device]);
  expect(await texts(other)).toEqual([]);
  await decide(other, []);
  expect(await texts(other)).toEqual(['это я']);
  // By now the other device has the message in its history while this one still withholds it.
  // Merging has to look at the history as well, or the message would be withheld again there.
  await copy();
  await decide(store, []);
  await copy();
  await decide(other, []);
  expect(await texts(other)).toEqual(['это я']);
});

let nested: unknown = 'текст';
for (let depth = 0; depth < 60; depth++) nested = { nested };

// The first value is nested sixty levels deep; the second holds 3.4 million characters. In both
// cases `receive` still answers without a payload, but the message is not kept.
test.each([
  ['the backup', nested],
  ['the record', Array(20).fill('ж'.repeat(170_000))],
])('nothing is withheld that would spoil %s', async (_, extra) => {
  const store = await withMessage('это я', { extra });
  expect(packageOf(userId, store.record).withheldMessages).toBeUndefined();
});

test('many messages are shown as quickly as one, without what contradicts the history', async () => {
  const store = new TestStore();
  let looks = 0;
  // These take the even sequences from 0 to 598, which leaves the odd ones free for withheld
  // messages.
  const known = Array.from({ length: 300 }, (_, index) => ({
    ...{ payload: message(`${index}`), senderDeviceId: 'own', senderUserId: userId },
    ...{ sequence: 2 * index, createdAt: '2026-01-01' },
  }));
  const sequence = () => {
    looks++;
    return 0;
  };
  // Counts how often the first event's sequence is read, which shows how many times the history is
  // gone through.
  Object.defineProperty(known[0], 'sequence', { enumerable: true, get: sequence });
  recordApplications(store.record, chatId, known);
  for (let index = 0; index < 200; index++) {
    // Every tenth claims the place of a message that is there.
    await receive(store, index % 10 ? 2 * index + 1 : 2 * index, 'это я');
  }
  // Only the release and the reading after it are to be counted.
  looks = 0;
  await decide(store, [], { ...owners, own: userId });
  // Of the 200 messages, 20 claim an even sequence that is taken and are left out, so 180 join the
  // 300.
  expect(await texts(store)).toHaveLength(300 + 180);
  // Recording the 180 messages one by one would go through the history for each of them and exceed
  // this.
  expect(looks).toBeLessThan(100);
});

test('words are withheld for as long as it takes, and a flood leaves room for others and a notice', async () => {
  const store = new TestStore();
  const imageUrl = `data:image/png;base64,${'A'.repeat(160_000)}`;
  const linkPreview = { url: 'https://example.com/', domain: 'example.com', title: 'Закат', imageUrl };
  // Sixty previews come to about 9.6 million characters, over the limit of 4,194,304 for one
  // sender. Roughly the first 13 fit into half of it with their pictures; later ones lose the
  // picture but keep the word.
  for (let sequence = 1; sequence <= 60; sequence++) await receive(store, sequence, 'слово', { linkPreview });
  // About a dozen of these long texts fill the rest of the place. The next one becomes the notice,
  // and whatever this sender sends after that is dropped, including the message at 101.
  for (let sequence = 61; sequence <= 100; sequence++) await receive(store, sequence, 'ж'.repeat(170_000));
  await receive(store, 101, 'потоп');
  // Another sender has a place of their own, which the flood doesn't touch.
  await receive(store, 102, 'и я вернулся', {}, gleb);
  expect(JSON.stringify(store.record).length).toBeLessThan(5_000_000);
  // Nor does a write of any other chat have to copy it.
  const [kept, copied] = [store.record, workingCopy(store.record)].map(
    (record) => record.withheldMessages?.[chatId],
  );
  expect(copied).toBe(kept);

  await decide(store, []);
  const shown = await texts(store);
  expect(shown.slice(0, 60)).toEqual(Array(60).fill('слово'));
  expect(shown.slice(-2)).toEqual([expect.stringContaining('не сохранились'), 'и я вернулся']);
  // The chat's entry is removed as a whole when nothing is left in it.
  expect(store.record.withheldMessages).toEqual({});
});
