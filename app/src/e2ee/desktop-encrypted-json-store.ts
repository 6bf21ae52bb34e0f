/*
 * Keeps one JSON document per account in an encrypted file, with the codec deciding what the
 * operations mean. Each call waits in its account's queue, takes the state from memory or from the
 * file, and lets the codec update it. A read ends there, while any other operation encrypts the
 * whole document and replaces the file before it resolves.
 */
import { join } from 'node:path';
import type { SecretStore } from '@nadri/desktop-platform/platform';
import {
  copyJson,
  encodeProtectedJson,
  type ProtectedJsonCodec,
} from '@nadri/shared/chat/protected-json-state';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { readVersionedFile, replaceFile } from './durable-file';
import { FileMemory } from './file-memory';
import { UserQueues } from './user-queues';

/** The operating system's secret store, as far as files need it. */
export type SecretCipher = Omit<SecretStore, 'ready'>;

/**
 * One encrypted JSON document per account. An operation resolves when its change is on the disk; operations of one
 * account run in the order of their calls.
 */
export class DesktopEncryptedJsonStore<State = unknown> {
  readonly #queues = new UserQueues();
  readonly #states = new FileMemory<State>();

  constructor(
    private readonly root: string,
    private readonly cipher: SecretCipher,
    private readonly codec: ProtectedJsonCodec<State>,
  ) {}

  async invoke(userId: string, op: string, input?: unknown): Promise<unknown> {
    // The id becomes part of a file name, so it is checked before a path is built.
    if (!isLooseId(userId)) throw new Error('Invalid protected record owner');
    return this.#queues.run(userId, () => this.#run(userId, op, input));
  }

  async #run(userId: string, op: string, input: unknown): Promise<unknown> {
    if (!this.cipher.isEncryptionAvailable()) throw new Error('Secure OS storage unavailable');
    const path = join(this.root, `${this.codec.namespace}-${userId}.bin`);
    const state = await this.#load(path);
    // Copied because the codec may return the remembered state itself, which a caller could
    // otherwise change.
    if (op === this.codec.readOp) return copyJson(this.codec.update(state, op, input));

    // The update may change the state in place. Forgetting it first means that after a failed
    // update, encoding or write the next operation loads the file again, not a half-made change.
    this.#states.forget(path);
    const result = this.codec.update(state, op, input);
    const text = encodeProtectedJson(this.codec, state, result);
    await replaceFile(path, this.cipher.encryptString(text));
    // Remembered only now that the file holds the same state.
    await this.#states.rememberWritten(path, state);
    return copyJson(result);
  }

  async #load(path: string): Promise<State> {
    try {
      const known = await this.#states.recall(path);
      if (known !== undefined) return known;
      const file = await readVersionedFile(path);
      // An absent file counts as an empty document and is not remembered, so a mere read creates
      // nothing.
      if (!file) return this.codec.empty();
      const state = JSON.parse(this.cipher.decryptString(file.bytes)) as State;
      this.#states.remember(path, state, file.version);
      return state;
    } catch {
      // Failures to read, decrypt or parse all become this one error, and the file stays as it is.
      throw new Error('Защищённая запись недоступна или повреждена.');
    }
  }
}
