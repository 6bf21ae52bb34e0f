const LOOK_MS = 1_000;
/** Longer than any recovery, and than a hidden page may rest between two looks. */
const LONG_SLEEP_MS = 120_000;

/**
 * Notices during a conversation that the computer has slept for long: whoever opens it then doesn't expect that others
 * hear them. A clock that is set right looks the same and ends the connection to the service, too, but never the sound.
 * So this only counts where there is no sound, or no longer.
 */
export class SleepWatch {
  private awakeAt = Date.now();
  private wokeAt = Number.NEGATIVE_INFINITY;
  private readonly timer: ReturnType<typeof setInterval>;

  constructor(woke = () => {}) {
    this.timer = setInterval(() => this.look() && woke(), LOOK_MS);
  }

  get hasJustWoken(): boolean {
    this.look();
    return performance.now() - this.wokeAt < LONG_SLEEP_MS;
  }

  stop(): void {
    clearInterval(this.timer);
  }

  /** Returns whether the computer has slept since the last look. */
  private look(): boolean {
    const now = Date.now();
    const hasSlept = now - this.awakeAt > LONG_SLEEP_MS;
    if (hasSlept) this.wokeAt = performance.now();
    this.awakeAt = now;
    return hasSlept;
  }
}
