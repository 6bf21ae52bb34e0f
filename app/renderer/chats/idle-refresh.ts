import { startCryptoTimer } from '@nadri/shared/e2ee/crypto-diagnostics';
import type { AccountPart } from '../core/account-part';
import type { PageSignals } from '../core/page-signals';

const TICK_MS = 15_000;
/** As long as every change comes as an event, nothing should have been missed. */
const CALM_MS = 55_000;

export interface IdleRefreshServices {
  readonly signals: PageSignals;
  /** Resolves when nothing goes on in protected chats, or when the work is over. */
  quiet(isOver: () => boolean): Promise<void>;
  /** Whether every change comes as an event, and nothing waits for another try. */
  isCalm(): boolean;
  /** One after another, each after a moment of quiet. */
  readonly steps: readonly (() => Promise<unknown>)[];
}

/**
 * Brings the account up to date while its user does nothing else, in case an event was missed; one pass at a time. What
 * fails is tried again by the next one.
 */
export class IdleRefresh implements AccountPart {
  private isRunning = false;
  /** On the monotonic clock. */
  private lastRunAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: IdleRefreshServices) {}

  start(): () => void {
    const { signals } = this.services;
    let isOver = false;
    const tick = async () => {
      if (isOver || this.isRunning || !this.canRun()) return;
      this.isRunning = true;
      this.lastRunAt = performance.now();
      await this.run(() => isOver).catch(() => {});
      this.isRunning = false;
    };
    const timer = setInterval(() => {
      const isRecent = performance.now() - this.lastRunAt < CALM_MS;
      if (!isRecent || !this.services.isCalm()) void tick();
    }, TICK_MS);
    const unsubscribe = signals.onReturn(tick);
    void tick();
    return () => {
      isOver = true;
      clearInterval(timer);
      unsubscribe();
    };
  }

  private canRun(): boolean {
    const { signals } = this.services;
    return !signals.isHidden() && signals.isOnline();
  }

  private async run(isOver: () => boolean): Promise<void> {
    const finishQueueing = startCryptoTimer('app.idle-refresh.queue');
    for (const [place, step] of this.services.steps.entries()) {
      await this.services.quiet(isOver);
      if (place === 0) finishQueueing();
      if (isOver() || !this.canRun()) return;
      await step();
    }
  }
}
