/**
 * Keeps the account in the voice channel of one tab. The service can't tell the tabs of a browser apart, and two of them
 * would take the place in the channel from each other without end.
 */
export class VoiceTab {
  private release: (() => void) | null = null;
  private readonly name: string;

  constructor(
    userId: string,
    private readonly onTaken: () => void,
  ) {
    this.name = `nadri-voice:${userId}`;
  }

  /** Ends the stay of any other tab. */
  take(): void {
    if (this.release || !navigator.locks) return;
    let release = () => {};
    const held = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.release = release;
    navigator.locks
      .request(this.name, { steal: true }, () => held)
      .catch(() => {
        if (this.release !== release) return;
        this.release = null;
        this.onTaken();
      });
  }

  leave(): void {
    this.release?.();
    this.release = null;
  }

  /** Ends the stay of another tab without beginning one here. */
  endElsewhere(): void {
    this.take();
    this.leave();
  }

  async isTakenElsewhere(): Promise<boolean> {
    if (this.release || !navigator.locks) return false;
    const { held = [] } = await navigator.locks.query();
    return held.some(({ name }) => name === this.name);
  }
}
