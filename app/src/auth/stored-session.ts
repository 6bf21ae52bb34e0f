import type { StoredSession } from '../bridge/types';
import type { SessionLoadStatus, SessionStorage } from './session-storage';

/**
 * The session of this run. Memory is the truth: a file that can't be written or removed is logged, and the page and
 * the host go on with the same tokens.
 */
export class StoredSessionKeeper {
  private session: StoredSession | null = null;

  constructor(private readonly storage: SessionStorage) {}

  get current(): StoredSession | null {
    return this.session;
  }

  load(): void {
    let status: SessionLoadStatus = 'read-error';
    this.session = this.storage.load((reported) => {
      status = reported;
    });
    console.info('[auth] session load', JSON.stringify({ status, sessionPresent: this.session !== null }));
  }

  persist(session: StoredSession): void {
    this.session = session;
    try {
      this.storage.save(session);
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
