/**
 * Retries a connection a few times within one total time limit. start creates an AbortController,
 * arms the deadline on it and hands its signal to run, which pauses between attempts with
 * abortableDelay and races each attempt against the abort. The controller and running fields mark
 * the current run, so a second start meanwhile returns the same promise and ignores its own
 * callback. The deadline yields false, while cancel during a pause or an attempt that has a
 * successor rejects.
 */
export interface ReconnectPolicy {
  readonly maxAttempts: number;
  /** Before the second and the third attempt. */
  readonly backoffMs: readonly number[];
  readonly maxDurationMs: number;
  readonly signalingTimeoutMs: number;
  readonly webRtcTimeoutMs: number;
  readonly liveKitTimeoutMs: number;
}

export const reconnectPolicy: ReconnectPolicy = {
  maxAttempts: 3,
  backoffMs: [0, 1000],
  maxDurationMs: 20_000,
  signalingTimeoutMs: 7_000,
  webRtcTimeoutMs: 8_000,
  liveKitTimeoutMs: 8_000,
};

const cancelled = () => Object.assign(new Error('Reconnect cancelled'), { name: 'AbortError' });

/** Waits, unless it is aborted. */
export function abortableDelay(milliseconds: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const abort = () => {
      clearTimeout(timer);
      reject(cancelled());
    };
    const timer = setTimeout(() => {
      signal.removeEventListener('abort', abort);
      resolve();
    }, milliseconds);
    // A signal that has already aborted fires no further event, so a listener alone would let the
    // full delay pass.
    if (signal.aborted) abort();
    else signal.addEventListener('abort', abort, { once: true });
  });
}

export interface ReconnectAttempt {
  readonly attemptNumber: number;
  readonly signal: AbortSignal;
}

/** A few attempts to restore a connection within a limited time; one run at a time. */
export class ReconnectLoop {
  private controller: AbortController | null = null;
  private running: Promise<boolean> | null = null;

  constructor(private readonly policy: ReconnectPolicy = reconnectPolicy) {}

  get active(): boolean {
    return this.running !== null;
  }

  /** Returns whether the connection was restored. Rejects with an "AbortError" when cancelled between two attempts. */
  start(attempt: (attempt: ReconnectAttempt) => Promise<boolean>): Promise<boolean> {
    if (this.running) return this.running;
    const controller = new AbortController();
    this.controller = controller;
    const deadline = setTimeout(() => controller.abort('deadline'), this.policy.maxDurationMs);
    const run = this.run(attempt, controller.signal).finally(() => {
      clearTimeout(deadline);
      // After cancel a new start may already own both fields; a late finish of the old run must
      // not clear them.
      if (this.controller !== controller) return;
      this.controller = null;
      this.running = null;
    });
    this.running = run;
    return run;
  }

  cancel(): void {
    const { controller } = this;
    this.controller = null;
    this.running = null;
    controller?.abort();
  }

  private async run(
    attempt: (attempt: ReconnectAttempt) => Promise<boolean>,
    signal: AbortSignal,
  ): Promise<boolean> {
    const { maxAttempts, backoffMs } = this.policy;
    const end = new Promise<false>((resolve) => {
      signal.addEventListener('abort', () => resolve(false), { once: true });
    });
    for (let attemptNumber = 1; attemptNumber <= maxAttempts; attemptNumber += 1) {
      if (attemptNumber > 1) {
        // Attempt 2 reads index 0 and waits 0 ms, attempt 3 reads index 1 and waits 1000 ms; later
        // ones would repeat the last pause, and an empty list means none.
        const pause = backoffMs[Math.min(attemptNumber - 2, backoffMs.length - 1)] ?? 0;
        try {
          await abortableDelay(pause, signal);
        } catch (error) {
          if (signal.reason === 'deadline') return false;
          throw error;
        }
      }
      if (signal.aborted) return false;
      // An attempt may wait for an answer that never comes.
      if (await Promise.race([attempt({ attemptNumber, signal }), end])) return !signal.aborted;
    }
    return false;
  }
}
