import { type ArchiveStorage, archiveChunkName } from '@nadri/shared/e2ee/archive-storage';
import type { ArchiveChunkDescriptor } from '@nadri/shared/e2ee/chunked-archive';
import { changeEntries, readEntries, readEntry, startingWith } from './identity-database';

/** An archive on its way to or from the service isn't named by the record all the time. */
const UNREFERENCED_ARCHIVE_LIFETIME_MS = 7 * 24 * 60 * 60 * 1000;

/** Encrypted archive chunks of one account, an entry each, and the time of each archive's last change. */
export class BrowserArchives implements ArchiveStorage {
  constructor(private readonly userId: string) {}

  put(archiveId: string, { index }: ArchiveChunkDescriptor, bytes: Uint8Array): Promise<void> {
    return changeEntries([
      [archiveChunkName(this.userId, archiveId, index), bytes],
      [this.agePrefix + archiveId, Date.now()],
    ]);
  }

  async get(archiveId: string, { index }: ArchiveChunkDescriptor): Promise<Uint8Array> {
    const bytes = await readEntry(archiveChunkName(this.userId, archiveId, index));
    return bytes instanceof Uint8Array ? bytes : new Uint8Array();
  }

  remove(archiveId: string): Promise<void> {
    const chunks = archiveChunkName(this.userId, archiveId, 0).replace(/0\.cipher$/, '');
    return changeEntries([], [this.agePrefix + archiveId, startingWith(chunks)]);
  }

  /** Deletes what was left over by archives that never got to their end. */
  async sweep(referenced: ReadonlySet<string>): Promise<void> {
    const oldest = Date.now() - UNREFERENCED_ARCHIVE_LIFETIME_MS;
    for (const [key, changedAt] of await readEntries(this.agePrefix)) {
      const archiveId = key.slice(this.agePrefix.length);
      if (Number(changedAt) < oldest && !referenced.has(archiveId)) await this.remove(archiveId);
    }
  }

  private get agePrefix(): string {
    return `archive-age-${this.userId}-`;
  }
}
