/*
 * Stores the encrypted files of protected chats in three steps: a device reserves an id with size
 * and digest, uploads matching bytes, and a message later binds the file to its sequence. The row
 * records the progress: `objectName` is set once the bytes are stored, `sequence` once a message
 * owns them. Unbound files expire after a day, which is enforced when a new reservation comes in.
 * Rows change in the database first and files are removed after the commit.
 */
import type { FastifyInstance } from 'fastify';
import type { Database } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, HttpError, notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import type { ObjectStore } from '../core/object-store';
import { type Clock, DAY } from '../core/time';
import type { ChatAccess } from './chat-access';
import type { Device } from './rosters';
import { sha256 } from './signatures';

const SMALLEST_OBJECT = 17;
const LARGEST_OBJECT = 33_554_976;
/**
 * Room for the form data around the file, because the body limit counts the whole request while
 * the file limit counts the file.
 */
const FORM_OVERHEAD = 64 * 1024;
/** An upload that is not part of a message by then is removed. */
const RESERVATION_LIFETIME = DAY;
/**
 * Lower case is required, since the digest is later compared as text with the computed one.
 */
const DIGEST = /^[0-9a-f]{64}$/;

/**
 * Object ids are unique within a chat, not across chats. The index covers just the rows without a
 * message, which are the ones that can expire.
 */
export const encryptedObjectSchema = [
  `CREATE TABLE encryptedObjects (
    chatId TEXT NOT NULL, objectId TEXT NOT NULL, deviceId TEXT NOT NULL, size INTEGER NOT NULL,
    digest TEXT NOT NULL, reservedAt INTEGER NOT NULL, objectName TEXT, sequence INTEGER,
    PRIMARY KEY (chatId, objectId)
  ) WITHOUT ROWID;
  CREATE INDEX unboundObjects ON encryptedObjects (reservedAt) WHERE sequence IS NULL`,
];

interface ObjectRow {
  chatId: string;
  objectId: string;
  deviceId: string;
  size: number;
  digest: string;
  reservedAt: number;
  /** Null until the bytes have arrived. */
  objectName: string | null;
  /** The event that the object belongs to. */
  sequence: number | null;
}

/** Files of protected chats: reserved, uploaded, then bound to the message that holds their keys. */
export class EncryptedObjects {
  constructor(
    private readonly database: Database,
    private readonly clock: Clock,
    private readonly objects: ObjectStore,
  ) {}

  find(chatId: string, objectId: string): ObjectRow | undefined {
    return this.database.get(
      'SELECT * FROM encryptedObjects WHERE chatId = ? AND objectId = ?',
      chatId,
      objectId,
    );
  }

