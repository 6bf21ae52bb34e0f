export type HeaderMap = Record<string, string>;

export const JSON_CONTENT_TYPE: HeaderMap = { 'Content-Type': 'application/json' };

/** What a request is made from: read anew for every request, since a refresh changes the headers. */
export interface RequestTarget {
  readonly baseUrl: string;
  readonly headers: HeaderMap;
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

/** Sends a request exactly once, whatever the answer. */
export function sendOnce(target: RequestTarget, request: SingleRequest): Promise<Response> {
  const { path, headers, ...init } = request;
  return fetch(target.baseUrl + path, { ...init, headers: { ...target.headers, ...headers } });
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
  return sendOnce({ baseUrl: target.baseUrl, headers }, { method: 'POST', path, body: form, signal });
}

export function fileForm(file: Blob): FormData {
  const form = new FormData();
  form.append('file', file);
  return form;
}

/** A value as one segment of a path. The two dot segments would change the path even when encoded. */
export function segment(value: string): string {
  if (value === '.' || value === '..') throw new Error('Invalid path segment');
  return encodeURIComponent(value);
}

/** Form-encoded fields, in their order; a field without a value is left out. */
export function query(fields: Record<string, string | number | undefined | null>): string {
  const parameters = new URLSearchParams();
  for (const [name, value] of Object.entries(fields)) {
    if (value !== undefined && value !== null) parameters.append(name, String(value));
  }
  return parameters.toString();
}
