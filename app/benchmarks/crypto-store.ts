// Prints what protected messages cost as an account's history grows. Run with:
//   npx tsx app/benchmarks/crypto-store.ts [MESSAGES…]
import { mkdtemp, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { type ApplicationEvent, recordApplications } from '@nadri/shared/e2ee/message-actions';
import { CoreProcesses } from '../src/e2ee/core-processes';
import { DesktopCryptoStore } from '../src/e2ee/desktop-crypto-store';
import { ProtectedRecordStore } from '../src/e2ee/protected-record-store';
import { TestCipher } from '../src/e2ee/testing/test-cipher';

/**
 * Each count should be a multiple of CHATS, as it is divided evenly among them: 1,000 messages are
 * 50 a chat.
 */
const MESSAGE_COUNTS = process.argv.length > 2 ? process.argv.slice(2).map(Number) : [1_000, 10_000, 50_000];
const CHATS = 20;
const RECEIVED = 200;
/** What the core needs for about a hundred chats of two. */
const CORE_STATE_LENGTH = 150_000;
/** Answers at once, so that the figures are the store's own and a process's. */
const ECHO_CORE = join(import.meta.dirname, '../src/e2ee/testing/echo-core.cjs');

/**
 * The same number always gives the same id, and different numbers give different ones up to twelve
 * digits: id(10) ends in 000000000010. User, device, chats and messages draw on one series, with
 * the chats at 10 to 29.
 */
const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const userId = id(1);
const deviceId = id(2);
const chatIds = Array.from({ length: CHATS }, (_, index) => id(10 + index));
const chatId = id(10);

const message = (chat: string, number: number) => ({
  contentVersion: 1,
  clientEventId: id(number),
  messageId: `m${number}`,
  chatId: chat,
  senderUserId: userId,
  kind: 'message',
  textSource: `Короткое сообщение номер ${number}`,
  contentFormat: 'plain' as const,
});

async function measure(
  name: string,
  repetitions: number,
  work: (index: number) => Promise<unknown>,
): Promise<void> {
  const times: number[] = [];
  // Covers this process with all its threads, but not child processes. The figures are
  // microseconds: 600,000 over 200 repetitions become 3 ms each.
  const before = process.cpuUsage();
  for (let index = 0; index < repetitions; index++) {
    const start = performance.now();
    await work(index);
    times.push(performance.now() - start);
  }
  const { user, system } = process.cpuUsage(before);
  // Unlike the time it takes, hardly changed by what else the machine does.
  const cpu = (user + system) / 1000 / repetitions;
  const total = times.reduce((sum, time) => sum + time, 0);
  times.sort((first, second) => first - second);
  // For an even number this is the upper of the two middle times: of 200, the one at place 100.
  const median = times[Math.floor(repetitions / 2)] ?? 0;
  const worst = times.at(-1) ?? 0;
  console.log(
    `  ${name.padEnd(16)} median ${median.toFixed(1)} ms, worst ${worst.toFixed(1)} ms, all ${(total / 1000).toFixed(1)} s, ${cpu.toFixed(1)} ms CPU each`,
  );
}

async function seedRecord(root: string, count: number): Promise<void> {
  const record: CryptoRecord = { id: deviceId, publicKey: 'key', state: 'x'.repeat(CORE_STATE_LENGTH) };
  for (const [chat, chatOfMessages] of chatIds.entries()) {
    const events = Array.from({ length: count / CHATS }, (_, index): ApplicationEvent => {
      // Each chat has its own million, the first from 1,000,000 and the second from 2,000,000, so
      // ids do not meet across chats, nor with the low numbers used for what is received and sent
      // later. Sequences start at 1 in each chat.
      const payload = message(chatOfMessages, 1_000_000 * (chat + 1) + index);
      const sequence = index + 1;
      return { payload, senderDeviceId: deviceId, senderUserId: userId, sequence, createdAt: '2026-01-01' };
    });
    recordApplications(record, chatOfMessages, events);
  }
  await new ProtectedRecordStore(root, new TestCipher()).write(userId, record);
}

for (const count of MESSAGE_COUNTS) {
  const root = await mkdtemp(join(tmpdir(), 'nadri-benchmark-'));
  await seedRecord(root, count);
  const { size } = await stat(join(root, `crypto-${userId}.bin`));
  console.log(`${count} messages, ${(size / 1e6).toFixed(1)} MB`);

  const store = new DesktopCryptoStore(root, new CoreProcesses(ECHO_CORE), new TestCipher());
  const blocking = monitorEventLoopDelay({ resolution: 1 });
  // Resets after printing, so that the next figure starts from zero.
  const printLongestBlock = () => {
    console.log(`  longest block of the event thread meanwhile: ${(blocking.max / 1e6).toFixed(1)} ms`);
    blocking.reset();
  };
  blocking.enable();
  // The store is new for each count, so this includes whatever it does at its first use.
  await measure('first identity', 1, () => store.invoke(userId, 'identity'));
  printLongestBlock();
  await measure('device_proof', 30, () => store.invoke(userId, 'device_proof', { bytes: '' }));

  // Goes on where the seeded chat ends. With 1,000 messages that is 50, so the first received is
  // 51, the last 250, and the sends take 251 to 260.
  let sequence = count / CHATS;
  // Blocks during device_proof would otherwise count as receiving.
  blocking.reset();
  await measure('receive', RECEIVED, () => {
    const payload = message(chatId, ++sequence);
    return store.invoke(userId, 'receive', {
      chatId,
      bytes: JSON.stringify(payload),
      sequence,
      expectedSenderDeviceId: deviceId,
      expectedClientEventId: payload.clientEventId,
      senderUserId: userId,
    });
  });
  printLongestBlock();
  blocking.disable();

  // One figure for both steps: preparing the message, and acknowledging it under the next
  // sequence.
  await measure('send', 10, async () => {
    const payload = message(chatId, ++sequence);
    const { clientEventId, messageId } = payload;
    await store.invoke(userId, 'prepare_send', { chatId, clientEventId, messageId, payload });
    await store.invoke(userId, 'ack_send', { chatId, clientEventId, sequence });
  });

  // Not timed: puts 128 items into the outbox and marks them accepted, so that listing is measured
  // with them there.
  for (let index = 0; index < 128; index++) {
    const text = message(chatId, index).textSource;
    const item = { id: id(index), clientEventId: id(index), route: `chat:${chatId}`, text, sourceText: text };
    const stored = { ...item, contentFormat: 'plain', createdAt: '2026-01-01' };
    await store.invoke(userId, 'outbox_put', { item: stored });
    await store.invoke(userId, 'outbox_patch', { id: item.id, patch: { state: 'accepted' } });
  }
  await measure('outbox_list', 30, () => store.invoke(userId, 'outbox_list'));
  store.close();
  await rm(root, { recursive: true });
}
