/*
 * Turns message attachments into the items that viewers show, and a list of such items into the
 * payload for the separate viewer window. Long lists are cut to a range around the active item,
 * and the active index is adjusted to that range. Previews are added only where the blob cache
 * already has a blob URL.
 */
import type { DesktopImageViewerOpenPayload, DesktopViewerImage } from '../../../src/bridge/types';
import { shownFileName } from '../../content/file-name';
import { isImageMimeType } from '../../content/media-files';
import type { MessageAttachment } from '../../content/register-encrypted-attachment';
import { absoluteApiUrl } from '../../core/service-url';
import type { AttachmentBlobCache } from '../blobs/attachment-blob-cache';
import { type MaybeSize, validMediaSize } from '../media-sizes';

/** The viewer window accepts no more. */
const MOST_ITEMS = 100;

/** A picture or video as every viewer shows it. */
export interface ViewerMediaItem extends MaybeSize {
  /** Unique within one list. */
  readonly id: string;
  readonly kind: 'image' | 'video';
  /** The file itself. */
  readonly originalUrl: string;
  readonly playbackUrl?: string | undefined;
  readonly posterUrl?: string | undefined;
  /** Also the name under which it is saved. */
  readonly alt: string;
  readonly mimeType?: string;
}

/**
 * Any type that isn't an image becomes a video, so callers must pass nothing but pictures and
 * videos.
 */
export function toViewerMedia(attachment: MessageAttachment): ViewerMediaItem {
  const { id, url, originalName, mimeType, width, height, playbackUrl, posterUrl } = attachment;
  const originalUrl = absoluteApiUrl(url) ?? '';
  const item = { id, originalUrl, alt: shownFileName(originalName), mimeType, width, height };
  if (isImageMimeType(mimeType)) return { ...item, kind: 'image' };
  return {
    ...item,
    kind: 'video',
    playbackUrl: absoluteApiUrl(playbackUrl) ?? originalUrl,
    posterUrl: absoluteApiUrl(posterUrl),
  };
}

/** What the viewer window is opened with: the active item and as many around it as the window accepts. */
export function buildImageViewerPayload(
  items: readonly ViewerMediaItem[],
  activeIndex: number,
  blobs: Pick<AttachmentBlobCache, 'peek'>,
): DesktopImageViewerOpenPayload {
  // The index in the payload counts from this item and not from the start of the full list.
  const first = firstOfWindow(items.length, activeIndex);
  return {
    images: items.slice(first, first + MOST_ITEMS).map((item) => toDesktopImage(item, blobs)),
    activeIndex: activeIndex - first,
  };
}

function firstOfWindow(count: number, activeIndex: number): number {
  // Of 250 items with number 120 active, the range starts at 70 and the active index becomes 50.
  // With 240 active it starts at 150, so the range stays full at the end of the list. For 100
  // items or fewer the second value is not positive, and the range starts at 0.
  return Math.max(0, Math.min(activeIndex - MOST_ITEMS / 2, count - MOST_ITEMS));
}

/**
 * What remains in size after the named fields is checked by validMediaSize before it is passed on.
 */
function toDesktopImage(
  { id, kind, originalUrl, playbackUrl, posterUrl, alt, mimeType, ...size }: ViewerMediaItem,
  blobs: Pick<AttachmentBlobCache, 'peek'>,
): DesktopViewerImage {
  // A video is previewed by its poster, and one without a poster gets no preview.
  const previewResourceUrl = kind === 'video' ? posterUrl : originalUrl;
  const previewUrl = previewResourceUrl && blobs.peek(previewResourceUrl)?.blobUrl;
  // Optional fields without a value are left out entirely instead of being set to undefined.
  return {
    id,
    kind,
    url: originalUrl,
    alt,
    ...(mimeType && { mimeType }),
    ...(playbackUrl && { playbackUrl }),
    ...(posterUrl && { posterUrl }),
    ...(previewUrl && { previewUrl, previewResourceUrl }),
    ...validMediaSize(size),
  };
}
