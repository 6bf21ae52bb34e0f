import type { AccountPart } from '../core/account-part';
import type { PageSignals } from '../core/page-signals';
import type { ProtectedChats } from '../e2ee/protected-chats';

const TICK_MS = 15_000;

/** Repeats a step while the account is signed in, one run at a time; what fails is tried again by the next one. */
abstract class RepeatedWork implements AccountPart {
  private isRunning = false;

  constructor(protected readonly signals: PageSignals) {}

  protected abstract canRun(): boolean;
  /** Asks before each change that others see whether the work still counts. */
  protected abstract run(isOver: () => boolean): Promise<void>;

  start(): () => void {
    let isOver = false;
    const tick = async () => {
      if (isOver || this.isRunning || !this.canRun()) return;
      this.isRunning = true;
      await this.run(() => isOver).catch(() => {});
      this.isRunning = false;
    };
    const timer = setInterval(tick, TICK_MS);
    const unsubscribe = this.signals.onReturn(tick);
    void tick();
    return () => {
      isOver = true;
      clearInterval(timer);
      unsubscribe();
    };
  }
}

export interface DeviceUpkeepServices {
  readonly signals: PageSignals;
  readonly protectedChats: Pick<ProtectedChats, 'registerFirstDevice' | 'ensureKeyPackage' | 'joinWelcomes'>;
  /** This device can read chats that it could not read before. */
  joined(chatIds: readonly string[]): Promise<void>;
}

/** Keeps this device usable for protected chats: registered, with keys in stock, and in every chat that it is let into. */
export class DeviceUpkeep extends RepeatedWork {
  constructor(private readonly services: DeviceUpkeepServices) {
    super(services.signals);
  }

  protected canRun(): boolean {
    return this.signals.isOnline();
  }

  protected async run(isOver: () => boolean): Promise<void> {
    const { protectedChats, joined } = this.services;
    // Fails as long as the device waits to be approved.
    await protectedChats.registerFirstDevice();
    if (isOver()) return;
    await protectedChats.ensureKeyPackage();
    if (isOver()) return;
    const chatIds = await protectedChats.joinWelcomes();
    if (!isOver() && chatIds.length > 0) await joined(chatIds);
  }
}

export interface IdleRefreshServices {
  readonly signals: PageSignals;
  /** Resolves when nothing goes on in protected chats, or when the work is over. */
  quiet(isOver: () => boolean): Promise<void>;
  /** One after another, each after a moment of quiet. */
  readonly steps: readonly (() => Promise<unknown>)[];
}

/** Brings the account up to date while its user does nothing else, in case an event was missed. */
export class IdleRefresh extends RepeatedWork {
  constructor(private readonly services: IdleRefreshServices) {
    super(services.signals);
  }

  protected canRun(): boolean {
    return !this.signals.isHidden() && this.signals.isOnline();
  }

  protected async run(isOver: () => boolean): Promise<void> {
    for (const step of this.services.steps) {
      await this.services.quiet(isOver);
      if (isOver() || !this.canRun()) return;
      await step();
    }
  }
}
