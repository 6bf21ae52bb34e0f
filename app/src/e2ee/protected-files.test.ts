/*
 * Tests the encrypted files that lie beside an account's record, each test in a fresh temporary
 * folder: archive chunks, the objects of pending uploads, and the sweep that deletes what the
 * record no longer names. Many checks list the folder itself, since a file left behind or written
 * too early shows only there. Some file names are spelled out, so a change of the naming must be
 * made here as well.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { archiveOperation } from '@nadri/shared/e2ee/archive-storage';
import type { AttachmentEnvelope } from '@nadri/shared/e2ee/attachment-envelope';
import type { CryptoRecord, PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { ArchiveChunkStore } from './archive-chunk-store';
import { PendingUploadFiles } from './pending-upload-files';
import { sweepFiles } from './sweep-files';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const userId = id(1);
let root: string;

beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-files-'));
});
afterEach(() => rm(root, { recursive: true, force: true }));

/**
 * Size and digest are taken from the bytes, so a chunk is valid unless a test replaces a part of
 * it or picks a length out of range.
 */
const chunkOf = (bytes: Buffer, index = 0) => ({
  chunk: { index, ciphertextSize: bytes.length, digest: createHash('sha256').update(bytes).digest('hex') },
  ciphertext: bytes.toString('base64'),
});

test('chunks are stored, checked on the way back and cleared by archive', async () => {
  const chunks = new ArchiveChunkStore(root, userId);
  const run = (op: string, input: object) => archiveOperation(chunks, op, input as Record<string, unknown>);
  // 36 hyphens are as long as a UUID and pass as an id, so a file name can't be split at its
  // hyphens to find the archive.
  const archiveId = '-'.repeat(36);
  const first = chunkOf(Buffer.alloc(29, 1));
  await run('archive_chunk_put', { archiveId, ...first });
  // The largest size that is accepted; the 29 bytes above are the smallest, as the refused 28 and
  // 262,173 below show.
  await run('archive_chunk_put', { archiveId, ...chunkOf(Buffer.alloc(262_172, 2), 10) });
  await run('archive_chunk_put', { archiveId: id(9), ...first });
  expect(await run('archive_chunk_get', { archiveId, chunk: first.chunk })).toEqual({
    ciphertext: first.ciphertext,
  });

  const path = join(root, `archive-${userId}-${archiveId}-0.cipher`);
  // Same length, other bytes: only the digest can tell the difference.
  await writeFile(path, Buffer.alloc(29, 3));
  await expect(run('archive_chunk_get', { archiveId, chunk: first.chunk })).rejects.toThrow(
    'SECURITY_ARCHIVE_CHUNK',
  );
  await writeFile(`${path}.tmp`, 'left over');
  expect(await run('archive_chunk_clear', { archiveId })).toEqual({ cleared: true });
  expect(await readdir(root)).toEqual([`archive-${userId}-${id(9)}-0.cipher`]);
});

// One step past each end of the size range, text that isn't the described bytes, an id that would
// leave the folder, a negative index and no chunk at all.
test.each([
  ['SECURITY_ARCHIVE_CHUNK', { archiveId: id(9), ...chunkOf(Buffer.alloc(28)) }],
  ['SECURITY_ARCHIVE_CHUNK', { archiveId: id(9), ...chunkOf(Buffer.alloc(262_173)) }],
  ['SECURITY_ARCHIVE_CHUNK', { archiveId: id(9), ...chunkOf(Buffer.alloc(50)), ciphertext: '?' }],
  ['SECURITY_ARCHIVE_STORAGE', { archiveId: '../x', ...chunkOf(Buffer.alloc(50)) }],
  ['SECURITY_ARCHIVE_STORAGE', { archiveId: id(9), ...chunkOf(Buffer.alloc(50), -1) }],
  ['SECURITY_ARCHIVE_STORAGE', { archiveId: id(9) }],
])('%s refuses a chunk before anything is written', async (code, input) => {
  const chunks = new ArchiveChunkStore(root, userId);
  await expect(archiveOperation(chunks, 'archive_chunk_put', input)).rejects.toThrow(code);
  expect(await readdir(root)).toEqual([]);
});

/**
 * The third value declares a size other than the real one: 'x' with 2 is one byte said to be two.
 * Left out, it follows the bytes, so 'один' counts as 8.
 */
