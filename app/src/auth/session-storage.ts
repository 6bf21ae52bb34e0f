import { randomUUID } from 'node:crypto';
import {
  closeSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
  writeSync,
} from 'node:fs';
import { dirname } from 'node:path';
import type { SecretStore } from '@nadri/desktop-platform/platform';
import { isPlainRecord } from '@nadri/shared/values';
import type { StoredSession } from '../bridge/types';

export type SessionLoadStatus =
  | 'missing'
  | 'read-error'
  | 'encrypted'
  | 'plaintext-fallback'
  | 'invalid-json'
  | 'decrypt-and-fallback-failed'
  | 'invalid-shape';

export function isStoredSession(value: unknown): value is StoredSession {
  return (
    isPlainRecord(value) &&
    typeof value['accessToken'] === 'string' &&
    typeof value['refreshToken'] === 'string'
  );
}

/** The sign-in session in one file, encrypted by the operating system's secret store. */
export class SessionStorage {
  constructor(
    private readonly filePath: string,
    private readonly cipher: Pick<SecretStore, 'isEncryptionAvailable' | 'encryptString' | 'decryptString'>,
  ) {}

  /** Never fails and never changes the file: one that can't be read today may be readable tomorrow. */
  load(onStatus: (status: SessionLoadStatus) => void = () => {}): StoredSession | null {
    let data: Buffer;
    try {
      data = readFileSync(this.filePath);
    } catch (error) {
      onStatus(isMissing(error) ? 'missing' : 'read-error');
      return null;
    }

    let text: string;
    let decrypted = true;
    try {
      text = this.cipher.decryptString(data);
    } catch {
      text = data.toString('utf8');
      decrypted = false;
    }

    let value: unknown;
    try {
      value = JSON.parse(text);
    } catch {
      onStatus(decrypted ? 'invalid-json' : 'decrypt-and-fallback-failed');
      return null;
    }
    if (!isStoredSession(value)) {
      onStatus('invalid-shape');
      return null;
    }
    onStatus(decrypted ? 'encrypted' : 'plaintext-fallback');
    return value;
  }

  /** Writes nothing while encryption is unavailable. */
  save(session: StoredSession): void {
    if (!this.cipher.isEncryptionAvailable()) return;
    const data = this.cipher.encryptString(JSON.stringify(session));
    mkdirSync(dirname(this.filePath), { recursive: true });
    const temporary = this.sideFile('tmp');
    try {
      writeFileSync(temporary, data, { mode: 0o600 });
      renameSync(temporary, this.filePath);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error;
      this.overwrite(data);
    } finally {
      rmSync(temporary, { force: true });
    }
  }

  /** Needs no room on a full disk. Nothing is at stake: the service no longer accepts the session that was there. */
  private overwrite(data: Buffer): void {
    const file = openSync(this.filePath, 'r+');
    try {
      writeSync(file, data, 0, data.length, 0);
      ftruncateSync(file, data.length);
    } finally {
      closeSync(file);
    }
  }

  /** Fails only when the session can still be loaded afterwards. */
  clear(): void {
    const tombstone = this.sideFile('revoked');
    try {
      // Renamed first: from here on the session can't be loaded, even when the deletion fails.
      renameSync(this.filePath, tombstone);
    } catch (error) {
      if (!isMissing(error)) this.removeInPlace();
      return;
    }
    try {
      rmSync(tombstone);
    } catch {
      // Nothing reads a tombstone.
    }
  }

  private removeInPlace(): void {
    try {
      rmSync(this.filePath);
    } catch {
      truncateSync(this.filePath);
    }
  }

  private sideFile(extension: string): string {
    return `${this.filePath}.${process.pid}.${randomUUID()}.${extension}`;
  }
}

function isMissing(error: unknown): boolean {
  return (error as NodeJS.ErrnoException).code === 'ENOENT';
}
