/*
 * Keeps large encrypted histories in the database as one manifest row and a row for each uploaded
 * chunk. A sealed record first goes through `readManifest`, then `open` registers its manifest and
 * `putChunk` checks uploads against it. `requireComplete` is the gate before a record that relies
 * on the chunks is accepted. Backups and transfers share both tables and are told apart by their
 * purpose.
 */
import { checkStoredChunk } from '@nadri/shared/e2ee/archive-storage';
import { type ArchiveManifest, verifyArchiveManifest } from '@nadri/shared/e2ee/chunked-archive';
import { decodeJson } from '@nadri/shared/e2ee/encoding';
import { isPlainRecord } from '@nadri/shared/values';
import type { Database } from '../core/database';
import { badRequest, conflict, notFound } from '../core/http-error';
import { type Clock, DAY } from '../core/time';

/**
 * Stored in the `purpose` column and spelled out again in two SQL statements below, so a renamed
 * value must be changed there and in existing rows too.
 */
export type ArchivePurpose = 'recovery' | 'transfer';

/** Of a sealed history without its chunks. */
export const RECORD_BODY_LIMIT = 16 * 1024 * 1024;
export const LARGEST_CHUNK = 1024 * 1024;
/** How long an old backup stays available to a device that has started reading it. */
const REPLACED_ARCHIVE_LIFETIME = DAY;

/**
 * Deleting an archive removes its chunks through the cascade, which is why the methods below
 * delete from `archives` alone. SQLite cascades only while foreign keys are enabled on the
 * connection.
 */
export const archiveSchema = [
  `CREATE TABLE archives (
    id TEXT PRIMARY KEY, userId TEXT NOT NULL REFERENCES users (id), purpose TEXT NOT NULL, digest TEXT NOT NULL,
    manifest TEXT NOT NULL, createdAt INTEGER NOT NULL, replacedAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX archivesOfUser ON archives (userId, purpose);
  CREATE TABLE archiveChunks (
    archiveId TEXT NOT NULL REFERENCES archives (id) ON DELETE CASCADE, "index" INTEGER NOT NULL,
    ciphertext BLOB NOT NULL, PRIMARY KEY (archiveId, "index")
  )`,
];

interface ArchiveRow {
  id: string;
  userId: string;
  purpose: ArchivePurpose;
  digest: string;
  /**
   * The JSON text as `open` wrote it. Later checks compare it as a string, so the same content
   * with another key order counts as a different manifest.
   */
  manifest: string;
}

