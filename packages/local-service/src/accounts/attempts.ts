import { HttpError } from '../core/http-error';
import { type Clock, MINUTE } from '../core/time';

const WINDOW = 5 * MINUTE;
const MOST_FAILURES_OF_ACCOUNT = 10;
/** Several people can share an address. On one machine all of them do. */
const MOST_FAILURES_FROM_ADDRESS = 100;
const MOST_KEYS = 10_000;

/** Slows down password guessing: after too many failures within a few minutes the account or address has to wait. */
export class Attempts {
  readonly #failures = new Map<string, number[]>();

  constructor(private readonly clock: Clock) {}

  /** Every attempt counts as a failure until it succeeds, so that parallel attempts don't get around the limit. */
  begin(account: string, address: string): void {
    const isBlocked =
      this.#recent(account).length >= MOST_FAILURES_OF_ACCOUNT ||
      this.#recent(address).length >= MOST_FAILURES_FROM_ADDRESS;
    if (isBlocked) {
      throw new HttpError(429, 'Слишком много попыток. Попробуйте позже.');
    }
    if (this.#failures.size > MOST_KEYS) this.#failures.clear();
    for (const key of [account, address]) this.#failures.set(key, [...this.#recent(key), this.clock()]);
  }

  succeed(account: string, address: string): void {
    this.#failures.delete(account);
    this.#failures.set(address, this.#recent(address).slice(1));
  }

  #recent(key: string): number[] {
    return (this.#failures.get(key) ?? []).filter((time) => time > this.clock() - WINDOW);
  }
}
