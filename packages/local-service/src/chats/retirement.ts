import type { FastifyInstance } from 'fastify';
import type { AttachmentStore } from '../attachments/attachment-store';
import type { Database } from '../core/database';
import { HttpError } from '../core/http-error';
import type { Realtime } from '../core/realtime';

export const retirementSchema = ['CREATE TABLE retirement (retiredAt INTEGER NOT NULL)'];

/** Routes of plain history; drafts stay, since protected chats keep theirs in the same place. */
const PLAIN_HISTORY =
  /^(?:\/chats\/[^/]+\/(?:messages|pinned-messages|shared-content)|\/attachments|\/chats\/link-preview)(?:\/|$)/;

const OF_PLAIN_CHATS = `chatId IN (SELECT id FROM chats WHERE cryptoMode = 'legacy_plain')`;

/**
 * Ends plain chats permanently, for all users. Clients then delete their plain caches, so this happens only when the
 * operator asks for it.
 */
export class Retirement {
  #isRetired: boolean;

  constructor(
    private readonly database: Database,
    private readonly attachments: AttachmentStore,
    private readonly realtime: Realtime,
  ) {
    this.#isRetired = database.get('SELECT 1 FROM retirement') !== undefined;
  }

  get isRetired(): boolean {
    return this.#isRetired;
  }

  retirePlainChats(now: number): void {
    if (this.#isRetired) return;
    this.database.write(() => {
      this.attachments.removeAll();
      this.database.run(`DELETE FROM timeline WHERE kind = 'message' AND ${OF_PLAIN_CHATS}`);
      this.database.run('DELETE FROM messages');
      // Clients remember the revision, so it must keep growing.
      this.database.run(
        `UPDATE drafts SET value = NULL, revision = revision + 1, mutationId = lower(hex(randomblob(16)))
         WHERE ${OF_PLAIN_CHATS}`,
      );
      this.database.run(`UPDATE chatStates SET unread = (
        SELECT count(*) FROM timeline
        WHERE timeline.chatId = chatStates.chatId AND createdAt > readAt AND counts = 1 AND authorId <> userId
      )`);
      this.database.run(`UPDATE chats SET (lastEntryAt, lastEntryId, lastEntryKind) = (
        SELECT createdAt, entryId, kind FROM timeline WHERE chatId = chats.id ORDER BY createdAt DESC LIMIT 1
      )`);
      this.database.run(`UPDATE chats SET cryptoMode = 'e2ee_enrolling' WHERE cryptoMode = 'legacy_plain'`);
      this.database.run('INSERT INTO retirement (retiredAt) VALUES (?)', now);
      const members = this.database.all<{ userId: string; chatId: string }>(
        'SELECT userId, chatId FROM chatMembers',
      );
      for (const { userId, chatId } of members) this.realtime.toUser(userId, 'chat:updated', { chatId });
    });
    this.#isRetired = true;
  }

  install(http: FastifyInstance): void {
    http.addHook('preHandler', async (request) => {
      // A client can write the same address in several ways.
      if (this.#isRetired && PLAIN_HISTORY.test(request.routeOptions.url ?? '')) {
        throw new HttpError(410, 'Старая переписка удалена. Подготавливаем защищённый чат.');
      }
    });
  }
}
