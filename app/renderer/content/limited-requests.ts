/** Runs tasks in their order, but never more than a few at a time. */
export class LimitedRequests {
  private running = 0;
  private readonly waiting: (() => void)[] = [];

  constructor(private readonly atOnce: number) {}

  async run<Result>(task: () => Promise<Result>): Promise<Result> {
    if (this.running >= this.atOnce) await new Promise<void>((start) => this.waiting.push(start));
    else this.running += 1;
    try {
      return await task();
    } finally {
      const next = this.waiting.shift();
      // The next task takes over the place directly.
      if (next) next();
      else this.running -= 1;
    }
  }
}
