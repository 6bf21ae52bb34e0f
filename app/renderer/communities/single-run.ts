/** One run at a time, with one more for all who ask meanwhile. Everybody waits for a run that began after they asked. */
export class SingleRun {
  private running: Promise<void> | null = null;
  private next: Promise<void> | null = null;

  constructor(private readonly task: () => Promise<void>) {}

  run(): Promise<void> {
    if (!this.running) return this.begin();
    this.next ??= this.running.then(() => {
      this.next = null;
      return this.begin();
    });
    return this.next;
  }

  /** Somebody has asked since the current run began, so what it brings may lack the newest. */
  get isOutdated(): boolean {
    return this.next !== null;
  }

  private begin(): Promise<void> {
    this.running = this.task().finally(() => {
      this.running = null;
    });
    return this.running;
  }
}
