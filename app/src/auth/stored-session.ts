import type { SecretStore } from '@nadri/desktop-platform/platform';
import type { StoredSession } from '../bridge/types';
import type { SessionLoadStatus, SessionStorage } from './session-storage';

/**
 * The session of this run. Memory is the truth: a file that can't be written or removed is logged, and the page and
 * the host go on with the same tokens.
 */
export class StoredSessionKeeper {
  private session: StoredSession | null = null;

  constructor(
    private readonly storage: SessionStorage,
    private readonly keyring: Pick<SecretStore, 'isEncryptionAvailable' | 'ready'>,
    /** Resolves when there is a key, or when the user goes on without. */
    private readonly askForKeyring: () => Promise<void>,
  ) {}

  get current(): StoredSession | null {
    return this.session;
  }

  /** There is a file that only the keyring's key can open, and no key. */
  get isLocked(): boolean {
    if (this.keyring.isEncryptionAvailable()) return false;
    const reported: SessionLoadStatus[] = [];
    this.storage.load((status) => reported.push(status));
    return reported.includes('decrypt-and-fallback-failed');
  }

  load(): void {
    let status: SessionLoadStatus = 'read-error';
    this.session = this.storage.load((reported) => {
      status = reported;
    });
    console.info('[auth] session load', JSON.stringify({ status, sessionPresent: this.session !== null }));
  }

  persist(session: StoredSession): void {
    const isSignIn = this.session === null;
    this.session = session;
    this.save();
    // Once for each sign-in: the system may ask the user for a password every time.
    if (isSignIn && !this.keyring.isEncryptionAvailable()) void this.saveWithKey();
  }

  private async saveWithKey(): Promise<void> {
    await this.keyring.ready();
    if (!this.keyring.isEncryptionAvailable()) await this.askForKeyring();
    this.save();
  }

  private save(): void {
    if (!this.session) return;
    try {
      this.storage.save(this.session);
    } catch (error) {
      console.error('[auth] Failed to save the session', error);
    }
  }

  clear(): void {
    this.session = null;
    try {
      this.storage.clear();
    } catch (error) {
      console.error('[auth] Failed to remove the session', error);
    }
  }
}
