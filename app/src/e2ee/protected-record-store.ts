import { type FileHandle, rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import { freeze, workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import { type HistoryTexts, recordText } from '@nadri/shared/e2ee/store/record-text';
import type { SecretCipher } from './desktop-encrypted-json-store';
import { readVersionedFile, replaceFile } from './durable-file';
import { decryptInPlace, writeEncrypted } from './encrypted-file';
import { FileMemory } from './file-memory';
import { parseLongJson } from './long-json';

interface KeptRecord {
  record: CryptoRecord;
  histories?: HistoryTexts;
}

/**
 * The protected record of each account, an encrypted file each. The last record stays in memory and is used as long as
 * its file is unchanged, since a long history takes seconds to read. Operations of one account must not overlap.
 */
export class ProtectedRecordStore {
  readonly #records = new FileMemory<KeptRecord>();

  constructor(
    private readonly root: string,
    private readonly cipher: SecretCipher,
  ) {}

  /** The record for reading only: it is frozen. Null when the account has none. */
  async read(userId: string): Promise<CryptoRecord | null> {
    const path = this.#path(userId);
    try {
      const known = await this.#records.recall(path);
      if (known) return known.record;
      const file = await readVersionedFile(path);
      if (!file) return null;
      const text = await decryptInPlace(file.bytes, this.cipher);
      const record = (await parseLongJson(text, freeze)) as CryptoRecord;
      if (!isRecord(record)) throw new Error('No identity');
      this.#records.remember(path, { record: freeze(record) }, file.version);
      return record;
    } catch {
      throw new Error('Crypto state unavailable or damaged');
    }
  }

  /** A copy of the record for changing and writing back. */
  async open(userId: string): Promise<CryptoRecord | null> {
    const record = await this.read(userId);
    return record && workingCopy(record);
  }

  /** Replaces the account's record; when this resolves, the new one is on the disk. */
  async write(userId: string, changed: CryptoRecord): Promise<void> {
    const path = this.#path(userId);
    const previous = this.#records.forget(path);
    const record = freeze(workingCopy(changed));
    let histories: HistoryTexts | undefined;
    function* text() {
      histories = yield* recordText(record, previous?.histories);
    }
    const temporary = `${path}.${crypto.randomUUID()}.tmp`;
    try {
      const write = (file: FileHandle) => writeEncrypted(file, this.cipher, text());
      await replaceFile(path, write, temporary, { exclusive: true });
    } catch (error) {
      await rm(temporary, { force: true }).catch(() => {});
      throw error;
    }
    await this.#records.rememberWritten(path, { record, histories });
  }

  #path(userId: string): string {
    return join(this.root, `crypto-${userId}.bin`);
  }
}

function isRecord(value: Partial<CryptoRecord> | null): value is CryptoRecord {
  return (
    typeof value?.state === 'string' && typeof value.publicKey === 'string' && typeof value.id === 'string'
  );
}
