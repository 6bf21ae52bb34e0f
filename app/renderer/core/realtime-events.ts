import type { MessageRecord } from '@nadri/api-client';
import { callRecord } from '@nadri/api-client/chat-records';
import {
  amount,
  anything,
  flag,
  id,
  listIn,
  listOf,
  optional,
  or,
  type Read,
  type Reader,
  record,
  string,
  text,
  textOrNull,
  time,
} from '@nadri/api-client/reading';
import type { CallResult } from '@nadri/shared/calls/call-record';
import type { TelemetryTraceSnapshot } from './connection-trace';

const inChat = { chatId: id };
const ofMessage = { ...inChat, messageId: id };
const ofChat = record(inChat);
const ofPerson = record({ userId: id });
const ofCommunity = record({ communityId: id });
const ofCall = { callId: id };
const typing = record({ ...inChat, userId: id });
const aboutMessage = record(ofMessage);

export type NewMessageEvent = Omit<MessageRecord, 'id'> & {
  messageId: string;
  chatId: string;
  /** Only for messages of community channels. */
  communityId?: string;
};

export type MessageUpdatedEvent = Read<typeof aboutMessage> &
  Pick<MessageRecord, 'text' | 'contentFormat' | 'linkPreviewDisabled' | 'mentions'> & { editedAt: string };

const mention = record({
  ...ofMessage,
  senderId: text,
  senderDisplayName: text,
  communityName: optional(string),
  channelName: optional(string),
  text,
});
export interface MentionEvent extends Read<typeof mention> {}

const voiceParticipant = record({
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
});
export interface VoiceParticipant extends Read<typeof voiceParticipant> {}

/** Who is in a voice channel; an empty list means that the channel emptied. */
const voicePresence = record({
  channelId: id,
  communityId: text,
  participants: listIn(voiceParticipant),
});
export interface VoiceChannelPresence extends Read<typeof voicePresence> {}

/** The user's own place in a voice channel. */
export const voiceConnection = record({
  channelId: id,
  communityId: id,
  channelName: text,
  communityName: text,
  serverMuted: flag,
});
export interface VoiceConnection extends Read<typeof voiceConnection> {}

export const voiceSnapshot = record({
  channels: listIn(voicePresence),
  current: optional(record({ channelId: id })),
  /** Voice sessions of this user under other sign-ins. */
  otherVoiceSessionIds: optional(listOf(id)),
});
export interface VoicePresenceSnapshot extends Read<typeof voiceSnapshot> {}

const voiceCommand = record({ type: text, channelId: id, requestId: id });
export interface VoiceModerationCommand extends Read<typeof voiceCommand> {}

const incomingCall = record({
  ...ofCall,
  ...inChat,
  peerUserId: id,
  peerDisplayName: text,
  peerAvatarUrl: textOrNull,
  trace: anything as Reader<TelemetryTraceSnapshot | undefined>,
});
export interface IncomingCallEvent extends Read<typeof incomingCall> {}

export interface CallSignal {
  description?: { type: string; sdp?: string };
  candidate?: { candidate?: string; sdpMid?: string | null; sdpMLineIndex?: number | null };
}

const endedCall = record({
  ...ofCall,
  /** The call went on elsewhere: nothing is shown of its end. */
  dismissed: optional(flag),
  reason: text,
  result: optional(id as Reader<CallResult>),
  mediaConnected: optional(flag),
  connectedAt: optional(string),
});
export interface CallEndedEvent extends Read<typeof endedCall> {}

/**
 * The service's events that are handed on, each under its own name; one that can't be read is dropped. Messages and
 * signals are read where they are used.
 */
export const FORWARDED_EVENTS = {
  pong: anything,
  'presence:me': anything,
  'presence:list': anything,
  'presence:user_online': ofPerson,
  'presence:user_offline': ofPerson,
  'typing:start': typing,
  'typing:stop': typing,
  'message:new': aboutMessage as Reader<NewMessageEvent>,
  /** A protected chat has a new encrypted event. */
  'mls:event': record({ ...inChat, sequence: amount }),
  /** A new device asks for the encrypted history. */
  'crypto:device-transfer': anything,
  'mention:new': mention,
  'message:delivered': record({ ...inChat, messageIds: listIn(id) }),
  'chat:read': record({ ...inChat, userId: id, lastReadAt: time }),
  'draft:changed': ofChat,
  'chat:updated': ofChat,
  'chat:removed': ofChat,
  'message:updated': aboutMessage as Reader<MessageUpdatedEvent>,
  'message:deleted': aboutMessage,
  'reaction:added': aboutMessage,
  'reaction:removed': aboutMessage,
  'message:pinned': aboutMessage,
  'message:unpinned': aboutMessage,

  'community:updated': ofCommunity,
  'community:removed': ofCommunity,
  'community:deleted': ofCommunity,
  'community:notification-settings:updated': record({ communityId: id, channelId: optional(id) }),

  'voice:snapshot': voiceSnapshot,
  'voice:participants': voicePresence,
  'voice:connected': anything,
  'voice:disconnected': record({ reason: or(id, ''), voiceSessionId: text }),
  'voice:moderation:state': record({ serverMuted: flag }),
  'voice:moderation:command': voiceCommand,
  'voice:moderation:error': record({ error: text }),

  'call:started': record({ ...ofCall, requestId: id }),
  'call:incoming': incomingCall,
  'call:accepted': record(ofCall),
  'call:signal': record(ofCall) as Reader<{ callId: string } & CallSignal>,
  'call:media-confirmed': record({ ...ofCall, connectedAt: text }),
  'call:ended': endedCall,
  'call:failed': record({
    requestId: id,
    reason: or(id, 'invalid_request') as Reader<
      'busy' | 'self_call' | 'privacy' | 'forbidden' | 'invalid_request'
    >,
  }),
  'call:history_updated': callRecord,
};

type ForwardedEvents = {
  [Name in keyof typeof FORWARDED_EVENTS]: Read<(typeof FORWARDED_EVENTS)[Name]>;
};

/** What the realtime client tells its listeners. */
export interface RealtimeEvents extends ForwardedEvents {
  connect: undefined;
  'realtime:ready': unknown;
  'auth:error': unknown;
  connect_error: { message: string };
  /** The service refused the connection, so the client stops trying by itself. */
  'realtime:refused': undefined;
  disconnect: { reason: string };
  /** The page is about to leave by itself; what is sent now still arrives. */
  closing: undefined;
}

export type RealtimeEventName = keyof RealtimeEvents;

export type RealtimeListener<Name extends RealtimeEventName> = (payload: RealtimeEvents[Name]) => void;
