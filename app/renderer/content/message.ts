import type {
  CallRecord,
  ContentFormat,
  DeliveryStatus,
  Mention,
  Reaction,
  ReplyQuote,
} from '@nadri/api-client';
import type { SendFailureCode } from '@nadri/shared/chat/send-failure';
import type { LinkPreview } from '@nadri/shared/e2ee/link-preview';
import type { InvitePreview } from '@nadri/shared/e2ee/nadri-link-preview';
import type { MessageAttachment } from './register-encrypted-attachment';

/** The sending state of an own message, until a history contains it. */
export interface OutboxView {
  id: string;
  state: 'waiting' | 'error' | 'accepted';
  error: string;
  failureCode?: SendFailureCode;
  /** The text is stored on this device and survives a restart. */
  durable: boolean;
}

/**
 * One message as all views know it, whether it came from a page of a plain chat, a protected history, an event, or is
 * still on its way out. Values written by peers were checked when this record was made.
 */
export interface Message {
  id: string;
  clientMessageId?: string;
  senderId: string;
  senderDisplayName?: string;
  senderAvatarUrl?: string | null;
  /** Null for a deleted message. */
  text: string | null;
  contentFormat: ContentFormat;
  createdAt: string;
  editedAt?: string | null;
  status?: 'sending' | 'error' | DeliveryStatus;
  isEdited?: boolean;
  isDeleted?: boolean;
  linkPreviewDisabled?: boolean;
  linkPreview?: LinkPreview;
  nadriLinkPreview?: InvitePreview;
  forwardedFrom?: { senderId: string; senderDisplayName: string } | null;
  replyQuote?: ReplyQuote | null;
  reactions?: Reaction[];
  attachments?: MessageAttachment[];
  mentions?: Mention[];
  eventType?: 'call';
  call?: CallRecord;
  outbox?: OutboxView;
}

/** Identifies a message's row from its first appearance on, also after the service has given it an id. */
export function messageKey(message: Pick<Message, 'id' | 'clientMessageId' | 'outbox'>): string {
  return message.clientMessageId ?? message.outbox?.id ?? message.id;
}

/** Compares the fields, some of which are small records. */
export function isSameMessage(first: Message, second: Message): boolean {
  const names = new Set([...Object.keys(first), ...Object.keys(second)]) as Set<keyof Message>;
  return [...names].every(
    (name) =>
      first[name] === second[name] ||
      (typeof first[name] === 'object' && JSON.stringify(first[name]) === JSON.stringify(second[name])),
  );
}
