import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { referencedArchives } from '@nadri/shared/e2ee/archive-storage';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { uploadsOf } from '@nadri/shared/e2ee/store/set-aside';
import { uploadFileName } from './pending-upload-files';

/** An archive on its way to or from the service isn't named by the record all the time. */
const UNREFERENCED_ARCHIVE_LIFETIME_MS = 7 * 24 * 60 * 60 * 1000;
const ID_LENGTH = 36;

/** Deletes the account's files that its record no longer needs. Must not run while the record is being written. */
export async function sweepFiles(
  root: string,
  userId: string,
  record: CryptoRecord,
  now = Date.now(),
): Promise<void> {
  const archivePrefix = `archive-${userId}-`;
  const uploadPrefix = `upload-${userId}-`;
  /** Left by a process that was killed while it wrote the record. */
  const unfinishedRecord = new RegExp(`^crypto-${userId}\\.bin\\.[0-9a-f-]{36}\\.tmp$`);
  const archives = referencedArchives(record);
  const uploads = referencedUploads(userId, record);
  for (const name of await readdir(root)) {
    const path = join(root, name);
    if (name.startsWith(archivePrefix)) {
      const archiveId = name.slice(archivePrefix.length, archivePrefix.length + ID_LENGTH);
      if (archives.has(archiveId)) continue;
      const { mtimeMs } = await stat(path);
      if (mtimeMs < now - UNREFERENCED_ARCHIVE_LIFETIME_MS) await rm(path);
    } else if (name.startsWith(uploadPrefix) && name.endsWith('.cipher') && !uploads.has(name)) {
      await rm(path);
    } else if (unfinishedRecord.test(name)) {
      await rm(path);
    }
  }
}

function referencedUploads(userId: string, record: CryptoRecord): Set<string> {
  const identities = [record, ...(record.retiredIdentities ?? []).map(({ secret }) => secret)];
  const objects = identities.flatMap(uploadsOf).flatMap((upload) => upload.objects);
  return new Set(objects.map(({ envelope }) => uploadFileName(userId, envelope.objectId)));
}
