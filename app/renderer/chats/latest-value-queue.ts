/** Brings only the newest value of each key out, one at a time, and none twice. */
export class LatestValueQueue<Value> {
  private readonly lastCompleted = new Map<string, Value>();
  private readonly pending = new Map<string, Value>();
  private readonly running = new Map<string, Promise<void>>();

  /** Resolves when nothing of the key waits any more; rejects when a value could not be brought out. */
  enqueue(key: string, value: Value, run: (value: Value) => Promise<unknown>): Promise<void> {
    if (this.lastCompleted.get(key) !== value) this.pending.set(key, value);
    const running = this.running.get(key);
    if (running) return running;
    // Also for a value that an earlier failure has left behind.
    if (!this.pending.has(key)) return Promise.resolve();
    const drain = Promise.resolve().then(() => this.drain(key, run));
    this.running.set(key, drain);
    return drain;
  }

  private async drain(key: string, run: (value: Value) => Promise<unknown>): Promise<void> {
    try {
      while (this.pending.has(key)) {
        const value = this.pending.get(key) as Value;
        this.pending.delete(key);
        if (this.lastCompleted.get(key) === value) continue;
        await run(value);
        this.lastCompleted.set(key, value);
      }
    } finally {
      this.running.delete(key);
    }
  }
}
