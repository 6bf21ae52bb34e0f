import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { copyJson } from '@nadri/shared/chat/protected-json-state';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import type { SecretCipher } from './desktop-encrypted-json-store';
import { readFileVersion, readVersionedFile, replaceFile } from './durable-file';
import { type HistoryTexts, isHistoryField, serializeRecord } from './record-text';

/** Records kept in memory; one account is in use at a time, a second while accounts are switched. */
const MAX_KEPT_RECORDS = 2;

interface KeptRecord {
  version: string;
  record: CryptoRecord;
  histories?: HistoryTexts;
}

/**
 * The protected record of each account, an encrypted file each. The last record stays in memory and is used as long as
 * its file is unchanged, since a long history takes seconds to read. Operations of one account must not overlap.
 */
export class ProtectedRecordStore {
  readonly #kept = new Map<string, KeptRecord>();

  constructor(
    private readonly root: string,
    private readonly cipher: SecretCipher,
  ) {}

  /** The record for reading only: it is frozen. Null when the account has none. */
  async read(userId: string): Promise<CryptoRecord | null> {
    const path = this.#path(userId);
    try {
      const kept = this.#kept.get(path);
      if (kept && kept.version === (await readFileVersion(path))) return kept.record;
      this.#kept.delete(path);
      const file = await readVersionedFile(path);
      if (!file) return null;
      const record = JSON.parse(this.cipher.decryptString(file.bytes));
      if (!isRecord(record)) throw new Error('No identity');
      this.#keep(path, { version: file.version, record: freeze(record) });
      return record;
    } catch {
      throw new Error('Crypto state unavailable or damaged');
    }
  }

  /**
   * A copy of the record for changing and writing back. Everything in it may be changed but the messages and events of
   * the histories and their lists, which are frozen and can only be replaced.
   */
  async open(userId: string): Promise<CryptoRecord | null> {
    const record = await this.read(userId);
    return record && workingCopy(record);
  }

  /** Replaces the account's record; when this answers, the new one is on the disk. */
  async write(userId: string, changed: CryptoRecord): Promise<void> {
    const path = this.#path(userId);
    const previous = this.#kept.get(path);
    // Kept again only when memory and disk are known to agree.
    this.#kept.delete(path);
    const record = freeze(workingCopy(changed));
    const { text, histories } = serializeRecord(record, previous?.histories);
    const temporary = `${path}.${crypto.randomUUID()}.tmp`;
    try {
      await replaceFile(path, this.cipher.encryptString(text), temporary, { exclusive: true });
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {});
      throw error;
    }
    const version = await readFileVersion(path);
    if (version) this.#keep(path, { version, record, histories });
  }

  #path(userId: string): string {
    return join(this.root, `crypto-${userId}.bin`);
  }

  #keep(path: string, kept: KeptRecord): void {
    this.#kept.set(path, kept);
    const [oldest] = this.#kept.keys();
    if (this.#kept.size > MAX_KEPT_RECORDS && oldest) this.#kept.delete(oldest);
  }
}

function isRecord(value: Partial<CryptoRecord> | null): value is CryptoRecord {
  return (
    typeof value?.state === 'string' && typeof value.publicKey === 'string' && typeof value.id === 'string'
  );
}

/** Histories are shared with the original, the rest is copied. */
function workingCopy(record: CryptoRecord): CryptoRecord {
  return Object.fromEntries(
    Object.entries(record).map(([name, value]) => [
      name,
      isHistoryField(name) ? value && { ...value } : copyJson(value),
    ]),
  ) as unknown as CryptoRecord;
}

/** What is frozen already is frozen throughout, so a written record costs only its new parts. */
function freeze<T>(value: T): T {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return value;
  for (const member of Object.values(value)) freeze(member);
  return Object.freeze(value);
}
