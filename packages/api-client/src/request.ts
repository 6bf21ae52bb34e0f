import { askingAgain } from './asking-again';
import { type Fetch, SILENCE_LIMIT_MS, unlessSilent } from './unless-silent';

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
  credentials?: 'include' | 'omit';
  /** Goes out even if the page closes. */
  keepalive?: boolean;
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

/** Whatever the response, nothing that may change something is sent a second time. */
export async function sendRequest(target: RequestTarget, request: SingleRequest): Promise<Response> {
  const { path, headers, limitMs = silenceLimitMs(request), ...init } = request;
  if (DOT_SEGMENT.test(path.split('?')[0]!)) throw new Error('Invalid request path');
  const { baseUrl, connection } = target;
  const send: Fetch = (url, options) => connection.fetch(url, options);
  const fetch = unlessSilent(request.method === 'GET' ? askingAgain(send) : send, limitMs);
  return fetch(baseUrl + path, { ...init, headers: { ...target.headers, ...headers } });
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
  return sendRequest({ baseUrl, headers, connection }, { method: 'POST', path, body: form, signal });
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
