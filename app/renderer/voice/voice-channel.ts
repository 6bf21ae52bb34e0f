import type { MicrophoneActivationMode } from '@nadri/shared/input/keybindings';
import type { LocalVideoTrack, RemoteTrackPublication, RemoteVideoTrack } from 'livekit-client';
import type { StoreApi } from 'zustand/vanilla';
import type { VoiceConnection } from '../core/realtime-events';
import type { ScreenShareInfo, ScreenShareRequest } from './share-settings';

export const SHARE_IS_OVER = 'Трансляция уже завершена';

export interface ParticipantAudio {
  readonly volume: number;
  readonly muted: boolean;
}

/** One video of the stage. */
export interface VideoStream {
  /** That of the remote track, or "local:camera" or "local:screen". */
  readonly id: string;
  readonly userId: string;
  readonly source: 'camera' | 'screen';
  readonly track: LocalVideoTrack | RemoteVideoTrack;
  readonly local: boolean;
  readonly publication?: RemoteTrackPublication;
}

export interface VoiceChannelState {
  readonly status: 'idle' | 'connecting' | 'connected' | 'reconnecting' | 'disconnecting' | 'failed';
  readonly desired: { readonly kind: 'idle' } | { readonly kind: 'joined'; readonly channelId: string };
  readonly serverParticipation: 'absent' | 'joining' | 'present' | 'unknown';
  readonly mediaSession: 'absent' | 'connecting' | 'connected' | 'reconnecting' | 'failed';
  readonly connection: VoiceConnection | null;
  readonly muted: boolean;
  readonly deafened: boolean;
  readonly serverMuted: boolean;
  readonly microphoneActivationMode: MicrophoneActivationMode;
  readonly pttPressed: boolean;
  readonly transmitting: boolean;
  /** The user may only listen, by the rights in the channel. */
  readonly isListener: boolean;
  readonly gameModeAllowed: boolean;
  readonly gameMode: boolean;
  readonly participantAudio: Readonly<Record<string, ParticipantAudio>>;
  readonly technicallyMutedUserIds: readonly string[];
  readonly cameraEnabled: boolean;
  readonly screenShareEnabled: boolean;
  readonly screenShareInfo: ScreenShareInfo | null;
  readonly canPublishCamera: boolean;
  readonly canPublishScreenShare: boolean;
  readonly videoStreams: readonly VideoStream[];
  readonly deviceWarning: 'check-devices' | null;
  readonly error: string | null;
}

export function isInChannel(
  { connection, status }: Pick<VoiceChannelState, 'connection' | 'status'>,
  channelId: string,
): boolean {
  return connection?.channelId === channelId && (status === 'connected' || status === 'reconnecting');
}

/** Apart from the rest, since it changes twenty times a second while people speak. */
export interface VoiceLevelsState {
  readonly speakingUserIds: readonly string[];
  /** From 0 to 1, by user id. */
  readonly audioLevels: Readonly<Record<string, number>>;
}

export interface ScreenShareStartedNotice {
  readonly channelId: string;
  readonly publicationId: string;
  readonly userId: string;
}

/** The user's place in a voice channel, as screens see it. Promises reject with errors for `userErrorMessage`. */
export interface VoiceChannel {
  readonly state: StoreApi<VoiceChannelState>;
  readonly levels: StoreApi<VoiceLevelsState>;
  disconnect(): Promise<void>;
  setMuted(muted: boolean): void;
  setDeafened(deafened: boolean): void;
  setGameMode(gameMode: boolean): void;
  setCameraEnabled(enabled: boolean): Promise<void>;
  setScreenShareEnabled(enabled: boolean, request?: ScreenShareRequest): Promise<void>;
  /** For somebody in the user's channel. Resolves once the stream is in `videoStreams`. */
  watchScreenShare(channelId: string, userId: string): Promise<void>;
  setParticipantVolume(userId: string, volume: number): void;
  setParticipantMuted(userId: string, muted: boolean): void;
  /** Returns a function that unsubscribes. */
  subscribeScreenShareStarted(listener: (notice: ScreenShareStartedNotice) => void): () => void;
}
