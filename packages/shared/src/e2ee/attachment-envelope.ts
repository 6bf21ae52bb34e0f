/*
 * Defines the description that travels with an encrypted attachment and checks one that came from
 * elsewhere. `validateAttachments` passes one set of seen object ids through the whole list, and
 * `validateEnvelope` calls itself once for a thumbnail, so ids are unique across attachments and
 * thumbnails alike. The chunk arithmetic is shared with encryption: a change to chunk size or
 * overhead changes which ciphertext sizes are accepted.
 */
import { isDigest, isLooseId, matches } from './identifiers';

/** Plaintext bytes of one secret-stream chunk; part of what each chunk authenticates. */
export const ATTACHMENT_CHUNK_BYTES = 1_048_576;
/** The size that the secret stream adds to a chunk: its encrypted tag and the authenticator. */
export const ATTACHMENT_CHUNK_OVERHEAD = 17;
/** Largest plaintext of one encrypted attachment, and of all attachments of one send together. */
export const E2EE_ATTACHMENT_LIMIT = 33_554_432;
export const E2EE_ATTACHMENT_LIMIT_MESSAGE =
  'В защищённом чате файл может быть не больше 32 МиБ. Видео загружается целиком перед воспроизведением.';

export const ATTACHMENT_ALGORITHM = 'secretstream-xchacha20poly1305';
/**
 * Counts the entries of the list; thumbnails come on top, so one message can refer to 20 objects.
 */
const MAX_ATTACHMENTS = 10;
const MAX_NAME_LENGTH = 512;
const MAX_MIME_TYPE_LENGTH = 128;
const MAX_TAG_LENGTH = 1024;
const MAX_WAVEFORM_LENGTH = 2048;

/**
 * Base64 of exactly 32 bytes: 43 characters and one of padding.
 */
const FILE_KEY = /^[A-Za-z0-9+/]{43}=$/;
/**
 * Base64 of exactly 24 bytes, which needs no padding.
 */
const STREAM_HEADER = /^[A-Za-z0-9+/]{32}$/;
/**
 * Typed as `unknown` so that `includes` takes an unchecked value without a cast.
 */
const TYPES: readonly unknown[] = ['image', 'video', 'audio', 'voice', 'file'];
const DISPLAY_MODES: readonly unknown[] = ['media', 'file'];

export interface AttachmentMetadata {
  chatId: string;
  originalName: string;
  mimeType: string;
  type: 'image' | 'video' | 'audio' | 'voice' | 'file';
  displayMode: 'media' | 'file';
  width?: number;
  height?: number;
  /** Seconds. */
  duration?: number;
  title?: string;
  artist?: string;
  album?: string;
  waveform?: number[];
}

/** Everything a recipient needs to fetch, check and decrypt one stored object. */
export interface AttachmentEnvelope extends AttachmentMetadata {
  objectId: string;
  algorithm: typeof ATTACHMENT_ALGORITHM;
  formatVersion: 1;
  chunkFormatVersion: 1;
  fileKey: string;
  header: string;
  plaintextSize: number;
  plaintextSha256: string;
  ciphertextSize: number;
  ciphertextSha256: string;
  /**
   * A complete envelope with its own object and key. It must be an image and can't have a
   * thumbnail itself; null means the same as absent.
   */
  thumbnail?: AttachmentEnvelope | null;
}

/** Chunks of a file; an empty file is one empty chunk. */
export function attachmentChunkCount(plaintextSize: number): number {
  // 0 bytes give 1 chunk, 1,048,576 give 1 and 1,048,577 give 2.
  return Math.max(1, Math.ceil(plaintextSize / ATTACHMENT_CHUNK_BYTES));
}

/** Checks the attachments of a message in that chat and returns the same list. */
export function validateAttachments(chatId: string, list: unknown): AttachmentEnvelope[] {
  // Only an absent list counts as empty; null is refused by the next line.
  if (list === undefined) return [];
  if (!Array.isArray(list) || list.length > MAX_ATTACHMENTS) throw new Error('SECURITY_ATTACHMENT_ENVELOPE');
  const seen = new Set<string>();
  for (const envelope of list) validateEnvelope(chatId, envelope, seen, false);
  return list;
}

