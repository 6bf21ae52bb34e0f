/*
 * Checks that an upload's objects leave the database when a revoked browser asks for a transfer or
 * sets a pending restore. The real store and records run over a map in place of the database: a
 * record with one upload and its object is written, the step is invoked, and the remaining keys
 * are looked through.
 */
import { adoptedRecovery } from '@nadri/shared/e2ee/store/recovery-snapshot';
import { expect, test, vi } from 'vitest';
import { BrowserCryptoStore } from './browser-crypto-store';
import { BrowserRecords } from './browser-records';

/**
 * Hoisted because the mock's factory runs before this file's ordinary constants are set.
 */
const entries = vi.hoisted(() => new Map<string, unknown>());
vi.mock('./identity-database', () => ({
  readEntry: async (key: string) => entries.get(key),
  readEntries: async (prefix: string) => new Map([...entries].filter(([key]) => key.startsWith(prefix))),
  changeEntries: async (added: Iterable<[string, unknown]>, removed: Iterable<string> = []) => {
    for (const key of removed) entries.delete(key);
    for (const [key, value] of added) entries.set(key, value);
  },
}));

test.each([
  ['asks to be let in', 'transfer_create'],
  ['comes back by a code', 'restore_set_pending'],
])('files that are given up as a revoked browser %s take no room there', async (_, step) => {
  // The store's queue works only under navigator.locks; here the lock is granted at once.
  vi.stubGlobal('navigator', { locks: { request: (_name: string, work: () => unknown) => work() } });
  const [userId, chatId, messageId, objectId] = Array.from({ length: 4 }, () => crypto.randomUUID());
  const records = new BrowserRecords();
  const envelope = { chatId, objectId, ciphertextSize: 3 };
  const object = { envelope, ciphertext: '' };
  const attachmentUpload = { chatId, messageId, clientEventId: crypto.randomUUID(), objects: [object] };
  const keys = { verifier: '', salt: '', encryptionPublicKey: '' };
  const recovery = adoptedRecovery(keys as never, 1);
  const record = { id: crypto.randomUUID(), publicKey: 'key', state: 'state', recovery };
  const restorePending = { keys, content: {}, version: 1 };
  const held = { ...record, restorePending, setAside: { [chatId!]: { attachmentUpload } } };
  // Written through the records and not straight into the map, so that the version entry is there,
  // without which a read finds no record.
  await records.write(userId!, null, held as never, {
    added: [[`attachment:${userId}:${objectId}`, new Uint8Array(3)]],
  });

  const store = new BrowserCryptoStore();
  // The upload is there before the step, so the empty list at the end is the step's doing.
  expect((await store.invoke(userId!, 'attachment_uploads'))['uploads']).toHaveLength(1);
  const input = { deviceId: record.id, publicKey: 'key', operationId: crypto.randomUUID(), body: {} };
  await store.invoke(userId!, step, input);
  expect([...entries.keys()].filter((key) => key.startsWith('attachment:'))).toEqual([]);
});
