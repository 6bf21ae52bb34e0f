import { ApiError } from '@nadri/api-client';

/** Fails when the work takes longer. What it still does then is nobody's concern. */
export async function within<T>(limitMs: number, work: Promise<T>): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new DOMException('Took too long', 'TimeoutError')), limitMs);
  });
  return Promise.race([work, limit]).finally(() => clearTimeout(timer));
}

const USUAL_ANSWER_MS = 5_000;

/** Asks once more when no answer has come, or not for a while: it may be lost. The first answer counts. */
export async function firstAnswer<T>(ask: () => Promise<T>): Promise<T> {
  const first = ask();
  try {
    return await within(USUAL_ANSWER_MS, first);
  } catch (error) {
    if (error instanceof ApiError && error.status < 500) throw error;
    const second = ask();
    return Promise.any([first, second]).catch(() => second);
  }
}
