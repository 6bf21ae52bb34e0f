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
const MAX_ANSWERS = 64;

interface Answer {
  reply: CoreReply;
  time: number;
}

/** A cache for the core's results, by state and request. */
export class CoreAnswers {
  /** The most recently used state is the last one. */
  #states: { state: string; answers: Map<string, Answer> }[] = [];

  constructor(
    private readonly callCore: CallCore,
    private readonly now: () => number = Date.now,
  ) {}

  ask: CallCore = async (request) => {
    const { state, ...question } = request;
    const lifetime = LIFETIMES.get(request.op);
    if (!lifetime || state === undefined) return this.callCore(request);

    const answers = this.#answersFor(state);
    const key = textOf(question);
    const known = answers.get(key);
    const age = known ? this.now() - known.time : 0;
    // If the clock was set back, the age is unknown.
    if (known && age >= 0 && age < lifetime) return copyJson(known.reply);

    const time = this.now();
    const { state: _, ...reply } = await this.callCore(request);
    answers.delete(key);
    if (reply.error) return reply;
    answers.set(key, { reply: copyJson(reply), time });
    for (const oldest of answers.keys()) {
      if (answers.size <= MAX_ANSWERS) break;
      answers.delete(oldest);
    }
    return reply;
  };

  #answersFor(state: string): Map<string, Answer> {
    const known = this.#states.find((entry) => entry.state === state) ?? { state, answers: new Map() };
    this.#states = [...this.#states.filter((entry) => entry !== known), known].slice(-MAX_STATES);
    return known.answers;
  }
}

/** A key that doesn't depend on the order of the fields. */
const textOf = (question: CoreRequest) =>
  JSON.stringify(Object.entries(question).sort(([first], [second]) => (first < second ? -1 : 1)));
