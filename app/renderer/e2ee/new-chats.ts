import { isConflict } from './groups/conflicts';
import { isCryptoNetworkError } from './transport-errors';

export interface ChatToSetUp {
  readonly chatId: string;
  /** Whoever owns the community goes first. */
  readonly isOwners: boolean;
}

/** Where the page finds chats whose protection this user may set up. */
export interface ChatsToSetUp {
  /** Another one as soon as there may be others. */
  readonly mark: string;
  /** Asks the service only for what may have changed. */
  read(): Promise<readonly ChatToSetUp[]>;
}

/** A little less than the time between two looks of an application. */
const TURN_MS = 14_000;
const FIRST_REST_MS = 60_000;
const LONGEST_REST_MS = 60 * 60_000;
/** A bad line says nothing of the chat. */
const LONGEST_OFFLINE_REST_MS = 5 * 60_000;

/**
 * Chats without a group, in which nobody can write before somebody who may do so has set them up. Several devices may: all at
 * once they would use up the keys of those who are away.
 */
export class NewChats {
  /** By chat, on the monotonic clock: when it is tried again. */
  private readonly resting = new Map<string, { failures: number; until: number }>();
  private waiting = '';
  /** Since when nothing has got on. */
  private since = 0;
  /** Another device is at it, and goes on with the next ones. */
  isLeftToOthers = false;
  private readonly helpsAfterMs: number;

  constructor(deviceId: string) {
    this.helpsAfterMs = (2 + (Number.parseInt(deviceId.slice(0, 8), 16) % 3 || 0)) * TURN_MS;
  }

  /** Those that are not known to fail, and which of them this device is to set up now. */
  inTurn(chats: readonly ChatToSetUp[]): { waiting: readonly string[]; now: readonly string[] } {
    const time = performance.now();
    const open = chats.filter(({ chatId }) => time >= (this.resting.get(chatId)?.until ?? 0));
    const waiting = open.map(({ chatId }) => chatId);
    // Communities may come in another order.
    const known = waiting.toSorted().join();
    if (known !== this.waiting) {
      this.waiting = known;
      this.since = time;
    }
    const isTurn = time >= this.since + this.helpsAfterMs;
    if (isTurn) this.isLeftToOthers = false;
    const now = open.filter(({ isOwners }) => isTurn || (isOwners && !this.isLeftToOthers));
    return { waiting, now: now.map(({ chatId }) => chatId) };
  }

  /** It has its group, or is nothing for this user to set up. */
  noteDone(chatId: string): void {
    this.resting.set(chatId, { failures: 0, until: Number.POSITIVE_INFINITY });
  }

  noteFailure(chatId: string, error: unknown): void {
    const failures = this.resting.get(chatId)?.failures ?? 0;
    const longest = isCryptoNetworkError(error) ? LONGEST_OFFLINE_REST_MS : LONGEST_REST_MS;
    const until = performance.now() + Math.min(FIRST_REST_MS * 2 ** failures, longest);
    this.resting.set(chatId, { failures: failures + 1, until });
    if (isConflict(error)) this.isLeftToOthers = true;
  }
}
