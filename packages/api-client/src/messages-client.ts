/*
 * Builds the paths for reading a chat's messages and calls, searching them and marking one as
 * read, and sends them through the inherited request methods. Ids go through `segment` and
 * parameters through `query` before they enter a path. Only the search result passes a reader
 * here; the other answers are returned under their declared types.
 */
import { ApiClient } from './api-client';
import type { MessagePage, MessageSearchPage } from './chat-records';
import { searchPage } from './chat-records';
import { readAnswer } from './reading';
import { type Connection, type HeaderMap, query, segment } from './request';

export class MessagesClient extends ApiClient {
  /** Ended calls of a direct chat, as message rows. A service without this path responds with 404. */
  getCalls(
    chatId: string,
    { cursor, limit, signal }: { cursor?: string; limit?: number; signal?: AbortSignal } = {},
  ): Promise<MessagePage> {
    return this.get(`/chats/${segment(chatId)}/calls?${query({ cursor, limit })}`, { signal });
  }

  getMessages(
    chatId: string,
    options: { before?: string; around?: string; limit?: number; signal?: AbortSignal } = {},
  ): Promise<MessagePage> {
    const { before, around, limit, signal } = options;
    const fields = query({ before, around, limit });
    // The question mark is added only when `query` gives something, so a call without options asks
    // for the bare path.
    return this.get(`/chats/${segment(chatId)}/messages${fields && `?${fields}`}`, { signal });
  }

  searchMessages(
    chatId: string,
    text: string,
    { cursor, limit }: { cursor?: string; limit?: number } = {},
  ): Promise<MessageSearchPage> {
    const search = `/chats/${segment(chatId)}/messages/search?${query({ q: text, cursor, limit })}`;
    // Rejects when the reader can make nothing of the page, instead of handing on a malformed one.
    return readAnswer(searchPage, this.get(search));
  }

  markRead(chatId: string, messageId: string): Promise<unknown> {
    return this.patch(`/chats/${segment(chatId)}/messages/${segment(messageId)}/read`);
  }
}

export function createMessagesClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): MessagesClient {
  return new MessagesClient(baseUrl, defaultHeaders, connection);
}
