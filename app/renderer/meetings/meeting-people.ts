import type { LocalVideoTrack, RemoteVideoTrack } from 'livekit-client';

export type MeetingVideoTrack = LocalVideoTrack | RemoteVideoTrack;

/** A participant as the others see and hear them. */
export interface MeetingPerson {
  readonly identity: string;
  readonly name: string;
  readonly isSelf: boolean;
  readonly isMuted: boolean;
  readonly isSpeaking: boolean;
  readonly camera: MeetingVideoTrack | null;
  readonly screen: MeetingVideoTrack | null;
}
