import { sendFailureCode } from '@nadri/shared/chat/send-failure';
import { isGroupMaterialPending } from '@nadri/shared/e2ee/enrollment-error';
import { isCryptoNetworkError } from '../../renderer/e2ee/transport-errors';
import type { Installation } from './installation';
import { trustOf } from './trusted-devices';

/** Far longer than any step takes: one that isn't done by then never will be. */
const LONGEST_STEP_MS = 300_000;
const RETRY_MS = 300;
const MAX_STARTS = 50;

export type Random = () => number;

/** The same numbers for the same seed. */
export function randomFrom(seed: number): Random {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

export const pause = (milliseconds: number) => new Promise((resolve) => setTimeout(resolve, milliseconds));

const EARLIER_UPLOAD = 'Сначала завершите предыдущую отправку вложения.';
/** Another device has changed the list of devices at the same time. */
const ROSTER_CHANGED = 'ROSTER_CHANGED';
/** The account's other devices were first several times in a row. */
const BACKUP_RACE = 'Recovery backup sync conflict';

/** What the application tries again by itself, or its user at its advice. */
export const isPassing = (error: unknown): boolean =>
  isCryptoNetworkError(error) ||
  isGroupMaterialPending(error) ||
  // A file's own request fails as the platform words it.
  sendFailureCode(error) === 'SEND_NETWORK' ||
  (error instanceof Error &&
    ([EARLIER_UPLOAD, BACKUP_RACE].includes(error.message) || error.message.endsWith(ROSTER_CHANGED)));

export type Log = (line: string) => void;

/** A device whose application may die before or after any step, and is started again whenever it did. */
export class Player {
  /** Of each step. */
  deathRate = 0;
  isRevoked = false;
  #ready: Promise<void> = Promise.resolve();

  constructor(
    readonly name: string,
    readonly device: Installation,
    private readonly random: Random,
    private readonly log: Log,
  ) {
    this.#watch();
  }

  #watch(): void {
    this.device.watch = (step) => {
      if (process.env['STORM_STEPS']) this.log(`${this.name} . ${step}`);
      if (this.random() >= this.deathRate) return 'go on';
      const fate = this.random() < 0.5 ? 'die before' : 'die after';
      this.log(`${this.name} ${fate} ${step}`);
      return fate;
    };
  }

  /** Undefined when the application died under the work. */
  async attempt<T>(label: string, work: () => Promise<T>): Promise<{ result: T } | undefined> {
    await this.#ready;
    return this.#live(label, work);
  }

  async #live<T>(label: string, work: () => Promise<T>): Promise<{ result: T } | undefined> {
    const { death } = this.device;
    let timer: NodeJS.Timeout | undefined;
    const hanging = new Promise<never>((_, reject) => {
      timer = setTimeout(() => reject(new Error(`${this.name} hangs in ${label}`)), LONGEST_STEP_MS);
    });
    try {
      const done = work().then((result) => ({ result }));
      const outcome = await Promise.race([done, death.then(() => undefined), hanging]);
      if (!outcome && this.device.death === death) {
        this.device.restart();
        this.#watch();
        this.#ready = this.#start();
        this.#ready.catch(() => {});
      }
      return outcome;
    } finally {
      clearTimeout(timer);
    }
  }

  /** What the application does before it shows its chats. */
  async #start(): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        const outcome = await this.#live('start', () => trustOf(this.device).initialize());
        // After a death in here the next start is under way.
        return outcome ? undefined : await this.#ready;
      } catch (error) {
        if (this.isRevoked) return;
        if (attempt === MAX_STARTS) throw error;
        if (!isPassing(error)) this.log(`${this.name} start: ${error}`);
        await pause(RETRY_MS);
      }
    }
  }

  /** Until it is done, as the outbox does. Every try must have the same ids. */
  async insist<T>(label: string, work: () => Promise<T>): Promise<T> {
    for (;;) {
      try {
        const outcome = await this.attempt(label, work);
        if (outcome) return outcome.result;
      } catch (error) {
        if (!isPassing(error)) throw error;
        await pause(RETRY_MS);
      }
    }
  }
}
