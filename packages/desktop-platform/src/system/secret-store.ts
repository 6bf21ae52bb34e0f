import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import {
  closeSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  rmSync,
  writeSync,
} from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { SecretStore, StartedDecryption, StartedEncryption } from '../platform';
import { BusConnection } from './message-bus';

const keyBytes = 32;
const ivBytes = 12;
const tagBytes = 16;
/** First bytes of all that the store writes; another version may encrypt otherwise. */
const header = Buffer.from('NSS1');
const headLength = header.length + ivBytes + tagBytes;
/** The system may ask the user to unlock the keyring: time to find and type a password. */
const keyringTimeLimit = 90_000;
/** Owned on the session bus by the application that makes the key. */
const keyMaker = 'com.nadri.desktop.KeyMaker';
const doNotQueue = 4;
const isOwner = 1;

/** Returns the key, creating and keeping one at the first call; rejects where none can be kept. */
export type KeySource = () => Promise<Buffer>;

/** Encrypts with one key that is read once, so that no later call waits for the system. */
export class KeySecretStore implements SecretStore {
  readonly headLength = headLength;
  #key: Buffer | null = null;
  #reading: Promise<void> | null = null;

  constructor(
    private readonly readKey: KeySource,
    private readonly log: (message: string) => void = console.warn,
  ) {}

  ready(): Promise<void> {
    if (this.#key) return Promise.resolve();
    this.#reading ??= this.readKey()
      .then(
        (key) => {
          this.#key = key;
        },
        (error: unknown) => this.log(`Encryption is unavailable: ${messageOf(error)}`),
      )
      .finally(() => {
        this.#reading = null;
      });
    return this.#reading;
  }

  isEncryptionAvailable(): boolean {
    return this.#key !== null;
  }

  encryptString(text: string): Buffer {
    const encryption = this.startEncryption();
    const encrypted = encryption.update(Buffer.from(text));
    return Buffer.concat([encryption.finish(), encrypted]);
  }

  startEncryption(): StartedEncryption {
    const iv = randomBytes(ivBytes);
    const cipher = createCipheriv('aes-256-gcm', this.#requireKey(), iv).setAAD(header);
    return {
      headLength,
      update: (piece) => cipher.update(piece),
      finish() {
        // In this mode nothing is held back for the end.
        cipher.final();
        return Buffer.concat([header, iv, cipher.getAuthTag()]);
      },
    };
  }

  decryptString(data: Uint8Array): string {
    const decryption = this.startDecryption(data.subarray(0, headLength));
    const text = decryption.update(data.subarray(headLength));
    decryption.finish();
    return text.toString('utf8');
  }

  startDecryption(head: Uint8Array): StartedDecryption {
    const key = this.#requireKey();
    if (head.length !== headLength || !header.equals(head.subarray(0, header.length)))
      throw new Error('Not written by this secret store');
    const iv = head.subarray(header.length, header.length + ivBytes);
    const decipher = createDecipheriv('aes-256-gcm', key, iv, { authTagLength: tagBytes })
      .setAAD(header)
      .setAuthTag(head.subarray(header.length + ivBytes));
    return {
      update: (piece) => decipher.update(piece),
      finish: () => void decipher.final(),
    };
  }

  #requireKey(): Buffer {
    if (!this.#key) throw new Error('Encryption is unavailable');
    return this.#key;
  }
}

/** The desktop's keyring, reached over the session bus. */
export function keyringKey(appName: string): KeySource {
  return async () => {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    // Without the pin the package falls back to the kernel's keyring, which forgets the key at the next start.
    const entry = new AsyncEntry(appName, 'encryption-key', { linux: { store: 'secret-service' } });
    const signal = AbortSignal.timeout(keyringTimeLimit);
    const expired = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(new Error('the keyring did not answer')), { once: true });
    });
    const read = async () => {
      const stored = await entry.getSecret(signal);
      return stored ? checkedKey(Buffer.from(stored)) : null;
    };
    const create = async () => {
      const key = randomBytes(keyBytes);
      await entry.setSecret(key, signal);
      return key;
    };
    const readOrCreate = async () =>
      (await read()) ?? (await alone(signal, async () => (await read()) ?? (await create())));
    return Promise.race([readOrCreate(), expired]);
  };
}

/** Applications of several user data folders may start for the first time at once, and must end up with the same key. */
async function alone<T>(signal: AbortSignal, work: () => Promise<T>): Promise<T> {
  const connection = await BusConnection.open('session');
  try {
    while ((await connection.bus.requestName(keyMaker, doNotQueue)) !== isOwner)
      await delay(50, undefined, { signal });
    return await work();
  } finally {
    connection.close();
  }
}

/** A file that only its owner can read. */
export function fileKey(path: string): KeySource {
  return async () => {
    try {
      return checkedKey(readFileSync(path));
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    const written = `${path}.${process.pid}`;
    const file = openSync(written, 'wx', 0o600);
    try {
      writeSync(file, randomBytes(keyBytes));
      fsyncSync(file);
      // Unlike a rename this never replaces the key of another process that was faster.
      linkSync(written, path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    } finally {
      closeSync(file);
      rmSync(written, { force: true });
    }
    return checkedKey(readFileSync(path));
  };
}

export function developmentStore(keyFile: string): KeySecretStore {
  console.warn(`The encryption key is kept in the file ${keyFile}, not in the system's keyring.`);
  return new KeySecretStore(fileKey(keyFile));
}

function checkedKey(key: Buffer): Buffer {
  if (key.length !== keyBytes) throw new Error('the kept key is damaged');
  return key;
}

function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
