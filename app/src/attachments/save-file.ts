import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { type FileHandle, open, realpath, rename, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { flushFolder } from '../e2ee/durable-file';

export type FileContent = Uint8Array | AsyncIterable<Uint8Array>;

export interface SaveFileOptions {
  /** Only its owner may read it, also when others could read the file that it replaces. */
  ownerOnly?: boolean;
}

/**
 * Writes a file where the user chose: it is there as a whole and on the disk when this resolves, and after a failure
 * what was there before is untouched.
 */
export async function saveFile(
  chosenPath: string,
  content: FileContent,
  { ownerOnly = false }: SaveFileOptions = {},
): Promise<void> {
  // A link stays a link to the new content.
  const path = await realpath(chosenPath).catch(() => chosenPath);
  const replaced = await stat(path).catch(() => null);
  const mode = ownerOnly ? 0o600 : replaced?.mode;
  const sibling = join(dirname(path), `.${randomUUID()}.part`);
  const file = replaced && !replaced.isFile() ? null : await openSibling(sibling, ownerOnly);
  if (!file) return writeInPlace(path, content, mode);
  const removeSibling = () => rmSync(sibling, { force: true });
  // The user may quit in the middle of a long video.
  process.once('exit', removeSibling);
  try {
    await fill(file, content, mode);
    await rename(sibling, path);
  } catch (error) {
    removeSibling();
    throw error;
  } finally {
    process.off('exit', removeSibling);
  }
  await flushFolder(dirname(path));
}

/** null where only the file itself may be written, not its folder. */
async function openSibling(path: string, ownerOnly: boolean): Promise<FileHandle | null> {
  try {
    return await open(path, 'wx', ownerOnly ? 0o600 : 0o666);
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException;
    if (code === 'EACCES' || code === 'EPERM') return null;
    throw error;
  }
}

async function writeInPlace(path: string, content: FileContent, mode: number | undefined): Promise<void> {
  await fill(await open(path, 'w', mode), content, mode);
}

async function fill(file: FileHandle, content: FileContent, mode: number | undefined): Promise<void> {
  try {
    // Some file systems have no modes.
    if (mode !== undefined) await file.chmod(mode & 0o777).catch(() => {});
    await writeFile(file, content);
    await file.sync();
  } finally {
    await file.close();
  }
}
