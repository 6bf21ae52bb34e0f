const ATTEMPTS = 3;
const FIRST_PAUSE_MS = 400;

/** Runs an upload step until it succeeds, three times at most; a cancellation ends it at the next step. */
export async function retryUpload<T>(step: () => Promise<T>, signal?: AbortSignal): Promise<T> {
  for (let attempt = 1; ; attempt += 1) {
    signal?.throwIfAborted();
    try {
      return await step();
    } catch (error) {
      if (signal?.aborted || attempt === ATTEMPTS) throw error;
    }
    await new Promise((resolve) => setTimeout(resolve, FIRST_PAUSE_MS * 2 ** (attempt - 1)));
  }
}
