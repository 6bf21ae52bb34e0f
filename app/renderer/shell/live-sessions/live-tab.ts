/**
 * Keeps the user's call, voice channel or meeting in one tab of the browser, also a meeting that they visit as a guest. The
 * service can't tell the tabs apart: two of them would take the place in a channel from each other without end, and a
 * call would be heard in the channel.
 */
export class LiveTab {
  private release: (() => void) | null = null;
  private readonly name: string;

  constructor(kind: 'live-session' | 'call' = 'live-session') {
    this.name = `nadri-${kind}`;
  }

  /** Any other tab loses the place, as this one may later. */
  take(onTaken: () => void): void {
    if (this.release || !navigator.locks) return;
    let release = () => {};
    const held = new Promise<void>((resolve) => {
      release = resolve;
    });
    this.release = release;
    navigator.locks
      .request(this.name, { steal: true }, () => held)
      .catch((error) => {
        // A browser that keeps nothing of websites refuses locks, too.
        if (this.release !== release || error?.name !== 'AbortError') return;
        this.release = null;
        onTaken();
      });
  }

  leave(): void {
    this.release?.();
    this.release = null;
  }

  readonly isTakenElsewhere = async (): Promise<boolean> => {
    if (this.release || !navigator.locks) return false;
    const locks = await navigator.locks.query().catch(() => null);
    return !!locks?.held?.some(({ name }) => name === this.name);
  };
}
