/*
 * Tests how a record keeps a pending attachment upload for each chat, from setting it to clearing
 * it once its message is in the history. The first two tests run operations on a `TestRecord`, the
 * last calls `handleHandoff` directly. They share one upload, a film with a thumbnail, and vary
 * copies of it.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { type AttachmentEnvelope, attachmentChunkCount } from '../attachment-envelope';
import type { PendingAttachmentUpload } from '../crypto-record';
import { handleHandoff } from './handoff-state';
import { TestRecord } from './record-fixture';

const chatId = randomUUID();
const MIB = 1024 * 1024;

/**
 * The sizes must agree with each other: secretstream adds 17 bytes to each chunk, so 100 bytes in
 * one chunk become 117.
 */
const envelope = (plaintextSize: number, change: Partial<AttachmentEnvelope> = {}): AttachmentEnvelope => ({
  objectId: randomUUID(),
  chatId,
  algorithm: 'secretstream-xchacha20poly1305',
  formatVersion: 1,
  chunkFormatVersion: 1,
  fileKey: `${'A'.repeat(43)}=`,
  header: 'A'.repeat(32),
  plaintextSize,
  plaintextSha256: 'a'.repeat(64),
  ciphertextSize: plaintextSize + 17 * attachmentChunkCount(plaintextSize),
  ciphertextSha256: 'a'.repeat(64),
  originalName: 'Фильм',
  mimeType: 'video/mp4',
  type: 'video',
  displayMode: 'media',
  ...change,
});

/**
 * Base64 takes four characters for every three bytes begun: 117 bytes give 39 * 4 = 156.
 */
const object = (sealed: AttachmentEnvelope) => ({
  envelope: sealed,
  ciphertext: 'A'.repeat(Math.ceil(sealed.ciphertextSize / 3) * 4),
});

const thumbnail = envelope(5, { type: 'image' });
const film = envelope(100, { thumbnail });
/**
 * The objects follow the attachments, each file before its thumbnail; the next test shows that the
 * reverse order is refused.
 */
const upload: PendingAttachmentUpload = {
  chatId,
  messageId: 'm1',
  textSource: '',
  contentFormat: 'plain',
  attachments: [film],
  objects: [object(film), object(thumbnail)],
};

// The second case writes the single `attachmentUpload` field directly, and every later step must
// behave as if the operation had set it.
test.each(['set here', 'left by an earlier version'])(
  'one upload in each chat, %s, until its message is in the history',
  async (origin) => {
    const store = new TestRecord(randomUUID());
    const run = (op: string, input: object = {}) => store.run(op, { chatId, messageId: 'm1', ...input });
    if (origin === 'set here') await run('attachment_upload_set', { pending: upload });
    else store.record.attachmentUpload = structuredClone(upload);
    const elsewhere = randomUUID();
    const file = envelope(1, { chatId: elsewhere });
    const attachments = { attachments: [file], objects: [object(file)] };
    const other = { ...upload, ...attachments, chatId: elsewhere, messageId: 'm2' };
    expect(await run('attachment_upload_set', { pending: other })).toEqual({ pending: other });
    // The same chat as the first upload, so the pending one is returned and not replaced.
    const second = { ...upload, messageId: 'm3' };
    expect(await run('attachment_upload_set', { pending: second })).toEqual({ pending: upload });
    // Only the ids come back, without the attachments or their ciphertext.
    expect(await run('attachment_upload_status')).toEqual({ pending: { chatId, messageId: 'm1' } });

    expect(await run('attachment_upload_bind', { clientEventId: 'e1' })).toEqual({ clientEventId: 'e1' });
    // The first bound event id stays, so a repeated attempt gets e1 and not its own.
    expect(await run('attachment_upload_bind', { clientEventId: 'e2' })).toEqual({ clientEventId: 'e1' });

    await expect(run('attachment_upload_clear')).rejects.toThrow('SECURITY_ATTACHMENT_ACK');
    // The message's presence in the chat's history is what permits clearing.
    store.record.historyByChat = { [chatId]: [{ messageId: 'm1' } as never] };
    // Clearing twice gives the same answer, and the other chat's upload stays.
    for (const _ of ['cleared', 'again']) {
      expect(await run('attachment_upload_clear')).toEqual({ cleared: true });
      expect(await run('attachment_uploads')).toEqual({ uploads: [{ chatId: elsewhere, messageId: 'm2' }] });
    }
  },
);

test('malformed uploads are refused', async () => {
  const store = new TestRecord(randomUUID());
  const [first, second] = upload.objects as [ReturnType<typeof object>, ReturnType<typeof object>];
  // Taken out to be put back at the end: the same values in another field order are refused too.
  const { objectId, ...rest } = film;
  const refused: Partial<PendingAttachmentUpload>[] = [
    { attachments: [], objects: [] },
    { objects: [second, first] },
    { objects: [first] },
    { objects: [{ ...first, ciphertext: first.ciphertext.slice(1) }, second] },
    { objects: [{ ...first, envelope: { ...rest, objectId } }, second] },
    { contentFormat: 'html' as never },
  ];
  for (const change of refused) {
    await expect(store.run('attachment_upload_set', { pending: { ...upload, ...change } })).rejects.toThrow(
      'SECURITY_ATTACHMENT_PENDING',
    );
  }
});

test('the attachments of one message have a limit together', async () => {
  // Without a store, which would copy everything.
  const set = async (...sizes: number[]) => {
    const attachments = sizes.map((size) => envelope(size));
    const pending = { ...upload, attachments, objects: attachments.map(object) };
    const record = { id: 'device', publicKey: 'key', state: 'state' };
    return handleHandoff(randomUUID(), record, 'attachment_upload_set', { pending });
  };
  // Exactly 32 MiB together is accepted; the next call has one byte more and is refused.
  await set(16 * MIB, 16 * MIB);
  await expect(set(16 * MIB, 16 * MIB + 1)).rejects.toThrow('SECURITY_ATTACHMENT_PENDING');
});
