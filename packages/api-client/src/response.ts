import { ApiError } from './errors';

function isText(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

export function errorMessageFromBody(body: unknown, status: number): string {
  const message = (body as { message?: unknown } | null)?.message;
  if (isText(message)) return message;
  const texts = Array.isArray(message) ? message.filter(isText) : [];
  return texts.length > 0 ? texts.join('; ') : `Request failed with status ${status}`;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

/** The body's JSON value, null when there is none. A body that breaks off is the connection's failure. */
export async function parseResponse<T>(response: Response): Promise<T> {
  const body = parseJson(await response.text());
  if (!response.ok) throw new ApiError(errorMessageFromBody(body, response.status), response.status);
  return body as T;
}
