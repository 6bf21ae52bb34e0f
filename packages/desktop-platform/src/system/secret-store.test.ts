/*
 * Checks KeySecretStore together with real key files, and once with a faked key source. Each test
 * gets an empty temporary folder that is removed afterwards, so no key passes from one test to
 * another. Most go through openStore, which returns only after the key has been read or has failed
 * to be.
 */
import { chmodSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fileKey, KeySecretStore } from './secret-store';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'secret-store-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

async function openStore(path = join(folder, 'keys', 'key')): Promise<KeySecretStore> {
  // The default path lies in a folder that does not exist yet, so the key source has to create
  // that too. A failed read does not reject ready; it only leaves encryption unavailable, and the
  // log is silenced.
  const store = new KeySecretStore(fileKey(path), () => undefined);
  await store.ready();
  return store;
}

test('what one run encrypts the next can read, and nobody else the key', async () => {
  // Two at once, as two processes would: both must end with the same key.
  const [first, second] = await Promise.all([openStore(), openStore()]);
  const text = 'Привет, мир 👋';
  const encrypted = first.encryptString(text);
  expect(encrypted.includes(Buffer.from(text))).toBe(false);
  expect(second.decryptString(encrypted)).toBe(text);
  expect((await openStore()).decryptString(encrypted)).toBe(text);
  expect(statSync(join(folder, 'keys', 'key')).mode & 0o777).toBe(0o600);
});

test('a text encrypted in pieces is read as a whole', async () => {
  const store = await openStore();
  // These Cyrillic letters take two bytes each, so the cut at byte 3 splits the second one. The
  // middle piece is empty on purpose.
  const text = Buffer.from('Привет, мир 👋');
  const encryption = store.startEncryption();
  // A letter may lie in two pieces.
  const pieces = [text.subarray(0, 3), text.subarray(3, 3), text.subarray(3)].map(encryption.update);
  // The head holds the authentication tag, which exists only after the last piece, yet it is
  // stored in front.
  const head = encryption.finish();
  expect(head).toHaveLength(encryption.headLength);
  expect(store.decryptString(Buffer.concat([head, ...pieces]))).toBe(text.toString());
});

test('changed, cut-off and foreign data is refused', async () => {
  const store = await openStore();
  const encrypted = store.encryptString('secret');
  // One bit is flipped in each byte in turn: 4 of header, 12 of IV, 16 of tag and 6 of text, 38 in
  // all.
  for (const position of encrypted.keys()) {
    const changed = Buffer.from(encrypted);
    changed[position]! ^= 1;
    expect(() => store.decryptString(changed)).toThrow();
  }
  expect(() => store.decryptString(encrypted.subarray(0, -1))).toThrow();
  expect(() => store.decryptString(new Uint8Array())).toThrow();
  const other = await openStore(join(folder, 'other'));
  expect(() => other.decryptString(encrypted)).toThrow();
});

test('a damaged key file is kept and makes encryption unavailable', async () => {
  const path = join(folder, 'key');
  writeFileSync(path, 'short');
  chmodSync(path, 0o600);
  const store = await openStore(path);
  expect(store.isEncryptionAvailable()).toBe(false);
  expect(() => store.encryptString('text')).toThrow('Encryption is unavailable');
  // Still the 5 bytes of the word short, so no new key of 32 bytes was written over it.
  expect(statSync(path).size).toBe(5);
});

test('a keyring that gave no key is asked again, one that did is not', async () => {
  const readKey = vi.fn(async () => Buffer.alloc(32)).mockRejectedValueOnce(new Error('locked'));
  const store = new KeySecretStore(readKey, () => undefined);
  // Two calls at once share one read, which is the rejected one. The third call reads again and
  // gets the key, the fourth finds it there: two reads in all.
  await Promise.all([store.ready(), store.ready()]);
  expect(store.isEncryptionAvailable()).toBe(false);
  await store.ready();
  await store.ready();
  expect(store.isEncryptionAvailable()).toBe(true);
  expect(readKey).toHaveBeenCalledTimes(2);
});
