/*
 * Keeps the rows that describe files in chats and ties them to objects in the object store. A row
 * begins without a message and is later attached to one at a position; clients get a presented
 * form of it. Forwarding creates new rows over the same objects, so removing a row first looks for
 * others that use its object. Objects are deleted after the commit, never inside the transaction.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from '../core/database';
import { badRequest } from '../core/http-error';
import type { ObjectStore } from '../core/object-store';
import { type Clock, isoTime } from '../core/time';

export interface AttachmentRow {
  id: string;
  chatId: string;
  uploaderId: string;
  /** Null until it is part of a message. */
  messageId: string | null;
  /** Null while its parts are being uploaded. */
  objectName: string | null;
  posterName: string | null;
  originalName: string;
  mimeType: string;
  size: number;
  type: 'image' | 'video' | 'audio' | 'voice' | 'file';
  displayMode: 'media' | 'file';
  /** JSON of the measurements that the sender made. */
  measures: string;
  createdAt: number;
}

export interface Measures {
  width?: number;
  height?: number;
  duration?: number;
  waveform?: number[];
}

/**
 * The type is missing on purpose of the caller's side: create derives it from isVoice and the MIME
 * type.
 */
export type NewAttachment = Pick<
  AttachmentRow,
  'chatId' | 'uploaderId' | 'objectName' | 'posterName' | 'originalName' | 'mimeType' | 'size' | 'displayMode'
> & { isVoice?: boolean; measures: Measures };

/** An attachment as clients see it. */
export interface PresentedAttachment
  extends Pick<AttachmentRow, 'id' | 'originalName' | 'mimeType' | 'size' | 'type' | 'displayMode'>,
    Measures {
  fileName: string;
  url: string;
  posterUrl?: string;
  playbackUrl?: string;
  /**
   * Present for video, audio and voice only.
   */
  processingStatus?: 'processing' | 'ready';
  missingAt?: string;
}

/**
 * The partial index covers just the rows without a message, which removeUnusedBefore searches by
 * age. Parts go with their attachment through the cascade.
 */
export const attachmentSchema = [
  `CREATE TABLE attachments (
    id TEXT PRIMARY KEY, chatId TEXT NOT NULL, uploaderId TEXT NOT NULL, messageId TEXT,
    position INTEGER NOT NULL DEFAULT 0, objectName TEXT, posterName TEXT, originalName TEXT NOT NULL,
    mimeType TEXT NOT NULL, size INTEGER NOT NULL, type TEXT NOT NULL, displayMode TEXT NOT NULL,
    measures TEXT NOT NULL, createdAt INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX attachmentsOfMessage ON attachments (messageId, position);
  CREATE INDEX attachmentsByObject ON attachments (objectName);
  CREATE INDEX unusedAttachments ON attachments (createdAt) WHERE messageId IS NULL;
  CREATE TABLE attachmentParts (
    attachmentId TEXT NOT NULL REFERENCES attachments (id) ON DELETE CASCADE, number INTEGER NOT NULL,
    objectName TEXT NOT NULL, etag TEXT NOT NULL, PRIMARY KEY (attachmentId, number)
  ) WITHOUT ROWID`,
  'CREATE INDEX attachmentsOfChat ON attachments (chatId)',
];

/** Files of plain chats. Several attachments can share one stored object, which is deleted with the last of them. */
export class AttachmentStore {
  constructor(
    private readonly database: Database,
    private readonly objects: ObjectStore,
    private readonly clock: Clock,
    private readonly videoPreparationMs: number,
  ) {}

  find(id: string): AttachmentRow | undefined {
    return this.database.get('SELECT * FROM attachments WHERE id = ?', id);
  }

  ofMessage(messageId: string): AttachmentRow[] {
    return this.database.all('SELECT * FROM attachments WHERE messageId = ? ORDER BY position', messageId);
  }

