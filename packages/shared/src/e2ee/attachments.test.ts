/*
 * Encrypted attachments are checked here against a second decoder that shares no code with the
 * module under test. What encryptAttachment produces is opened both by openSecretStream, built
 * from Node's ChaCha20 and a BigInt Poly1305, and by decryptAttachment, so a mistake made alike in
 * encrypting and decrypting still shows. Further tests alter the object or its envelope and expect
 * a particular error code, run validateAttachments on hand-made envelopes, and match download
 * URLs.
 */
import { createDecipheriv, createHash } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { decryptAttachment, encryptAttachment } from './attachment-encryption';
import {
  type AttachmentEnvelope,
  attachmentObjectIds,
  E2EE_ATTACHMENT_LIMIT,
  E2EE_ATTACHMENT_LIMIT_MESSAGE,
  validateAttachments,
} from './attachment-envelope';
import { isCryptoAttachmentUrl } from './attachment-registry';

const chatId = '11111111-1111-4111-8111-111111111111';
const metadata = {
  chatId,
  originalName: 'письмо.txt',
  mimeType: 'text/plain',
  type: 'file',
  displayMode: 'file',
} as const;

/**
 * Plaintext bytes in a full chunk. Its stored form is 17 bytes longer: one encrypted tag byte in
 * front and a 16-byte MAC behind.
 */
const CHUNK = 1_048_576;
const sha256 = (bytes: Uint8Array) => createHash('sha256').update(bytes).digest('hex');

/** The documented secret-stream construction, built with Node's own ChaCha20. */
function openSecretStream(
  stored: Buffer,
  envelope: AttachmentEnvelope,
): { plaintext: Buffer; tags: number[] } {
  // Running zeros through the cipher yields the bare keystream. Node's 16-byte IV is a 4-byte
  // little-endian block counter followed by the 12-byte nonce.
  const keystream = (key: Buffer, iv: Buffer, length: number) =>
    createDecipheriv('chacha20', key, iv).update(Buffer.alloc(length));
  const header = Buffer.from(envelope.header, 'base64');
  const fileKey = Buffer.from(envelope.fileKey, 'base64');

  // This derives the stream key as HChaCha20 does, from the file key and the first 16 header
  // bytes. Node only offers the full ChaCha20 block, which adds the initial state to the result,
  // so the loop below subtracts it again. Until then, key holds that state: the constants and the
  // header bytes.
  const block = keystream(fileKey, header.subarray(0, 16), 64);
  const key = Buffer.alloc(32);
  Buffer.from('expand 32-byte k').copy(key, 0);
  header.copy(key, 16, 0, 16);
  for (let word = 0; word < 8; word++) {
    // HChaCha20 keeps state words 0 to 3 and 12 to 15. For word 4 the source is 4 * 4 + 32 = 48,
    // the offset of state word 12.
    const source = word < 4 ? word * 4 : word * 4 + 32;
    key.writeUInt32LE((block.readUInt32LE(source) - key.readUInt32LE(word * 4)) >>> 0, word * 4);
  }

  const aad = Buffer.from(`nadri-attachment-v1\n${envelope.chatId}\n${envelope.objectId}\n1048576`);
  // The nonce is a 4-byte little-endian chunk counter that starts at 1, then the last 8 header
  // bytes.
  const nonce = Buffer.concat([Buffer.from([1, 0, 0, 0]), header.subarray(16)]);
  const plaintexts: Buffer[] = [];
  const tags: number[] = [];
  for (let start = 0; start < stored.length; start += CHUNK + 17) {
    const chunk = stored.subarray(start, start + CHUNK + 17);
    const body = chunk.subarray(1, -16);
    // The first 64-byte block supplies the MAC key, the second covers the tag byte, and the body
    // starts at offset 128.
    const stream = keystream(key, Buffer.concat([Buffer.alloc(4), nonce]), 128 + body.length);
    const tagBlock = Buffer.from(stream.subarray(64, 128));
    tags.push(chunk.readUInt8(0) ^ tagBlock.readUInt8(0));
    // The MAC covers the tag block as encrypted: the stored byte first, then 63 bytes of
    // keystream, since the rest of that block is zero before encryption.
    tagBlock[0] = chunk.readUInt8(0);
    const lengths = Buffer.alloc(16);
    lengths.writeUInt32LE(aad.length, 0);
    lengths.writeUInt32LE(64 + body.length, 8);
    // The padding after the body is body.length & 15, not the distance to the next multiple of 16.
    // A body of 21 bytes gets 5 zeros, not 11. libsodium's secretstream does the same, and the
    // usual padding would give another MAC.
    const authenticated = [
      aad,
      Buffer.alloc(-aad.length & 15),
      tagBlock,
      body,
      Buffer.alloc(body.length & 15),
      lengths,
    ];
    const mac = poly1305(stream.subarray(0, 32), Buffer.concat(authenticated));
    expect(mac.equals(chunk.subarray(-16))).toBe(true);
    plaintexts.push(Buffer.from(body.map((byte, index) => byte ^ (stream[128 + index] ?? 0))));
    // Mixing the MAC into the nonce ties each chunk to the ones before it, so chunks only open in
    // their order.
    for (let index = 0; index < 8; index++) nonce[4 + index]! ^= mac[index]!;
    nonce.writeUInt32LE(nonce.readUInt32LE(0) + 1, 0);
  }
  return { plaintext: Buffer.concat(plaintexts), tags };
}

