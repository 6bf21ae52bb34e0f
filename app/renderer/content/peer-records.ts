import type { Mention, ReplyQuote } from '@nadri/api-client';
import { isPlainRecord } from '@nadri/shared/values';

/*
 * What a protected message contains about other messages was written by its sender, whose application may have sent
 * anything. These functions accept only texts.
 */

const textOr = <Fallback>(value: unknown, fallback: Fallback): string | Fallback =>
  typeof value === 'string' ? value : fallback;

/** More than a person's or a file's name has. Laying out a hundred thousand letters can take minutes. */
const MAX_NAME_LENGTH = 300;

const nameOr = <Fallback>(value: unknown, fallback: Fallback): string | Fallback =>
  typeof value === 'string' ? value.slice(0, MAX_NAME_LENGTH) : fallback;

/** Null for an invalid quote. */
export function readReplyQuote(value: unknown): ReplyQuote | null {
  if (!isPlainRecord(value) || typeof value['id'] !== 'string') return null;
  const attachment = readQuotedAttachment(value['attachment']);
  return {
    id: value['id'],
    senderId: textOr(value['senderId'], ''),
    senderDisplayName: nameOr(value['senderDisplayName'], undefined),
    text: textOr(value['text'], null),
    isDeleted: value['isDeleted'] === true,
    ...(attachment && { attachment }),
  };
}

const ATTACHMENT_TYPES = ['image', 'video', 'audio', 'voice', 'file'] as const;

function readQuotedAttachment(value: unknown): ReplyQuote['attachment'] {
  if (!isPlainRecord(value) || typeof value['id'] !== 'string') return undefined;
  const { id, type } = value;
  return {
    id,
    originalName: nameOr(value['originalName'], ''),
    mimeType: textOr(value['mimeType'], ''),
    type: ATTACHMENT_TYPES.find((known) => known === type) ?? 'file',
    url: textOr(value['url'], ''),
    missingAt: textOr(value['missingAt'], null),
  };
}

/** From whom a message was forwarded; null if it doesn't say. */
export function readForward(value: unknown): { senderId: string; senderDisplayName: string } | null {
  if (!isPlainRecord(value) || typeof value['senderDisplayName'] !== 'string') return null;
  return {
    senderId: textOr(value['senderId'], ''),
    senderDisplayName: nameOr(value['senderDisplayName'], ''),
  };
}

const MENTION_TYPES: readonly unknown[] = ['user', 'role', 'channel', 'everyone', 'here', 'all'];

/** Drawing thousands takes seconds: further ones stay plain text. */
const MAX_MENTIONS = 500;

export function readMentions(value: unknown): Mention[] {
  if (!Array.isArray(value)) return [];
  return value.slice(0, MAX_MENTIONS).flatMap((one: unknown) => {
    if (!isPlainRecord(one) || !MENTION_TYPES.includes(one['type'])) return [];
    const { start, length } = one;
    if (typeof start !== 'number' || typeof length !== 'number') return [];
    const texts = ['userId', 'username', 'roleId', 'channelId', 'displayText', 'sourceText'].flatMap(
      (name) => (typeof one[name] === 'string' ? [[name, one[name]]] : []),
    );
    return [{ ...Object.fromEntries(texts), type: one['type'] as Mention['type'], start, length }];
  });
}
