import type { CallRecord, CallStatus, ContentFormat, MessageRecord } from '@nadri/api-client';
import type { TelemetryTraceSnapshot } from './connection-trace';

export interface VoiceParticipant {
  userId: string;
  displayName: string;
  avatarUrl: string | null;
  muted: boolean;
  deafened: boolean;
  serverMuted: boolean;
  reconnecting: boolean;
  screenShareActive: boolean;
  roleName?: string;
  roleColor?: string;
}

/** Who is in a voice channel; an empty list means that the channel emptied. */
export interface VoiceChannelPresence {
  channelId: string;
  communityId: string;
  participants: VoiceParticipant[];
}

export interface VoicePresenceSnapshot {
  channels: VoiceChannelPresence[];
  current?: { channelId: string };
  /** Voice sessions of this user under other sign-ins. */
  otherVoiceSessionIds?: string[];
}

export type NewMessageEvent = Omit<MessageRecord, 'id'> & {
  messageId: string;
  chatId: string;
  /** Only for messages of community channels. */
  communityId?: string;
};

interface ChatEvent {
  chatId: string;
}

interface MessageEvent extends ChatEvent {
  messageId: string;
}

export interface MessageUpdatedEvent extends MessageEvent {
  text: string | null;
  contentFormat?: ContentFormat;
  linkPreviewDisabled?: boolean;
  editedAt: string;
  mentions?: MessageRecord['mentions'];
}

export interface MentionEvent extends MessageEvent {
  senderId: string;
  senderDisplayName: string;
  communityName?: string;
  channelName?: string;
  text: string;
}

export interface IncomingCallEvent {
  callId: string;
  chatId: string;
  peerUserId: string;
  peerDisplayName: string;
  peerAvatarUrl: string | null;
  trace?: TelemetryTraceSnapshot;
}

export interface CallSignal {
  description?: { type: string; sdp?: string };
  candidate?: { candidate?: string; sdpMid?: string | null; sdpMLineIndex?: number | null };
}

export interface CallEndedEvent {
  callId: string;
  /** The call went on elsewhere: nothing is shown of its end. */
  dismissed?: boolean;
  reason: string;
  result?: CallStatus;
  mediaConnected?: boolean;
  connectedAt?: string;
}

export interface VoiceModerationCommand {
  type: string;
  channelId: string;
  requestId: string;
}

/** What the realtime client hands on to its listeners, each under the service's own name. */
export interface RealtimeEvents {
  connect: undefined;
  'realtime:ready': unknown;
  'auth:error': unknown;
  connect_error: { message: string };
  /** The service refused the connection, so the client stops trying by itself. */
  'realtime:refused': undefined;
  disconnect: { reason: string };
  /** The page is about to leave by itself; what is sent now still arrives. */
  closing: undefined;
  pong: unknown;

  'presence:me': unknown;
  'presence:list': unknown;
  'presence:user_online': { userId: string };
  'presence:user_offline': { userId: string };
  'typing:start': ChatEvent & { userId: string };
  'typing:stop': ChatEvent & { userId: string };
  'message:new': NewMessageEvent;
  /** A protected chat has a new encrypted event. */
  'mls:event': ChatEvent & { sequence: number };
  /** A new device asks for the encrypted history. */
  'crypto:device-transfer': unknown;
  'mention:new': MentionEvent;
  'message:delivered': ChatEvent & { messageIds: string[] };
  'chat:read': ChatEvent & { userId: string; lastReadAt: string };
  'draft:changed': ChatEvent;
  'chat:updated': ChatEvent;
  'chat:removed': ChatEvent;
  'message:updated': MessageUpdatedEvent;
  'message:deleted': MessageEvent;
  'reaction:added': MessageEvent;
  'reaction:removed': MessageEvent;
  'message:pinned': MessageEvent;
  'message:unpinned': MessageEvent;

  'community:updated': { communityId: string };
  'community:removed': { communityId: string };
  'community:deleted': { communityId: string };
  'community:notification-settings:updated': { communityId: string; channelId?: string };

  'voice:snapshot': VoicePresenceSnapshot;
  'voice:participants': VoiceChannelPresence;
  'voice:connected': unknown;
  'voice:disconnected': { reason: string; voiceSessionId: string };
  'voice:moderation:state': { serverMuted: boolean };
  'voice:moderation:command': VoiceModerationCommand;
  'voice:moderation:error': { error: string };

  'call:started': { requestId: string; callId: string };
  'call:incoming': IncomingCallEvent;
  'call:accepted': { callId: string };
  'call:signal': { callId: string } & CallSignal;
  'call:media-confirmed': { callId: string; connectedAt: string };
  'call:ended': CallEndedEvent;
  'call:failed': {
    requestId: string;
    reason: 'busy' | 'self_call' | 'privacy' | 'forbidden' | 'invalid_request';
  };
  'call:history_updated': CallRecord;
}

export type RealtimeEventName = keyof RealtimeEvents;

export type RealtimeListener<Name extends RealtimeEventName> = (payload: RealtimeEvents[Name]) => void;

/** The service's events that are handed on just as they come. */
export const FORWARDED_EVENTS = [
  'pong',
  'presence:me',
  'presence:list',
  'presence:user_online',
  'presence:user_offline',
  'typing:start',
  'typing:stop',
  'message:new',
  'mls:event',
  'crypto:device-transfer',
  'mention:new',
  'message:delivered',
  'chat:read',
  'draft:changed',
  'chat:updated',
  'message:updated',
  'message:deleted',
  'reaction:added',
  'reaction:removed',
  'message:pinned',
  'message:unpinned',
  'community:updated',
  'community:removed',
  'community:deleted',
  'community:notification-settings:updated',
  'voice:snapshot',
  'voice:participants',
  'voice:connected',
  'voice:disconnected',
  'voice:moderation:state',
  'voice:moderation:command',
  'voice:moderation:error',
  'call:started',
  'call:incoming',
  'call:accepted',
  'call:signal',
  'call:media-confirmed',
  'call:ended',
  'call:failed',
  'call:history_updated',
] as const satisfies RealtimeEventName[];