/**
 * Plain Poly1305 on BigInt: the clamped first half of the key multiplies the running sum modulo
 * 2^130 - 5, and the second half is added at the end modulo 2^128.
 */
function poly1305(key: Buffer, message: Buffer): Buffer {
  // Reversing works in place, so the bytes are copied first; the key is a view of the keystream.
  const littleEndian = (bytes: Buffer) => BigInt(`0x${Buffer.from(bytes).reverse().toString('hex')}`);
  const r = littleEndian(key.subarray(0, 16)) & 0x0ffffffc0ffffffc0ffffffc0fffffffn;
  let sum = 0n;
  for (let start = 0; start < message.length; start += 16) {
    // The extra 1 byte marks where a block ends, so a short last block differs from the same block
    // with zeros after it.
    const part = Buffer.concat([message.subarray(start, start + 16), Buffer.from([1])]);
    sum = ((sum + littleEndian(part)) * r) % ((1n << 130n) - 5n);
  }
  const tag = (sum + littleEndian(key.subarray(16))) & ((1n << 128n) - 1n);
  return Buffer.from(tag.toString(16).padStart(32, '0'), 'hex').reverse();
}

// The sizes cover an empty file, a short one, one exact chunk and one that spills over. Even the
// empty file has one chunk, of 17 bytes.
test.each([0, 5, CHUNK, CHUNK + 21])(
  'a file of %i bytes opens by the published construction',
  async (size) => {
    const bytes = Buffer.alloc(size, 'Надри ');
    const { envelope, ciphertext } = await encryptAttachment(new Blob([bytes]), metadata);
    const stored = Buffer.from(await ciphertext.arrayBuffer());

    const opened = openSecretStream(stored, envelope);
    expect(opened.plaintext.equals(bytes)).toBe(true);
    // Tag 3 marks the final chunk and 0 the others, so an exact chunk is not followed by an empty
    // one.
    expect(opened.tags).toEqual(size > CHUNK ? [0, 3] : [3]);
    expect(envelope).toMatchObject({
      plaintextSha256: sha256(bytes),
      ciphertextSha256: sha256(stored),
      ciphertextSize: size + 17 * opened.tags.length,
    });

    const plaintext = await decryptAttachment(ciphertext, envelope);
    expect(Buffer.from(await plaintext.arrayBuffer()).equals(bytes)).toBe(true);
    expect(plaintext.type).toBe('text/plain');
  },
);

test('the limit is inclusive', async () => {
  const over = new Blob([new Uint8Array(E2EE_ATTACHMENT_LIMIT + 1)]);
  await expect(encryptAttachment(over, metadata)).rejects.toThrow(E2EE_ATTACHMENT_LIMIT_MESSAGE);
  const { envelope } = await encryptAttachment(over.slice(1), metadata);
  // The limit fills 32 chunks, each 17 bytes longer when stored.
  expect(envelope.ciphertextSize).toBe(E2EE_ATTACHMENT_LIMIT + 32 * 17);
});

