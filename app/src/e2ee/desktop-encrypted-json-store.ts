import { join } from 'node:path';
import {
  copyJson,
  encodeProtectedJson,
  type ProtectedJsonCodec,
} from '@nadri/shared/chat/protected-json-state';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { readFileVersion, readVersionedFile, replaceFile } from './durable-file';
import { UserQueues } from './user-queues';

/** The operating system's secret store, as far as files need it. */
export interface SecretCipher {
  isEncryptionAvailable(): boolean;
  encryptString(text: string): Uint8Array;
  decryptString(data: Uint8Array): string;
}

/** Documents kept in memory; one account is in use at a time, a second while accounts are switched. */
const MAX_KEPT_DOCUMENTS = 2;

interface KeptDocument<State> {
  version: string;
  state: State;
}

/**
 * One encrypted JSON document per account. An operation answers when its change is on the disk; operations of one
 * account run in the order of their calls.
 */
export class DesktopEncryptedJsonStore<State = unknown> {
  readonly #queues = new UserQueues();
  /** The last state of each document, good as long as its file hasn't changed. */
  readonly #kept = new Map<string, KeptDocument<State>>();

  constructor(
    private readonly root: string,
    private readonly cipher: SecretCipher,
    private readonly codec: ProtectedJsonCodec<State>,
  ) {}

  async invoke(userId: string, op: string, input?: unknown): Promise<unknown> {
    if (!isLooseId(userId)) throw new Error('Invalid protected record owner');
    return this.#queues.run(userId, () => this.#run(userId, op, input));
  }

  async #run(userId: string, op: string, input: unknown): Promise<unknown> {
    if (!this.cipher.isEncryptionAvailable()) throw new Error('Secure OS storage unavailable');
    const path = join(this.root, `${this.codec.namespace}-${userId}.bin`);
    const document = await this.#load(path);
    // Kept again only when memory and disk are known to agree.
    this.#kept.delete(path);
    const state = document?.state ?? this.codec.empty();
    const result = this.codec.update(state, op, input);
    if (op === this.codec.readOp) {
      if (document) this.#keep(path, document);
    } else {
      const text = encodeProtectedJson(this.codec, state, result);
      await replaceFile(path, this.cipher.encryptString(text));
      const version = await readFileVersion(path);
      if (version) this.#keep(path, { version, state });
    }
    return copyJson(result);
  }

  async #load(path: string): Promise<KeptDocument<State> | null> {
    try {
      const kept = this.#kept.get(path);
      if (kept && kept.version === (await readFileVersion(path))) return kept;
      const file = await readVersionedFile(path);
      if (!file) return null;
      return { version: file.version, state: JSON.parse(this.cipher.decryptString(file.bytes)) };
    } catch {
      throw new Error('Защищённая запись недоступна или повреждена.');
    }
  }

  #keep(path: string, document: KeptDocument<State>): void {
    this.#kept.set(path, document);
    const [oldest] = this.#kept.keys();
    if (this.#kept.size > MAX_KEPT_DOCUMENTS && oldest) this.#kept.delete(oldest);
  }
}