function validateEnvelope(chatId: string, value: unknown, seen: Set<string>, isThumbnail: boolean): void {
  // Null or undefined becomes an empty object, which fails the first comparison with the regular
  // error instead of a TypeError.
  const envelope = (value ?? {}) as Record<string, unknown>;
  const { objectId, plaintextSize } = envelope;
  // The order matters to the types: `isLooseId` comes before the lookup in `seen`, and
  // `isWholeWithin` before the sum. The ciphertext size must follow exactly from the plaintext
  // size, so an empty file needs 17 and one of 1,048,577 bytes needs 1,048,611.
  if (
    envelope.chatId !== chatId ||
    !isLooseId(objectId) ||
    seen.has(objectId) ||
    envelope.algorithm !== ATTACHMENT_ALGORITHM ||
    envelope.formatVersion !== 1 ||
    envelope.chunkFormatVersion !== 1 ||
    !matches(FILE_KEY, envelope.fileKey) ||
    !matches(STREAM_HEADER, envelope.header) ||
    !isWholeWithin(plaintextSize, E2EE_ATTACHMENT_LIMIT) ||
    envelope.ciphertextSize !==
      plaintextSize + ATTACHMENT_CHUNK_OVERHEAD * attachmentChunkCount(plaintextSize) ||
    !isDigest(envelope.plaintextSha256) ||
    !isDigest(envelope.ciphertextSha256) ||
    !isTextWithin(envelope.originalName, MAX_NAME_LENGTH) ||
    !isTextWithin(envelope.mimeType, MAX_MIME_TYPE_LENGTH) ||
    !TYPES.includes(envelope.type) ||
    !DISPLAY_MODES.includes(envelope.displayMode)
  ) {
    throw new Error('SECURITY_ATTACHMENT_ENVELOPE');
  }
  if (!hasValidMetadata(envelope)) throw new Error('SECURITY_ATTACHMENT_METADATA');
  // Added before the thumbnail is checked, so that a thumbnail can't reuse its own attachment's
  // id.
  seen.add(objectId);

  const thumbnail = envelope.thumbnail as AttachmentEnvelope | null | undefined;
  if (thumbnail == null) return;
  // Refusing a thumbnail inside a thumbnail also limits the recursion to one step, however deeply
  // the input is nested.
  if (isThumbnail || thumbnail.type !== 'image') throw new Error('SECURITY_ATTACHMENT_DERIVATIVE');
  validateEnvelope(chatId, thumbnail, seen, true);
}

/**
 * Each field may be absent, but null is refused. The waveform's values must lie between 0 and 1.
 */
function hasValidMetadata(envelope: Record<string, unknown>): boolean {
  const { width, height, duration, title, artist, album, waveform } = envelope;
  return (
    [width, height, duration].every((value) => value === undefined || isNumberWithin(value, Infinity)) &&
    [title, artist, album].every((value) => value === undefined || isTextWithin(value, MAX_TAG_LENGTH)) &&
    (waveform === undefined ||
      (Array.isArray(waveform) &&
        waveform.length <= MAX_WAVEFORM_LENGTH &&
        waveform.every((value) => isNumberWithin(value, 1))))
  );
}

/**
 * Counts UTF-16 units and accepts an empty string.
 */
function isTextWithin(value: unknown, maximum: number): boolean {
  return typeof value === 'string' && value.length <= maximum;
}

/**
 * NaN and infinity are refused even where the maximum is `Infinity`, which thus means any finite
 * number from 0.
 */
function isNumberWithin(value: unknown, maximum: number): value is number {
  return typeof value === 'number' && Number.isFinite(value) && value >= 0 && value <= maximum;
}

function isWholeWithin(value: unknown, maximum: number): value is number {
  return isNumberWithin(value, maximum) && Number.isInteger(value);
}

/** Object ids in the order of upload: each attachment's, then its thumbnail's. */
export function attachmentObjectIds(list: readonly AttachmentEnvelope[] | undefined): string[] {
  // Two attachments a and b, where only a has a thumbnail t, give a, t, b. One level is enough,
  // because validated thumbnails have none of their own.
  return (list ?? []).flatMap(({ objectId, thumbnail }) =>
    thumbnail ? [objectId, thumbnail.objectId] : [objectId],
  );
}
