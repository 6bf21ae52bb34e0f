/*
 * Exercises the encrypted JSON store on real files in a temporary folder, with a test cipher in
 * place of the operating system's. Most tests use a small codec for a list of notes, whose updates
 * change the state in place, so that leaks between memory, file and caller become visible. A
 * restart is played by opening a second store over the same folder.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { draftJournalCodec } from '@nadri/shared/chat/draft-journal-state';
import { MAX_PROTECTED_JSON_BYTES, type ProtectedJsonCodec } from '@nadri/shared/chat/protected-json-state';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { DesktopEncryptedJsonStore } from './desktop-encrypted-json-store';
import { TestCipher } from './testing/test-cipher';

const userId = '00000000-0000-4000-8000-000000000001';
const DAMAGED = 'Защищённая запись недоступна или повреждена.';

/** A list of texts, whose operation "add" fails for "bad". */
const notes: ProtectedJsonCodec<string[]> = {
  namespace: 'notes',
  readOp: 'list',
  // A new array for each call, because `update` pushes into the state it is given.
  empty: () => [],
  update(state, op, input) {
    if (input === 'bad') throw new Error('refused');
    if (op === 'add') state.push(String(input));
    // Hands out the state itself, not a copy, so the tests can tell whether the store copies its
    // results.
    return { notes: state };
  },
};

let folder: string;
let root: string;
let file: string;
let cipher: TestCipher;
const open = () => new DesktopEncryptedJsonStore(root, cipher, notes);

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'nadri-json-'));
  // This folder is not created here: the first write has to do it, and the first test checks that
  // reading does not.
  root = join(folder, 'e2ee');
  file = join(root, `notes-${userId}.bin`);
  cipher = new TestCipher();
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('reading creates nothing; a written document survives a restart', async () => {
  const store = open();
  expect(await store.invoke(userId, 'list')).toEqual({ notes: [] });
  expect(await readdir(folder)).toEqual([]);
  await store.invoke(userId, 'add', 'тайна');
  expect((await readFile(file)).includes(Buffer.from('тайна'))).toBe(false);
  expect(await open().invoke(userId, 'list')).toEqual({ notes: ['тайна'] });
  // The document is the sole entry, so the write left no temporary file behind.
  expect(await readdir(root)).toEqual([`notes-${userId}.bin`]);
});

test('operations run in the order of their calls, also after a failure', async () => {
  const store = open();
  // All four calls are made before any is awaited, so their order rests on the store's queue
  // alone.
  const results = await Promise.allSettled(
    ['a', 'bad', 'b', 'c'].map((note) => store.invoke(userId, 'add', note)),
  );
  expect(results.map((result) => result.status)).toEqual(['fulfilled', 'rejected', 'fulfilled', 'fulfilled']);
  const listed = (await store.invoke(userId, 'list')) as { notes: string[] };
  expect(listed.notes).toEqual(['a', 'b', 'c']);
  // Changes the returned array to show that the store's own state is a separate one.
  listed.notes.push('changed by the caller');
  expect(await store.invoke(userId, 'list')).toEqual({ notes: ['a', 'b', 'c'] });
});

test('a damaged file is noticed while the store is running, and left alone', async () => {
  const store = open();
  await store.invoke(userId, 'add', 'a');
  const good = await readFile(file);
  // Replaces the file behind the store's back. The state in memory must not hide this from the
  // next operation.
  await writeFile(file, 'noise');
  for (const op of ['list', 'add']) await expect(store.invoke(userId, op, 'b')).rejects.toThrow(DAMAGED);
  expect(await readFile(file, 'utf8')).toBe('noise');
  // With the old bytes back, the same store works again: the failures left no lasting mark, and
  // the refused "add" is not in the list.
  await writeFile(file, good);
  expect(await store.invoke(userId, 'list')).toEqual({ notes: ['a'] });
});

test('a failed write changes neither the file nor what the store returns', async () => {
  const store = open();
  await store.invoke(userId, 'add', 'a');
  // Fails after `update` has already pushed "b" into the state, so a store that kept this state
  // would list "b" afterwards.
  cipher.encryptString = () => {
    throw new Error('no key');
  };
  await expect(store.invoke(userId, 'add', 'b')).rejects.toThrow('no key');
  expect(await store.invoke(userId, 'list')).toEqual({ notes: ['a'] });
  cipher.available = false;
  await expect(store.invoke(userId, 'list')).rejects.toThrow('Secure OS storage unavailable');
  // The cipher is still unavailable, yet the error is about the owner: the id is checked first.
  await expect(store.invoke('../x', 'list')).rejects.toThrow('Invalid protected record owner');
});

test('the document may fill the cap exactly', async () => {
  const store = open();
  // Four bytes, for the brackets and quotes around a single text.
  const frame = '[""]'.length;
  await store.invoke(userId, 'add', 'x'.repeat(MAX_PROTECTED_JSON_BYTES - frame));
  // Even an empty text adds three bytes, a comma and two quotes, to a document that is exactly
  // full.
  await expect(store.invoke(userId, 'add', '')).rejects.toThrow('Защищённое локальное хранилище заполнено.');
  expect(((await store.invoke(userId, 'list')) as { notes: string[] }).notes).toHaveLength(1);
});

test('drafts survive a restart', async () => {
  const openJournal = () => new DesktopEncryptedJsonStore(root, cipher, draftJournalCodec);
  const entry = { server: { chatId: userId }, dirty: true, local: { text: 'Черновик' } };
  await openJournal().invoke(userId, 'set_draft_journal', { chatId: userId, entry });
  expect(await openJournal().invoke(userId, 'get_draft_journal')).toEqual({ journal: { [userId]: entry } });
});
