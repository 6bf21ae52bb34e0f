import type { AttachmentEnvelope } from './attachment-envelope';
import type { LinkPreview } from './link-preview';
import type { InvitePreview } from './nadri-link-preview';

export type ContentFormat = 'plain' | 'markdown';

/** What a message quotes; the quote record is stored as the sender built it. */
export interface ReplyReference {
  messageId: string;
  quote: { id: string; [field: string]: unknown };
}

export interface ForwardReference {
  snapshot: { textSource: string; [field: string]: unknown };
  attribution: unknown;
}

/**
 * Decrypted body of an event of a protected chat. Unknown fields are kept, and are included when events are compared.
 */
export interface ApplicationPayload {
  contentVersion: number;
  kind: string;
  clientEventId: string;
  messageId: string;
  /** Absent in the older form of message payloads; recording adds it. */
  chatId?: string;
  senderUserId?: string;
  textSource?: string;
  contentFormat?: ContentFormat;
  attachments?: AttachmentEnvelope[];
  mentions?: unknown[];
  reply?: ReplyReference | null;
  forward?: ForwardReference | null;
  linkPreviewDisabled?: boolean;
  linkPreview?: LinkPreview | null;
  nadriLinkPreview?: InvitePreview | null;
  targetMessageId?: string | null;
  targetSequence?: number | null;
  /** The action requires moderator rights, which the service has checked. */
  moderation?: boolean;
  emoji?: string;
  operation?: 'toggle' | 'remove';
  [field: string]: unknown;
}

/** One recorded event; never changed afterwards. */
export interface ApplicationEvent {
  payload: ApplicationPayload;
  senderDeviceId: string;
  senderUserId: string;
  /** The event's number in the chat, assigned by the service. */
  sequence: number;
  createdAt: string;
}

/** The unencrypted fields that the service publishes with an encrypted event. */
export interface ApplicationRouting {
  applicationKind?: string | null;
  messageId?: string | null;
  targetMessageId?: string | null;
  targetSequence?: number | null;
  moderation?: boolean;
}

export interface HistoryMessage {
  messageId: string;
  textSource: string;
  contentFormat: ContentFormat;
  senderDeviceId: string;
  /** Absent only in older rows whose owner isn't known yet. */
  senderUserId?: string;
  sequence: number;
  createdAt: string;
  attachments?: AttachmentEnvelope[];
  mentions?: unknown[];
  reply?: ReplyReference | null;
  forward?: ForwardReference | null;
  linkPreviewDisabled?: boolean;
  linkPreview?: LinkPreview;
  nadriLinkPreview?: InvitePreview;
  /** Earlier texts, oldest first, each with the sequence of the edit that replaced it. */
  edits?: { textSource: string; contentFormat: ContentFormat; sequence: number }[];
  editedAt?: string;
  /** Account ids by emoji. */
  reactionUsers?: Record<string, string[]>;
  pinned?: { userId: string; createdAt: string };
  deletedAt?: string;
}

/** The histories in an account's protected record, each map by chat id. */
export interface HistoryRecord {
  applicationEventsByChat?: Record<string, ApplicationEvent[]>;
  historyBaseByChat?: Record<string, HistoryMessage[]>;
  historyByChat?: Record<string, HistoryMessage[]>;
}
