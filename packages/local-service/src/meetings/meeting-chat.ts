/*
 * Serves the chat of a meeting: pages of messages, new messages with an optional image, and the
 * images themselves. The three routes identify the sender or reader through participants.require
 * and stay within that person's link. A new message passes through readDraft, which checks the
 * form, and then store, which puts the image into object storage and the row into the database.
 * The database row decides whether the image is kept.
 */
import type { FastifyRequest } from 'fastify';
import { pictureType } from '../accounts/avatars';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import { sendObject } from '../core/send-object';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import { GUESTS } from './meeting-routes';
import type { ParticipantRow } from './meeting-tables';
import type { Participants } from './participants';

const PAGE_SIZE = 100;
const LONGEST_TEXT = 4000;
const IMAGE_LIMIT = 5 * 1024 * 1024;
const IMAGE_TYPES: readonly (string | undefined)[] = ['image/jpeg', 'image/png', 'image/webp'];

interface MessageRow {
  id: string;
  /**
   * Counts from 1 within a meeting. Clients pass the last one they have as "after" to read on.
   */
  sequence: number;
  senderId: string;
  senderName: string;
  createdAt: number;
  text: string;
  /**
   * 0 for a message without an image.
   */
  imageSize: number;
}

interface Draft {
  id: string;
  text: string;
  image: { bytes: Buffer; type: string } | null;
}

export function registerMeetingChat(service: Service, participants: Participants): void {
  const { http, database, objects } = service;
  const path = '/meetings/:link/chat';

  http.get(path, GUESTS, async (request) => {
    const { link } = participants.require(request);
    // Without the parameter reading starts at 0, before the first message. Text that is no number
    // becomes NaN and fails the check below.
    const after = Number(new Fields(request.query).optionalText('after') ?? 0);
    if (!Number.isSafeInteger(after)) throw badRequest('after must be a whole number');
    return database
      .all<MessageRow>(
        `SELECT id, sequence, senderId, senderName, createdAt, text, imageSize FROM meetingMessages
         WHERE link = ? AND sequence > ? ORDER BY sequence LIMIT ${PAGE_SIZE}`,
        link,
        after,
      )
      .map((message) => ({ ...message, createdAt: isoTime(message.createdAt) }));
  });
  http.post(path, GUESTS, async (request) => {
    // Turns strangers away before their upload is read. The result isn't kept, because store asks
    // again.
    participants.require(request);
    const draft = await readDraft(request);
    // The meeting may have ended while the image arrived.
    await store(service, draft, () => participants.require(request));
    return {};
  });
  http.get(`${path}/:messageId/image`, GUESTS, async (request, reply) => {
    const { link } = participants.require(request);
    // The link is part of the condition, so the id of a message in another meeting gives 404.
    const image = database.get<{ imageName: string; imageType: string }>(
      `SELECT imageName, imageType FROM meetingMessages
       WHERE link = ? AND id = ? AND imageName IS NOT NULL`,
      link,
      pathPart(request, 'messageId'),
    );
    if (!image) throw notFound('Изображение недоступно');
    return sendObject(request, reply, objects, image.imageName, { contentType: image.imageType });
  });
}

async function readDraft(request: FastifyRequest): Promise<Draft> {
  const texts: Record<string, string> = {};
  let image: Draft['image'] = null;
  for await (const part of request.parts({ limits: { files: 1, fileSize: IMAGE_LIMIT } })) {
    if (part.type === 'field') {
      texts[part.fieldname] = String(part.value);
      continue;
    }
    const bytes = await part.toBuffer();
    // The type comes from the bytes, not from what the client declares: a page sent as image/png
    // is refused.
    const type = pictureType(bytes);
    if (part.file.truncated || !type || !IMAGE_TYPES.includes(type)) {
      throw badRequest('Выберите JPG, PNG или WebP не больше 5 МБ.');
    }
    image = { bytes, type };
  }
  // The client chooses the id, which is how store recognizes a message that is sent again.
  const id = new Fields(texts).uuid('id');
  // Forms are sent with line breaks of two characters.
  const text = (texts['text'] ?? '').replaceAll('\r\n', '\n');
  if (text.length > LONGEST_TEXT) throw badRequest(`Сообщение не длиннее ${LONGEST_TEXT} символов.`);
  if (!text.trim() && !image) throw badRequest('Напишите сообщение или выберите изображение.');
  return { id, text, image };
}

/** A message that is sent again after a lost response is stored once. */
async function store(
  { database, objects, clock }: Service,
  { id, text, image }: Draft,
  requireSender: () => ParticipantRow,
): Promise<void> {
  // Writing the object is asynchronous and the transaction below is not, so the image has to be
  // stored first.
  const imageName = image && (await objects.write(image.bytes)).name;
  try {
    const isNew = database.write(() => {
      // Checked in the same transaction as the insert, so no message gets into a meeting whose
      // chat was deleted during the upload.
      const { id: senderId, link, name } = requireSender();
      const known = database.get<{ senderId: string }>(
        'SELECT senderId FROM meetingMessages WHERE link = ? AND id = ?',
        link,
        id,
      );
      if (known && known.senderId !== senderId) throw conflict('Не удалось отправить сообщение');
      // The first version stays, even if the text differs this time.
      if (known) return false;
      // The aggregate gives one row even for an empty chat, where coalesce turns the missing
      // maximum into 0 and the first sequence into 1.
      database.run(
        `INSERT INTO meetingMessages
           (link, sequence, id, senderId, senderName, createdAt, text, imageName, imageType, imageSize)
         SELECT ?1, coalesce(max(sequence), 0) + 1, ?2, ?3, ?4, ?5, ?6, ?7, ?8, ?9
         FROM meetingMessages WHERE link = ?1`,
        link,
        id,
        senderId,
        name,
        clock(),
        text,
        imageName,
        image?.type ?? null,
        image?.bytes.length ?? 0,
      );
      return true;
    });
    // The repeated request uploaded its own copy, while the stored row still names the first one.
    if (!isNew && imageName) await objects.remove(imageName);
  } catch (error) {
    // No row refers to the object when the transaction fails, for example because the sender has
    // left.
    if (imageName) await objects.remove(imageName);
    throw error;
  }
}
