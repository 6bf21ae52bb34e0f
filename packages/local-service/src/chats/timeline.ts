import type { Database } from '../core/database';
import type { Clock } from '../core/time';
import type { ChatDirectory } from './chat-directory';

export type EntryKind = 'message' | 'call' | 'event';

export interface TimelineEntry {
  /** The id that clients use for it: of the message, the call or the protected message. */
  id: string;
  kind: EntryKind;
  authorId: string;
  /** Whether it makes the chat unread for everybody but its author. */
  counts: boolean;
  /** A time that `nextTime` gave earlier; a new one when absent. */
  at?: number;
}

export const timelineSchema = [
  `CREATE TABLE timeline (
    chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE, createdAt INTEGER NOT NULL,
    entryId TEXT NOT NULL, kind TEXT NOT NULL, authorId TEXT NOT NULL, counts INTEGER NOT NULL,
    PRIMARY KEY (chatId, createdAt), UNIQUE (chatId, entryId)
  ) WITHOUT ROWID;
  CREATE TABLE chatStates (
    chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE, userId TEXT NOT NULL REFERENCES users (id),
    readAt INTEGER NOT NULL DEFAULT 0, unread INTEGER NOT NULL DEFAULT 0, pinnedAt INTEGER,
    scrollPinnedAt INTEGER, mutedUntil INTEGER, muteIndefinitely INTEGER NOT NULL DEFAULT 0,
    PRIMARY KEY (chatId, userId)
  ) WITHOUT ROWID;
  CREATE INDEX chatStatesOfUser ON chatStates (userId, chatId)`,
  // Who wrote the first message, which may be deleted with the plain history.
  `ALTER TABLE chats ADD COLUMN firstWriterId TEXT;
  UPDATE chats SET firstWriterId = (
    SELECT authorId FROM timeline WHERE chatId = chats.id AND kind = 'message' ORDER BY createdAt LIMIT 1
  )`,
];

/**
 * What happened in a chat, in order: plain messages, calls and protected messages. Times are unique within a chat and
 * serve as positions in the history. Unread counts are updated with every entry, so reading the chat list costs the
 * same however long the chats are.
 */
export class Timeline {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly directory: ChatDirectory,
  ) {}

  /** A time later than every earlier one of the chat. */
  nextTime(chatId: string): number {
    const row = this.database.get<{ lastTime: number }>(
      'UPDATE chats SET lastTime = max(lastTime + 1, ?) WHERE id = ? RETURNING lastTime',
      this.clock(),
      chatId,
    );
    if (!row) throw new Error('The chat does not exist');
    return row.lastTime;
  }

  /** Returns the entry's time. */
  append(chatId: string, entry: TimelineEntry): number {
    return this.database.write(() => {
      const at = entry.at ?? this.nextTime(chatId);
      this.database.run(
        'INSERT INTO timeline (chatId, createdAt, entryId, kind, authorId, counts) VALUES (?, ?, ?, ?, ?, ?)',
        chatId,
        at,
        entry.id,
        entry.kind,
        entry.authorId,
        entry.counts ? 1 : 0,
      );
      // The chat list must not have to look for the newest entry of every chat.
      this.database.run(
        `UPDATE chats SET lastActivityAt = ?1, lastEntryAt = ?1, lastEntryId = ?2, lastEntryKind = ?3
         WHERE id = ?4 AND coalesce(lastEntryAt, 0) < ?1`,
        at,
        entry.id,
        entry.kind,
        chatId,
      );
      if (entry.kind === 'message') {
        this.database.run(
          'UPDATE chats SET firstWriterId = ? WHERE id = ? AND firstWriterId IS NULL',
          entry.authorId,
          chatId,
        );
      }
      if (entry.counts) {
        for (const userId of this.directory.readers(chatId)) {
          if (userId === entry.authorId) continue;
          this.database.run(
            `INSERT INTO chatStates (chatId, userId, unread) VALUES (?1, ?2, 1)
             ON CONFLICT (chatId, userId) DO UPDATE SET unread = unread + (readAt < ?3)`,
            chatId,
            userId,
            at,
          );
        }
      }
      return at;
    });
  }

  /** A deleted message keeps its place and no longer makes the chat unread. */
  stopCounting(chatId: string, entryId: string): void {
    this.database.write(() => {
      const entry = this.database.get<{ createdAt: number; authorId: string }>(
        `UPDATE timeline SET counts = 0 WHERE chatId = ? AND entryId = ? AND counts = 1
         RETURNING createdAt, authorId`,
        chatId,
        entryId,
      );
      if (!entry) return;
      this.database.run(
        `UPDATE chatStates SET unread = unread - 1 WHERE chatId = ? AND userId <> ? AND readAt < ? AND unread > 0`,
        chatId,
        entry.authorId,
        entry.createdAt,
      );
    });
  }

  /** New participants start with everything read. */
  startReading(chatId: string, userId: string): void {
    this.database.run(
      `INSERT INTO chatStates (chatId, userId, readAt) SELECT id, ?, lastTime FROM chats WHERE id = ?
       ON CONFLICT (chatId, userId) DO UPDATE SET readAt = max(readAt, excluded.readAt), unread = 0`,
      userId,
      chatId,
    );
  }

  /** Moves the read mark forward to the entry, or to the newest one. An unknown entry changes nothing. */
  markRead(chatId: string, userId: string, entryId?: string): number {
    return this.database.write(() => {
      const mark = this.readMark(chatId, userId);
      const entry = entryId
        ? this.database.get<{ createdAt: number }>(
            'SELECT createdAt FROM timeline WHERE chatId = ? AND entryId = ?',
            chatId,
            entryId,
          )
        : this.database.get<{ createdAt: number }>(
            'SELECT createdAt FROM timeline WHERE chatId = ? ORDER BY createdAt DESC LIMIT 1',
            chatId,
          );
      if (!entry || entry.createdAt <= mark) return mark;
      this.database.run(
        `INSERT INTO chatStates (chatId, userId, readAt, unread) VALUES (?1, ?2, ?3, 0)
         ON CONFLICT (chatId, userId) DO UPDATE SET readAt = ?3, unread = (
           SELECT count(*) FROM timeline
           WHERE chatId = ?1 AND createdAt > ?3 AND counts = 1 AND authorId <> ?2
         )`,
        chatId,
        userId,
        entry.createdAt,
      );
      const lastReadAt = new Date(entry.createdAt).toISOString();
      this.directory.announce(chatId, 'chat:read', { chatId, userId, lastReadAt });
      return entry.createdAt;
    });
  }

  isMuted(chatId: string, userId: string): boolean {
    const muted = this.database.get(
      `SELECT 1 FROM chatStates WHERE chatId = ? AND userId = ?
       AND (muteIndefinitely = 1 OR coalesce(mutedUntil, 0) > ?)`,
      chatId,
      userId,
      this.clock(),
    );
    return muted !== undefined;
  }

  readMark(chatId: string, userId: string): number {
    const state = this.database.get<{ readAt: number }>(
      'SELECT readAt FROM chatStates WHERE chatId = ? AND userId = ?',
      chatId,
      userId,
    );
    return state?.readAt ?? 0;
  }
}
