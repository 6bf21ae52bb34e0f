import type { LinkPreview } from '@nadri/api-client';

/** The previews that cards have fetched, by address. */
class LinkPreviewCache {
  private previews = new Map<string, LinkPreview>();

  get(url: string): LinkPreview | undefined {
    return this.previews.get(url);
  }

  /** Call it before fetching; what it returns keeps the answer, unless the cache was cleared meanwhile. */
  expect(url: string): (preview: LinkPreview) => void {
    const previews = this.previews;
    return (preview) => previews.set(url, preview);
  }

  clear(): void {
    this.previews = new Map();
  }
}

export const linkPreviewCache = new LinkPreviewCache();
export const clearLinkPreviewCache = () => linkPreviewCache.clear();
