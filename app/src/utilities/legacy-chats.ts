/*
 * Sends JSON chat requests to the service and returns the parsed answers as they come. The public
 * methods choose path, body and token, and `call` makes the request after checking that it stays
 * on the service's origin. Without a token, reads give an empty result and `markAsRead` does
 * nothing, while sending a message or creating a group throws.
 */
import type { HostContext, LegacyChatService } from '../host-services';

interface ChatRequest {
  method?: 'GET' | 'POST' | 'PATCH';
  body?: Record<string, unknown>;
  token?: string | null;
}

/** Plain chat calls that no current page makes. */
export class LegacyChats implements LegacyChatService {
  constructor(private readonly context: Pick<HostContext, 'apiOrigin' | 'accessToken'>) {}

  /**
   * The token is left out on purpose of the call, so no Authorization header is sent. A missing
   * body becomes `{}`.
   */
  async sendRequest(endpoint: string, body: Record<string, unknown> | null | undefined): Promise<unknown> {
    return this.call(endpoint, { method: 'POST', body: body ?? {} });
  }

  async chats(): Promise<unknown> {
    const token = this.context.accessToken();
    return token ? this.call('/chats', { token }) : { chats: [] };
  }

  async messages(chatId: string): Promise<unknown> {
    const token = this.context.accessToken();
    return token ? this.call(chatPath(chatId, 'messages'), { token }) : { messages: [], hasMore: false };
  }

  async sendMessage(chatId: string, text: string): Promise<unknown> {
    return this.call(chatPath(chatId, 'messages'), { method: 'POST', body: { text }, token: this.token() });
  }

  async createGroupChat(name: string, userIds: string[]): Promise<unknown> {
    const body = { title: name, participantIds: userIds };
    return this.call('/chats/group', { method: 'POST', body, token: this.token() });
  }

  async participants(chatId: string): Promise<unknown> {
    const token = this.context.accessToken();
    return token ? this.call(chatPath(chatId, 'participants'), { token }) : [];
  }

  async markAsRead(messageId: string, chatId: string): Promise<void> {
    const token = this.context.accessToken();
    if (token) await this.call(chatPath(chatId, 'read'), { method: 'PATCH', body: { messageId }, token });
  }

  /**
   * For calls that cannot be answered with an empty result; it throws before any request is made.
   */
  private token(): string {
    const token = this.context.accessToken();
    if (!token) throw new Error('No token');
    return token;
  }

  private async call(path: string, { method = 'GET', body, token }: ChatRequest): Promise<unknown> {
    const { origin } = new URL(this.context.apiOrigin);
    const url = new URL(origin + path);
    if (!path.startsWith('/') || url.origin !== origin) throw new Error('Invalid request');
    const response = await fetch(url, {
      method,
      headers: {
        ...(body ? { 'Content-Type': 'application/json' } : {}),
        ...(token ? { Authorization: `Bearer ${token}` } : {}),
      },
      ...(body ? { body: JSON.stringify(body) } : {}),
    });
    // The status is not looked at, so the JSON body of a 400 comes back like any other result. An
    // answer that is not JSON rejects.
    return response.json();
  }
}

/** A chat id is one segment of the path, whatever it holds. */
function chatPath(chatId: string, part: string): string {
  // The only names that lead out of their place as they are.
  if (chatId === '.' || chatId === '..') throw new Error('Invalid request');
  // Encoding turns the slash in "../users" into "%2F", which keeps the id a single segment. The
  // dots of ".." would pass unchanged, hence the check before.
  return `/chats/${encodeURIComponent(chatId)}/${part}`;
}
