/*
 * Turns untyped response values into the messages, pins and shared items that the renderer shows.
 * readPlainMessage insists on a few fields and replaces unfit values elsewhere with defaults,
 * while pins and shared pages are described with the field readers of the api client. These routes
 * take their files from readAttachments, which drops an unusable entry and keeps its neighbours.
 * callMessage needs no such checks, because it starts from a call that is already typed.
 */
import type { Attachment, CallRecord, DeliveryStatus, Mention } from '@nadri/api-client';
import { callRecord, reactions } from '@nadri/api-client/chat-records';
import {
  flag,
  id,
  listOf,
  or,
  type Read,
  type Reader,
  record,
  string,
  text,
  textOrNull,
  time,
  USELESS,
} from '@nadri/api-client/reading';
import { isPlainRecord } from '@nadri/shared/values';
import type { SharedContentItem } from './local-content';
import type { Message } from './message';
import { readForward, readMentions, readReplyQuote } from './peer-records';
import type { MessageAttachment } from './register-encrypted-attachment';

/*
 * Reads messages of plain chats from the service's responses. An invalid one is left out, so that the others are
 * still shown.
 */

const DELIVERY_STATUSES: readonly unknown[] = ['sent', 'delivered', 'read'] satisfies DeliveryStatus[];
/**
 * The literal types let find in readAttachments return one of these types without a cast.
 */
const ATTACHMENT_TYPES = ['image', 'video', 'audio', 'voice', 'file'] as const;

const textOr = <Fallback>(value: unknown, fallback: Fallback): string | Fallback =>
  typeof value === 'string' ? value : fallback;

/**
 * Accepts whatever Date.parse understands, and the string is passed on as it came, not normalized.
 */
const isTime = (value: unknown): value is string =>
  typeof value === 'string' && !Number.isNaN(Date.parse(value));

/** Null for an invalid message. `id` is given for events that name this field differently. */
export function readPlainMessage(
  value: unknown,
  id = isPlainRecord(value) ? value['id'] : null,
): Message | null {
  // An id given as an argument counts even if the value has none of its own.
  if (!isPlainRecord(value) || typeof id !== 'string' || typeof value['senderId'] !== 'string') return null;
  const { createdAt, editedAt, deliveryStatus, clientMessageId } = value;
  if (!isTime(createdAt)) return null;
  // Only a literal true counts. The text and files of a deleted message are then withheld below,
  // even if the response still carries them.
  const isDeleted = value['isDeleted'] === true;
  // A call row without a readable record would have nothing to show, so the whole message is
  // dropped. In messages of other types a call field is ignored.
  const call = value['eventType'] === 'call' ? or(callRecord, null)(value['call']) : null;
  if (value['eventType'] === 'call' && !call) return null;
  return {
    id,
    ...(typeof clientMessageId === 'string' && { clientMessageId }),
    senderId: value['senderId'],
    senderDisplayName: textOr(value['senderDisplayName'], undefined),
    senderAvatarUrl: textOr(value['senderAvatarUrl'], null),
    text: isDeleted ? null : textOr(value['text'], null),
    contentFormat: value['contentFormat'] === 'markdown' ? 'markdown' : 'plain',
    createdAt,
    editedAt: textOr(editedAt, null),
    status: DELIVERY_STATUSES.includes(deliveryStatus) ? (deliveryStatus as DeliveryStatus) : 'sent',
    isEdited: typeof editedAt === 'string',
    isDeleted,
    linkPreviewDisabled: value['linkPreviewDisabled'] === true,
    forwardedFrom: readForward(value['forwardedFrom']),
    replyQuote: readReplyQuote(value['replyQuote']),
    reactions: reactions(value['reactions']),
    attachments: isDeleted ? [] : readAttachments(value['attachments']),
    mentions: readMentions(value['mentions']) satisfies Mention[],
    ...(call && { eventType: 'call', call }),
  };
}

