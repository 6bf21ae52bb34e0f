/*
 * Keeps each encrypted chunk in a file directly under one root folder, named from the account, the
 * archive and the chunk's index. Removing an archive finds its files by that name pattern, so no
 * list of chunks is needed.
 */
import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type ArchiveStorage, archiveChunkName, checkStoredChunk } from '@nadri/shared/e2ee/archive-storage';
import type { ArchiveChunkDescriptor } from '@nadri/shared/e2ee/chunked-archive';
import { replaceFile, unlessMissing } from './durable-file';

/** Encrypted archive chunks of one account, a file each. */
export class ArchiveChunkStore implements ArchiveStorage {
  constructor(
    private readonly root: string,
    private readonly userId: string,
  ) {}

  async put(archiveId: string, chunk: ArchiveChunkDescriptor, bytes: Uint8Array): Promise<void> {
    // Awaited first, so that bytes that fail the check never replace a stored chunk.
    await checkStoredChunk(chunk, bytes);
    await replaceFile(this.#path(archiveId, chunk.index), bytes);
  }

  /** Empty when the file is gone. One that can't be read just now may be there later. */
  async get(archiveId: string, chunk: ArchiveChunkDescriptor): Promise<Uint8Array> {
    const path = this.#path(archiveId, chunk.index);
    return (await unlessMissing(() => readFile(path))) ?? new Uint8Array();
  }

  async remove(archiveId: string): Promise<void> {
    // The name for index 0 without its "0.cipher" is what the names of all chunks of this archive
    // start with.
    const prefix = archiveChunkName(this.userId, archiveId, 0).replace(/0\.cipher$/, '');
    // After the prefix only an index may follow: "12.cipher" and "12.cipher.tmp" go,
    // "12.cipher.old" stays.
    const names = (await readdir(this.root)).filter(
      (name) => name.startsWith(prefix) && /^\d+\.cipher(?:\.tmp)?$/.test(name.slice(prefix.length)),
    );
    await Promise.all(names.map((name) => rm(join(this.root, name), { force: true })));
  }

  #path(archiveId: string, index: number): string {
    return join(this.root, archiveChunkName(this.userId, archiveId, index));
  }
}