  create(attachment: NewAttachment): AttachmentRow {
    const id = randomUUID();
    const { mimeType, isVoice } = attachment;
    const family = mimeType.split('/', 1)[0];
    // The voice flag wins over the MIME type. Otherwise 'image/png' gives 'image', and
    // 'application/zip' gives 'file'.
    const type = isVoice ? 'voice' : ['image', 'video', 'audio'].includes(family ?? '') ? family : 'file';
    this.database.run(
      `INSERT INTO attachments (id, chatId, uploaderId, objectName, posterName, originalName, mimeType, size, type,
         displayMode, measures, createdAt)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
      id,
      attachment.chatId,
      attachment.uploaderId,
      attachment.objectName,
      attachment.posterName,
      attachment.originalName,
      mimeType,
      attachment.size,
      type as string,
      attachment.displayMode,
      JSON.stringify(attachment.measures),
      this.clock(),
    );
    // Reading the row back fills in what the INSERT left to the table, such as position 0 and the
    // null messageId.
    return this.find(id) as AttachmentRow;
  }

  /** Adds the sender's uploads to a message, in the given order. */
  attach(ids: readonly string[], messageId: string, chatId: string, senderId: string): void {
    for (const [position, id] of ids.entries()) {
      // One statement both checks and claims: the upload must be finished, belong to this sender
      // and chat, and not be in a message yet. An id that appears twice in the list therefore
      // fails the second time.
      const attached = this.database.run(
        `UPDATE attachments SET messageId = ?, position = ?
         WHERE id = ? AND chatId = ? AND uploaderId = ? AND messageId IS NULL AND objectName IS NOT NULL`,
        messageId,
        position,
        id,
        chatId,
        senderId,
      );
      // Uploads earlier in the list are already attached by now, so undoing them takes a
      // transaction around the call.
      if (attached === 0) throw badRequest('An attachment is not available for this message');
    }
  }

  /** For a forwarded message: new attachments over the same stored objects. */
  copyToMessage(sourceId: string, messageId: string, chatId: string, senderId: string): void {
    // The spread also brings the source's id, messageId and createdAt, but create ignores them and
    // sets its own. The new chat and uploader are what lets attach accept the copies.
    const copies = this.ofMessage(sourceId).map((source) =>
      this.create({
        ...source,
        chatId,
        uploaderId: senderId,
        isVoice: source.type === 'voice',
        measures: JSON.parse(source.measures) as Measures,
      }),
    );
    this.attach(
      copies.map(({ id }) => id),
      messageId,
      chatId,
      senderId,
    );
  }

  removeOfMessage(messageId: string): void {
    for (const attachment of this.ofMessage(messageId)) this.remove(attachment);
  }

  /** Including uploads that are not part of a message yet. */
  /** Without `most` all of them. Returns how many there were. */
  removeOfChat(chatId: string, most = -1): number {
    // SQLite takes a negative LIMIT as no limit. With a positive one, a caller can remove in
    // portions until the result is 0.
    const found = this.database.all<AttachmentRow>(
      'SELECT * FROM attachments WHERE chatId = ? LIMIT ?',
      chatId,
      most,
    );
    for (const attachment of found) this.remove(attachment);
    return found.length;
  }

  removeAll(): void {
    for (const attachment of this.database.all<AttachmentRow>('SELECT * FROM attachments')) {
      this.remove(attachment);
    }
  }

  remove({ id, objectName, posterName }: AttachmentRow): void {
    this.database.write(() => {
      // The parts must be read before the DELETE, whose cascade removes their rows.
      const parts = this.database.all<{ objectName: string }>(
        'SELECT objectName FROM attachmentParts WHERE attachmentId = ?',
        id,
      );
      this.database.run('DELETE FROM attachments WHERE id = ?', id);
      // The row itself is already gone, so a match means another attachment uses the object. A
      // null objectName matches nothing.
      const isShared =
        this.database.get('SELECT 1 FROM attachments WHERE objectName = ?', objectName) !== undefined;
      // The poster shares the fate of the main object. Parts belong to this attachment alone and
      // always go.
      const names = [...(isShared ? [] : [objectName, posterName]), ...parts.map((part) => part.objectName)];
      // If the transaction is rolled back, the rows remain, and so must their objects.
      this.database.afterCommit(() => {
        // Nobody waits for these deletions, so a file can outlast its row for a moment.
        for (const name of names) if (name) void this.objects.remove(name);
      });
    });
  }

  /** Uploads that never became part of a message. */
  removeUnusedBefore(time: number): void {
    const unused = this.database.all<AttachmentRow>(
      'SELECT * FROM attachments WHERE messageId IS NULL AND createdAt < ?',
      time,
    );
    for (const attachment of unused) this.remove(attachment);
  }

  /** The attachment as clients see it. */
  present(row: AttachmentRow): PresentedAttachment {
    const url = `/attachments/${row.id}`;
    // An unfinished upload counts as missing, and so does a row whose object is no longer in the
    // store.
    const isMissing = row.objectName === null || this.objects.size(row.objectName) === null;
    const isPlayable = row.type === 'video' || row.type === 'audio' || row.type === 'voice';
    // Only the clock decides this. With createdAt 1000 and a preparation time of 500, a video is
    // 'processing' up to 1499 and 'ready' from 1500; sound is ready at once.
    const isPrepared = row.type !== 'video' || this.clock() >= row.createdAt + this.videoPreparationMs;
    // missingAt is the time of this answer, not the time at which the object was lost.
    return {
      id: row.id,
      fileName: row.originalName,
      originalName: row.originalName,
      mimeType: row.mimeType,
      size: row.size,
      type: row.type,
      displayMode: row.displayMode,
      url,
      ...(JSON.parse(row.measures) as Measures),
      ...(row.posterName ? { posterUrl: `${url}/poster` } : {}),
      ...(isPlayable && !isPrepared ? { processingStatus: 'processing' } : {}),
      ...(isPlayable && isPrepared ? { playbackUrl: url, processingStatus: 'ready' } : {}),
      ...(isMissing ? { missingAt: isoTime(this.clock()) } : {}),
    };
  }
}
