/*
 * Serves attachment upload, viewing and playback for plain chats over HTTP. A small upload arrives
 * whole through receiveUpload; a large one is announced first, sent in numbered parts and joined
 * on completion. Bytes go to the object store, while rows in the database name them, so the order
 * is write the bytes, record their name, then delete what no row needs. A null objectName marks an
 * upload that still waits for its parts. Reading goes through readable, which accepts either a
 * signed link or an identified caller. An hourly timer clears old unused uploads until the
 * function returned by start is called.
 */
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { attachmentSizeLimit } from '@nadri/shared/attachments/upload-limits';
import { isPlainRecord } from '@nadri/shared/values';
import type { FastifyRequest } from 'fastify';
import { requirePlain } from '../chats/chat-directory';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden, HttpError, notFound } from '../core/http-error';
import { callerOf, identify, pathPart } from '../core/http-server';
import { sendObject } from '../core/send-object';
import { DAY, HOUR, MINUTE } from '../core/time';
import type { Family } from '../service';
import { type AttachmentRow, AttachmentStore, attachmentSchema } from './attachment-store';
import { PICTURE_HEAD_LENGTH, pictureSize } from './picture-size';
import { cleanFileName, cleanMediaType, readMeasures, receiveUpload } from './upload-form';

/** The largest part that the desktop sends in one request. */
const PART_SIZE = 8 * 1024 * 1024;
/**
 * Counted back from the clock in removeUnused to get the cutoff passed to the store.
 */
const UNUSED_UPLOAD_LIFETIME = DAY;
const SIGNED_LINK_LIFETIME = 5 * MINUTE;
/**
 * Matching types are sent without a download name; a type such as application/pdf is sent with its
 * original name.
 */
const SHOWN_IN_PLACE = /^(?:image|audio|video)\//;

/**
 * One received part of an unfinished upload. Its bytes lie in an object of their own until
 * joinParts merges them.
 */
interface PartRow {
  number: number;
  objectName: string;
  /**
   * The MD5 in double quotes, exactly as the ETag header carried it; completion compares it with
   * the quotes included.
   */
  etag: string;
}

