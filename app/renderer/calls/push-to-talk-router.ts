import type { ActiveSessionKind } from './session-transition';

export interface MicrophoneControls {
  setPushToTalkPressed(pressed: boolean): void;
  toggleMicrophone(): void;
}

/** Hands the keys that work anywhere on the desktop to the session that is live. */
export class PushToTalkRouter {
  /** Gets the release of the key, too, even when another session is live by then. */
  private pushToTalkOwner: ActiveSessionKind | null = null;

  constructor(
    private readonly liveSession: () => ActiveSessionKind | null,
    private readonly controls: Record<ActiveSessionKind, MicrophoneControls>,
  ) {}

  pushToTalkStart(): void {
    if (this.pushToTalkOwner) return;
    this.pushToTalkOwner = this.liveSession();
    if (this.pushToTalkOwner) this.controls[this.pushToTalkOwner].setPushToTalkPressed(true);
  }

  pushToTalkEnd(): void {
    const target = this.pushToTalkOwner ?? this.liveSession();
    this.pushToTalkOwner = null;
    if (target) this.controls[target].setPushToTalkPressed(false);
  }

  microphoneToggle(): void {
    const target = this.liveSession();
    if (target) this.controls[target].toggleMicrophone();
  }

  reset(): void {
    if (this.pushToTalkOwner) this.pushToTalkEnd();
  }
}
