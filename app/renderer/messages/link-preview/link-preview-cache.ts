import { ApiError, type LinkPreview } from '@nadri/api-client';
import { LimitedRequests } from '../../content/limited-requests';

/** Scrolling recreates a message's card many times. After a failure it waits this long before another request. */
const FAILURE_MS = 5 * 60_000;
/** Slow sites keep a request waiting, and there are six connections to the service for everything. */
const REQUESTS_AT_ONCE = 2;

/** The previews that cards have fetched, by address. */
class LinkPreviewCache {
  private previews = new Map<string, LinkPreview>();
  private readonly failures = new Map<string, number>();
  private readonly requests = new LimitedRequests(REQUESTS_AT_ONCE);

  /** Null when there was none a short time ago. */
  get(url: string): LinkPreview | null | undefined {
    const failedAt = this.failures.get(url) ?? -Infinity;
    return this.previews.get(url) ?? (performance.now() - failedAt < FAILURE_MS ? null : undefined);
  }

  async load(url: string, fetchPreview: (url: string) => Promise<LinkPreview>): Promise<LinkPreview> {
    const { previews } = this;
    try {
      const preview = await this.requests.run(() => fetchPreview(url));
      // Unless the cache was cleared meanwhile.
      previews.set(url, preview);
      return preview;
    } catch (error) {
      // Without a connection it is unknown whether there is one.
      if (error instanceof ApiError) this.failures.set(url, performance.now());
      throw error;
    }
  }

  clear(): void {
    this.previews = new Map();
    this.failures.clear();
  }
}

export const linkPreviewCache = new LinkPreviewCache();
export const clearLinkPreviewCache = () => linkPreviewCache.clear();
