/*
 * Defines the tables for messages, reactions and pins and holds the queries that read and change
 * message rows. A new message first takes its place in the chat's timeline, which supplies its
 * creation time, and is then inserted and read back. Deleting empties the row but leaves it in
 * place, so lookups come in two strengths: one accepts deleted messages and the other treats them
 * as not found. The methods do not check access or send events; callers do that.
 */
import { randomUUID } from 'node:crypto';
import type { AttachmentStore } from '../attachments/attachment-store';
import type { Database } from '../core/database';
import { notFound } from '../core/http-error';
import type { Clock } from '../core/time';
import type { Timeline } from './timeline';

/** The longest part of a text that the chat list can show. */
export const PREVIEW_SOURCE_LENGTH = 500;

/**
 * The row type is derived from this list and the request parsers check against it, so a new format
 * is added here.
 */
export const CONTENT_FORMATS = ['plain', 'markdown'] as const;

export interface Mention {
  type: 'user' | 'role' | 'channel' | 'everyone' | 'here' | 'all';
  userId?: string;
  username?: string;
  roleId?: string;
  channelId?: string;
  /** In UTF-16 units of the message's text. */
  start: number;
  length: number;
  displayText: string;
  sourceText?: string;
}

export interface MessageRow {
  id: string;
  chatId: string;
  senderId: string;
  /**
   * Null when the client sent none. Such a message cannot be recognised when its send is repeated.
   */
  clientMessageId: string | null;
  /** Null once deleted. */
  text: string | null;
  contentFormat: (typeof CONTENT_FORMATS)[number];
  /**
   * SQLite has no boolean type, so this and isDeleted hold 0 or 1 and are compared with 1 when
   * presented.
   */
  linkPreviewDisabled: number;
  /**
   * A JSON array of mentions; it is "[]" after deletion, so parsing it still works.
   */
  mentions: string;
  replyToId: string | null;
  /**
   * The id of a user, the first author, and not of the message that was forwarded.
   */
  forwardedFromId: string | null;
  createdAt: number;
  editedAt: number | null;
  /**
   * Set by the first delivery to anyone but the sender and not changed afterwards.
   */
  deliveredAt: number | null;
  isDeleted: number;
}

/**
 * The part that an edit replaces as a whole. Flags and mentions have their natural types here and
 * are converted when written.
 */
export interface MessageContent {
  text: string;
  contentFormat: MessageRow['contentFormat'];
  linkPreviewDisabled: boolean;
  mentions: Mention[];
}

export interface NewMessage extends MessageContent {
  chatId: string;
  senderId: string;
  clientMessageId?: string;
  replyToId?: string;
  forwardedFromId?: string;
}

/**
 * The unique key is what makes repeated sends recognisable; SQLite treats nulls in it as distinct,
 * so messages without a client id do not conflict. The two partial indexes serve the search for
 * the newest message and for undelivered ones. A reply has no foreign key, so readers must cope
 * with a quoted message that is gone.
 */
export const messageSchema = [
  `CREATE TABLE messages (
    id TEXT PRIMARY KEY, chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE, senderId TEXT NOT NULL,
    clientMessageId TEXT, text TEXT, contentFormat TEXT NOT NULL, linkPreviewDisabled INTEGER NOT NULL,
    mentions TEXT NOT NULL, replyToId TEXT, forwardedFromId TEXT, createdAt INTEGER NOT NULL, editedAt INTEGER,
    deliveredAt INTEGER, isDeleted INTEGER NOT NULL DEFAULT 0,
    UNIQUE (senderId, chatId, clientMessageId)
  ) WITHOUT ROWID;
  CREATE INDEX liveMessages ON messages (chatId, createdAt) WHERE isDeleted = 0;
  CREATE INDEX undeliveredMessages ON messages (chatId) WHERE deliveredAt IS NULL AND isDeleted = 0;
  CREATE TABLE reactions (
    messageId TEXT NOT NULL REFERENCES messages (id) ON DELETE CASCADE, userId TEXT NOT NULL,
    emoji TEXT NOT NULL, createdAt INTEGER NOT NULL, PRIMARY KEY (messageId, userId, emoji)
  ) WITHOUT ROWID;
  CREATE TABLE pins (
    messageId TEXT PRIMARY KEY REFERENCES messages (id) ON DELETE CASCADE, chatId TEXT NOT NULL,
    userId TEXT NOT NULL, pinnedAt INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX pinsOfChat ON pins (chatId, pinnedAt)`,
];

