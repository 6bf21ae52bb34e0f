import { copyJson } from '../../chat/protected-json-state';
import { sha } from '../encoding';
import { type CallCore, type CoreReply, type CoreRequest, coreReadOps } from './store-operation';

/**
 * How long the result of a reading request stays valid while the group has the same members with the same keys. Signatures
 * are always created again. A group's status also reports expired lifetimes, which are counted in days, so a minute doesn't
 * matter.
 */
const LIFETIMES = new Map([
  ['members', Number.POSITIVE_INFINITY],
  ['group_status', 60_000],
]);
/** Enough for a thousand chats. */
const MAX_RESULTS = 4_000;

interface CachedResult {
  reply: CoreReply;
  time: number;
}

interface StateReader {
  /** The response to a request for which no core is needed. */
  answer(request: CoreRequest): object | undefined;
  /** The part of the state that any other request is about. */
  partFor(request: CoreRequest): string;
  /** The whole state once the core has changed that part. */
  wholeWith(changedPart: string, request: CoreRequest): string;
  /** Changes whenever the answer to a request of `LIFETIMES` may. */
  membershipOf(chatId: unknown): string;
  /** The reader of a state that this one has just written. */
  readerAfter(state: string): StateReader | undefined;
}

/**
 * Spares the core what can be done without it, gives it no more of a state than a request needs, and caches the results of
 * reading requests: a message leaves those about members valid, and a change of one group those of all others.
 */
export class CoreCache {
  /** By digest, so that no keys of an older state stay in memory. The most recently used result is the last one. */
  readonly #results = new Map<string, CachedResult>();
  #current: { state: string; reader: StateReader } | undefined;

  constructor(
    private readonly callCore: CallCore,
    private readonly readerOfState: (state: string) => StateReader,
    private readonly now: () => number = Date.now,
  ) {}

  call: CallCore = async (request) => {
    const { state, ...question } = request;
    if (state === undefined) return this.callCore(request);
    const reader = this.#readerOf(state);
    const answer = reader.answer(request);
    if (answer) return answer as CoreReply;
    const askCore = () => this.callCore({ ...question, state: reader.partFor(request) });
    if (!coreReadOps.includes(request.op)) {
      const reply = await askCore();
      if (typeof reply.state !== 'string') return reply;
      return { ...reply, state: reader.wholeWith(reply.state, request) };
    }
    const lifetime = LIFETIMES.get(request.op);
    if (!lifetime) return askCore();

    const key = await sha(textOf(question) + reader.membershipOf(request.chatId));
    const known = this.#results.get(key);
    const age = known ? this.now() - known.time : 0;
    // If the clock was set back, the age is unknown.
    if (known && age >= 0 && age < lifetime) {
      this.#keep(key, known);
      return copyJson(known.reply);
    }
    const time = this.now();
    const { state: _, ...reply } = await askCore();
    if (reply.error) this.#results.delete(key);
    else this.#keep(key, { reply: copyJson(reply), time });
    return reply;
  };

  #readerOf(state: string): StateReader {
    const current = this.#current;
    if (current?.state === state) return current.reader;
    const reader = current?.reader.readerAfter(state) ?? this.readerOfState(state);
    this.#current = { state, reader };
    return reader;
  }

  #keep(key: string, result: CachedResult): void {
    this.#results.delete(key);
    this.#results.set(key, result);
    const [oldest] = this.#results.keys();
    if (this.#results.size > MAX_RESULTS && oldest) this.#results.delete(oldest);
  }
}

/** A key that doesn't depend on the order of the fields. */
const textOf = (question: CoreRequest) =>
  JSON.stringify(Object.entries(question).sort(([first], [second]) => (first < second ? -1 : 1)));
