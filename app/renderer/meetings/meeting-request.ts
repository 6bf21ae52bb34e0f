import { API_ORIGIN } from '@nadri/shared/configuration';
import { ANONYMOUS_REQUEST } from '@nadri/shared/e2ee/bounded-response';
import { UserError } from '../core/user-error';
import { genericActionFailureText } from '../core/user-error-message';
import { recordMeetingServerClock } from './meeting-server-clock';

/** The service refused a request. Its message is written for the user. */
export class MeetingHttpError extends UserError {
  override readonly name = 'MeetingHttpError';

  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

export const statusOf = (error: unknown): number | null =>
  error instanceof MeetingHttpError ? error.status : null;

export interface MeetingRequestOptions {
  method?: string;
  /** The account's access token, or the leave token of the participation. */
  token?: string | null | undefined;
  body?: Record<string, unknown>;
  signal?: AbortSignal;
}

/** So that a lost network doesn't hold back the user's next action. */
const REQUEST_LIMIT_MS = 15_000;
export const limitedSignal = (signal?: AbortSignal): AbortSignal => {
  const limit = AbortSignal.timeout(REQUEST_LIMIT_MS);
  return signal ? AbortSignal.any([signal, limit]) : limit;
};

const authorization = (token: string | null | undefined): Record<string, string> =>
  token ? { Authorization: `Bearer ${token}` } : {};

/** Sends a request as guests do: without cookies, and never redirected. */
export function fetchFromMeetings(
  path: string,
  token: string | null | undefined,
  init: RequestInit = {},
): Promise<Response> {
  const headers = { ...(init.headers as Record<string, string>), ...authorization(token) };
  return fetch(`${API_ORIGIN}/meetings${path}`, { ...ANONYMOUS_REQUEST, ...init, headers });
}

export async function refusal(response: Response, fallback: string): Promise<MeetingHttpError> {
  const body = await response.json().catch(() => null);
  return new MeetingHttpError(typeof body?.message === 'string' ? body.message : fallback, response.status);
}

/** `path` begins after "/meetings". */
export async function meetingRequest<Answer = unknown>(
  path: string,
  { method = 'GET', token, body, signal }: MeetingRequestOptions = {},
): Promise<Answer> {
  const sent = Date.now();
  const response = await fetchFromMeetings(path, token, {
    method,
    // The page may be closing.
    keepalive: path.endsWith('/leave'),
    ...(signal && { signal }),
    ...(body && { headers: { 'Content-Type': 'application/json' }, body: JSON.stringify(body) }),
  });
  recordMeetingServerClock(response.headers.get('Date'), sent, Date.now());
  if (!response.ok) throw await refusal(response, genericActionFailureText);
  return response.json();
}
