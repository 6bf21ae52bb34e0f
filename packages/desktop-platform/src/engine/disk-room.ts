import { rmSync, statfsSync } from 'node:fs';
import { join } from 'node:path';

/** More than the stores of pages grow between two checks. */
const ENOUGH_BYTES = 32 * 1024 * 1024;

/**
 * Whether the disk is as good as full. The engine then takes what pages have stored for damaged and begins it anew: at
 * its start, and after some minutes of failed writing. Its caches are all that it can do without.
 */
export function lacksRoom(folder: string): boolean {
  try {
    const { bavail, bsize } = statfsSync(folder);
    return bavail * bsize < ENOUGH_BYTES;
  } catch {
    return false;
  }
}

/** For a profile that no engine uses; a running one empties its caches itself. */
export function deleteCaches(profileFolder: string): void {
  for (const name of ['Cache', 'Code Cache'])
    rmSync(join(profileFolder, 'Default', name), { recursive: true, force: true });
}
