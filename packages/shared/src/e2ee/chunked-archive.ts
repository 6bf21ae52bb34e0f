/*
 * Turns a JSON-like content into separately encrypted chunks with a manifest, and back. For
 * sealing, the content becomes records, the records become JSON lines, and the lines are cut into
 * equal buffers, each encrypted under its own key and handed to a sink. Opening runs the other
 * way: the manifest is checked first, then each chunk's size and digest, then it is decrypted and
 * its lines go to a RecordDecoder. The binding runs through all of it, as part of the key
 * derivation, the additional data and the manifest's digest.
 */
import { archiveFormatError, MAX_RECORD_BYTES, RecordDecoder, records } from './archive-records';
import { type Bytes, randomBytes, sha, unb64, utf8 } from './encoding';
import { isDigest, isLooseId, isVersion } from './identifiers';

/**
 * Plaintext bytes per chunk. The value is also part of the additional data and compared with the
 * manifest, so archives sealed with another value can't be opened.
 */
export const ARCHIVE_CHUNK_BYTES = 256 * 1024;

const KEY_BYTES = 32;
const IV_BYTES = 12;
const TAG_BYTES = 16;
/**
 * A full chunk is therefore stored as 262,144 + 28 = 262,172 bytes.
 */
const OVERHEAD_BYTES = IV_BYTES + TAG_BYTES;
const ALGORITHM = 'aes-256-gcm-hkdf-sha256';
const REPRESENTATION = 'nadri-json-records-v1';

/** The purpose of an archive. It is part of every key derivation and so can't be changed later. */
export interface ArchiveBinding {
  formatVersion: 3;
  purpose: 'recovery' | 'transfer';
  userId: string;
  version: number;
  archiveId: string;
}

export interface ArchiveChunkDescriptor {
  /**
   * Counted from 0; it must equal the descriptor's position in the manifest.
   */
  index: number;
  /**
   * Size as stored, including IV and tag.
   */
  ciphertextSize: number;
  /** Digest of the stored bytes. */
  digest: string;
}

export interface ArchiveManifest extends ArchiveBinding {
  algorithm: typeof ALGORITHM;
  representation: typeof REPRESENTATION;
  chunkBytes: typeof ARCHIVE_CHUNK_BYTES;
  chunks: ArchiveChunkDescriptor[];
  /**
   * Digest of manifestText, which covers the binding and the descriptors but not this field.
   */
  totalDigest: string;
}

/** Must resolve only after the bytes are stored durably. */
export type ArchiveSink = (descriptor: ArchiveChunkDescriptor, bytes: Bytes) => Promise<void>;
export type ArchiveSource = (descriptor: ArchiveChunkDescriptor) => Promise<Uint8Array>;

export interface SealedArchive {
  manifest: ArchiveManifest;
  /**
   * Length of the JSON lines in UTF-8, not of the content as the caller holds it.
   */
  plaintextBytes: number;
  contentDigest: string;
}

/**
 * A manifest can be passed too, since it extends the binding; its other fields are not looked at
 * here. A null binding gives the format error, not a TypeError.
 */
function assertBinding(binding: ArchiveBinding): void {
  const valid =
    binding?.formatVersion === 3 &&
    (binding.purpose === 'recovery' || binding.purpose === 'transfer') &&
    isLooseId(binding.userId) &&
    isLooseId(binding.archiveId) &&
    isVersion(binding.version);
  if (!valid) throw archiveFormatError();
}

/**
 * This text is the HKDF salt, the start of the additional data and part of the manifest digest, so
 * any change to it makes existing archives unreadable. JSON quoting keeps neighbouring fields from
 * running together.
 */
const bindingText = ({ purpose, userId, version, archiveId }: ArchiveBinding) =>
  JSON.stringify(['nadri-history-archive', 3, purpose, userId, version, archiveId]);

function manifestText(manifest: Omit<ArchiveManifest, 'totalDigest'>): string {
  const { algorithm, representation, chunkBytes, chunks } = manifest;
  // Descriptors become arrays in a fixed order, so the digest doesn't depend on the property order
  // of a manifest that was stored and parsed again.
  const descriptors = chunks.map(({ index, ciphertextSize, digest }) => [index, ciphertextSize, digest]);
  return JSON.stringify([bindingText(manifest), algorithm, representation, chunkBytes, descriptors]);
}

function masterKey(key: string): Promise<CryptoKey> {
  const material = unb64(key);
  if (material.length !== KEY_BYTES) throw archiveFormatError();
  return crypto.subtle.importKey('raw', material, 'HKDF', false, ['deriveKey']);
}

