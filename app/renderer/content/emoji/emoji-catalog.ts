import assetVersion from 'virtual:emoji-version';
import { type CatalogEmoji, createEmojisClient, type EmojisClient } from '@nadri/api-client';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { searchForm } from '@nadri/shared/search-form';
import { isPlainRecord } from '@nadri/shared/values';
import { guardedLocalStorage } from '../../core/guarded-storage';

export type EmojiCatalogEntry = CatalogEmoji;

/** The catalogue as the page's storage keeps it. */
export interface EmojiCatalogCache {
  cacheVersion: 2;
  /** The set of pictures it was stored for. */
  assetVersion: string;
  emojis: EmojiCatalogEntry[];
  /** Absent for the catalogue that came with the application. */
  etag?: string;
}

const CACHE_KEY = 'nadri.emoji-catalog.v2';
const EMPTY: EmojiCatalogCache = { cacheVersion: 2, assetVersion, emojis: [] };

/** The list if all its entries are valid and different; otherwise undefined. */
function validEmojiCatalog(value: unknown): EmojiCatalogEntry[] | undefined {
  if (!Array.isArray(value) || value.length === 0) return undefined;
  const isText = (text: unknown) => typeof text === 'string' && text !== '';
  const isWhole = (entry: unknown) =>
    isPlainRecord(entry) && isText(entry['emoji']) && isText(entry['nameEn']) && isText(entry['nameRu']);
  if (!value.every(isWhole)) return undefined;
  const emojis: EmojiCatalogEntry[] = value;
  return new Set(emojis.map(({ emoji }) => emoji)).size === emojis.length ? emojis : undefined;
}

/** All emoji to choose from: from the service, from the last run, or from the application itself. */
export class EmojiCatalog {
  private cache: EmojiCatalogCache | undefined;
  private refreshed = false;
  private refreshing: Promise<EmojiCatalogEntry[]> | undefined;
  private readonly listeners = new Set<(emojis: EmojiCatalogEntry[]) => void>();

  constructor(
    private readonly client: Pick<EmojisClient, 'getEmojis'>,
    private readonly storage: Pick<Storage, 'getItem' | 'setItem'>,
  ) {}

  /** The catalogue known without waiting; empty at the very first start. */
  get cached(): EmojiCatalogEntry[] {
    return this.read().emojis;
  }

  /** Makes sure that there is a catalogue, and asks the service for a newer one in the background. */
  async ensure(): Promise<EmojiCatalogEntry[]> {
    let { emojis } = this.read();
    if (emojis.length === 0) {
      const { default: shipped } = await import('virtual:emoji-catalog');
      const valid = validEmojiCatalog(shipped);
      if (!valid) throw new Error('Bundled emoji catalog is empty or malformed');
      // The service's response may have come first.
      emojis = this.read().emojis;
      if (emojis.length === 0) emojis = this.write(valid);
    }
    this.load().catch(() => undefined);
    return emojis;
  }

  /** Asks the service, once in a run unless forced. A failure keeps the current catalogue. */
  load({ force = false } = {}): Promise<EmojiCatalogEntry[]> {
    if (!force && this.refreshed) return Promise.resolve(this.cached);
    this.refreshing ??= this.refresh().finally(() => {
      this.refreshing = undefined;
    });
    return this.refreshing;
  }

  /** The listener gets every new catalogue, until it unsubscribes. */
  subscribe(listener: (emojis: EmojiCatalogEntry[]) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  private async refresh(): Promise<EmojiCatalogEntry[]> {
    try {
      const known = this.read().etag;
      const answer = await this.client.getEmojis(known);
      const emojis = answer.notModified ? this.cached : validEmojiCatalog(answer.emojis);
      if (answer.notModified && this.cached.length === 0) {
        throw new Error('Emoji catalog cache is unavailable for a 304 response');
      }
      if (!emojis) throw new Error('Emoji catalog response is empty or malformed');
      this.write(emojis, answer.etag ?? (answer.notModified ? known : undefined));
    } catch (error) {
      if (this.cached.length === 0) throw error;
    }
    this.refreshed = true;
    return this.cached;
  }

  private read(): EmojiCatalogCache {
    if (this.cache) return this.cache;
    try {
      const stored: unknown = JSON.parse(this.storage.getItem(CACHE_KEY) ?? 'null');
      if (!isPlainRecord(stored) || stored['cacheVersion'] !== 2 || stored['assetVersion'] !== assetVersion) {
        return EMPTY;
      }
      const emojis = validEmojiCatalog(stored['emojis']);
      if (!emojis) return EMPTY;
      const etag = stored['etag'];
      this.cache = { ...EMPTY, emojis, ...(typeof etag === 'string' && { etag }) };
      return this.cache;
    } catch {
      return EMPTY;
    }
  }

  private write(emojis: EmojiCatalogEntry[], etag?: string): EmojiCatalogEntry[] {
    this.cache = { ...EMPTY, emojis, ...(etag && { etag }) };
    try {
      this.storage.setItem(CACHE_KEY, JSON.stringify(this.cache));
    } catch {
      // With a full storage, only the next start is slower.
    }
    for (const listener of this.listeners) listener(emojis);
    return emojis;
  }
}

const searchTexts = new WeakMap<readonly EmojiCatalogEntry[], string[]>();

/** The entries that hold the query in one of their names, or are the emoji itself. */
export function searchEmojiCatalog(emojis: EmojiCatalogEntry[], query: string): EmojiCatalogEntry[] {
  const wanted = searchForm(query.trim());
  if (!wanted) return emojis;
  let texts = searchTexts.get(emojis);
  if (!texts) {
    texts = emojis.map(({ emoji, nameEn, nameRu }) => searchForm(`${emoji}\n${nameEn}\n${nameRu}`));
    searchTexts.set(emojis, texts);
  }
  return emojis.filter((_, index) => texts[index]!.includes(wanted));
}

/** The page's one catalogue. The list is public, so its client has no access token. */
export const emojiCatalog = new EmojiCatalog(createEmojisClient(API_ORIGIN), guardedLocalStorage);
