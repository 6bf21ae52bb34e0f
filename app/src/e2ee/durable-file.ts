import { type FileHandle, mkdir, open, rename, stat } from 'node:fs/promises';
import { dirname } from 'node:path';

export interface VersionedContent {
  bytes: Buffer;
  version: string;
}

/** A new file's bytes, or what writes them into the open file. */
export type NewContent = Uint8Array | ((file: FileHandle) => Promise<void>);

interface FileStatus {
  dev: bigint;
  ino: bigint;
  size: bigint;
  mtimeNs: bigint;
}

/** Changes with every replacement or change of the file, so that an unchanged file need not be read again. */
const versionOf = ({ dev, ino, size, mtimeNs }: FileStatus) => [dev, ino, size, mtimeNs].join(':');

/** The file's version, or null when there is no file. */
export async function readFileVersion(path: string): Promise<string | null> {
  return unlessMissing(async () => versionOf(await stat(path, { bigint: true })));
}

export async function readVersionedFile(path: string): Promise<VersionedContent | null> {
  return unlessMissing(async () => {
    const file = await open(path, 'r');
    try {
      const version = versionOf(await file.stat({ bigint: true }));
      return { bytes: await file.readFile(), version };
    } finally {
      await file.close();
    }
  });
}

export async function unlessMissing<T>(read: () => Promise<T>): Promise<T | null> {
  try {
    return await read();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return null;
    throw error;
  }
}

/**
 * Replaces the file so that after a power cut either the whole old or the whole new one is there, and after this
 * answered only the new one. `temporary` lies in the same folder. With `exclusive` it must not exist yet.
 */
export async function replaceFile(
  path: string,
  content: NewContent,
  temporary = `${path}.tmp`,
  { exclusive = false } = {},
): Promise<void> {
  const created = await mkdir(dirname(path), { recursive: true });
  if (created) await flushFolder(dirname(created));
  await writeFlushed(temporary, content, exclusive ? 'wx' : 'w');
  await rename(temporary, path);
  await flushFolder(dirname(path));
}

/** Writes in place and returns when the bytes are on the disk. Readable by the owner only. */
export async function writeFlushed(
  path: string,
  content: NewContent,
  flags: 'w' | 'wx' = 'w',
): Promise<void> {
  const file = await open(path, flags, 0o600);
  try {
    await (typeof content === 'function' ? content(file) : file.writeFile(content));
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Without this a power cut can bring the replaced file back. Not every system lets a folder be flushed. */
export async function flushFolder(path: string): Promise<void> {
  try {
    const folder = await open(path, 'r');
    try {
      await folder.sync();
    } finally {
      await folder.close();
    }
  } catch {
    // The file itself is on the disk.
  }
}
