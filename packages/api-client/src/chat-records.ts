import type { LinkPreview } from '@nadri/shared/e2ee/link-preview';
import type { Attachment } from './attachment-upload';

export type ChatCryptoMode = 'legacy_plain' | 'e2ee_enrolling' | 'e2ee_required';
export type ChatRole = 'owner' | 'admin' | 'member';
export type ContentFormat = 'plain' | 'markdown';
export type DeliveryStatus = 'sent' | 'delivered' | 'read';

export interface LastSeen {
  kind: 'unavailable' | 'recent' | 'long_ago' | 'exact';
  at?: string | null;
}

export interface ChatNotificationFields {
  mutedUntil: string | null;
  muteIndefinitely: boolean;
  /** Whether a mute is in force now. */
  muted: boolean;
}

/** One entry of the chat list. */
export interface Chat extends ChatNotificationFields {
  id: string;
  type: 'direct' | 'group';
  title: string;
  avatarUrl: string | null;
  searchAliases?: string[];
  /** The partner of a direct chat. */
  directUserId?: string;
  directUserLastSeen?: LastSeen | null;
  canAddToGroup?: boolean;
  cryptoMode?: ChatCryptoMode;
  /** Null for protected chats: the service cannot read them. */
  lastMessagePreview: string | null;
  lastMessageAt: string | null;
  unreadCount: number;
  pinnedAt: string | null;
  scrollPinnedAt: string | null;
}

export interface ChatParticipant {
  userId: string;
  username: string | null;
  displayName: string;
  avatarUrl: string | null;
  role: ChatRole;
}

/** One chat as its own request returns it. */
export interface ChatDetails extends Chat {
  participants: ChatParticipant[];
  currentUserRole: ChatRole;
  ownerId: string | null;
  canInitiateEnrollment?: boolean;
  /** Set for the chat behind a community's text channel. */
  communityChannel?: { communityId: string; id: string };
}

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

export interface Reaction {
  emoji: string;
  count: number;
  me: boolean;
  users: { id: string; displayName: string; avatarUrl: string | null }[];
}

export interface ReplyQuote {
  id: string;
  senderId: string;
  senderDisplayName?: string;
  text: string | null;
  isDeleted: boolean;
  attachment?: Pick<Attachment, 'id' | 'originalName' | 'mimeType' | 'type' | 'url' | 'missingAt'>;
}

export type CallStatus =
  | 'completed'
  | 'cancelled'
  | 'declined'
  | 'busy'
  | 'missed'
  | 'unanswered'
  | 'interrupted'
  | 'disconnected'
  | 'connection_failed'
  | 'failed';

export interface CallRecord {
  id: string;
  chatId: string;
  callerId: string;
  calleeId: string;
  status: CallStatus;
  startedAt: string;
  endedAt: string | null;
  /** Whole seconds. */
  duration?: number;
  mediaConnected: boolean;
  connectedAt?: string;
}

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

export interface MessageSearchPage extends Page {
  results: {
    messageId: string;
    fragment: string;
    author: { id: string; displayName: string };
    createdAt: string;
  }[];
}

export type SharedContentCategory = 'photos' | 'videos' | 'audio' | 'files' | 'links';

interface SharedContentOrigin {
  messageId: string;
  authorId: string;
  authorDisplayName: string;
  createdAt: string;
}

export type SharedContentItem = SharedContentOrigin &
  (Attachment | { id: string; url: string; domain: string });

export interface SharedContentPage {
  items: SharedContentItem[];
  nextCursor?: string | null;
  hasMore: boolean;
}

export interface PinnedMessage {
  messageId: string;
  pinnedByUserId: string;
  pinnedAt: string;
  createdAt: string;
  text: string | null;
  senderId: string;
  senderDisplayName: string;
  attachments: Attachment[];
  replyQuote: ReplyQuote | null;
}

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

export interface ConversationRequest {
  id: string;
  direction: 'incoming' | 'outgoing';
  status: 'pending' | 'accepted' | 'rejected';
  reason: string | null;
  createdAt: string;
  resolvedAt: string | null;
  senderUserId: string;
  recipientUserId: string;
  chatId: string;
  canAccept: boolean;
  canReject: boolean;
  canMessage: boolean;
  canSendRequest: boolean;
}

export interface ConversationRelationship {
  counterpartUserId: string;
  canMessage: boolean;
  canSendRequest: boolean;
  requests: ConversationRequest[];
}

export type { LinkPreview };