const uploadOf = (...objects: [number, Buffer, number?][]): PendingAttachmentUpload => ({
  chatId: id(3),
  messageId: id(4),
  textSource: '',
  contentFormat: 'plain',
  attachments: [],
  objects: objects.map(([object, bytes, ciphertextSize = bytes.length]) => ({
    envelope: { objectId: id(object), ciphertextSize } as AttachmentEnvelope,
    ciphertext: bytes.toString('base64'),
  })),
});

test("an upload's bytes lie in files and come back whole", async () => {
  const files = new PendingUploadFiles(root, userId);
  const upload = uploadOf([10, Buffer.from('один')], [11, Buffer.from('два')]);
  const kept = await files.write(upload);
  expect(kept.objects.map((object) => object.ciphertext)).toEqual(['', '']);
  expect(await files.read(kept)).toEqual(upload);
  await files.remove(kept);
  expect(await readdir(root)).toEqual([]);
  await expect(files.write(uploadOf([10, Buffer.from('x'), 2]))).rejects.toThrow(
    'SECURITY_ATTACHMENT_PENDING_SIZE',
  );
  expect(() => files.uploadPath('../../x')).toThrow('SECURITY_ATTACHMENT_OBJECT');
});

test("what waits with a file that is gone isn't held up by it, but one that can't be read now may come back", async () => {
  const files = new PendingUploadFiles(root, userId);
  const { objects, ...upload } = uploadOf([10, Buffer.from('один')]);
  // Looks like what write returns, but no file was ever written.
  const kept = { ...upload, objects: objects.map((object) => ({ ...object, ciphertext: '' })) };
  const { chunk } = chunkOf(Buffer.alloc(29));
  const chunks = new ArchiveChunkStore(root, userId);
  const readChunk = () => archiveOperation(chunks, 'archive_chunk_get', { archiveId: id(9), chunk });
  expect(await files.read(kept)).toEqual(kept);
  expect(await readChunk()).toEqual({ ciphertext: '' });

  // A folder in the file's place makes reading fail with something other than a missing file. That
  // must surface, since an empty result would mean that the bytes are gone.
  await mkdir(files.uploadPath(id(10)));
  await mkdir(join(root, `archive-${userId}-${id(9)}-0.cipher`));
  await expect(files.read(kept)).rejects.toThrow('EISDIR');
  await expect(readChunk()).rejects.toThrow('EISDIR');
});

test('the sweep keeps what any identity of the account still needs', async () => {
  const day = 86_400_000;
  const now = Date.now();
  const put = async (name: string, age: number) => {
    await writeFile(join(root, name), 'x');
    await utimes(join(root, name), new Date(now - age * day), new Date(now - age * day));
  };
  const kept = [
    `archive-${userId}-${id(20)}-0.cipher`,
    `archive-${userId}-${id(21)}-3.cipher`,
    `archive-${userId}-${id(22)}-0.cipher`,
    `archive-${id(2)}-${id(29)}-0.cipher`,
    `upload-${userId}-${id(30)}.cipher`,
    `upload-${userId}-${id(31)}.cipher`,
    `crypto-${userId}.bin`,
    // Set aside by somebody who wants to repair it.
    `crypto-${userId}.bin.damaged`,
  ];
  // All are 8 days old, past the 7 days an unnamed archive is given, so age can't be what keeps
  // them.
  for (const name of kept) await put(name, 8);
  await put(`archive-${userId}-${id(25)}-0.cipher`, 6);
  await put(`archive-${userId}-${id(26)}-0.cipher`, 8);
  await put(`archive-${userId}-${id(26)}-1.cipher.tmp`, 8);
  // Unnamed uploads and unfinished records get no such time and go even when new.
  await put(`upload-${userId}-${id(32)}.cipher`, 0);
  await put(`crypto-${userId}.bin.${id(33)}.tmp`, 0);
  // Archives are named in three places: a key of transferOutgoing, the recovery's mutationId and
  // the id in transferPending. The last two sit in a retired identity, whose needs count like the
  // current one's.
  const record = {
    transferOutgoing: { [id(20)]: {} },
    attachmentUpload: uploadOf([30, Buffer.from('x')]),
    retiredIdentities: [
      {
        secret: {
          recovery: { pending: { mutationId: id(21) } },
          transferPending: { id: id(22) },
          attachmentUpload: uploadOf([31, Buffer.from('x')]),
        },
      },
    ],
  } as unknown as CryptoRecord;
  await sweepFiles(root, userId, record, now);
  expect((await readdir(root)).sort()).toEqual([...kept, `archive-${userId}-${id(25)}-0.cipher`].sort());
});