  reserve(chatId: string, device: Device, wanted: Pick<ObjectRow, 'objectId' | 'size' | 'digest'>) {
    // A write of its own, so that a refusal thrown in the next one doesn't undo the clean-up.
    this.database.write(() => this.#removeExpired());
    return this.database.write(() => {
      const known = this.find(chatId, wanted.objectId);
      if (!known) {
        this.database.run(
          `INSERT INTO encryptedObjects (chatId, objectId, deviceId, size, digest, reservedAt)
           VALUES (?, ?, ?, ?, ?, ?)`,
          chatId,
          wanted.objectId,
          device.id,
          wanted.size,
          wanted.digest,
          this.clock(),
        );
        return { status: 'reserved' };
      }
      // Repeating a reservation is fine if device, size and digest agree. The answer then tells
      // the client whether it still has to send the bytes.
      const isSame =
        known.deviceId === device.id && known.size === wanted.size && known.digest === wanted.digest;
      if (!isSame) throw conflict('Attachment id reused');
      // An expired id stays refused with 410 for its own device, which has to reserve a new one.
      this.#requireCurrent(known);
      return { status: known.objectName === null ? 'reserved' : 'stored' };
    });
  }

  async upload(chatId: string, device: Device, objectId: string, bytes: Buffer): Promise<void> {
    const reserved = this.find(chatId, objectId);
    // An unknown id and one reserved by another device get the same answer.
    if (reserved?.deviceId !== device.id) throw notFound('Attachment not found');
    // A repeated upload succeeds without looking at its bytes again.
    if (reserved.objectName !== null) return;
    this.#requireCurrent(reserved);
    if (bytes.length !== reserved.size || sha256(bytes) !== reserved.digest) {
      throw badRequest('Attachment does not fit its reservation');
    }
    const { name } = await this.objects.write(bytes);
    // Two uploads can both pass the checks above while the file is being written. The condition on
    // `objectName` lets one of them win, and the other removes the file it has just written.
    const isFirst = this.database.run(
      'UPDATE encryptedObjects SET objectName = ? WHERE chatId = ? AND objectId = ? AND objectName IS NULL',
      name,
      chatId,
      objectId,
    );
    if (!isFirst) await this.objects.remove(name);
  }

  /** A message that is encrypted again keeps its files, so they are bound by device and chat only. */
  bind(chatId: string, device: Device, objectIds: readonly string[], sequence: number): void {
    // Opens no write itself: if the third of three ids fails, undoing the first two is up to the
    // caller's transaction. An id listed twice fails as well, because it is already bound the
    // second time.
    for (const objectId of objectIds) {
      const bound = this.database.run(
        `UPDATE encryptedObjects SET sequence = ?
         WHERE chatId = ? AND objectId = ? AND deviceId = ? AND objectName IS NOT NULL AND sequence IS NULL`,
        sequence,
        chatId,
        objectId,
        device.id,
      );
      if (!bound) throw conflict('Attachment is not available');
    }
  }

  /** Those of the given objects that belong to the device and to no message. */
  discard(chatId: string, device: Device, objectIds: readonly string[]): void {
    for (const objectId of objectIds) {
      const object = this.find(chatId, objectId);
      // Unknown, foreign and bound objects are passed over silently, so the call can be repeated.
      if (object?.deviceId !== device.id || object.sequence !== null) continue;
      this.database.run('DELETE FROM encryptedObjects WHERE chatId = ? AND objectId = ?', chatId, objectId);
      this.#removeFile(object);
    }
  }

  /** Files of chats that have been deleted. */
  removeOrphans(): void {
    this.database.write(() => {
      // The deleted rows are returned, since their file names would otherwise be lost with them.
      const orphans = this.database.all<ObjectRow>(
        'DELETE FROM encryptedObjects WHERE chatId NOT IN (SELECT id FROM chats) RETURNING *',
      );
      for (const object of orphans) this.#removeFile(object);
    });
  }

  /** The rows stay, so that senders can be informed. */
  #removeExpired(): void {
    // Rows without a file are skipped, so a file is removed once. One reserved at noon on Monday
    // is due shortly after noon on Tuesday, with the next reservation in whatever chat.
    const expired = this.database.all<ObjectRow>(
      'SELECT * FROM encryptedObjects WHERE sequence IS NULL AND reservedAt < ? AND objectName IS NOT NULL',
      this.clock() - RESERVATION_LIFETIME,
    );
    for (const object of expired) {
      this.database.run(
        'UPDATE encryptedObjects SET objectName = NULL WHERE chatId = ? AND objectId = ?',
        object.chatId,
        object.objectId,
      );
      this.#removeFile(object);
    }
  }

  #requireCurrent({ sequence, reservedAt }: ObjectRow): void {
    // Once bound to a message, an object has no age limit.
    if (sequence === null && reservedAt < this.clock() - RESERVATION_LIFETIME) {
      throw new HttpError(410, 'ATTACHMENT_EXPIRED');
    }
  }

  #removeFile({ objectName }: ObjectRow): void {
    // Waits for the commit: if the transaction failed, the row would still name a file that was
    // already gone. The removal isn't awaited.
    if (objectName !== null) this.database.afterCommit(() => void this.objects.remove(objectName));
  }
}

export function registerEncryptedObjectRoutes(
  http: FastifyInstance,
  objects: ObjectStore,
  access: ChatAccess,
  encrypted: EncryptedObjects,
): void {
  const path = '/crypto/chats/:chatId/attachments';

  http.post(path, async (request) => {
    const { device, chat } = access.device(request);
    const body = new Fields(request.body);
    if (body.value('formatVersion') !== 1) throw badRequest('formatVersion must be 1');
    return encrypted.reserve(chat.id, device, {
      objectId: body.uuid('objectId'),
      size: body.integer('ciphertextSize', { min: SMALLEST_OBJECT, max: LARGEST_OBJECT }),
      digest: body.text('ciphertextDigest', { pattern: DIGEST }),
    });
  });

  http.put(`${path}/:objectId`, { bodyLimit: LARGEST_OBJECT + FORM_OVERHEAD }, async (request) => {
    const { device, chat } = access.device(request);
    const part = await request.file({ limits: { fileSize: LARGEST_OBJECT, files: 1 } });
    // Also covers a request without a file, where `part` is undefined.
    if (part?.fieldname !== 'ciphertext') throw badRequest('ciphertext is required');
    await encrypted.upload(chat.id, device, pathPart(request, 'objectId'), await part.toBuffer());
    return {};
  });

  http.get(`${path}/:objectId`, async (request, reply) => {
    const { chat } = access.reader(request);
    const object = encrypted.find(chat.id, pathPart(request, 'objectId'));
    // Covers a reservation without bytes, an expired upload and a row whose file is missing from
    // the store, before a header is sent.
    if (!object?.objectName || objects.size(object.objectName) === null)
      throw notFound('Attachment not found');
    // The reserved size is the true length, because `upload` accepts no other.
    reply.type('application/octet-stream').header('Content-Length', object.size);
    return reply.send(objects.read(object.objectName));
  });
}
