import { copyJson } from '../../chat/protected-json-state';
import type { CallCore, CoreReply, CoreRequest } from './store-operation';

/**
 * How long the result of a reading request stays valid for one state. Signatures are always created again. A group's
 * status also reports expired lifetimes, which are counted in days, so a minute doesn't matter.
 */
const LIFETIMES = new Map([
  ['members', Number.POSITIVE_INFINITY],
  ['key_package_refs', Number.POSITIVE_INFINITY],
  ['get_checkpoint', Number.POSITIVE_INFINITY],
  ['group_status', 60_000],
]);
/** The current states of two accounts, each with the state before a pending change. */
const MAX_STATES = 4;
const MAX_RESULTS = 64;

interface CachedResult {
  reply: CoreReply;
  time: number;
}

/** A cache for the core's results, by state and request. */
export class CoreCache {
  /** The most recently used state is the last one. */
  #states: { state: string; results: Map<string, CachedResult> }[] = [];

  constructor(
    private readonly callCore: CallCore,
    private readonly now: () => number = Date.now,
  ) {}

  call: CallCore = async (request) => {
    const { state, ...question } = request;
    const lifetime = LIFETIMES.get(request.op);
    if (!lifetime || state === undefined) return this.callCore(request);

    const results = this.#resultsFor(state);
    const key = textOf(question);
    const known = results.get(key);
    const age = known ? this.now() - known.time : 0;
    // If the clock was set back, the age is unknown.
    if (known && age >= 0 && age < lifetime) return copyJson(known.reply);

    const time = this.now();
    const { state: _, ...reply } = await this.callCore(request);
    results.delete(key);
    if (reply.error) return reply;
    results.set(key, { reply: copyJson(reply), time });
    for (const oldest of results.keys()) {
      if (results.size <= MAX_RESULTS) break;
      results.delete(oldest);
    }
    return reply;
  };

  #resultsFor(state: string): Map<string, CachedResult> {
    const known = this.#states.find((entry) => entry.state === state) ?? { state, results: new Map() };
    this.#states = [...this.#states.filter((entry) => entry !== known), known].slice(-MAX_STATES);
    return known.results;
  }
}

/** A key that doesn't depend on the order of the fields. */
const textOf = (question: CoreRequest) =>
  JSON.stringify(Object.entries(question).sort(([first], [second]) => (first < second ? -1 : 1)));