/** The encrypted histories of backups and transfers, in chunks that are uploaded one by one. */
export class Archives {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
  ) {}

  /**
   * A wrong owner or purpose gives the same answer as an unknown id.
   */
  find(userId: string, id: string, purpose: ArchivePurpose): ArchiveRow {
    const archive = this.database.get<ArchiveRow>(
      'SELECT id, userId, purpose, digest, manifest FROM archives WHERE id = ? AND userId = ? AND purpose = ?',
      id,
      userId,
      purpose,
    );
    if (!archive) throw notFound('Archive not found');
    return archive;
  }

  /** Returns the chunks that are stored already, so that an interrupted upload can continue. */
  open(userId: string, purpose: ArchivePurpose, digest: string, manifest: ArchiveManifest) {
    return this.database.write(() => {
      const id = manifest.archiveId;
      const text = JSON.stringify(manifest);
      const known = this.database.get<ArchiveRow>('SELECT * FROM archives WHERE id = ?', id);
      // Opening an archive again is how an upload resumes, so a known id is fine as long as owner,
      // purpose and manifest text are unchanged.
      if (known && (known.userId !== userId || known.purpose !== purpose || known.manifest !== text)) {
        throw conflict('Archive id reused');
      }
      if (known) {
        // The same content may stand in a newly signed record.
        this.database.run('UPDATE archives SET digest = ? WHERE id = ?', digest, id);
      } else {
        this.database.run(
          'INSERT INTO archives (id, userId, purpose, digest, manifest, createdAt) VALUES (?, ?, ?, ?, ?, ?)',
          id,
          userId,
          purpose,
          digest,
          text,
          this.clock(),
        );
      }
      // With chunks 0, 1 and 2 in the manifest and rows for 0 and 2, the answer describes 0 and 2,
      // and the client still has to send 1.
      const held = this.#heldChunks(id);
      return { archiveId: id, digest, chunks: manifest.chunks.filter(({ index }) => held.has(index)) };
    });
  }

  async putChunk(userId: string, id: string, index: number, ciphertext: string) {
    const archive = this.database.get<ArchiveRow>(
      'SELECT * FROM archives WHERE id = ? AND userId = ?',
      id,
      userId,
    );
    if (!archive) throw notFound('Archive not found');
    const chunk = this.#descriptor(archive, index);
    // Node skips characters that are not base64 instead of throwing, so damaged text shows up only
    // in the check below.
    const bytes = Buffer.from(ciphertext, 'base64');
    try {
      await checkStoredChunk(chunk, bytes);
    } catch {
      throw badRequest('The chunk does not fit the archive');
    }
    // A chunk sent twice keeps its first row; both uploads had to pass the check against the same
    // descriptor.
    this.database.run(
      'INSERT OR IGNORE INTO archiveChunks (archiveId, "index", ciphertext) VALUES (?, ?, ?)',
      id,
      index,
      bytes,
    );
    return chunk;
  }

  /**
   * Does not check ownership itself: the caller must have obtained the row for the right user, as
   * `find` does.
   */
  getChunk(archive: ArchiveRow, index: number) {
    const chunk = this.#descriptor(archive, index);
    const row = this.database.get<{ ciphertext: Buffer }>(
      'SELECT ciphertext FROM archiveChunks WHERE archiveId = ? AND "index" = ?',
      archive.id,
      index,
    );
    // The manifest lists this chunk, but its upload has not arrived.
    if (!row) throw notFound('Archive chunk not found');
    return { ...chunk, ciphertext: row.ciphertext.toString('base64') };
  }

  /** Refuses a record whose history is incomplete. A record without a manifest contains everything itself. */
  requireComplete(
    userId: string,
    purpose: ArchivePurpose,
    id: string,
    manifest: ArchiveManifest | null,
  ): void {
    if (!manifest) return;
    const archive = this.database.get<ArchiveRow>(
      'SELECT * FROM archives WHERE id = ? AND userId = ? AND purpose = ?',
      id,
      userId,
      purpose,
    );
    // Comparing counts is enough, since `putChunk` stores nothing without a manifest entry and the
    // primary key rules out duplicates. Two rows for three listed chunks are refused. An unknown
    // archive fails at the text comparison.
    const isWhole =
      manifest.archiveId === id &&
      archive?.manifest === JSON.stringify(manifest) &&
      this.#heldChunks(id).size === manifest.chunks.length;
    if (!isWhole) throw badRequest('Archive chunks are missing');
  }

  removeTransfer(userId: string, id: string): void {
    this.database.run(
      `DELETE FROM archives WHERE id = ? AND userId = ? AND purpose = 'transfer'`,
      id,
      userId,
    );
  }

  removeAllOf(userId: string): void {
    this.database.run('DELETE FROM archives WHERE userId = ?', userId);
  }

  /** Removes earlier backups, and uploads that never became one. */
  replaceBackup(userId: string, currentId: string): void {
    const now = this.clock();
    // Rows that are already marked keep their first time, so frequent new backups do not prolong
    // the life of an old one.
    this.database.run(
      `UPDATE archives SET replacedAt = ? WHERE userId = ? AND purpose = 'recovery' AND id <> ? AND replacedAt IS NULL`,
      now,
      userId,
      currentId,
    );
    // Covers all users, not just this one. An archive marked at time T goes with the first call
    // later than T + DAY; rows with a null `replacedAt` don't match, so current backups and
    // transfers stay.
    this.database.run('DELETE FROM archives WHERE replacedAt < ?', now - REPLACED_ARCHIVE_LIFETIME);
  }

  #descriptor({ manifest }: ArchiveRow, index: number) {
    // Looks up by array position, while `open` matches the `index` inside each entry, so entries
    // must stand in index order from 0. Positions such as -1, 1.5 or NaN give undefined and end as
    // not found.
    const chunk = (JSON.parse(manifest) as ArchiveManifest).chunks[index];
    if (!chunk) throw notFound('Archive chunk not found');
    return chunk;
  }

  #heldChunks(id: string): Set<number> {
    const rows = this.database.all<{ index: number }>(
      'SELECT "index" FROM archiveChunks WHERE archiveId = ?',
      id,
    );
    return new Set(rows.map(({ index }) => index));
  }
}

/** Finds the manifest in a backup or in the payload of a transfer; null when the history is in the record itself. */
export async function readManifest(
  userId: string,
  purpose: ArchivePurpose,
  ciphertext: string,
): Promise<ArchiveManifest | null> {
  const record = decodeJson(ciphertext);
  // A transfer wraps its sealed history in an outer record and needs a second decoding; a backup
  // is the sealed history itself.
  const sealed = purpose === 'transfer' && isPlainRecord(record) ? decodeJson(record['payload']) : record;
  if (!isPlainRecord(sealed)) throw badRequest('ciphertext has a wrong form');
  if (sealed['formatVersion'] !== 3) return null;
  // The cast checks nothing. The fields are read inside the `try`, so that a backup lacking its
  // manifest ends as a bad request and not as a TypeError.
  const manifest = sealed['manifest'] as ArchiveManifest;
  try {
    const version = purpose === 'recovery' ? Number(sealed['version']) : 1;
    // For a backup this is the manifest's own id; `requireComplete` later ties it to the mutation
    // id. A transfer's id comes from the sealed record.
    const archiveId = purpose === 'recovery' ? manifest.archiveId : String(sealed['id']);
    await verifyArchiveManifest(manifest, { formatVersion: 3, purpose, userId, version, archiveId });
  } catch {
    throw badRequest('The archive manifest is not valid');
  }
  return manifest;
}