/** Files of plain chats: uploading them whole or in parts, viewing and playing them. */
export const attachments: Family = {
  name: 'attachments',
  schema: attachmentSchema,
  start(service) {
    const { http, database, objects, chats, clock, sessions, settings } = service;
    const store = new AttachmentStore(database, objects, clock, settings.videoPreparationMs);

    // Gives the ids that a new attachment row needs, or throws if the caller may not write in the
    // chat or the chat isn't plain.
    const requireUploadChat = (request: FastifyRequest) => {
      const { userId } = callerOf(request);
      const chat = chats.requireWriter(userId, pathPart(request, 'chatId'));
      requirePlain(chat);
      return { userId, chatId: chat.id };
    };
    // Returns undefined for an unknown id but throws for somebody else's attachment. The delete
    // routes rely on the difference: deleting twice succeeds, while a stranger gets the same 404
    // text as for a missing file.
    const ownUpload = (request: FastifyRequest): AttachmentRow | undefined => {
      const attachment = store.find(pathPart(request, 'id'));
      if (attachment && attachment.uploaderId !== callerOf(request).userId) {
        throw notFound('Attachment file is unavailable');
      }
      return attachment;
    };
    const requireOwnUpload = (request: FastifyRequest): AttachmentRow => {
      const attachment = ownUpload(request);
      if (!attachment) throw notFound('Attachment file is unavailable');
      return attachment;
    };
    // The order by number matters twice: completion compares the client's list with it by
    // position, and joinParts concatenates the objects in this order.
    const partsOf = (id: string) =>
      database.all<PartRow>(
        'SELECT number, objectName, etag FROM attachmentParts WHERE attachmentId = ? ORDER BY number',
        id,
      );

    // Reads only the first 256 KiB of a stored image, bytes 0 to 262143, because the dimensions
    // are looked for there. Other types, and images whose size isn't found, give an empty object,
    // which adds nothing when spread into the measures.
    const measurePicture = async (name: string, mimeType: string) => {
      if (!mimeType.startsWith('image/')) return {};
      const head = await buffer(objects.read(name, { start: 0, end: PICTURE_HEAD_LENGTH - 1 }));
      return pictureSize(head) ?? {};
    };

    http.post('/chats/:chatId/attachments', async (request) => {
      // Checked before receiveUpload, so a caller without the right to write leaves no stored
      // bytes behind.
      const { userId, chatId } = requireUploadChat(request);
      const { file, poster, ...description } = await receiveUpload(request, objects);
      // The sender's measures are spread last and win. If the picture says 32 × 20 and the form
      // gives only a width of 64, the row gets 64 × 20.
      const attachment = store.create({
        ...description,
        measures: { ...(await measurePicture(file.name, description.mimeType)), ...description.measures },
        chatId,
        uploaderId: userId,
        objectName: file.name,
        posterName: poster?.name ?? null,
        size: file.size,
      });
      return { attachment: store.present(attachment) };
    });

    http.post('/chats/:chatId/attachments/multipart', async (request) => {
      const { userId, chatId } = requireUploadChat(request);
      const body = new Fields(request.body);
      const mimeType = cleanMediaType(body.text('mimeType'));
      const size = body.integer('size', { min: 1 });
      // The announced size is binding later: the number of parts and the length of each are
      // derived from it, so checking the limit here covers the whole upload.
      if (size > attachmentSizeLimit(mimeType)) throw new HttpError(413, 'The file is too large');
      // The row is created before any bytes exist, because the part addresses below contain its
      // id.
      const { id } = store.create({
        chatId,
        uploaderId: userId,
        objectName: null,
        posterName: null,
        originalName: cleanFileName(body.text('originalName')),
        mimeType,
        size,
        displayMode: body.optionalChoice('displayMode', ['media', 'file']) ?? 'file',
        measures: readMeasures(request.body as Record<string, unknown>),
      });
      // Part numbers start at 1. A file of 20 MiB gives ceil(20 / 8) = 3 parts.
      const uploadUrls = Array.from({ length: Math.ceil(size / PART_SIZE) }, (_, index) => ({
        partNumber: index + 1,
        url: `/attachments/${id}/multipart/parts/${index + 1}`,
      }));
      return { attachmentId: id, partSize: PART_SIZE, uploadUrls };
    });

    http.put('/attachments/:id/multipart/parts/:number', async (request, reply) => {
      const attachment = requireOwnUpload(request);
      // Once the parts are joined their rows are gone, so a late part would have nothing to belong
      // to.
      if (attachment.objectName) throw conflict('The upload is finished');
      const number = Number(pathPart(request, 'number'));
      // Every part but the last must be full. For 20 MiB, parts 1 and 2 expect 8 MiB, part 3
      // expects 4 MiB, and part 4 comes to -4 MiB and is refused below. A number that isn't
      // numeric turns into NaN and fails the integer check.
      const expected = Math.min(PART_SIZE, attachment.size - (number - 1) * PART_SIZE);
      if (!Number.isInteger(number) || number < 1 || expected <= 0) throw badRequest('Unknown part');
      if (!request.body) throw badRequest('The part is empty');

      const part = await objects.write(request.body as Readable, expected);
      const etag = `"${part.md5}"`;
      // A part of the wrong length fails the first condition, so the database isn't touched. The
      // upload is looked up again inside the write because receiving the bytes took time.
      const isStored =
        part.size === expected &&
        database.write(() => {
          // The upload may have been cancelled while the part arrived.
          if (store.find(attachment.id)?.objectName !== null) return false;
          // A client may send the same part again. The new row replaces the old one, and the old
          // object is removed only after the commit, so that no committed row names a missing
          // object.
          const earlier = partsOf(attachment.id).find((one) => one.number === number);
          database.run(
            'INSERT OR REPLACE INTO attachmentParts (attachmentId, number, objectName, etag) VALUES (?, ?, ?, ?)',
            attachment.id,
            number,
            part.name,
            etag,
          );
          if (earlier) database.afterCommit(() => void objects.remove(earlier.objectName));
          return true;
        });
      if (!isStored) {
        // No row names these bytes, whether the length was wrong or the upload was cancelled or
        // finished meanwhile, so nothing else would find and remove them.
        await objects.remove(part.name);
        throw badRequest('The part does not fit the upload');
      }
      // The client must return this value as eTag when it completes the upload.
      reply.header('ETag', etag);
      return {};
    });

    /** A client that has waited too long repeats its request while the parts are still being joined. */
    const joining = new Map<string, Promise<void>>();
    // Joins the part objects into one, then records its name and deletes the part rows in a single
    // write. The write returns the names that no row needs any more: the parts after success, or
    // the joined object itself if the attachment row has vanished.
    const joinParts = async (id: string, parts: readonly PartRow[]) => {
      const whole = await objects.join(parts.map(({ objectName }) => objectName));
      const unneeded = database.write(() => {
        const isStored =
          database.run('UPDATE attachments SET objectName = ? WHERE id = ?', whole.name, id) > 0;
        // The upload may have been cancelled meanwhile.
        if (!isStored) return [{ objectName: whole.name }];
        return database.all<Pick<PartRow, 'objectName'>>(
          'DELETE FROM attachmentParts WHERE attachmentId = ? RETURNING objectName',
          id,
        );
      });
      // Runs after the write has returned, so the rows no longer refer to the objects being
      // deleted.
      for (const { objectName } of unneeded) await objects.remove(objectName);
    };
    http.post('/attachments/:id/multipart/complete', async (request) => {
      const attachment = requireOwnUpload(request);
      // A repeated request after a finished join gets the normal answer instead of an error.
      if (attachment.objectName) return { attachment: store.present(attachment) };
      // The client's list must have every part, in ascending order, with matching tags. For 20 MiB
      // that means partNumber 1, 2 and 3; the same three in another order are refused.
      const named = new Fields(request.body).list('parts');
      const parts = partsOf(attachment.id);
      const isComplete =
        parts.length === Math.ceil(attachment.size / PART_SIZE) &&
        named.length === parts.length &&
        parts.every(({ number, etag }, index) => {
          const given = named[index];
          return isPlainRecord(given) && given['partNumber'] === number && given['eTag'] === etag;
        });
      if (!isComplete) throw badRequest('Some parts are missing or differ');

      const { id } = attachment;
      // There is no await between looking into the map and setting it, so two requests can't both
      // start a join; the second waits for the first one's promise. The entry is dropped on
      // failure too, which lets a later request try again.
      const joined = joining.get(id) ?? joinParts(id, parts).finally(() => joining.delete(id));
      joining.set(id, joined);
      await joined;
      // Read again because the first row still has a null objectName. If the upload was cancelled
      // during the join, this answers 404.
      return { attachment: store.present(requireOwnUpload(request)) };
    });

    http.delete('/attachments/:id/multipart', async (request) => {
      const attachment = ownUpload(request);
      // An attachment that already belongs to a message is left alone without an error, unlike in
      // the next route, which reports a conflict.
      if (attachment && !attachment.messageId) store.remove(attachment);
      return {};
    });
    http.delete('/attachments/:id', async (request) => {
      const attachment = ownUpload(request);
      if (attachment?.messageId) throw conflict('The attachment belongs to a message');
      if (attachment) store.remove(attachment);
      return {};
    });

    /** Links for players that can't send a token are signed for one attachment and a short time. */
    const signedLink = (path: string) => {
      // The expiry stands both in the signed text and in the query, so altering it in the link
      // breaks the signature.
      const expires = clock() + SIGNED_LINK_LIFETIME;
      const signature = sessions.sign(`attachment:${path}:${expires}`);
      return `${path}?expires=${expires}&signature=${signature}`;
    };
    // Returns false only when there is no signature, and the caller is then identified in the
    // usual way. A wrong or expired signature throws and doesn't fall back to that.
    const hasSignedLink = (request: FastifyRequest) => {
      const query = new Fields(request.query);
      const signature = query.optionalText('signature');
      if (!signature) return false;
      const expires = query.text('expires');
      // The signature was made over the bare path, so the query is cut off. A link signed for the
      // playback path therefore doesn't open another path of the same attachment.
      const path = request.url.split('?', 1)[0];
      const isValid = sessions.isSignedBy(`attachment:${path}:${expires}`, signature);
      if (!isValid || Number(expires) < clock()) throw forbidden('The link is no longer valid');
      return true;
    };
    const readable = (request: FastifyRequest): AttachmentRow & { objectName: string } => {
      // Null stands for the holder of a valid signed link, who needs no further right.
      const callerId = hasSignedLink(request) ? null : identify(request, sessions).userId;
      const attachment = store.find(pathPart(request, 'id'));
      // Until the attachment belongs to a message only its uploader may read it; afterwards
      // everyone who may read the chat can. An unfinished upload is unavailable even to its
      // uploader.
      const mayRead =
        callerId === null ||
        attachment?.uploaderId === callerId ||
        (attachment?.messageId && chats.mayRead(callerId, attachment.chatId));
      if (!attachment?.objectName || !mayRead) throw notFound('Attachment file is unavailable');
      return attachment as AttachmentRow & { objectName: string };
    };

    for (const path of ['/attachments/:id', '/attachments/:id/playback']) {
      // The route is marked public because readable does the checking itself and also has to
      // accept links without a token.
      http.get(path, { config: { public: true } }, async (request, reply) => {
        const { objectName, mimeType, originalName } = readable(request);
        return sendObject(request, reply, objects, objectName, {
          contentType: mimeType,
          downloadName: SHOWN_IN_PLACE.test(mimeType) ? undefined : originalName,
        });
      });
    }
    for (const path of ['/attachments/:id/poster', '/attachments/:id/cover']) {
      http.get(path, { config: { public: true } }, async (request, reply) => {
        const { posterName } = readable(request);
        if (!posterName) throw notFound('Attachment file is unavailable');
        return sendObject(request, reply, objects, posterName, { contentType: 'image/jpeg' });
      });
    }
    http.get('/attachments/:id/playback-status', async (request) => {
      const { processingStatus, playbackUrl, posterUrl, width, height } = store.present(readable(request));
      // A missing processing status counts as ready, as there is nothing to wait for.
      return { status: processingStatus ?? 'ready', playbackUrl, posterUrl, width, height };
    });
    // Calling readable first means that a link is signed only for somebody who may read the
    // attachment now.
    http.get('/attachments/:id/playback-authorization', async (request) => ({
      playbackUrl: signedLink(`/attachments/${readable(request).id}/playback`),
    }));
    http.get('/attachments/:id/media-authorization', async (request) => ({
      mediaUrl: signedLink(`/attachments/${readable(request).id}`),
    }));

    const removeUnused = () => store.removeUnusedBefore(clock() - UNUSED_UPLOAD_LIFETIME);
    // Once at the start, as the timer fires for the first time only after an hour.
    removeUnused();
    const timer = setInterval(removeUnused, HOUR);
    return () => clearInterval(timer);
  },
};