/** Key and additional data of one chunk. Both depend on the binding and the index, so chunks can't be reordered. */
async function chunkCipher(master: CryptoKey, binding: ArchiveBinding, index: number, iv: Bytes) {
  const text = bindingText(binding);
  // For chunk 2 the info ends in "\n2". The same master key thus gives a different AES key for
  // each index and each binding.
  const derivation = {
    name: 'HKDF',
    hash: 'SHA-256',
    salt: utf8(text),
    info: utf8(`nadri-history-chunk-key-v3\n${index}`),
  };
  const cipher = { name: 'AES-GCM', length: KEY_BYTES * 8 };
  const key = await crypto.subtle.deriveKey(derivation, master, cipher, false, ['encrypt', 'decrypt']);
  const additionalData = utf8(`${text}\n${index}\n${ARCHIVE_CHUNK_BYTES}`);
  return { key, parameters: { name: 'AES-GCM', iv, additionalData, tagLength: TAG_BYTES * 8 } };
}

/** The records as JSON lines, cut into buffers of the chunk size; a line may continue in the next one. */
export function* plaintextChunks(content: unknown): Generator<Bytes, void> {
  const encoder = new TextEncoder();
  // One buffer serves all lines; its size is the limit for a line, newline included.
  const scratch = new Uint8Array(MAX_RECORD_BYTES);
  let chunk = new Uint8Array(ARCHIVE_CHUNK_BYTES);
  let filled = 0;
  for (const record of records(content)) {
    const line = `${JSON.stringify(record)}\n`;
    const { read, written } = encoder.encodeInto(line, scratch);
    // encodeInto stops when the buffer is full, so fewer characters read than the line has means
    // that the line is too long.
    if (read < line.length) throw archiveFormatError();
    for (let start = 0; start < written; ) {
      // Takes what still fits. With 10 bytes free, a line of 30 puts 10 into this chunk and 20
      // into the next.
      const part = scratch.subarray(start, Math.min(written, start + chunk.length - filled));
      chunk.set(part, filled);
      filled += part.length;
      start += part.length;
      if (filled < chunk.length) continue;
      yield chunk;
      // The consumer may still hold the yielded buffer, so a new one is needed here.
      chunk = new Uint8Array(ARCHIVE_CHUNK_BYTES);
      filled = 0;
    }
  }
  // If the text ends exactly at a chunk boundary, nothing is left and no empty chunk follows.
  if (filled > 0) yield chunk.subarray(0, filled);
}

/** A hash chain over the plaintext, so that equal contents have equal digests whatever keys sealed them. */
class ContentDigest {
  private value = sha('nadri-history-content-v3');

  /**
   * Calls must be awaited one after another. Two overlapping calls would read the same previous
   * value, and one link would be lost.
   */
  async add(index: number, plaintext: Bytes): Promise<void> {
    const previous = await this.value;
    this.value = sha([previous, index, plaintext.length, await sha(plaintext)].join('\n'));
  }

  result(): Promise<string> {
    return this.value;
  }
}

/** Returns the digest of a content, to find out whether it has changed without sealing it. */
export async function archiveContentDigest(content: unknown): Promise<string> {
  const digest = new ContentDigest();
  let index = 0;
  for (const plaintext of plaintextChunks(content)) await digest.add(index++, plaintext);
  return digest.result();
}

/** The content is never in memory as one text: each chunk is written before the next one is made. */
export async function sealArchive(
  key: string,
  binding: ArchiveBinding,
  content: unknown,
  sink: ArchiveSink,
): Promise<SealedArchive> {
  // A bad binding or key fails here, before the sink has received anything.
  assertBinding(binding);
  const master = await masterKey(key);
  const chunks: ArchiveChunkDescriptor[] = [];
  const contentDigest = new ContentDigest();
  let plaintextBytes = 0;
  for (const plaintext of plaintextChunks(content)) {
    const index = chunks.length;
    const iv = randomBytes(IV_BYTES);
    const cipher = await chunkCipher(master, binding, index, iv);
    // Web Crypto appends the tag to the ciphertext, so 100 bytes of plaintext give 116 here and
    // 128 with the IV.
    const ciphertext = await crypto.subtle.encrypt(cipher.parameters, cipher.key, plaintext);
    const stored = new Uint8Array(IV_BYTES + ciphertext.byteLength);
    stored.set(iv);
    stored.set(new Uint8Array(ciphertext), IV_BYTES);
    const descriptor = { index, ciphertextSize: stored.length, digest: await sha(stored) };
    // The digest covers the IV as well. If the sink rejects, sealing stops without a manifest,
    // though earlier chunks have already been handed over.
    await sink(descriptor, stored);
    chunks.push(descriptor);
    plaintextBytes += plaintext.length;
    await contentDigest.add(index, plaintext);
  }
  const described = {
    ...binding,
    algorithm: ALGORITHM,
    representation: REPRESENTATION,
    chunkBytes: ARCHIVE_CHUNK_BYTES,
    chunks,
  } as const;
  const manifest = { ...described, totalDigest: await sha(manifestText(described)) };
  return { manifest, plaintextBytes, contentDigest: await contentDigest.result() };
}

/**
 * A wrong shape or binding gives SECURITY_ARCHIVE_FORMAT, and a well-formed manifest whose digest
 * doesn't fit gives SECURITY_ARCHIVE_MANIFEST. The shape has to come first, because manifestText
 * takes the descriptors apart and would fail with a TypeError on null.
 */
