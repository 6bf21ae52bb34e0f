import { messageSoundsEnabled } from '../core/notification-settings';

/** The sound of a new message. Silent when the user has switched it off or is looking at the window. */
export class MessageSound {
  private audio: HTMLAudioElement | null = null;

  constructor(private readonly getUrl: () => Promise<string>) {}

  /** Loads the sound; the returned function drops it. */
  start(): () => void {
    let isOver = false;
    this.getUrl().then(
      (url) => {
        if (isOver) return;
        this.audio = new Audio(url);
        this.audio.preload = 'auto';
      },
      (error) => console.warn('[notifications] failed to load the message sound', error),
    );
    return () => {
      isOver = true;
      this.audio?.pause();
      this.audio = null;
    };
  }

  play(): void {
    const isLookedAt = document.visibilityState === 'visible' && document.hasFocus();
    if (!this.audio || isLookedAt || !messageSoundsEnabled()) return;
    this.audio.currentTime = 0;
    this.audio.play().catch((error) => {
      console.warn('[notifications] failed to play the message sound', error);
    });
  }
}
