import type { CallRecord, CallStatus, ContentFormat, MessageRecord } from '@nadri/api-client';
import {
  amount,
  anything,
  flag,
  id,
  listIn,
  listOf,
  optional,
  or,
  type Reader,
  record,
  string,
  text,
  textOrNull,
  time,
} from '@nadri/api-client/reading';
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

/** The user's own place in a voice channel. */
export interface VoiceConnection {
  channelId: string;
  communityId: string;
  channelName: string;
  communityName: string;
  serverMuted: boolean;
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

const inChat = { chatId: id };
const ofPerson = record({ userId: id });
const ofCommunity = record({ communityId: id });
const ofCall = { callId: id };
const typing = record({ ...inChat, userId: id });
/** The message itself is read where it is used. */
const ofMessage = record({ ...inChat, messageId: id }) as Reader<never>;

const voicePresence = record<VoiceChannelPresence>({
  channelId: id,
  communityId: text,
  participants: listIn(
    record<VoiceParticipant>({
      userId: id,
      displayName: text,
      avatarUrl: textOrNull,
      muted: flag,
      deafened: flag,
      serverMuted: flag,
      reconnecting: flag,
      screenShareActive: flag,
      roleName: optional(string),
      roleColor: optional(string),
    }),
  ),
});

export const voiceConnection = record<VoiceConnection>({
  channelId: id,
  communityId: id,
  channelName: text,
  communityName: text,
  serverMuted: flag,
});

export const voiceSnapshot = record<VoicePresenceSnapshot>({
  channels: listIn(voicePresence),
  current: optional(record({ channelId: id })),
  otherVoiceSessionIds: optional(listOf(id)),
});

/** The service's events that are handed on; one that can't be read is dropped. */
export const FORWARDED_EVENTS = {
  pong: anything,
  'presence:me': anything,
  'presence:list': anything,
  'presence:user_online': ofPerson,
  'presence:user_offline': ofPerson,
  'typing:start': typing,
  'typing:stop': typing,
  'message:new': ofMessage,
  'mls:event': record({ ...inChat, sequence: amount }),
  'crypto:device-transfer': anything,
  'mention:new': record<MentionEvent>({
    ...inChat,
    messageId: id,
    senderId: text,
    senderDisplayName: text,
    communityName: optional(string),
    channelName: optional(string),
    text,
  }),
  'message:delivered': record({ ...inChat, messageIds: listIn(id) }),
  'chat:read': record({ ...inChat, userId: id, lastReadAt: time }),
  'draft:changed': record(inChat),
  'chat:updated': record(inChat),
  'chat:removed': record(inChat),
  'message:updated': ofMessage,
  'message:deleted': ofMessage,
  'reaction:added': ofMessage,
  'reaction:removed': ofMessage,
  'message:pinned': ofMessage,
  'message:unpinned': ofMessage,
  'community:updated': ofCommunity,
  'community:removed': ofCommunity,
  'community:deleted': ofCommunity,
  'community:notification-settings:updated': record({ communityId: id, channelId: optional(id) }),
  'voice:snapshot': voiceSnapshot,
  'voice:participants': voicePresence,
  'voice:connected': anything,
  'voice:disconnected': record({ reason: or(id, ''), voiceSessionId: text }),
  'voice:moderation:state': record({ serverMuted: flag }),
  'voice:moderation:command': record<VoiceModerationCommand>({ type: text, channelId: id, requestId: id }),
  'voice:moderation:error': record({ error: text }),
  'call:started': record({ ...ofCall, requestId: id }),
  'call:incoming': record<IncomingCallEvent>({
    ...ofCall,
    ...inChat,
    peerUserId: id,
    peerDisplayName: text,
    peerAvatarUrl: textOrNull,
    trace: anything,
  }),
  'call:accepted': record(ofCall),
  'call:signal': record(ofCall),
  'call:media-confirmed': record({ ...ofCall, connectedAt: text }),
  'call:ended': record<CallEndedEvent>({
    ...ofCall,
    dismissed: optional(flag),
    reason: text,
    result: optional(id as Reader<CallStatus>),
    mediaConnected: optional(flag),
    connectedAt: optional(string),
  }),
  'call:failed': record({
    requestId: id,
    reason: or(id, 'invalid_request') as Reader<RealtimeEvents['call:failed']['reason']>,
  }),
  'call:history_updated': anything,
} satisfies { readonly [Name in RealtimeEventName]?: Reader<RealtimeEvents[Name]> };
