import type { Fetch } from './unless-silent';

const ASK_AGAIN_AFTER_MS = 10_000;

/** What the next response releases; there while none has come since a question was repeated. */
let held: (() => void)[] | null = null;

/** Something was answered, so that the line isn't silent. */
export function noteResponse(): void {
  const released = held ?? [];
  held = null;
  for (const release of released) release();
}

/**
 * For requests that only read: the response may be lost while others get through, so after some time without one the
 * service is asked once more. Whichever response comes first counts, and the other request is given up.
 * Over a silent line a single question is repeated: page engines first ask whether they may send it, and that keeps one of
 * the page's few connections even once the repeat is given up.
 */
export const askingAgain =
  (fetch: Fetch): Fetch =>
  async (url, init) => {
    const ask = (options: { cache?: 'no-store' } = {}) => {
      const end = new AbortController();
      const signal = init.signal ? AbortSignal.any([init.signal, end.signal]) : end.signal;
      return { end, response: fetch(url, { ...init, ...options, signal }) };
    };
    const first = ask();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const isLate = new Promise<null>((resolve) => {
      timer = setTimeout(resolve, ASK_AGAIN_AFTER_MS, null);
    });
    const response = await Promise.race([first.response, isLate]).finally(() => clearTimeout(timer));
    if (response) return response;
    if (held) {
      const isAnswering = new Promise<null>((resolve) => held?.push(() => resolve(null)));
      const late = await Promise.race([first.response, isAnswering]);
      if (late) return late;
    }
    held ??= [];

    // Page engines let it wait for the first one unless it goes past their cache.
    const requests = [first, ask({ cache: 'no-store' })];
    const answered = await Promise.any(
      requests.map(async (request) => {
        const { status } = await request.response;
        // An overloaded service may refuse the repeat and still answer the first.
        if (request !== first && (status === 429 || status >= 500)) throw new Error('Refused');
        return request;
      }),
    ).catch(() => first);
    for (const request of requests) if (request !== answered) request.end.abort();
    return answered.response;
  };
