import { readFileSync } from 'node:fs';
import { availableParallelism, loadavg } from 'node:os';

/** How often a page is asked for a sign of life. */
export const PULSE_MS = 1000;
/** So many beats pass before a silent page counts as stuck. Long work of a page stays well below. */
const PATIENCE = 15;

/** How many want a processor at this moment: the average follows only within a minute. */
function runningNow(): number {
  try {
    return Number(/(\d+)\//.exec(readFileSync('/proc/loadavg', 'utf8'))?.[1]) || 0;
  } catch {
    return 0;
  }
}

/** What a beat counts: on a busy machine a page gets only its share of the time. */
function shareOfTime(): number {
  return Math.min(1, availableParallelism() / Math.max(loadavg()[0] ?? 0, runningNow(), 1));
}

/**
 * Notices a page that is stuck. Counts beats instead of reading a clock: none comes while the computer sleeps or the
 * host itself is busy, and neither is the page's fault.
 */
export class PagePulse {
  #silentBeats = 0;
  #question: object | null = null;

  constructor(
    /** Settles, in whatever way, when the page has answered. */
    private readonly ask: () => Promise<unknown>,
    private readonly onStuck: () => void,
  ) {}

  beat(): void {
    this.#silentBeats += shareOfTime();
    if (this.#silentBeats > PATIENCE) {
      this.reset();
      this.onStuck();
      return;
    }
    if (this.#question) return;
    const question = {};
    this.#question = question;
    const heard = () => {
      if (this.#question === question) this.reset();
    };
    this.ask().then(heard, heard);
  }

  /** The page is another one, or need not answer now. */
  reset(): void {
    this.#silentBeats = 0;
    this.#question = null;
  }
}
