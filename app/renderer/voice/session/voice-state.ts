/*
 * Supplies the voice state before any channel is entered, and the partial states that reset it.
 * The resets nest: what ends with a channel includes what ends with its media room. Fields that
 * neither names, such as `muted`, `deafened` and `participantAudio`, are kept through both.
 */
import type { VoiceAccess } from '@nadri/api-client';
import type { VoiceChannelState } from '../voice-channel';

export const initialState: VoiceChannelState = {
  status: 'idle',
  desired: { kind: 'idle' },
  serverParticipation: 'absent',
  mediaSession: 'absent',
  connection: null,
  muted: false,
  deafened: false,
  serverMuted: false,
  microphoneActivationMode: 'automatic',
  pttPressed: false,
  transmitting: false,
  isListener: false,
  gameModeAllowed: false,
  gameMode: false,
  participantAudio: {},
  technicallyMutedUserIds: [],
  cameraEnabled: false,
  screenShareEnabled: false,
  screenShareInfo: null,
  canPublishCamera: false,
  canPublishScreenShare: false,
  videoStreams: [],
  deviceWarning: null,
  error: null,
};

/** What belongs to a media room and ends with it. */
export const withoutMedia = {
  transmitting: false,
  technicallyMutedUserIds: [],
  cameraEnabled: false,
  screenShareEnabled: false,
  screenShareInfo: null,
  videoStreams: [],
  deviceWarning: null,
} satisfies Partial<VoiceChannelState>;

/** What belongs to a channel and ends when the user leaves it. */
export const withoutChannel = {
  ...withoutMedia,
  serverParticipation: 'absent',
  mediaSession: 'absent',
  connection: null,
  serverMuted: false,
  isListener: false,
  canPublishCamera: false,
  canPublishScreenShare: false,
} satisfies Partial<VoiceChannelState>;

/**
 * Missing values fall to different sides: without `canPublish` the user isn't a listener, but
 * camera and screen need an explicit true. An access with none of the three gives false for all.
 */
export const rightsOf = ({ canPublish, canPublishCamera, canPublishScreenShare }: VoiceAccess) => ({
  isListener: canPublish === false,
  canPublishCamera: canPublishCamera === true,
  canPublishScreenShare: canPublishScreenShare === true,
});
