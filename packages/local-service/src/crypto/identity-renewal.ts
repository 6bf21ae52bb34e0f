import type { Drafts } from '../chats/drafts';
import type { Database } from '../core/database';
import type { Sessions } from '../core/sessions';
import type { Archives } from './archives';
import type { Backups } from './backups';
import { type Groups, selfGroupKey } from './groups';
import type { Transfers } from './transfers';

/** What an account loses when a new device takes it over. Runs in the transaction that changes the roster. */
export class IdentityRenewal {
  constructor(
    private readonly database: Database,
    private readonly sessions: Sessions,
    private readonly drafts: Drafts,
    private readonly groups: Groups,
    private readonly transfers: Transfers,
    private readonly backups: Backups,
    private readonly archives: Archives,
  ) {}

  /** The history is restored from the backup, so the backup and everything belonging to it stays. */
  afterRestore(userId: string, sessionId: string): void {
    this.sessions.endAllOf(userId, sessionId);
    this.transfers.removeOpenOf(userId);
    // No member of this group is left to add the new device.
    this.groups.remove(selfGroupKey(userId));
  }

  /** Removes everything that only the old identity could read. */
  afterReset(userId: string, sessionId: string): void {
    this.afterRestore(userId, sessionId);
    this.backups.remove(userId);
    this.archives.removeAllOf(userId);
    this.database.run('DELETE FROM emergencySets WHERE userId = ?', userId);
    const encrypted = this.database.all<{ chatId: string }>(
      `SELECT chatId FROM drafts JOIN chats ON chats.id = chatId
       WHERE userId = ? AND value IS NOT NULL AND cryptoMode <> 'legacy_plain'`,
      userId,
    );
    for (const { chatId } of encrypted) {
      this.drafts.clearSent(userId, chatId, this.drafts.read(userId, chatId));
    }
  }
}