/** The messages of plain chats. */
export class MessageStore {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly timeline: Timeline,
    private readonly attachments: AttachmentStore,
  ) {}

  find(id: string): MessageRow | undefined {
    return this.database.get('SELECT * FROM messages WHERE id = ?', id);
  }

  /**
   * A message of another chat gives the same error as a missing one. Deleted messages pass, which
   * deletion, forwarding and reply checks depend on.
   */
  require(chatId: string, id: string): MessageRow {
    const message = this.find(id);
    if (!message || message.chatId !== chatId) throw notFound('Message not found');
    return message;
  }

  requireLive(chatId: string, id: string): MessageRow {
    const message = this.require(chatId, id);
    if (message.isDeleted) throw notFound('Message not found');
    return message;
  }

  /** The beginning of the newest message that is not deleted. */
  findNewest(chatId: string): { id: string; text: string } | undefined {
    // The text is cut inside the database, so a very long message is not loaded just for its
    // preview. Deleted messages are skipped, and a chat without a live one gives undefined.
    return this.database.get(
      `SELECT id, substr(text, 1, ${PREVIEW_SOURCE_LENGTH}) AS text FROM messages
       WHERE chatId = ? AND isDeleted = 0 ORDER BY createdAt DESC LIMIT 1`,
      chatId,
    );
  }

  /** The message stored by an earlier attempt of the same send. */
  findSent(senderId: string, chatId: string, clientMessageId: string | undefined): MessageRow | undefined {
    // Without a client id there is nothing to compare, so such a send is taken as new.
    if (!clientMessageId) return undefined;
    return this.database.get(
      'SELECT * FROM messages WHERE senderId = ? AND chatId = ? AND clientMessageId = ?',
      senderId,
      chatId,
      clientMessageId,
    );
  }

  add(message: NewMessage): MessageRow {
    const id = randomUUID();
    const { chatId, senderId } = message;
    // The timeline decides the creation time, and the row stores exactly that value, so both agree
    // on the order. The id must therefore exist before the insert.
    const createdAt = this.timeline.append(chatId, { id, kind: 'message', authorId: senderId, counts: true });
    this.database.run(
      `INSERT INTO messages (id, chatId, senderId, clientMessageId, text, contentFormat, linkPreviewDisabled,
         mentions, replyToId, forwardedFromId, createdAt)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      chatId,
      senderId,
      message.clientMessageId ?? null,
      message.text,
      message.contentFormat,
      message.linkPreviewDisabled ? 1 : 0,
      JSON.stringify(message.mentions),
      message.replyToId ?? null,
      message.forwardedFromId ?? null,
      createdAt,
    );
    // Read back so that the caller also gets the columns the insert leaves out: no edit or
    // delivery time, and isDeleted at 0.
    return this.find(id) as MessageRow;
  }

  /**
   * Writes the four content fields together, so callers must pass the old value of whatever should
   * stay. The edit time is set even if nothing differs; creation and delivery times are untouched.
   */
  edit(id: string, { text, contentFormat, linkPreviewDisabled, mentions }: MessageContent): MessageRow {
    this.database.run(
      `UPDATE messages SET text = ?, contentFormat = ?, linkPreviewDisabled = ?, mentions = ?, editedAt = ?
       WHERE id = ?`,
      text,
      contentFormat,
      linkPreviewDisabled ? 1 : 0,
      JSON.stringify(mentions),
      this.clock(),
      id,
    );
    return this.find(id) as MessageRow;
  }

  /** A deleted message keeps its place in the history, so that paging stays correct. */
  clear({ id, chatId }: MessageRow): void {
    // The row survives, so the cascading deletes of the schema do not fire, and files, reactions
    // and pins have to be removed by hand.
    this.attachments.removeOfMessage(id);
    this.database.run('DELETE FROM reactions WHERE messageId = ?', id);
    this.database.run('DELETE FROM pins WHERE messageId = ?', id);
    // The client id is kept, so repeating the send of a deleted message finds this row instead of
    // creating the message again.
    this.database.run(`UPDATE messages SET isDeleted = 1, text = NULL, mentions = '[]' WHERE id = ?`, id);
    // Messages are appended to the timeline as counting; this withdraws that while the entry keeps
    // its position.
    this.timeline.stopCounting(chatId, id);
  }

  /** False if it was marked before. */
  markDelivered(id: string): boolean {
    // The condition and the write are one statement, so the first delivery time is never
    // overwritten, and the number of changed rows tells the caller whether to send an event.
    return (
      this.database.run(
        'UPDATE messages SET deliveredAt = ? WHERE id = ? AND deliveredAt IS NULL',
        this.clock(),
        id,
      ) > 0
    );
  }
}