export async function verifyArchiveManifest(
  manifest: ArchiveManifest,
  expected: ArchiveBinding,
): Promise<void> {
  assertBinding(manifest);
  assertBinding(expected);
  const { algorithm, representation, chunkBytes, chunks, totalDigest } = manifest;
  const wellFormed =
    bindingText(manifest) === bindingText(expected) &&
    algorithm === ALGORITHM &&
    representation === REPRESENTATION &&
    chunkBytes === ARCHIVE_CHUNK_BYTES &&
    Array.isArray(chunks) &&
    chunks.length > 0 &&
    chunks.every((chunk, index) => isDescriptor(chunk, index, index === chunks.length - 1));
  if (!wellFormed) throw archiveFormatError();
  if ((await sha(manifestText(manifest))) !== totalDigest) throw new Error('SECURITY_ARCHIVE_MANIFEST');
}

function isDescriptor(chunk: ArchiveChunkDescriptor, index: number, isLast: boolean): boolean {
  const full = ARCHIVE_CHUNK_BYTES + OVERHEAD_BYTES;
  // Every chunk but the last must be full, at 262,172 bytes. The last may be smaller but holds at
  // least one byte of plaintext, so 29 is the minimum and an empty chunk is refused.
  const smallest = isLast ? OVERHEAD_BYTES + 1 : full;
  const size = chunk?.ciphertextSize;
  return (
    chunk?.index === index &&
    Number.isInteger(size) &&
    size >= smallest &&
    size <= full &&
    isDigest(chunk.digest)
  );
}

/** Only call this with a verified manifest. Nothing of a damaged archive is returned. */
export async function openArchive<T = unknown>(
  key: string,
  binding: ArchiveBinding,
  manifest: ArchiveManifest,
  source: ArchiveSource,
): Promise<T> {
  await verifyArchiveManifest(manifest, binding);
  const master = await masterKey(key);
  const reader = new LineReader();
  for (const descriptor of manifest.chunks) {
    const stored = await source(descriptor);
    // The checks run from cheap to costly: a missing chunk or a wrong size is refused without
    // hashing.
    const intact =
      ArrayBuffer.isView(stored) &&
      stored.byteLength === descriptor.ciphertextSize &&
      (await sha(stored)) === descriptor.digest;
    if (!intact) throw new Error('SECURITY_ARCHIVE_CHUNK');
    reader.push(await openChunk(master, binding, descriptor.index, stored as Bytes));
  }
  // T is only a cast. The record format has been checked by now, but not whether the content has
  // the shape that the caller expects.
  return reader.finish() as T;
}

async function openChunk(
  master: CryptoKey,
  binding: ArchiveBinding,
  index: number,
  stored: Bytes,
): Promise<ArrayBuffer> {
  // Whatever fails in here, be it the wrong key, the wrong index or altered bytes, gives the same
  // error code.
  try {
    const { key, parameters } = await chunkCipher(master, binding, index, stored.slice(0, IV_BYTES));
    return await crypto.subtle.decrypt(parameters, key, stored.subarray(IV_BYTES));
  } catch {
    throw new Error('SECURITY_ARCHIVE_DECRYPT');
  }
}

/** Passes complete lines of the plaintext to a record decoder. */
class LineReader {
  /**
   * Invalid UTF-8 throws instead of turning into replacement characters. With ignoreBOM a leading
   * byte order mark stays in the text, where JSON.parse refuses it.
   */
  private readonly utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });
  private readonly decoder = new RecordDecoder();
  /**
   * The start of a line whose newline hasn't arrived yet.
   */
  private pending = '';

  push(plaintext: ArrayBuffer): void {
    const text = this.pending + this.decode(plaintext);
    let start = 0;
    for (let end = text.indexOf('\n'); end >= 0; end = text.indexOf('\n', start)) {
      // The writer limits bytes and this counts UTF-16 units. A character never has more units
      // than UTF-8 bytes, so no line that was written within the limit is refused.
      if (end - start > MAX_RECORD_BYTES) throw archiveFormatError();
      this.decoder.push(parseRecord(text.slice(start, end)));
      start = end + 1;
    }
    this.pending = text.slice(start);
    // Without this, a plaintext that has no newlines would pile up chunk after chunk.
    if (this.pending.length > MAX_RECORD_BYTES) throw archiveFormatError();
  }

  finish(): unknown {
    // Decoding without an argument flushes the decoder and throws if the plaintext ended inside a
    // character. Leftover text means that the last line has no newline.
    if (this.decode() || this.pending) throw archiveFormatError();
    return this.decoder.result();
  }

  private decode(plaintext?: ArrayBuffer): string {
    try {
      // While streaming, the first bytes of a character cut by a chunk boundary are kept for the
      // next call.
      return this.utf8.decode(plaintext, { stream: plaintext !== undefined });
    } catch {
      throw archiveFormatError();
    }
  }
}

/**
 * Only the syntax is checked here, so a line such as null passes and it is up to the decoder to
 * refuse it.
 */
function parseRecord(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    throw archiveFormatError();
  }
}
