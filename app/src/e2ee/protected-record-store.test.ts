/*
 * Tests the store of the encrypted account record against the file it leaves on the disk. Store
 * and tests share one cipher, so a test can decrypt the file by itself, put broken contents in its
 * place or make encryption fail. The usual path is to open, change the copy and write; the checks
 * then compare what the store gives with what the disk holds.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { type ApplicationEvent, recordApplications } from '@nadri/shared/e2ee/message-actions';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ProtectedRecordStore } from './protected-record-store';
import { TestCipher } from './testing/test-cipher';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const userId = id(1);
const DAMAGED = 'Crypto state unavailable or damaged';

let root: string;
let file: string;
let cipher: TestCipher;
let store: ProtectedRecordStore;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-record-'));
  file = join(root, `crypto-${userId}.bin`);
  cipher = new TestCipher();
  store = new ProtectedRecordStore(root, cipher);
});
afterEach(() => rm(root, { recursive: true, force: true }));

const newRecord = (): CryptoRecord => ({ id: id(2), publicKey: 'key', state: 'state' });

/**
 * A target makes the event a reaction to that message. Ids stay distinct as long as a chat has
 * fewer than 10,000 events.
 */
const message = (chat: number, sequence: number, target?: number): ApplicationEvent => ({
  payload: {
    contentVersion: 1,
    clientEventId: id(chat * 10_000 + sequence),
    messageId: `m${sequence}`,
    chatId: id(chat),
    senderUserId: userId,
    ...(target
      ? {
          kind: 'reaction',
          targetMessageId: `m${target}`,
          targetSequence: target,
          emoji: '👍',
          operation: 'toggle',
        }
      : { kind: 'message', textSource: `Сообщение ${sequence}`, contentFormat: 'plain' }),
  },
  senderDeviceId: id(2),
  senderUserId: userId,
  sequence,
  createdAt: 'now',
});

const stored = async () => JSON.parse(cipher.decryptString(await readFile(file)));

test('every write puts the whole record on the disk, whatever was known of it', async () => {
  const record = newRecord();
  await store.write(userId, record);
  // The step grows unevenly, 1, 3, 7, 15 and so on up to 337, so the history is written at many
  // different lengths.
  for (let step = 1; step <= 400; step += 1 + (step % 90)) {
    const working = await store.open(userId);
    if (!working) throw new Error('No record');
    const chat = 3 + (step % 2);
    const last = working.applicationEventsByChat?.[id(chat)]?.length ?? 0;
    const events = Array.from({ length: step }, (_, index) => message(chat, last + index + 1));
    // The reaction points into the middle of the earlier events, not at the end: with 6 of them
    // its target is 4.
    recordApplications(working, id(chat), [
      ...events,
      message(chat, last + step + 1, 1 + Math.floor(last / 2)),
    ]);
    // Quotes and backslashes must be escaped twice, once here and once more with the whole record.
    working.state = JSON.stringify({ step, group: '"A\\'.repeat(100 * step) });
    await store.write(userId, working);
    const text = cipher.decryptString(await readFile(file));
    expect(text).toBe(JSON.stringify(working));
    // A new store has no record in memory, so this one reads the file.
    expect(await new ProtectedRecordStore(root, cipher).read(userId)).toEqual(JSON.parse(text));
  }
  expect(await readdir(root)).toEqual([`crypto-${userId}.bin`]);
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});

test('a working copy leaves the kept record alone until it is written', async () => {
  const record = { ...newRecord(), draftPayloads: {}, cancelledSendIds: ['a'] };
  recordApplications(record, id(3), [message(3, 1)]);
  await store.write(userId, record);
  const working = (await store.open(userId))!;
  working.cancelledSendIds?.push('b');
  working.historyByChat = {};
  expect(await store.read(userId)).toEqual(await stored());
  // The store copied this list on writing, so the caller's is no longer the kept one.
  record.cancelledSendIds.push('after the write');
  expect((await store.read(userId))?.cancelledSendIds).toEqual(['a']);
  // A change that would never reach the disk fails at once.
  expect(() => {
    // The history is shared with the kept record and frozen, and module code is strict, so the
    // assignment throws instead of being ignored.
    (record.historyByChat as CryptoRecord['historyByChat'])![id(3)]![0]!.textSource = 'x';
  }).toThrow(TypeError);
});

test('a failed write leaves the old record and no temporary file', async () => {
  await store.write(userId, newRecord());
  await writeFile(`${file}.leftover.tmp`, 'x');
  cipher.startEncryption = () => {
    throw new Error('no key');
  };
  await expect(store.write(userId, { ...newRecord(), state: 'lost' })).rejects.toThrow('no key');
  expect((await store.read(userId))?.state).toBe('state');
  // The record and the foreign leftover; a write removes only the temporary file it made itself.
  expect(await readdir(root)).toHaveLength(2);
});

test('a damaged or foreign file is noticed while the store is running', async () => {
  expect(await store.read(userId)).toBeNull();
  await store.write(userId, newRecord());
  const good = await readFile(file);
  // Text that was never encrypted, a record without its state, and null, which is valid JSON.
  for (const content of [
    'noise',
    cipher.encryptString('{"id":"a","publicKey":"b"}'),
    cipher.encryptString('null'),
  ]) {
    await writeFile(file, content);
    await expect(store.open(userId)).rejects.toThrow(DAMAGED);
  }
  await writeFile(file, good);
  expect(await store.read(userId)).toEqual(newRecord());
  // A record in memory must not outlive its file.
  await rm(file);
  expect(await store.read(userId)).toBeNull();
});
