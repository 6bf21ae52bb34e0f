import { RequestTimeoutError } from './errors';

export type HeaderMap = Record<string, string>;

export const JSON_CONTENT_TYPE: HeaderMap = { 'Content-Type': 'application/json' };

/** How requests get to the service. */
export interface Connection {
  fetch(url: string, init: RequestInit): Promise<Response>;
  /** Once aborted, every call is rejected, also one under way. */
  readonly closed?: AbortSignal;
}

export const openConnection: Connection = { fetch: (url, init) => fetch(url, init) };

/** What a request is made from: read again for every request, since a refresh changes the headers. */
export interface RequestTarget {
  readonly baseUrl: string;
  readonly headers: HeaderMap;
  readonly connection: Connection;
}

export interface SingleRequest {
  method: string;
  path: string;
  headers?: HeaderMap;
  body?: string | Blob | FormData;
  signal?: AbortSignal;
  /** How long the request may take with its response, where that isn't the usual time. */
  limitMs?: number;
  credentials?: 'include';
  cache?: 'no-store';
}

const READING_LIMIT_MS = 60_000;
const WRITING_LIMIT_MS = 30_000;
export const FILE_LIMIT_MS = 5 * 60_000;
/** Several files share a slow line. */
const SLOWEST_BYTES_PER_MS = 8;

/** "." and ".." lead to another path even when they are encoded. */
const DOT_SEGMENT = /\/(?:\.|%2e){1,2}(?:\/|$)/i;

function limitMsOf({ method, body }: SingleRequest): number {
  if (method === 'GET') return READING_LIMIT_MS;
  if (!body || typeof body === 'string') return WRITING_LIMIT_MS;
  const parts = body instanceof Blob ? [body] : [...body.values()];
  const bytes = parts.reduce((sum, part) => sum + (part instanceof Blob ? part.size : 0), 0);
  return FILE_LIMIT_MS + Math.ceil(bytes / SLOWEST_BYTES_PER_MS);
}

/** Some requests are never answered, and each of them would keep one of the page's few connections. */
class Limit {
  private readonly end = new AbortController();
  readonly signal = this.end.signal;
  private turn = 0;

  constructor(private readonly limitMs: number) {
    this.restart();
  }

  private restart(): void {
    this.turn += 1;
    const { turn } = this;
    AbortSignal.timeout(this.limitMs).addEventListener('abort', () => {
      if (turn === this.turn) this.end.abort(new RequestTimeoutError());
    });
  }

  /** However long a response takes over a slow line, it fails only when nothing of it comes any more. */
  follow(response: Response): Response {
    const { body, status, headers } = response;
    if (!body) return response;
    const transform = (piece: Uint8Array, controller: TransformStreamDefaultController) => {
      this.restart();
      controller.enqueue(piece);
    };
    return new Response(body.pipeThrough(new TransformStream({ transform })), { status, headers });
  }
}

/** Sends a request exactly once, whatever the answer. */
export async function sendOnce(target: RequestTarget, request: SingleRequest): Promise<Response> {
  const { path, headers, signal, limitMs = limitMsOf(request), ...init } = request;
  if (DOT_SEGMENT.test(path.split('?')[0]!)) throw new Error('Invalid request path');
  const limit = new Limit(limitMs);
  const response = await target.connection.fetch(target.baseUrl + path, {
    ...init,
    signal: signal ? AbortSignal.any([signal, limit.signal]) : limit.signal,
    headers: { ...target.headers, ...headers },
  });
  return request.method === 'GET' ? limit.follow(response) : response;
}

/** Sends a form, whose content type with its boundary only the HTTP layer can name. */
export function sendForm(
  target: RequestTarget,
  path: string,
  form: FormData,
  signal?: AbortSignal,
): Promise<Response> {
  const headers = Object.fromEntries(
    Object.entries(target.headers).filter(([name]) => name.toLowerCase() !== 'content-type'),
  );
  const { baseUrl, connection } = target;
  return sendOnce({ baseUrl, headers, connection }, { method: 'POST', path, body: form, signal });
}

export function fileForm(file: Blob): FormData {
  const form = new FormData();
  form.append('file', file);
  return form;
}

/** A value as one segment of a path. */
export const segment: (value: string) => string = encodeURIComponent;

/** Form-encoded fields, in their order; a field without a value is left out. */
export function query(fields: Record<string, string | number | undefined | null>): string {
  const parameters = new URLSearchParams();
  for (const [name, value] of Object.entries(fields)) {
    if (value !== undefined && value !== null) parameters.append(name, String(value));
  }
  return parameters.toString();
}
