import { ChatWaitingError } from '@nadri/shared/e2ee/enrollment-error';
import { isConflict } from './groups/conflicts';
import { isCryptoNetworkError } from './transport-errors';

/** A channel, or a group that nobody has set up yet. */
export interface ListedChat {
  readonly chatId: string;
  /** Its channels are set up one after another. */
  readonly communityId?: string;
  /** Whether this user may set it up: whoever owns the community goes first. */
  readonly turn: 'first' | 'later' | 'never';
}

/** Where the page finds the chats that this user's devices set up, or are let into when somebody else does so. */
export interface ChatsToSetUp {
  /** Another one as soon as there may be others. */
  readonly mark: string;
  /** Asks the service only for what may have changed. */
  read(): Promise<readonly ListedChat[]>;
}

/** A little less than the time between two looks of an application. */
export const TURN_MS = 14_000;
const FIRST_REST_MS = 60_000;
const LONGEST_REST_MS = 60 * 60_000;
/** A bad line says nothing of the chat, and whoever it waits for may come at any time. */
const SHORT_REST_MS = 5 * 60_000;

/** How far a community has got, as this device has last seen it. */
interface Progress {
  readonly waiting: readonly string[];
  readonly underWay: string;
  /** Since when nothing has got on. */
  readonly since: number;
  /** Another device is at it, and goes on with the next ones. */
  isLeftToOthers: boolean;
}

const UNSEEN: Progress = { waiting: [], underWay: '', since: 0, isLeftToOthers: false };

const placeOf = ({ chatId, communityId }: ListedChat) => communityId ?? chatId;

/**
 * Chats without a group, in which nobody can write before somebody who may do so has set them up. Several devices may: all at
 * once they would use up the keys of those who are away. So in each community one goes on, for as long as anything moves there.
 */
export class NewChats {
  /** By chat, on the monotonic clock: when it is tried again. */
  private readonly resting = new Map<string, { failures: number; until: number }>();
  private readonly places = new Map<string, Progress>();
  private readonly helpsAfterMs: number;

  constructor(deviceId: string) {
    this.helpsAfterMs = (2 + (Number.parseInt(deviceId.slice(0, 8), 16) % 3 || 0)) * TURN_MS;
  }

  /** Those that are not known to fail. */
  waiting(chats: readonly ListedChat[]): ListedChat[] {
    const time = performance.now();
    const isOpen = ({ chatId }: ListedChat) => time >= (this.resting.get(chatId)?.until ?? 0);
    return chats.filter((chat) => chat.turn !== 'never' && isOpen(chat));
  }

  /**
   * Which of them this device is to set up now. `underWay` says how far those are that have a group, into which people are
   * still let one after another: that takes minutes where there are hundreds.
   */
  inTurn(
    waiting: readonly ListedChat[],
    underWay: ReadonlyMap<ListedChat, number> = new Map(),
  ): ListedChat[] {
    return [...new Set(waiting.map(placeOf))].flatMap((place) => {
      const here = waiting.filter((chat) => placeOf(chat) === place);
      const moving = [...underWay].filter(([chat]) => placeOf(chat) === place);
      const signs = moving.map(([{ chatId }, sequence]) => `${chatId} ${sequence}`).sort();
      const progress = this.follow(place, here, signs.join());
      const isTurn = performance.now() >= progress.since + this.helpsAfterMs;
      if (isTurn) progress.isLeftToOthers = false;
      return here.filter(({ turn }) => isTurn || (turn === 'first' && !progress.isLeftToOthers));
    });
  }

  private follow(place: string, chats: readonly ListedChat[], underWay: string): Progress {
    const known = this.places.get(place) ?? UNSEEN;
    const waiting = chats.map(({ chatId }) => chatId);
    const hasNew = waiting.some((id) => !known.waiting.includes(id));
    const hasMoved = underWay !== known.underWay;
    const isSame = !hasNew && !hasMoved && waiting.length === known.waiting.length;
    const progress = {
      waiting,
      underWay,
      since: isSame ? known.since : performance.now(),
      // Nobody else may be there for those that have just come.
      isLeftToOthers: (hasMoved && underWay !== '') || (known.isLeftToOthers && !hasNew),
    };
    this.places.set(place, progress);
    return progress;
  }

  isLeftToOthers(chat: ListedChat): boolean {
    return !!this.places.get(placeOf(chat))?.isLeftToOthers;
  }

  /** It has its group. */
  noteDone({ chatId }: ListedChat): void {
    this.resting.set(chatId, { failures: 0, until: Number.POSITIVE_INFINITY });
  }

  /** Its owner sets it up, and that may be this user later. */
  noteOthers({ chatId }: ListedChat): void {
    this.resting.set(chatId, { failures: 0, until: performance.now() + SHORT_REST_MS });
  }

  noteFailure(chat: ListedChat, error: unknown): void {
    const failures = this.resting.get(chat.chatId)?.failures ?? 0;
    const isShort = isCryptoNetworkError(error) || error instanceof ChatWaitingError;
    const longest = isShort ? SHORT_REST_MS : LONGEST_REST_MS;
    const until = performance.now() + Math.min(FIRST_REST_MS * 2 ** failures, longest);
    this.resting.set(chat.chatId, { failures: failures + 1, until });
    const progress = this.places.get(placeOf(chat));
    if (progress && isConflict(error)) progress.isLeftToOthers = true;
  }
}
