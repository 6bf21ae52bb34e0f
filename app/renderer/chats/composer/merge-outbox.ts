/*
 * Turns queued outbox items into message rows and appends those that the message list doesn't show
 * yet. The merge compares ids from both sides, and a cache keyed by the item gives the same item
 * the same row on a later call.
 */
import type { ReplyQuote } from '@nadri/api-client';
import type { Message } from '../../content/message';
import type { QueuedItem } from './outbox-delivery-queue';

/** Adds the outbox messages that the list doesn't contain yet; without any it returns the same list. */
export function mergeOutboxIntoMessages(
  messages: readonly Message[],
  items: readonly QueuedItem[],
  userId: string,
): readonly Message[] {
  if (items.length === 0) return messages;
  const known = new Set(
    messages.flatMap(({ id, serverId, clientMessageId }) => [id, serverId, clientMessageId]),
  );
  // An item c1 is dropped once a message has clientMessageId c1. The server id is tested for
  // presence first, since messages without a serverId put undefined into the set.
  const missing = items.filter(
    ({ id, serverMessageId }) => !known.has(id) && !(serverMessageId && known.has(serverMessageId)),
  );
  if (missing.length === 0) return messages;
  return [...messages, ...missing.map((item) => outboxMessage(item, userId))];
}

const rows = new WeakMap<QueuedItem, Message>();

/** The same object for the same item, so that its row doesn't render again. */
function outboxMessage(item: QueuedItem, senderId: string): Message {
  // A cached row ignores later changes inside the item, so a changed item has to be a new object.
  const known = rows.get(item);
  if (known) return known;
  const { id, serverMessageId, state, error = '', failureCode, durable, messageData } = item;
  const message: Message = {
    id: serverMessageId ?? id,
    clientMessageId: id,
    senderId,
    text: item.text,
    contentFormat: item.contentFormat,
    createdAt: item.createdAt,
    linkPreviewDisabled: messageData?.linkPreviewDisabled ?? false,
    replyQuote: (messageData?.reply?.quote as ReplyQuote | undefined) ?? null,
    mentions: (messageData?.mentions as Message['mentions']) ?? [],
    ...(state === 'accepted' && { status: 'sent' }),
    outbox: { id, state, error, durable, ...(failureCode && { failureCode }) },
  };
  rows.set(item, message);
  return message;
}
