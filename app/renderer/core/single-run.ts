/** Runs a task once at a time. A request during a run gets the next one, shared with all others that wait. */
export class SingleRun {
  private running: Promise<void> | null = null;
  private next: Promise<void> | null = null;

  /** How many runs have begun. */
  count = 0;

  constructor(private readonly task: () => Promise<void>) {}

  /** Resolves after a run that began after this call. */
  run(): Promise<void> {
    if (this.next) return this.next;
    if (!this.running) return this.begin();
    const begin = () => {
      this.next = null;
      return this.begin();
    };
    this.next = this.running.then(begin, begin);
    return this.next;
  }

  /** Resolves after the current run; at once without one. */
  async settled(): Promise<void> {
    await this.running;
  }

  /** Shares the current run instead of asking for another one. */
  join(): Promise<void> {
    return this.running ?? this.run();
  }

  private begin(): Promise<void> {
    this.count += 1;
    this.running = this.task().finally(() => {
      this.running = null;
    });
    return this.running;
  }
}

/** The same for a task that is done for many things, each with runs of its own. */
export class SingleRuns {
  private readonly runs = new Map<string, SingleRun>();

  of(key: string, task: () => Promise<void>): SingleRun {
    const run = this.runs.get(key) ?? new SingleRun(task);
    this.runs.set(key, run);
    return run;
  }
}
