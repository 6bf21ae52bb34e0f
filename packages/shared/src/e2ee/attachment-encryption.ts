/*
 * Encrypts a file as a libsodium secret stream in chunks of 1 MiB, and decrypts it again after
 * checking it against its envelope. Both directions walk the chunks in order with one stream
 * state, the same additional data and the same rule for the final tag, and feed two running
 * SHA-256 digests, of plaintext and of ciphertext. Keys, states and plaintext buffers live outside
 * ordinary garbage collection or are overwritten explicitly, so each path releases them in a
 * `finally` block.
 */
import {
  ATTACHMENT_ALGORITHM,
  ATTACHMENT_CHUNK_BYTES,
  ATTACHMENT_CHUNK_OVERHEAD,
  type AttachmentEnvelope,
  type AttachmentMetadata,
  attachmentChunkCount,
  E2EE_ATTACHMENT_LIMIT,
  E2EE_ATTACHMENT_LIMIT_MESSAGE,
  validateAttachments,
} from './attachment-envelope';
import { loadSodium, type Sodium } from './sodium';

/**
 * At run time this is a number: the state's address in the library's own memory.
 */
type StreamState = ReturnType<Sodium['crypto_secretstream_xchacha20poly1305_init_pull']>;

/** The library's documented size; its JavaScript build doesn't export it. */
const STREAM_STATE_BYTES = 52;

/**
 * The stream header and the file key are only in the envelope, so the ciphertext can't be opened
 * without it.
 */
export interface EncryptedAttachment {
  envelope: AttachmentEnvelope;
  ciphertext: Blob;
}

/** Binds a chunk to its message's chat and object, so that objects can't be swapped. */
export function attachmentAad({ chatId, objectId }: { chatId: string; objectId: string }): Uint8Array {
  // Changing a line, their order or the separator makes attachments encrypted earlier fail with
  // `SECURITY_ATTACHMENT_AEAD`. The chunk's position needn't be listed, because the secret stream
  // authenticates the order itself.
  const lines = ['nadri-attachment-v1', chatId, objectId, String(ATTACHMENT_CHUNK_BYTES)];
  return new TextEncoder().encode(lines.join('\n'));
}

export interface Sha256Stream {
  update(bytes: Uint8Array): void;
  finish(): string;
  /** Releases an unfinished digest; harmless after `finish`. */
  dispose(): void;
}

/** Call only after the library is ready (`loadSodium`). */
export function createSha256Stream(sodium: Sodium): Sha256Stream {
  const state = sodium.crypto_hash_sha256_init();
  // Lets `dispose` follow `finish` without finalising the same state twice. Only `dispose` looks
  // at it, so call `finish` at most once.
  let open = true;
  const finalise = () => {
    open = false;
    return sodium.crypto_hash_sha256_final(state);
  };
  return {
    update: (bytes) => sodium.crypto_hash_sha256_update(state, bytes),
    finish: () => sodium.to_hex(finalise()),
    dispose: () => {
      if (open) sodium.memzero(finalise());
    },
  };
}

/** The library never frees a stream's state, which contains the file's key. */
export function wipeSecretstreamState(sodium: Sodium, state: StreamState): void {
  const { libsodium } = sodium as unknown as {
    libsodium: { HEAPU8: Uint8Array; _free(address: number): void };
  };
  const address = state as unknown as number;
  // Overwrite before freeing, since freed memory may be given to another allocation. For the same
  // reason this must run only once for each state.
  libsodium.HEAPU8.fill(0, address, address + STREAM_STATE_BYTES);
  libsodium._free(address);
}

/**
 * `slice` stops at the end of the blob, so the last chunk may be shorter and an empty file gives
 * an empty array.
 */
const readBytes = async (blob: Blob, start: number, length: number) =>
  new Uint8Array(await blob.slice(start, start + length).arrayBuffer());

/**
 * The final tag stands on the last chunk and nowhere else, which lets the recipient notice a
 * stream that was cut off. With a single chunk, that chunk is the final one.
 */
function chunkTag(sodium: Sodium, index: number, count: number): number {
  return index === count - 1
    ? sodium.crypto_secretstream_xchacha20poly1305_TAG_FINAL
    : sodium.crypto_secretstream_xchacha20poly1305_TAG_MESSAGE;
}

