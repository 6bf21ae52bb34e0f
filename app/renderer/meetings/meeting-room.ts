import { createStore } from 'zustand/vanilla';
import type { PlatformAdapter } from '../platform/platform';
import type { MeetingRoomState } from './meeting-room-state';
import type { MeetingsClient } from './meetings-client';
import { RecordingNotice } from './recording/recording-notice';

export interface MeetingRoomServices {
  readonly client: MeetingsClient;
  readonly platform: Pick<
    PlatformAdapter,
    'capabilities' | 'copyText' | 'listDisplayMediaSources' | 'selectDisplayMediaSource'
  >;
}

/** One meeting at a time: chosen, joined and left. Guests without an account use it as well. */
export class MeetingRoom {
  readonly state = createStore<MeetingRoomState>(() => ({
    link: null,
    expiresAt: null,
    displayName: '',
    statusText: '',
    errorText: '',
    busy: false,
    ended: false,
    unavailable: false,
    isHost: false,
    joinWithMicrophoneOff: false,
    isTestingMicrophone: false,
    outputUnavailable: false,
    hasLeft: false,
    visit: null,
  }));
  readonly recordingNotice = new RecordingNotice();

  constructor(readonly services: MeetingRoomServices) {}
}
