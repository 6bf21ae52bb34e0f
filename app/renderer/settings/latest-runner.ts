/** Delivers only the result of the newest of several overlapping tasks. */
export class LatestRunner {
  private newest = 0;

  async run<Result>(
    task: () => Promise<Result>,
    onResult: (result: Result) => void,
    onError: (error: unknown) => void,
  ): Promise<void> {
    const run = ++this.newest;
    let result: Result;
    try {
      result = await task();
    } catch (error) {
      if (run === this.newest) onError(error);
      return;
    }
    if (run === this.newest) onResult(result);
  }

  /** Ignores the tasks that are still running. */
  cancel(): void {
    this.newest += 1;
  }
}
