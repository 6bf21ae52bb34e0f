import { SILENCE_LIMIT_MS, unlessSilent } from './unless-silent';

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
  /** How long there may be no sign of the service, where that isn't the usual time. */
  limitMs?: number;
  credentials?: 'include';
  cache?: 'no-store';
}

const WRITING_LIMIT_MS = 30_000;
export const FILE_LIMIT_MS = 5 * 60_000;

/** "." and ".." lead to another path even when they are encoded. */
const DOT_SEGMENT = /\/(?:\.|%2e){1,2}(?:\/|$)/i;

function silenceLimitMs({ method, body }: SingleRequest): number {
  if (method === 'GET') return SILENCE_LIMIT_MS;
  return !body || typeof body === 'string' ? WRITING_LIMIT_MS : FILE_LIMIT_MS;
}

/** Reading changes nothing: what got no response for so long is asked for once more, as the response may be lost. */
const ASK_AGAIN_MS = 10_000;

/** Resolves with whichever response comes first. */
async function askAgain(ask: (signal: AbortSignal) => Promise<Response>): Promise<Response> {
  const attempts = [new AbortController(), new AbortController()] as const;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const attempt = async (own: AbortController, other: AbortController) => {
    const response = await ask(own.signal);
    other.abort();
    return response;
  };
  const again = new Promise<Response>((resolve, reject) => {
    timer = setTimeout(() => attempt(attempts[1], attempts[0]).then(resolve, reject), ASK_AGAIN_MS);
  });
  try {
    return await Promise.race([attempt(...attempts), again]);
  } catch (error) {
    for (const one of attempts) one.abort();
    throw error;
  } finally {
    clearTimeout(timer);
  }
}

/** Sends a request that may change something exactly once, whatever the answer. */
export async function sendOnce(target: RequestTarget, request: SingleRequest): Promise<Response> {
  const { path, headers, limitMs = silenceLimitMs(request), ...init } = request;
  if (DOT_SEGMENT.test(path.split('?')[0]!)) throw new Error('Invalid request path');
  const { baseUrl, connection } = target;
  const fetch = unlessSilent((url, options) => connection.fetch(url, options), limitMs);
  const send = (signal = request.signal) =>
    fetch(baseUrl + path, { ...init, signal, headers: { ...target.headers, ...headers } });
  if (request.method !== 'GET' || request.limitMs !== undefined) return send();
  return askAgain((own) => send(request.signal ? AbortSignal.any([request.signal, own]) : own));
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
