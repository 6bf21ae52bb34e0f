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
  credentials?: 'include';
  cache?: 'no-store';
}

/** "." and ".." lead to another path even when they are encoded. */
const DOT_SEGMENT = /\/(?:\.|%2e){1,2}(?:\/|$)/i;

/** How long a request may take with its response, unless its caller decides: some are never answered. */
function limitOf({ method, body }: SingleRequest): AbortSignal {
  const limitMs = body && typeof body !== 'string' ? 300_000 : method === 'GET' ? 60_000 : 30_000;
  const limit = new AbortController();
  AbortSignal.timeout(limitMs).addEventListener('abort', () => limit.abort(new RequestTimeoutError()));
  return limit.signal;
}

/** Sends a request exactly once, whatever the answer. */
export async function sendOnce(target: RequestTarget, request: SingleRequest): Promise<Response> {
  const { path, headers, signal = limitOf(request), ...init } = request;
  if (DOT_SEGMENT.test(path.split('?')[0]!)) throw new Error('Invalid request path');
  return target.connection.fetch(target.baseUrl + path, {
    ...init,
    signal,
    headers: { ...target.headers, ...headers },
  });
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
