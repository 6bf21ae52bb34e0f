/*
 * Feeds damaged variants of messages, reactions, attachments, previews and cards to the functions
 * that read them. Each call must either succeed or fail with a known message, and decryption must
 * fail every time. At the end, no call may have changed the prototype that all objects share.
 */
import { expect, test } from 'vitest';
import { decryptAttachment } from './attachment-encryption';
import { validateAttachments } from './attachment-envelope';
import { validatePreview } from './link-preview';
import { type ApplicationPayload, assertApplicationBinding, recordApplication } from './message-actions';
import { validateNadriPreview } from './nadri-link-preview';
import { variants } from './odd-values-fixture';

const id = (number: number) => `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`;
const chatId = id(1);
const sender = id(2);

/**
 * The ciphertext size equals the 18 bytes that the decryption below is given, so that an intact
 * size is no reason for refusal.
 */
const attachment = {
  chatId,
  objectId: id(3),
  algorithm: 'secretstream-xchacha20poly1305',
  formatVersion: 1,
  chunkFormatVersion: 1,
  fileKey: `${'A'.repeat(43)}=`,
  header: 'A'.repeat(32),
  plaintextSize: 1,
  plaintextSha256: 'a'.repeat(64),
  ciphertextSize: 18,
  ciphertextSha256: 'b'.repeat(64),
  originalName: '',
  mimeType: '',
  type: 'image',
  displayMode: 'media',
  waveform: [0.5],
};
const message = {
  contentVersion: 1,
  kind: 'message',
  clientEventId: id(4),
  messageId: 'm1',
  chatId,
  senderUserId: sender,
  textSource: 'Привет',
  contentFormat: 'plain',
  attachments: [{ ...attachment, thumbnail: { ...attachment, objectId: id(5) } }],
  reply: { messageId: 'm0', quote: { id: 'm0' } },
  forward: { snapshot: { textSource: 'Привет' }, attribution: { name: 'x' } },
  linkPreview: { url: 'https://a.example/', domain: 'a.example', title: 'x' },
  nadriLinkPreview: null,
};
const reaction = {
  ...{
    contentVersion: 1,
    kind: 'reaction',
    clientEventId: id(6),
    messageId: 'm2',
    chatId,
    senderUserId: sender,
  },
  ...{ targetMessageId: 'm1', targetSequence: 1, emoji: '👍', operation: 'toggle' },
};

/** Every refusal has one of our own messages; anything else is a crash. */
function accept(parse: () => unknown): void {
  try {
    parse();
  } catch (error) {
    // The pattern covers the whole message, so the text of a TypeError or of a stack overflow
    // doesn't match and fails the test.
    expect((error as Error).message).toMatch(/^(?:SECURITY_[A-Z_]+|PREVIEW_URL|Invalid URL)$/);
  }
}

test('no received value crashes or pollutes what reads it', async () => {
  for (const payload of variants(message) as Iterable<ApplicationPayload>) {
    // With a fresh record for each variant, sequence 1 is free and no earlier payload can
    // contradict this one.
    const record = {};
    accept(() => assertApplicationBinding(payload, {}));
    accept(() => recordApplication(record, chatId, payload, id(7), 1, 'now', sender));
    // What was recorded must also be writable as JSON; a value nested too deeply would overflow
    // the stack here.
    accept(() => JSON.stringify(record));
  }
  for (const payload of variants(reaction) as Iterable<ApplicationPayload>) {
    const record = {};
    // The reaction targets m1 at sequence 1, so that message must be there first. It is intact,
    // and therefore recorded without `accept`: an error here fails the test.
    recordApplication(record, chatId, message as unknown as ApplicationPayload, id(7), 1, 'now', sender);
    accept(() => recordApplication(record, chatId, payload, id(7), 2, 'now', sender));
  }
  for (const list of variants(message.attachments)) accept(() => validateAttachments(chatId, list));
  for (const preview of variants(message.linkPreview)) accept(() => validatePreview(preview));
  const card = { version: 1, url: 'x', kind: 'group', name: 'x', description: null, memberCount: 1 };
  for (const preview of variants(card)) accept(() => validateNadriPreview(preview));
  for (const envelope of variants(attachment) as Iterable<typeof attachment | null>) {
    // Its chat was checked when the message arrived.
    if (typeof envelope?.chatId !== 'string') continue;
    // No variant can succeed, since neither the repeated 'b' nor an odd value is the hash of 18
    // zero bytes. The refusal must still be one of our own.
    await expect(decryptAttachment(new Blob([new Uint8Array(18)]), envelope as never)).rejects.toThrow(
      /^SECURITY_/,
    );
  }
  // `in` also looks at the prototype, where a careless copy of the odd value with `__proto__`
  // would have left its member.
  expect('polluted' in {}).toBe(false);
});
