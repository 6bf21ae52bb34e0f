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

const isRefusal = (error: unknown) => error instanceof ApiError && error.status < 500;

/** Asks once more when no answer has come, or not for a while: it may be lost. The first answer counts, also a refusal. */
export async function firstAnswer<T>(ask: () => Promise<T>): Promise<T> {
  const first = ask();
  try {
    return await within(USUAL_ANSWER_MS, first);
  } catch (error) {
    if (isRefusal(error)) throw error;
  }
  const second = ask();
  // In an array, since a promise would give its own result.
  const answered = async (request: Promise<T>) => {
    await request.catch((error) => {
      if (!isRefusal(error)) throw error;
    });
    return [request] as const;
  };
  const [answer] = await Promise.any([first, second].map(answered)).catch(() => [second]);
  return answer;
}
