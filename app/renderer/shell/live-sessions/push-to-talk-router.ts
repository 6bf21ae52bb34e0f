import type { TalkSwitch } from '../../audio/live/talk-switch';

export interface MicrophoneControls {
  readonly talk: Pick<TalkSwitch, 'press' | 'release'>;
  toggleMicrophone(): void;
}

/** Passes the keys that work anywhere on the desktop to the live session. */
export class PushToTalkRouter {
  /** Gets the release of the key, too, even when another session is live by then. */
  private pushToTalkOwner: MicrophoneControls | null = null;

  constructor(private readonly liveSession: () => MicrophoneControls | null) {}

  pushToTalkStart(): void {
    if (this.pushToTalkOwner) return;
    this.pushToTalkOwner = this.liveSession();
    this.pushToTalkOwner?.talk.press();
  }

  pushToTalkEnd(): void {
    const target = this.pushToTalkOwner ?? this.liveSession();
    this.pushToTalkOwner = null;
    target?.talk.release();
  }

  microphoneToggle(): void {
    this.liveSession()?.toggleMicrophone();
  }

  reset(): void {
    if (this.pushToTalkOwner) this.pushToTalkEnd();
  }
}
