/*
 * Turns an untrusted payload into the list of images and videos that the viewer may use, and cuts
 * each item down to what its page is told. `normalizeImageViewerPayload` runs every entry through
 * `normalizeItem`, which passes its addresses to `sourceUrl`; one refusal there refuses the whole
 * payload. `shownItem` later takes a kept item and leaves out `url` and `playbackUrl`.
 */
import { isPlainRecord } from '@nadri/shared/values';
import { attachmentUrl } from '../attachments/attachment-download';
import type { DesktopImageViewerState } from '../bridge/types';

/**
 * Too many items or an id that is too long refuse the payload, while alt text and MIME type are
 * merely cut to length.
 */
const MOST_ITEMS = 100;
const LONGEST_ID = 200;
const LONGEST_ALT = 500;
const LONGEST_MIME_TYPE = 100;
/** Addresses with credentials in them could leak from the viewer. */
const SECRET_PARAMETER = /token|auth|secret/i;

/** An image or video as the host keeps it. Of its addresses the viewer page gets only the one that it asks for. */
export interface ViewerItem {
  id: string;
  kind: 'image' | 'video';
  url: string;
  playbackUrl?: string;
  posterUrl?: string;
  /**
   * `url` is a blob address; `resourceUrl` is normalized like the item's own `url`, so that
   * `shownItem` can compare them.
   */
  preview?: { url: string; resourceUrl: string };
  alt: string;
  mimeType?: string;
  width?: number;
  height?: number;
}

export interface ViewerContent {
  items: ViewerItem[];
  activeIndex: number;
}

/** null when anything about it is wrong: then no item is shown. */
export function normalizeImageViewerPayload(payload: unknown, apiOrigin: string): ViewerContent | null {
  if (!isPlainRecord(payload) || !Array.isArray(payload['images'])) return null;
  const { images, activeIndex } = payload;
  if (images.length === 0 || images.length > MOST_ITEMS) return null;
  const items: ViewerItem[] = [];
  for (const image of images) {
    const item = normalizeItem(image, apiOrigin);
    // Ids must be unique within the payload, so an id names exactly one item.
    if (!item || items.some(({ id }) => id === item.id)) return null;
    items.push(item);
  }
  // The index is forced into the list: with 3 items, 7 becomes 2 and -1 becomes 0. Anything that
  // is not an integer, such as 1.5 or a missing value, becomes 0. The list is not empty here, so
  // the result always names an item.
  const index = Number.isInteger(activeIndex) ? (activeIndex as number) : 0;
  return { items, activeIndex: Math.min(Math.max(index, 0), items.length - 1) };
}

function normalizeItem(image: unknown, apiOrigin: string): ViewerItem | null {
  if (!isPlainRecord(image)) return null;
  const { id, alt, mimeType, previewUrl, previewResourceUrl } = image;
  if (typeof id !== 'string' || !id || id.length > LONGEST_ID || typeof alt !== 'string') return null;

  const url = sourceUrl(image['url'], apiOrigin);
  if (!url) return null;
  const item: ViewerItem = {
    id,
    kind: image['kind'] === 'video' ? 'video' : 'image',
    url,
    alt: alt.slice(0, LONGEST_ALT),
    ...(typeof mimeType === 'string' ? { mimeType: mimeType.slice(0, LONGEST_MIME_TYPE) } : {}),
  };
  // A size that is zero, negative or not finite is left out without refusing the item.
  for (const side of ['width', 'height'] as const) {
    const length = image[side];
    if (typeof length === 'number' && Number.isFinite(length) && length > 0) item[side] = length;
  }
  if (item.kind === 'video') {
    for (const name of ['playbackUrl', 'posterUrl'] as const) {
      // A missing or empty address is skipped, but one that is given and not accepted refuses the
      // item.
      if (typeof image[name] !== 'string' || !image[name]) continue;
      const resolved = sourceUrl(image[name], apiOrigin);
      if (!resolved) return null;
      item[name] = resolved;
    }
  }
  // The two preview fields belong together: one without the other refuses the item.
  if (typeof previewUrl === 'string' || typeof previewResourceUrl === 'string') {
    const resourceUrl = sourceUrl(previewResourceUrl, apiOrigin);
    if (typeof previewUrl !== 'string' || !previewUrl.startsWith('blob:') || !resourceUrl) return null;
    item.preview = { url: previewUrl, resourceUrl };
  }
  return item;
}

/**
 * Refuses addresses with a user name or password, and those with a parameter whose name contains
 * one of the secret words: "?accessToken=1" gives null. Names are tested, values are not. The
 * result is the normalized `href`.
 */
function sourceUrl(value: unknown, apiOrigin: string): string | null {
  const url = typeof value === 'string' ? attachmentUrl(value, apiOrigin) : null;
  if (!url || url.username || url.password) return null;
  return [...url.searchParams.keys()].some((name) => SECRET_PARAMETER.test(name)) ? null : url.href;
}

/** What the viewer page may know of an item. */
export function shownItem({
  url,
  playbackUrl: _,
  preview,
  ...shown
}: ViewerItem): DesktopImageViewerState['images'][number] {
  // Without a preview both preview fields are absent, rather than false or empty. With one, the
  // page learns whether it comes from the same address as the original, but not that address.
  if (!preview) return shown;
  return { ...shown, previewUrl: preview.url, previewMatchesOriginal: preview.resourceUrl === url };
}
