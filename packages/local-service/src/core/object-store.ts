import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync, readdirSync, rmSync, statSync } from 'node:fs';
import { readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { HttpError } from './http-error';

export interface StoredObject {
  /** A random name. Client input never becomes part of a path. */
  name: string;
  size: number;
  md5: string;
}

const OBJECT_NAME = /^[0-9a-f-]{36}$/;
/** Marks a file that is still being written. */
const UNFINISHED = '.part';

/** File contents, each under its own name in one folder. */
export class ObjectStore {
  constructor(private readonly folder: string) {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // Uploads that were interrupted when the service was killed.
    for (const name of readdirSync(folder)) if (name.endsWith(UNFINISHED)) rmSync(join(folder, name));
  }

  /**
   * Writes a whole stream to disk. One that exceeds the limit is refused and leaves no file, but is still read to its
   * end: a sender whose connection is closed early never sees the refusal.
   */
  async write(source: Readable | Uint8Array, limit = Number.POSITIVE_INFINITY): Promise<StoredObject> {
    const name = randomUUID();
    const path = this.#path(name);
    const unfinished = path + UNFINISHED;
    const hash = createHash('md5');
    let size = 0;
    const measure = new Transform({
      transform(chunk: Buffer, _encoding, done) {
        size += chunk.length;
        if (size > limit) return done();
        hash.update(chunk);
        done(null, chunk);
      },
    });
    const input = source instanceof Readable ? source : Readable.from([Buffer.from(source)]);
    try {
      await pipeline(input, measure, createWriteStream(unfinished, { mode: 0o600, flush: true }));
      if (size > limit) throw new HttpError(413, 'The file is too large');
      await rename(unfinished, path);
    } catch (error) {
      await rm(unfinished, { force: true });
      throw error;
    }
    return { name, size, md5: hash.digest('hex') };
  }

  /** Joins several objects into a new one, in order. */
  join(names: readonly string[]): Promise<StoredObject> {
    const paths = names.map((name) => this.#path(name));
    return this.write(
      Readable.from(
        (async function* () {
          for (const path of paths) yield* createReadStream(path);
        })(),
      ),
    );
  }

  /** The last byte is included. */
  read(name: string, range?: { start: number; end: number }): Readable {
    return createReadStream(this.#path(name), range);
  }

  readAll(name: string): Promise<Buffer> {
    return readFile(this.#path(name));
  }

  /** The size, or null if the object does not exist. */
  size(name: string): number | null {
    return statSync(this.#path(name), { throwIfNoEntry: false })?.size ?? null;
  }

  async remove(name: string): Promise<void> {
    await rm(this.#path(name), { force: true });
  }

  #path(name: string): string {
    if (!OBJECT_NAME.test(name)) throw new Error('Not an object name');
    return join(this.folder, name);
  }
}
