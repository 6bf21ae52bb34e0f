import { readFileSync, writeFileSync } from 'node:fs';

/** Reads a file that only the service's own user may read. It is created at the first start. */
export function readSecretFile(file: string, create: () => string | Buffer): Buffer {
  try {
    writeFileSync(file, create(), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
  return readFileSync(file);
}
