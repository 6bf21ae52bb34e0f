/*
 * Fetches the emoji catalogue with a conditional request: the caller hands back the tag of its
 * last answer and learns whether its copy is still current.
 */
import { ApiClient } from './api-client';
import { type HeaderMap, sendRequest } from './request';
import { parseResponse } from './response';

export interface CatalogEmoji {
  emoji: string;
  nameEn: string;
  nameRu: string;
  sortOrder: number;
}

export interface EmojiCatalog {
  emojis: CatalogEmoji[];
  etag?: string;
  /** The catalogue is still the one that the given tag names; `emojis` is then empty. */
  notModified?: true;
}

export class EmojisClient extends ApiClient {
  async getEmojis(etag?: string): Promise<EmojiCatalog> {
    const response = await sendRequest(this, {
      method: 'GET',
      path: '/emojis',
      headers: etag ? { 'If-None-Match': etag } : {},
      cache: 'no-store',
    });
    // An absent header gives null, which becomes undefined to suit the optional member.
    const answeredTag = response.headers.get('ETag') ?? undefined;
    // A 304 has no body, so it must be handled before parsing; the caller's own tag stands in when
    // the answer repeats none.
    if (response.status === 304) return { emojis: [], etag: answeredTag ?? etag, notModified: true };
    return { ...(await parseResponse<EmojiCatalog>(response)), etag: answeredTag };
  }
}

export function createEmojisClient(baseUrl: string, defaultHeaders?: HeaderMap): EmojisClient {
  return new EmojisClient(baseUrl, defaultHeaders);
}
