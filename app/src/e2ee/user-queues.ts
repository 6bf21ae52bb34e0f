/** Runs the work of each user in the order of the calls, one piece at a time; a failure doesn't stop what follows. */
export class UserQueues {
  readonly #tails = new Map<string, Promise<unknown>>();

  run<T>(userId: string, work: () => Promise<T>): Promise<T> {
    const result = (this.#tails.get(userId) ?? Promise.resolve()).then(work);
    const tail = result
      .catch(() => {})
      .finally(() => {
        if (this.#tails.get(userId) === tail) this.#tails.delete(userId);
      });
    this.#tails.set(userId, tail);
    return result;
  }
}
