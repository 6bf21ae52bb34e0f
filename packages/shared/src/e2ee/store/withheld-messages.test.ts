import { expect, test } from 'vitest';
import { merge, packageOf } from './record-merge';
import { chatId, message, TestStore, userId } from './store-fixture';

const vera = '00000000-0000-4000-8000-000000000003';
const device = 'new computer';
const owners = { [device]: vera };

/** A store that has read a message of Vera, whose new keys are still to be decided on. */
async function withMessage(text: string, fields = {}): Promise<TestStore> {
  const store = new TestStore();
  const payload = message(text, { senderUserId: vera, ...fields });
  store.replies['receive'] = { state: 'read', payload, senderDeviceId: device };
  const answer = await store.run('receive', {
    ...{ chatId, sequence: 1, createdAt: '2026-01-01', senderUserId: vera, routing: {} },
    ...{ expectedSenderDeviceId: device, expectedClientEventId: payload.clientEventId },
    ...{ skipInvalid: true, isSenderUndecided: true },
  });
  expect(answer.payload).toBeNull();
  return store;
}

const decide = (store: TestStore, undecided: string[], by: Record<string, string> = owners) =>
  store.run('bind_history_owners', { chatId, owners: by, undecided });

async function texts(store: TestStore): Promise<string[]> {
  const { messages } = await store.run('get_history', { chatId });
  return messages.map(({ textSource }: { textSource: string }) => textSource);
}

test('a withheld message is shown once its sender is believed, and not because the service names no owner', async () => {
  const store = await withMessage('это я');
  for (const [undecided, by] of [[[device]], [[], {}], [[], { [device]: userId }]] as const) {
    await decide(store, [...undecided], by);
    expect(await texts(store)).toEqual([]);
  }
  await decide(store, []);
  expect(await texts(store)).toEqual(['это я']);
});

test('another device gets withheld messages with the backup, and shows each once', async () => {
  const store = await withMessage('это я');
  const other = new TestStore();
  const copy = async () => {
    const record = structuredClone(other.record);
    merge(userId, record, JSON.parse(JSON.stringify(packageOf(userId, store.record))));
    other.record = record;
  };
  await copy();
  await copy();
  await decide(other, [device]);
  expect(await texts(other)).toEqual([]);
  await decide(other, []);
  expect(await texts(other)).toEqual(['это я']);
  await copy();
  await decide(store, []);
  await copy();
  await decide(other, []);
  expect(await texts(other)).toEqual(['это я']);
});

test('nothing is withheld that would spoil the backup', async () => {
  let nested: unknown = 'текст';
  for (let depth = 0; depth < 60; depth++) nested = { nested };
  const store = await withMessage('это я', { extra: nested });
  expect(packageOf(userId, store.record).withheldMessages).toBeUndefined();
});
