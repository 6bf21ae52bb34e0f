import { ApiError } from './errors';
import { readApart } from './read-apart';
import {
  type Connection,
  type HeaderMap,
  JSON_CONTENT_TYPE,
  openConnection,
  type SingleRequest,
  sendRequest,
} from './request';
import { parseResponse } from './response';

type WriteOptions = Pick<SingleRequest, 'keepalive' | 'credentials'>;

/** Asks for a new access token; true when there is one and the refused request is worth sending again. */
export type UnauthorizedHandler = () => Promise<boolean>;

/** Paths of plain chats, which are gone permanently once the service has removed the account's plain history. */
const PLAIN_HISTORY_PATHS = [
  /^\/chats\/[^/?]+\/(?:messages|draft|pinned-messages|shared-content)(?=[/?]|$)/,
  /^\/(?:attachments|chats\/link-preview)(?=[/?]|$)/,
];

export class ApiClient {
  /** Sent with every request; changed only by `setAuthorization`. */
  readonly headers: HeaderMap;
  private unauthorizedHandler: UnauthorizedHandler | null = null;
  private legacyHistoryPurged = false;

  constructor(
    readonly baseUrl: string,
    defaultHeaders: HeaderMap = {},
    readonly connection: Connection = openConnection,
  ) {
    this.headers = { ...defaultHeaders };
  }

  get<T = unknown>(path: string, options: { signal?: AbortSignal } = {}): Promise<T> {
    const { signal } = options;
    return this.request(path, () =>
      readApart(this.baseUrl + path, (cache) =>
        sendRequest(this, { method: 'GET', path, signal, credentials: 'include', ...cache }),
      ),
    );
  }

  post<T = unknown>(path: string, body?: unknown, options: WriteOptions = {}): Promise<T> {
    return this.write('POST', path, body, options);
  }

  put<T = unknown>(path: string, body?: unknown): Promise<T> {
    return this.write('PUT', path, body);
  }

  patch<T = unknown>(path: string, body?: unknown): Promise<T> {
    return this.write('PATCH', path, body);
  }

  delete<T = unknown>(path: string, body?: unknown): Promise<T> {
    return this.write('DELETE', path, body);
  }

  setAuthorization(token: string | null | undefined): void {
    if (token) this.headers['Authorization'] = `Bearer ${token}`;
    else delete this.headers['Authorization'];
  }

  setUnauthorizedHandler(handler: UnauthorizedHandler | null): void {
    this.unauthorizedHandler = handler;
  }

  /** Refuses the paths of plain history from now on, or allows them again for another account. */
  setLegacyHistoryPurged(purged: boolean): void {
    this.legacyHistoryPurged = purged;
  }

  private write<T>(method: string, path: string, body: unknown, options: WriteOptions = {}): Promise<T> {
    const text = body === undefined ? undefined : JSON.stringify(body);
    const request = { method, path, headers: JSON_CONTENT_TYPE, body: text };
    return this.request(path, () => sendRequest(this, { ...request, credentials: 'include', ...options }));
  }

  private async request<T>(path: string, send: () => Promise<Response>): Promise<T> {
    const { closed } = this.connection;
    this.refusePlainHistory(path);
    let response = await send();
    closed?.throwIfAborted();
    if (response.status === 401 && (await this.unauthorizedHandler?.())) response = await send();
    const value = await parseResponse<T>(response);
    closed?.throwIfAborted();
    // The history may have been removed while the request was under way.
    this.refusePlainHistory(path);
    return value;
  }

  private refusePlainHistory(path: string): void {
    if (this.legacyHistoryPurged && PLAIN_HISTORY_PATHS.some((pattern) => pattern.test(path))) {
      throw new ApiError('Старая переписка удалена. Подготавливаем защищённый чат.', 410);
    }
  }
}

export function createApiClient(baseUrl: string, defaultHeaders?: HeaderMap): ApiClient {
  return new ApiClient(baseUrl, defaultHeaders);
}
