type Kind = 'live-session' | 'call';

const lockName = (kind: Kind, userId = '') => `nadri-${kind}:${userId}`;

/** Whether a tab of this browser is in a call, a voice channel or a meeting, whoever is signed in there. */
export async function isTabLive(): Promise<boolean> {
  // A browser that keeps nothing of websites refuses to say.
  const locks = await navigator.locks?.query().catch(() => null);
  return !!locks?.held?.some(({ name }) => name?.startsWith(lockName('live-session')));
}

/**
 * Keeps the account's call, voice channel or meeting in one tab. The service can't tell the tabs of a browser apart: two
 * of them would take the place in a channel from each other without end, and a call would be heard in the channel.
 */
export class LiveTab {
  private release: (() => void) | null = null;
  private readonly name: string;

  constructor(userId: string, kind: Kind = 'live-session') {
    this.name = lockName(kind, userId);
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
      .catch(() => {
        if (this.release !== release) return;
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
    const { held = [] } = await navigator.locks.query();
    return held.some(({ name }) => name === this.name);
  };
}
