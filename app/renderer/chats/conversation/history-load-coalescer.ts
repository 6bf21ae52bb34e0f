/** Keeps background refreshes of a chat's history from running beside another load of the same chat. */
export class HistoryLoadCoalescer<Result> {
  private readonly pending = new Map<string, Promise<Result>>();

  /** Loads now, whatever else is under way. */
  start(key: string, load: () => Promise<Result>): Promise<Result> {
    const promise = load();
    this.pending.set(key, promise);
    const forget = () => {
      if (this.pending.get(key) === promise) this.pending.delete(key);
    };
    promise.then(forget, forget);
    return promise;
  }

  /** Shares the load under way with `join`; otherwise the refresh follows it, together with others that wait. */
  refresh(key: string, load: () => Promise<Result>, join = false): Promise<Result> {
    const running = this.pending.get(key);
    if (!running) return this.start(key, load);
    if (join) return running;
    const next = () => this.refresh(key, load, true);
    return running.then(next, next);
  }
}
