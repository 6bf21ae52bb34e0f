import { ARCHIVE_CHUNK_BYTES, type ArchiveChunkDescriptor } from './chunked-archive';
import type { CryptoRecord, DeviceFields } from './crypto-record';
import { b64, sha, unb64 } from './encoding';
import { isDigest, isLooseId } from './identifiers';

export const archiveOps = ['archive_chunk_get', 'archive_chunk_put', 'archive_chunk_clear'] as const;

/** The size that encryption adds to a chunk. */
const CHUNK_OVERHEAD_BYTES = 28;
const MIN_STORED_BYTES = CHUNK_OVERHEAD_BYTES + 1;
const MAX_STORED_BYTES = ARCHIVE_CHUNK_BYTES + CHUNK_OVERHEAD_BYTES;
const MAX_ENCODED_LENGTH = Math.ceil(MAX_STORED_BYTES / 3) * 4;
/** A placeholder for the account where only the form of the other ids is checked. */
const ANY_USER_ID = '00000000-0000-0000-0000-000000000000';

/** Stores the encrypted chunks of one account's archives. */
export interface ArchiveStorage {
  /** Resolves once the chunk is stored durably. */
  put(archiveId: string, chunk: ArchiveChunkDescriptor, bytes: Uint8Array): Promise<void>;
  get(archiveId: string, chunk: ArchiveChunkDescriptor): Promise<Uint8Array>;
  remove(archiveId: string): Promise<void>;
}

export function archiveChunkName(userId: string, archiveId: unknown, index: unknown): string {
  if (!isLooseId(userId) || !isLooseId(archiveId) || !isChunkIndex(index)) {
    throw new Error('SECURITY_ARCHIVE_STORAGE');
  }
  return `archive-${userId}-${archiveId}-${index}.cipher`;
}

const isChunkIndex = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

export async function checkStoredChunk(chunk: ArchiveChunkDescriptor, bytes: Uint8Array): Promise<void> {
  const valid =
    isChunkIndex(chunk?.index) &&
    bytes.byteLength === chunk.ciphertextSize &&
    bytes.byteLength >= MIN_STORED_BYTES &&
    bytes.byteLength <= MAX_STORED_BYTES &&
    isDigest(chunk.digest) &&
    (await sha(bytes)) === chunk.digest;
  if (!valid) throw new Error('SECURITY_ARCHIVE_CHUNK');
}

/** Ids of the archives that the account still needs, including those of its retired identities. */
export function referencedArchives(record: CryptoRecord): Set<string> {
  const identities: DeviceFields[] = [
    record,
    ...(record.retiredIdentities ?? []).map(({ secret }) => secret),
  ];
  const ids = identities.flatMap(({ recovery, transferPending, transferOutgoing }) => [
    recovery?.pending?.mutationId,
    transferPending?.id,
    ...Object.keys(transferOutgoing ?? {}),
  ]);
  return new Set(ids.filter((id) => id !== undefined));
}

/** Runs one of the page's operations on chunks. */
export async function archiveOperation(
  storage: ArchiveStorage,
  op: string,
  input: Record<string, unknown>,
): Promise<Record<string, unknown>> {
  const archiveId = String(input.archiveId);
  const chunk = input.chunk as ArchiveChunkDescriptor;
  archiveChunkName(ANY_USER_ID, archiveId, op === 'archive_chunk_clear' ? 0 : chunk?.index);
  if (op === 'archive_chunk_clear') {
    await storage.remove(archiveId);
    return { cleared: true };
  }
  if (op === 'archive_chunk_put') {
    const bytes = decodeChunk(input.ciphertext);
    await checkStoredChunk(chunk, bytes);
    await storage.put(archiveId, chunk, bytes);
    return { stored: true };
  }
  const bytes = await storage.get(archiveId, chunk);
  // The service refuses an empty chunk, and with it a backup that could never be completed.
  if (bytes.byteLength) await checkStoredChunk(chunk, bytes);
  return { ciphertext: b64(bytes) };
}

function decodeChunk(ciphertext: unknown): Uint8Array {
  if (typeof ciphertext === 'string' && ciphertext.length <= MAX_ENCODED_LENGTH) {
    try {
      return unb64(ciphertext);
    } catch {
      // Not base64 at all.
    }
  }
  throw new Error('SECURITY_ARCHIVE_CHUNK');
}