export async function encryptAttachment(
  file: Blob,
  metadata: AttachmentMetadata,
): Promise<EncryptedAttachment> {
  if (file.size > E2EE_ATTACHMENT_LIMIT) throw new Error(E2EE_ATTACHMENT_LIMIT_MESSAGE);
  const sodium = await loadSodium();
  const key = sodium.crypto_secretstream_xchacha20poly1305_keygen();
  const { state, header } = sodium.crypto_secretstream_xchacha20poly1305_init_push(key);
  const plaintextDigest = createSha256Stream(sodium);
  const ciphertextDigest = createSha256Stream(sodium);
  try {
    // A new object id and a new key each time, so encrypting one file twice gives two unrelated
    // objects.
    const identity = { chatId: metadata.chatId, objectId: crypto.randomUUID() };
    const aad = attachmentAad(identity);
    // For example, 2,500,000 bytes make 3 chunks, the last of 402,848 bytes, and a ciphertext of
    // 2,500,000 + 3 × 17 = 2,500,051 bytes.
    const count = attachmentChunkCount(file.size);
    const chunks: Uint8Array<ArrayBuffer>[] = [];
    for (let index = 0; index < count; index++) {
      const plaintext = await readBytes(file, index * ATTACHMENT_CHUNK_BYTES, ATTACHMENT_CHUNK_BYTES);
      try {
        plaintextDigest.update(plaintext);
        const chunk = sodium.crypto_secretstream_xchacha20poly1305_push(
          state,
          plaintext,
          aad,
          chunkTag(sodium, index, count),
        );
        ciphertextDigest.update(chunk);
        chunks.push(chunk as Uint8Array<ArrayBuffer>);
      } finally {
        // Runs even if the encryption throws, so no read buffer keeps its plaintext.
        plaintext.fill(0);
      }
    }
    const ciphertext = new Blob(chunks, { type: 'application/octet-stream' });
    // The spreads come first, so that the computed fields win over any of the same name in
    // `metadata`.
    const envelope: AttachmentEnvelope = {
      ...metadata,
      ...identity,
      algorithm: ATTACHMENT_ALGORITHM,
      formatVersion: 1,
      chunkFormatVersion: 1,
      header: sodium.to_base64(header, sodium.base64_variants.ORIGINAL),
      fileKey: sodium.to_base64(key, sodium.base64_variants.ORIGINAL),
      plaintextSize: file.size,
      plaintextSha256: plaintextDigest.finish(),
      ciphertextSize: ciphertext.size,
      ciphertextSha256: ciphertextDigest.finish(),
    };
    // Holds the result to the recipient's rules, so that metadata out of bounds, such as a name of
    // 513 characters, fails here and not at the other end.
    validateAttachments(metadata.chatId, [envelope]);
    return { envelope, ciphertext };
  } finally {
    sodium.memzero(key);
    wipeSecretstreamState(sodium, state);
    plaintextDigest.dispose();
    ciphertextDigest.dispose();
  }
}

export async function decryptAttachment(ciphertext: Blob, envelope: AttachmentEnvelope): Promise<Blob> {
  // The chat is the envelope's own, so this checks form and sizes. Whether it is the message's
  // chat shows only when `validateAttachments` is given that chat's id.
  validateAttachments(envelope.chatId, [envelope]);
  if (ciphertext.size !== envelope.ciphertextSize) throw new Error('SECURITY_ATTACHMENT_SIZE');
  const sodium = await loadSodium();
  const state = openPullStream(sodium, envelope);
  const plaintextDigest = createSha256Stream(sodium);
  const ciphertextDigest = createSha256Stream(sodium);
  const chunks: Uint8Array<ArrayBuffer>[] = [];
  try {
    const aad = attachmentAad(envelope);
    const count = attachmentChunkCount(envelope.plaintextSize);
    // Stored chunks are 1,048,593 bytes apart, except that the last may be shorter.
    const storedChunkBytes = ATTACHMENT_CHUNK_BYTES + ATTACHMENT_CHUNK_OVERHEAD;
    let total = 0;
    for (let index = 0; index < count; index++) {
      const stored = await readBytes(ciphertext, index * storedChunkBytes, storedChunkBytes);
      ciphertextDigest.update(stored);
      const opened = sodium.crypto_secretstream_xchacha20poly1305_pull(state, stored, aad);
      // Kept before the tag is checked, so that the `finally` block also wipes a chunk that is
      // then refused.
      if (opened) chunks.push(opened.message as Uint8Array<ArrayBuffer>);
      // `pull` returns false if authentication fails. A final tag too early, or none on the last
      // chunk, is refused as well.
      if (!opened || opened.tag !== chunkTag(sodium, index, count)) {
        throw new Error('SECURITY_ATTACHMENT_AEAD');
      }
      total += opened.message.byteLength;
      plaintextDigest.update(opened.message);
    }
    // A failed comparison skips the ones after it and may leave a digest unfinished; `dispose`
    // then releases it.
    if (
      total !== envelope.plaintextSize ||
      plaintextDigest.finish() !== envelope.plaintextSha256 ||
      ciphertextDigest.finish() !== envelope.ciphertextSha256
    ) {
      throw new Error('SECURITY_ATTACHMENT_DIGEST');
    }
    // The blob has its own copy of the bytes, so the chunks can be zeroed right afterwards.
    // Nothing is returned before the last check has passed.
    return new Blob(chunks, { type: envelope.mimeType });
  } finally {
    for (const chunk of chunks) chunk.fill(0);
    wipeSecretstreamState(sodium, state);
    plaintextDigest.dispose();
    ciphertextDigest.dispose();
  }
}

function openPullStream(sodium: Sodium, envelope: AttachmentEnvelope): StreamState {
  const key = sodium.from_base64(envelope.fileKey, sodium.base64_variants.ORIGINAL);
  try {
    const header = sodium.from_base64(envelope.header, sodium.base64_variants.ORIGINAL);
    return sodium.crypto_secretstream_xchacha20poly1305_init_pull(header, key);
  } finally {
    // The stream state holds what it needs by now, so this copy of the key can go, also when the
    // header is refused.
    sodium.memzero(key);
  }
}
