interface Reading {
  readonly value: number;
  readonly atMs: number;
}

/** How fast counters grow between two readings. */
export class Rates {
  private readonly previous = new Map<string, Reading>();

  /** Per second; undefined for the first reading and after a counter was reset. */
  read(key: string, value: number | undefined): number | undefined {
    if (value === undefined) return undefined;
    const atMs = performance.now();
    const previous = this.previous.get(key);
    this.previous.set(key, { value, atMs });
    if (!previous || atMs <= previous.atMs || value < previous.value) return undefined;
    return ((value - previous.value) * 1000) / (atMs - previous.atMs);
  }
}
