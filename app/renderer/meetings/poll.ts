/** Repeats a task until the signal is aborted, each time a while after the last one has ended. */
export async function poll(
  task: () => Promise<void>,
  intervalMs: number,
  signal: AbortSignal,
): Promise<void> {
  while (!signal.aborted) {
    await task();
    await new Promise((resolve) => setTimeout(resolve, intervalMs));
  }
}
