import type { CallRecord } from '@nadri/shared/calls/call-record';
import type { LinkPreview } from '@nadri/shared/e2ee/link-preview';
import type { Attachment } from './attachment-upload';
import {
  amount,
  boolean,
  flag,
  id,
  listIn,
  listOf,
  number,
  oneOf,
  optional,
  or,
  partial,
  type Read,
  type Reader,
  record,
  string,
  text,
  textOrNull,
  time,
  timeOrNull,
  USELESS,
  validTime,
} from './reading';
import { person } from './user-records';

/* What the service says of chats, as the pages may show it. */

const knownMode = or(oneOf('legacy_plain', 'e2ee_required'), 'e2ee_enrolling');
export type ChatCryptoMode = Read<typeof knownMode>;

/** A newer mode must not count as plain. */
export const chatMode: Reader<ChatCryptoMode> = (value) =>
  typeof value === 'string' ? knownMode(value) : USELESS;

export const lastSeen = record({
  kind: or(oneOf('recent', 'long_ago', 'exact'), 'unavailable'),
  at: optional(timeOrNull),
});
export interface LastSeen extends Read<typeof lastSeen> {}

export const muteFields = {
  mutedUntil: timeOrNull,
  muteIndefinitely: flag,
  /** Whether a mute is in force now. */
  muted: flag,
};
const mute = record(muteFields);
export interface MuteFields extends Read<typeof mute> {}

const listedChat = {
  id,
  type: or(oneOf('direct'), 'group'),
  title: text,
  avatarUrl: textOrNull,
  searchAliases: optional(listOf(id)),
  /** The partner of a direct chat. */
  directUserId: optional(id),
  directUserLastSeen: optional(or(lastSeen, null)),
  /** Only false forbids it. */
  canAddToGroup: optional(boolean),
  cryptoMode: optional(chatMode),
  /** Null for protected chats: the service cannot read them. */
  lastMessagePreview: textOrNull,
  lastMessageAt: timeOrNull,
  unreadCount: amount,
  pinnedAt: timeOrNull,
  scrollPinnedAt: timeOrNull,
  ...muteFields,
};

/** One entry of the chat list. */
export const chat = record(listedChat);
export interface Chat extends Read<typeof chat> {}

/** What the service made of a change to a chat's entry; the page knows the rest itself. */
export const changedEntry = or(
  record(partial({ pinnedAt: timeOrNull, scrollPinnedAt: timeOrNull, ...muteFields })),
  {},
);

const chatRole = or(oneOf('owner', 'admin'), 'member');
export type ChatRole = Read<typeof chatRole>;

const participant = record({
  userId: id,
  username: textOrNull,
  displayName: text,
  avatarUrl: textOrNull,
  role: chatRole,
});
export interface ChatParticipant extends Read<typeof participant> {}

/** One chat as its own request returns it. */
export const chatDetails = record({
  ...listedChat,
  participants: listIn(participant),
  currentUserRole: chatRole,
  ownerId: textOrNull,
  canInitiateEnrollment: optional(flag),
  /** Set for the chat behind a community's text channel. */
  communityChannel: optional(record({ communityId: id, id })),
});
export interface ChatDetails extends Read<typeof chatDetails> {}

// Messages. `content/plain-messages.ts` of the pages reads them.

export type ContentFormat = 'plain' | 'markdown';
export type DeliveryStatus = 'sent' | 'delivered' | 'read';

export interface Mention {
  type: 'user' | 'role' | 'channel' | 'everyone' | 'here' | 'all';
  userId?: string;
  username?: string;
  roleId?: string;
  channelId?: string;
  start: number;
  length: number;
  displayText?: string;
  sourceText?: string;
}

const reaction = record({ emoji: id, count: amount, me: flag, users: listIn(record(person)) });
export const reactions = listIn(reaction);
export interface Reaction extends Read<typeof reaction> {}

export const linkPreview: Reader<LinkPreview> = record({
  url: id,
  domain: text,
  title: optional(string),
  description: optional(string),
  siteName: optional(string),
  imageUrl: optional(string),
});
export type { LinkPreview };

export interface ReplyQuote {
  id: string;
  senderId: string;
  senderDisplayName?: string;
  text: string | null;
  isDeleted: boolean;
  attachment?: Pick<Attachment, 'id' | 'originalName' | 'mimeType' | 'type' | 'url' | 'missingAt'>;
}

export const callRecord: Reader<CallRecord> = record({
  id,
  chatId: id,
  callerId: id,
  calleeId: id,
  status: id,
  startedAt: validTime,
  endedAt: timeOrNull,
  duration: optional(number),
  mediaConnected: flag,
  connectedAt: optional(validTime),
});
export type { CallRecord };

/** A row of a message page: a message, or an ended call. */
export interface MessageRecord {
  id: string;
  /** Only for the sender: the id under which the sending client knows the message. */
  clientMessageId?: string;
  senderId: string;
  senderDisplayName: string;
  senderAvatarUrl: string | null;
  text: string | null;
  contentFormat?: ContentFormat;
  linkPreviewDisabled?: boolean;
  createdAt: string;
  editedAt?: string | null;
  deliveryStatus?: DeliveryStatus;
  isDeleted?: boolean;
  forwardedFrom?: { senderId: string; senderDisplayName: string } | null;
  replyQuote?: ReplyQuote | null;
  reactions?: Reaction[];
  attachments?: Attachment[];
  mentions?: Mention[];
  eventType?: 'call';
  call?: CallRecord;
}

export interface Page {
  nextCursor: string | null;
  hasMore: boolean;
}

/** Newest first. */
export interface MessagePage extends Page {
  messages: MessageRecord[];
}

export const searchPage = record({
  results: listOf(
    record({
      messageId: id,
      fragment: text,
      author: record({ id: text, displayName: text }),
      createdAt: time,
    }),
  ),
  nextCursor: textOrNull,
  hasMore: flag,
});
export interface MessageSearchPage extends Read<typeof searchPage> {}

/** Names one state of a chat's draft slot. */
export interface DraftVersion {
  revision: number;
  mutationId: string;
}

export interface DraftState<Value = unknown> extends DraftVersion {
  chatId?: string;
  value: Value | null;
}

export interface DraftChange<Value = unknown> {
  baseRevision: number;
  mutationId: string;
  value: Value | null;
}

// Whether somebody may write to somebody

const requestState = {
  id,
  /** "pending", "rejected", or what else the service has done with it. */
  status: text,
  resolvedAt: timeOrNull,
};

/** What the list of all requests says of each. */
export const listedRequest = record(requestState);
export interface ListedRequest extends Read<typeof listedRequest> {}

export const conversationRequest = record({
  ...requestState,
  direction: oneOf('incoming', 'outgoing'),
  reason: textOrNull,
  createdAt: time,
  senderUserId: id,
  recipientUserId: id,
  chatId: text,
  canAccept: flag,
  canReject: flag,
  canMessage: flag,
  canSendRequest: flag,
});
export interface ConversationRequest extends Read<typeof conversationRequest> {}

export const relationship = record({
  counterpartUserId: id,
  canMessage: flag,
  canSendRequest: flag,
  requests: listIn(conversationRequest),
});
export interface ConversationRelationship extends Read<typeof relationship> {}
