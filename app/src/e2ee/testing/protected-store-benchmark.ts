// Prints what the stores cost as histories grow. Run with: npx tsx app/src/e2ee/testing/protected-store-benchmark.ts
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { type ApplicationEvent, recordApplications } from '@nadri/shared/e2ee/message-actions';
import { DesktopOutboxStore } from '../desktop-outbox-store';
import { ProtectedRecordStore } from '../protected-record-store';
import { TestCipher } from './test-cipher';

/**
 * Each count must divide evenly by `CHATS`: 1,000 messages are 50 in each chat.
 */
const MESSAGE_COUNTS = [1_000, 10_000, 50_000];
const CHATS = 20;
const REPETITIONS = 10;
const CORE_STATE_LENGTH = 1_000_000;

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const userId = id(1);

/**
 * Ids stay distinct across chats while sequences are below a million: message 1 of chat 10 gets
 * number 10,000,001.
 */
const message = (chat: number, sequence: number): ApplicationEvent => ({
  payload: {
    contentVersion: 1,
    clientEventId: id(chat * 1_000_000 + sequence),
    messageId: `m${sequence}`,
    chatId: id(chat),
    senderUserId: userId,
    kind: 'message',
    textSource: `Короткое сообщение номер ${sequence}`,
    contentFormat: 'plain',
  },
  senderDeviceId: id(2),
  senderUserId: userId,
  sequence,
  createdAt: '2026-01-01T00:00:00.000Z',
});

/**
 * Runs the repetitions one after another and hands each its number, so that work which changes the
 * store can use new data every time.
 */
async function measure(name: string, work: (repetition: number) => Promise<unknown>): Promise<void> {
  const times: number[] = [];
  for (let repetition = 0; repetition < REPETITIONS; repetition++) {
    const start = performance.now();
    await work(repetition);
    times.push(performance.now() - start);
  }
  times.sort((first, second) => first - second);
  // With ten sorted times this is index 5, the upper of the two middle ones. `REPETITIONS` must
  // stay even, or the index is a fraction and the median prints as 0.
  const median = times[REPETITIONS / 2] ?? 0;
  console.log(`  ${name}: ${median.toFixed(2)} ms (median), ${times.at(-1)?.toFixed(2)} ms (worst)`);
}

for (const count of MESSAGE_COUNTS) {
  const root = await mkdtemp(join(tmpdir(), 'nadri-benchmark-'));
  const store = new ProtectedRecordStore(root, new TestCipher());
  const record: CryptoRecord = { id: id(2), publicKey: 'key', state: 'x'.repeat(CORE_STATE_LENGTH) };
  // Chat numbers start at 10 to keep clear of id(1) and id(2), which stand for the user and the
  // device.
  for (let chat = 10; chat < 10 + CHATS; chat++) {
    const events = Array.from({ length: count / CHATS }, (_, index) => message(chat, index + 1));
    recordApplications(record, id(chat), events);
  }
  await store.write(userId, record);
  const { size } = await stat(join(root, `crypto-${userId}.bin`));
  console.log(`${count} messages, ${(size / 1e6).toFixed(1)} MB`);

  // A new store for each repetition can't profit from anything an earlier one kept in memory,
  // unlike `store` below, which has already written the record.
  await measure('first reading', () => new ProtectedRecordStore(root, new TestCipher()).read(userId));
  await measure('reading again', () => store.read(userId));
  await measure('receiving one message', async (repetition) => {
    const working = await store.open(userId);
    if (!working) throw new Error('No record');
    // The chat holds only the sequences 1 to count / 20, so count + repetition + 1 is new in each
    // repetition: 1,001 to 1,010 in the first round.
    recordApplications(working, id(10), [message(10, count + repetition + 1)]);
    await store.write(userId, working);
  });
  await rm(root, { recursive: true });
}

const root = await mkdtemp(join(tmpdir(), 'nadri-benchmark-'));
const outbox = new DesktopOutboxStore(root, new TestCipher());
// Nothing is removed between the rounds, so the long messages come on top of the short ones.
for (const [name, length, items] of [
  ['short', 30, 128],
  ['long', 100_000, 30],
] as const) {
  for (let index = 0; index < items; index++) {
    // Starting from the length keeps the item ids of the rounds apart: 30 to 157, then 100,000 to
    // 100,029.
    const item = {
      id: id(length + index),
      clientEventId: id(index),
      route: `chat:${id(1)}`,
      createdAt: '2026-01-01',
    };
    const text = 'Ж'.repeat(length);
    await outbox.invoke(userId, 'outbox_put', {
      item: { ...item, text, sourceText: text, contentFormat: 'plain' },
    });
  }
  console.log(`Outbox after ${items} more ${name} messages`);
  await measure('outbox_list', () => outbox.invoke(userId, 'outbox_list'));
}
await rm(root, { recursive: true });
