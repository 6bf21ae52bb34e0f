import { setImmediate } from 'node:timers/promises';
import type { AttachmentStore } from '../attachments/attachment-store';
import type { Database } from '../core/database';

/** Nobody is served while they are deleted. */
const ROWS_AT_ONCE = 500;

/** The tables that grow with a chat's messages or readers, and the column with its id. The others are small. */
const HISTORY = [
  ['messages', 'chatId'],
  ['timeline', 'chatId'],
  ['chatStates', 'chatId'],
  ['groupEvents', 'groupKey'],
  ['deferredCopies', 'groupKey'],
  ['welcomes', 'groupKey'],
] as const;

/**
 * Deletes what was written in removed channels. Without its channel nobody can open a chat, so that can be done little
 * by little, and go on after a restart: at once it would stop the service for seconds.
 */
export class RemovedChannels {
  #isClearing = false;
  #isClosed = false;

  constructor(
    private readonly database: Database,
    private readonly attachments: AttachmentStore,
  ) {}

  async clear(): Promise<void> {
    if (this.#isClearing) return;
    this.#isClearing = true;
    try {
      do {
        await setImmediate();
      } while (!this.#isClosed && this.#clearSome());
    } catch (error) {
      console.error('Removed channels could not be cleared:', error);
    } finally {
      this.#isClearing = false;
    }
  }

  close(): void {
    this.#isClosed = true;
  }

  /** Returns false when nothing was left. */
  #clearSome(): boolean {
    const { database, attachments } = this;
    return database.write(() => {
      const chat = database.get<{ id: string }>(
        `SELECT id FROM chats WHERE type = 'channel' AND id NOT IN (SELECT chatId FROM communityChannels) LIMIT 1`,
      );
      if (!chat) return false;
      const isEmpty =
        attachments.removeOfChat(chat.id, ROWS_AT_ONCE) === 0 &&
        HISTORY.every(
          ([table, column]) =>
            database.run(`DELETE FROM ${table} WHERE ${column} = ? LIMIT ${ROWS_AT_ONCE}`, chat.id) === 0,
        );
      if (isEmpty) database.run('DELETE FROM chats WHERE id = ?', chat.id);
      return true;
    });
  }
}