test('a changed object or envelope is refused', async () => {
  // Two full chunks with different contents: swapping them keeps the total size, so the size check
  // passes and only decryption can object.
  const bytes = new Uint8Array(CHUNK * 2).fill(1, CHUNK);
  const { envelope, ciphertext } = await encryptAttachment(new Blob([bytes]), metadata);
  const stored = new Uint8Array(await ciphertext.arrayBuffer());
  const flipped = Uint8Array.from(stored);
  flipped[100]! ^= 1;
  const cut = CHUNK + 17;
  const swapped = new Blob([stored.subarray(cut), stored.subarray(0, cut)]);

  // The flipped and swapped objects no longer match ciphertextSha256 either, yet the AEAD code is
  // expected, so decryption has to fail before a digest is reported. The last two cases leave the
  // object intact and change only a claimed digest.
  const cases: [Blob, AttachmentEnvelope, string][] = [
    [ciphertext.slice(1), envelope, 'SECURITY_ATTACHMENT_SIZE'],
    [new Blob([flipped]), envelope, 'SECURITY_ATTACHMENT_AEAD'],
    [swapped, envelope, 'SECURITY_ATTACHMENT_AEAD'],
    [ciphertext, { ...envelope, objectId: chatId }, 'SECURITY_ATTACHMENT_AEAD'],
    [ciphertext, { ...envelope, plaintextSha256: '0'.repeat(64) }, 'SECURITY_ATTACHMENT_DIGEST'],
    [ciphertext, { ...envelope, ciphertextSha256: '0'.repeat(64) }, 'SECURITY_ATTACHMENT_DIGEST'],
  ];
  for (const [object, claimed, code] of cases) {
    await expect(decryptAttachment(object, claimed)).rejects.toThrow(code);
  }
});

describe('validation', () => {
  // Builds a valid envelope whose object ID ends in the given number; changes come last and so
  // override any field. The sizes belong together: 1 byte of plaintext makes 18 stored.
  const envelope = (number: number, changes: object = {}): AttachmentEnvelope => ({
    ...metadata,
    type: 'image',
    objectId: `00000000-0000-4000-8000-${String(number).padStart(12, '0')}`,
    algorithm: 'secretstream-xchacha20poly1305',
    formatVersion: 1,
    chunkFormatVersion: 1,
    fileKey: `${'A'.repeat(43)}=`,
    header: 'A'.repeat(32),
    plaintextSize: 1,
    plaintextSha256: 'a'.repeat(64),
    ciphertextSize: 18,
    ciphertextSha256: 'b'.repeat(64),
    ...changes,
  });

  test('ten attachments with thumbnails pass and keep their order', () => {
    const list = Array.from({ length: 10 }, (_, index) =>
      envelope(index, { thumbnail: envelope(index + 100) }),
    );
    expect(validateAttachments(chatId, list)).toBe(list);
    // Each thumbnail's ID comes directly after that of its own attachment.
    expect(attachmentObjectIds(list).slice(0, 3)).toEqual([
      envelope(0).objectId,
      envelope(100).objectId,
      envelope(1).objectId,
    ]);
    expect(() => validateAttachments(chatId, [...list, envelope(11)])).toThrow(
      'SECURITY_ATTACHMENT_ENVELOPE',
    );
  });

  // Each row spoils one rule. The fractional sizes still differ by 17, so only an integer check
  // catches them; 44 letters without padding decode to 33 key bytes; "constructor" would be found
  // by a careless lookup in a plain object; and envelope(1) as thumbnail repeats its parent's
  // object ID.
  test.each([
    ['ENVELOPE', { chatId: 'another' }],
    ['ENVELOPE', { plaintextSha256: 'A'.repeat(64) }],
    ['ENVELOPE', { ciphertextSize: 19 }],
    ['ENVELOPE', { plaintextSize: 1.5, ciphertextSize: 18.5 }],
    ['ENVELOPE', { fileKey: 'A'.repeat(44) }],
    ['ENVELOPE', { type: 'constructor' }],
    ['ENVELOPE', { thumbnail: envelope(1) }],
    ['METADATA', { waveform: [1.5] }],
    ['METADATA', { width: null }],
    ['METADATA', { title: 'a'.repeat(1025) }],
    ['DERIVATIVE', { thumbnail: envelope(2, { type: 'video' }) }],
    ['DERIVATIVE', { thumbnail: envelope(2, { thumbnail: envelope(3) }) }],
  ])('SECURITY_ATTACHMENT_%s for %o', (code, changes) => {
    expect(() => validateAttachments(chatId, [envelope(1, changes)])).toThrow(`SECURITY_ATTACHMENT_${code}`);
  });
});

// Upper-case IDs and a query are accepted, but a further path segment is not.
test.each([
  ['https://api.example/crypto/chats/ab-1/attachments/CD-2', true],
  ['https://api.example/crypto/chats/ab-1/attachments/cd-2?x=1', true],
  ['https://api.example/crypto/chats/ab-1/attachments/cd-2/more', false],
  ['https://api.example/attachments/cd-2', false],
  ['', false],
])('%s is an encrypted object: %s', (url, expected) => {
  expect(isCryptoAttachmentUrl(url)).toBe(expected);
});
