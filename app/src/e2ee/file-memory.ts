import { readFileVersion } from './durable-file';

/** One account is in use at a time, a second while accounts are switched. */
const MAX_FILES = 2;

/** Remembers what the last used files hold, each for as long as the file itself stays unchanged. */
export class FileMemory<T> {
  readonly #entries = new Map<string, { version: string; value: T }>();

  async recall(path: string): Promise<T | undefined> {
    const entry = this.#entries.get(path);
    if (!entry) return undefined;
    if (entry.version === (await readFileVersion(path))) return entry.value;
    this.#entries.delete(path);
    return undefined;
  }

  remember(path: string, value: T, version: string): void {
    this.#entries.delete(path);
    this.#entries.set(path, { version, value });
    const [oldest] = this.#entries.keys();
    if (this.#entries.size > MAX_FILES && oldest) this.#entries.delete(oldest);
  }

  /** For a file that has just been written with this value. The write stands, whatever happens here. */
  async rememberWritten(path: string, value: T): Promise<void> {
    const version = await readFileVersion(path).catch(() => null);
    if (version) this.remember(path, value, version);
  }

  /** Call before a change: the value is remembered again only when memory and disk are known to agree. */
  forget(path: string): T | undefined {
    const value = this.#entries.get(path)?.value;
    this.#entries.delete(path);
    return value;
  }
}
