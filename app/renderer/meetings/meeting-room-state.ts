import type { DisplayMediaSource } from '../../src/bridge/types';
import type { MeetingVisit } from './meeting-visit';

export type DetailsPanel = 'screen' | 'audio' | 'invite' | 'people' | 'info';

/** What outlives the participations in a meeting. */
export interface MeetingRoomState {
  /** The meeting's id of 32 characters; null while none is chosen. */
  readonly link: string | null;
  readonly expiresAt: string | null;
  readonly displayName: string;
  readonly statusText: string;
  readonly errorText: string;
  /** An action is running. Muting and leaving don't wait for it. */
  readonly busy: boolean;
  readonly ended: boolean;
  readonly unavailable: boolean;
  readonly isHost: boolean;
  readonly joinWithMicrophoneOff: boolean;
  /** The microphone that is being tested; nobody hears it yet. */
  readonly testedMicrophone: MediaStream | null;
  readonly panel: DetailsPanel | null;
  /** What the panel "screen" offers. */
  readonly screenSources: readonly DisplayMediaSource[];
  /** The user was in the meeting before. */
  readonly hasLeft: boolean;
  /** Set while the user is in the meeting. */
  readonly visit: MeetingVisit | null;
}
