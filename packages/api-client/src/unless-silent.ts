import { noteResponse } from './asking-again';
import { RequestTimeoutError } from './errors';

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

/** For what is read: a connection can end unnoticed. */
export const SILENCE_LIMIT_MS = 60_000;
/** Nothing tells how much has gone out yet, and several requests share a slow line. */
const SLOWEST_SENDING = 8;
/** In bytes per millisecond, too. What comes in drops would keep its caller waiting for ever. */
const SLOWEST_RECEIVING = 1;

function sizeOf(body: RequestInit['body']): number {
  if (typeof body === 'string') return body.length;
  if (body instanceof Blob) return body.size;
  return body instanceof FormData ? [...body.values()].reduce((sum, part) => sum + sizeOf(part), 0) : 0;
}

/** Time counts only while the service is waited for, not while the caller does something else before it reads on. */
class Silence {
  private readonly end = new AbortController();
  readonly signal = this.end.signal;
  private leftMs: number;

  constructor(
    private readonly limitMs: number,
    sentBytes: number,
  ) {
    this.leftMs = limitMs + sentBytes / SLOWEST_SENDING;
  }

  async wait<T>(next: () => Promise<T>): Promise<T> {
    const start = performance.now();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const isOver = new Promise<never>((_, fail) => {
      timer = setTimeout(() => {
        const error = new RequestTimeoutError();
        fail(error);
        this.end.abort(error);
      }, this.leftMs);
    });
    try {
      return await Promise.race([next(), isOver]);
    } finally {
      clearTimeout(timer);
      this.leftMs -= performance.now() - start;
    }
  }

  break(bytes: number): void {
    this.leftMs = Math.min(this.limitMs, this.leftMs + bytes / SLOWEST_RECEIVING);
  }
}

/** Page engines give even a response that can't have a body an empty one. */
const WITHOUT_BODY = new Set([204, 205, 304]);

/** The response with this body. Page engines hide the reason why one has failed, which the signal knows. */
function withBody(response: Response, body: ReadableStream, signal: AbortSignal): Response {
  const copy = new Response(body, response);
  const reader = (name: 'arrayBuffer' | 'blob' | 'json' | 'text') => {
    const read = copy[name].bind(copy) as () => Promise<unknown>;
    const value = () =>
      read().catch((error) => {
        throw signal.aborted ? signal.reason : error;
      });
    return { value };
  };
  return Object.defineProperties(copy, {
    url: { value: response.url },
    redirected: { value: response.redirected },
    arrayBuffer: reader('arrayBuffer'),
    blob: reader('blob'),
    json: reader('json'),
    text: reader('text'),
  });
}

/**
 * Some requests are never answered, and each of them would keep one of the page's few connections. Over a slow line a request
 * may take long: it fails with a `RequestTimeoutError` only when nothing comes for so long, once there was time to send it.
 */
export const unlessSilent =
  (fetch: Fetch, limitMs = SILENCE_LIMIT_MS): Fetch =>
  async (url, init) => {
    const silence = new Silence(limitMs, sizeOf(init.body));
    const signal = init.signal ? AbortSignal.any([init.signal, silence.signal]) : silence.signal;
    const response = await silence.wait(() => fetch(url, { ...init, signal }));
    noteResponse();
    if (!response.body || WITHOUT_BODY.has(response.status)) return response;

    silence.break(Number.POSITIVE_INFINITY);
    const reader = response.body.getReader();
    const body = new ReadableStream({
      async pull(controller) {
        const { done, value } = await silence.wait(() => reader.read());
        if (done) return controller.close();
        silence.break(value.length);
        controller.enqueue(value);
      },
      cancel: (reason) => reader.cancel(reason),
    });
    return withBody(response, body, signal);
  };
