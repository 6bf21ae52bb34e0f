import {
  type AuthClient,
  type CallsClient,
  type ChatsClient,
  type CommunitiesClient,
  type Connection,
  createAuthClient,
  createCallsClient,
  createChatsClient,
  createCommunitiesClient,
  createMessagesClient,
  createUsersClient,
  createWebPushClient,
  type MessagesClient,
  type UsersClient,
  type WebPushClient,
} from '@nadri/api-client';
import { cryptoCapabilityHeaders } from './crypto-capabilities';
import { isPageOnline } from './page-environment';
import { type ServiceRequest, serviceFetch } from './service-fetch';

interface AccountServicesOptions {
  baseUrl: string;
  authHeaders?: Record<string, string>;
  /** Asks for a new access token after a refusal; true when there is one. */
  refresh(): Promise<boolean>;
}

/**
 * What acts for one account at the service. It outlives an expired session of the account. Once closed, it rejects
 * every call, new or under way: nothing can be sent or shown in the name of the next user.
 */
export class AccountServices {
  readonly authApi: AuthClient;
  readonly chatsApi: ChatsClient;
  readonly messagesApi: MessagesClient;
  readonly usersApi: UsersClient;
  readonly callsApi: CallsClient;
  readonly communitiesApi: CommunitiesClient;
  readonly webPushApi: WebPushClient;
  /** A browser has opened the account without the service: there is only what this device keeps of it. */
  savedOnly = false;
  private token: string | null = null;
  private readonly end = new AbortController();

  constructor(
    /** Null when the access token does not say it. */
    readonly userId: string | null,
    private readonly options: AccountServicesOptions,
  ) {
    const { baseUrl, authHeaders, refresh } = options;
    const connection: Connection = { fetch: this.fetch, closed: this.closed };
    this.authApi = createAuthClient(baseUrl, authHeaders, connection);
    this.chatsApi = createChatsClient(baseUrl, cryptoCapabilityHeaders, connection);
    this.messagesApi = createMessagesClient(baseUrl, {}, connection);
    this.usersApi = createUsersClient(baseUrl, {}, connection);
    this.callsApi = createCallsClient(baseUrl, {}, connection);
    this.communitiesApi = createCommunitiesClient(baseUrl, cryptoCapabilityHeaders, connection);
    this.webPushApi = createWebPushClient(baseUrl, {}, connection);
    for (const client of [
      this.authApi,
      this.chatsApi,
      this.messagesApi,
      this.usersApi,
      this.callsApi,
      this.communitiesApi,
      this.webPushApi,
    ]) {
      client.setUnauthorizedHandler(refresh);
    }
  }

  /** Aborted by `close`. */
  get closed(): AbortSignal {
    return this.end.signal;
  }

  /** Requests carry this token from now on; null while the session has expired. */
  authorize(token: string | null): void {
    this.token = token;
  }

  readonly refresh = (): Promise<boolean> => this.options.refresh();

  /** Whether it makes sense to ask the service. */
  readonly isOnline = (): boolean => isPageOnline() && !this.savedOnly;

  get accessToken(): string | null {
    return this.token;
  }

  /** Fetches from any address; token and cookies go to the service only. */
  readonly fetch = async (url: string, init: ServiceRequest = {}): Promise<Response> => {
    if (this.savedOnly && !this.token) throw new TypeError('Not signed in yet');
    const signal = init.signal ? AbortSignal.any([this.closed, init.signal]) : this.closed;
    return serviceFetch(url, this.token, { ...init, signal }, this.options.baseUrl);
  };

  close(): void {
    this.token = null;
    this.end.abort();
  }
}
