import type { ReplyQuote } from '@nadri/api-client';
import type { Message } from '../../../content/message';
import { isLeftBehind, type QueuedItem } from './outbox-delivery-queue';

/**
 * Adds the outbox messages that the list doesn't contain yet; without any it returns the same list. What is left behind
 * stays where it was written, and comes with the messages of that time if these are still to be loaded.
 */
export function mergeOutboxIntoMessages(
  messages: readonly Message[],
  items: readonly QueuedItem[],
  userId: string,
  hasMoreHistory = false,
): readonly Message[] {
  if (items.length === 0) return messages;
  const known = new Set(messages.flatMap(({ id, clientMessageId }) => [id, clientMessageId]));
  const missing = items.filter(
    ({ id, serverMessageId }) => !known.has(id) && !(serverMessageId && known.has(serverMessageId)),
  );
  if (missing.length === 0) return messages;
  const merged = [...messages];
  for (const item of missing) {
    const next = isLeftBehind(item) ? merged.findIndex(({ createdAt }) => createdAt > item.createdAt) : -1;
    if (next === 0 && hasMoreHistory) continue;
    merged.splice(next < 0 ? merged.length : next, 0, outboxMessage(item, userId));
  }
  return merged;
}

const rows = new WeakMap<QueuedItem, Message>();

/** The same object for the same item, so that its row doesn't render again. */
function outboxMessage(item: QueuedItem, senderId: string): Message {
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
