import { Room } from 'livekit-client';
import { createStore } from 'zustand/vanilla';
import type { MeetingVisitState } from './meeting-room-state';
import type { MeetingJoinResult } from './meetings-client';

/** One participation in a meeting, from joining to leaving. It ends as a whole. */
export class MeetingVisit {
  readonly state = createStore<MeetingVisitState>(() => ({
    people: [],
    raisedHands: new Set<string>(),
    isReconnecting: false,
    audioBlocked: false,
    microphone: 'muted',
    cameraOn: false,
    screenShareOn: false,
    screenShareAudioOn: false,
  }));
  readonly room = new Room({
    adaptiveStream: true,
    dynacast: true,
    singlePeerConnection: false,
    stopLocalTrackOnUnpublish: false,
    // The host asks the page to leave also when the window only goes to the tray.
    disconnectOnPageLeave: false,
  });

  constructor(
    readonly link: string,
    private readonly access: MeetingJoinResult,
  ) {}

  get leaveToken(): string {
    return this.access.leaveToken;
  }

  async connect(): Promise<void> {
    await this.room.connect(this.access.serverUrl, this.access.participantToken);
  }

  close(): void {
    this.room.removeAllListeners();
    this.room.disconnect().catch(() => {});
  }
}