/** Turns a page, which has the newest message first, into the oldest first. */
export function readMessagePage(messages: unknown): Message[] {
  // Unlike a bad entry, a missing list is an error: an empty page would look like a chat without
  // messages.
  if (!Array.isArray(messages)) throw new Error('The response has no list of messages');
  // A null becomes an empty list, which flatMap removes: [m3, invalid, m1] ends as [m1, m3]. The
  // reversal works on the new array, so the response keeps its order.
  return messages.flatMap((one) => readPlainMessage(one) ?? []).reverse();
}

/**
 * readAttachments gives a list for any input, so unusable files do not cost the pin itself.
 */
export const pinnedMessage = record({
  messageId: id,
  pinnedByUserId: text,
  pinnedAt: time,
  createdAt: time,
  text: textOrNull,
  senderId: text,
  senderDisplayName: text,
  attachments: readAttachments,
  replyQuote: readReplyQuote,
});
/**
 * Follows the reader above. ProtectedMessages.pins builds the same shape by hand, so a field added
 * to the reader must be supplied there too.
 */
export interface PinnedMessage extends Read<typeof pinnedMessage> {}

const sharedFrom = { messageId: id, authorId: text, authorDisplayName: text, createdAt: time };
const sharedLink = record({ ...sharedFrom, id, url: id, domain: string });

/**
 * The fields of the message and of its file lie side by side in one object, so the same value is
 * read twice, the second time as a list of one. If either reading fails, the item is useless.
 */
const sharedFile: Reader<SharedContentItem> = (value) => {
  const source = record(sharedFrom)(value);
  const [file] = readAttachments([value]);
  return source !== USELESS && file ? { ...source, ...file } : USELESS;
};

/**
 * The link must be tried first. A file needs little more than an id and a url, which a link has as
 * well, so in the other order links would be taken for files.
 */
export const sharedPage = record({
  items: listOf<SharedContentItem>((value) => or(sharedLink, null)(value) ?? sharedFile(value)),
  nextCursor: textOrNull,
  hasMore: flag,
});

/** An ended call as a row of its chat. */
export function callMessage(call: CallRecord): Message {
  const { id, callerId, startedAt } = call;
  return {
    id,
    senderId: callerId,
    text: null,
    contentFormat: 'plain',
    createdAt: startedAt,
    eventType: 'call',
    call,
  };
}

const TEXT_FIELDS: readonly (keyof Attachment)[] = [
  'title',
  'artist',
  'album',
  'coverUrl',
  'playbackUrl',
  'posterUrl',
  'processingStatus',
  'processingFailureKind',
  'missingAt',
];
const NUMBER_FIELDS: readonly (keyof Attachment)[] = ['width', 'height', 'duration'];

/**
 * Has to stay a function declaration: pinnedMessage refers to it while the module loads, before
 * this line is reached.
 */
function readAttachments(value: unknown): MessageAttachment[] {
  if (!Array.isArray(value)) return [];
  return value.flatMap((one: unknown): MessageAttachment[] => {
    if (!isPlainRecord(one) || typeof one['id'] !== 'string' || typeof one['url'] !== 'string') return [];
    const { id, url, size, type, waveform } = one;
    // A field of the wrong type is left out entirely, not set to undefined: with width '640' and
    // height 480, only the height is copied.
    const rest = [
      ...TEXT_FIELDS.filter((name) => typeof one[name] === 'string'),
      ...NUMBER_FIELDS.filter((name) => typeof one[name] === 'number'),
    ].map((name) => [name, one[name]]);
    // One level that is not a number discards the whole waveform.
    const isWaveform = Array.isArray(waveform) && waveform.every((level) => typeof level === 'number');
    return [
      {
        ...(Object.fromEntries(rest) as Partial<MessageAttachment>),
        id,
        url,
        fileName: textOr(one['fileName'], id),
        originalName: textOr(one['originalName'], ''),
        mimeType: textOr(one['mimeType'], 'application/octet-stream'),
        size: typeof size === 'number' ? size : 0,
        type: ATTACHMENT_TYPES.find((known) => known === type) ?? 'file',
        displayMode: one['displayMode'] === 'media' ? 'media' : 'file',
        ...(isWaveform && { waveform }),
      },
    ];
  });
}
