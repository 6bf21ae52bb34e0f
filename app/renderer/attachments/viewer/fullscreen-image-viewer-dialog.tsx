/*
 * Shows the media viewer in a dialog over the page and loads what it displays.
 * FullscreenImageViewerDialog handles opening, focus and the phone's back gesture, while
 * LoadedGallery turns the active item into a playable or visible source and passes it to
 * MediaGalleryViewer. The active index belongs to the parent: steps go up through
 * onActiveIndexChange and come back as props.
 */
import { Dialog as DialogParts } from '@base-ui/react/dialog';
import { isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { type PointerEvent, type RefObject, useRef } from 'react';
import { Dialog, DialogContent } from '../../ui/dialog';
import { useEdgeBackGesture } from '../../ui/use-edge-back-gesture';
import { useAuthorizedBlobUrl } from '../blobs/use-authorized-blob-url';
import { useMediaServices } from '../media-services';
import { useVideoSource } from '../video/use-video-source';
import styles from './fullscreen-image-viewer-dialog.module.css';
import { MediaGalleryViewer, wrapIndex } from './media-gallery-viewer';
import type { ViewerMediaItem } from './viewer-media';

const PHONE_WIDTH = '(max-width: 767px)';
const EDGE_WIDTH_PX = 24;

interface FullscreenImageViewerDialogProps {
  images: readonly ViewerMediaItem[];
  activeIndex: number;
  open: boolean;
  /** Gets the focus when the viewer closes. */
  returnFocusRef: RefObject<HTMLElement | null>;
  onOpenChange: (open: boolean) => void;
  onActiveIndexChange: (index: number) => void;
}

/** The viewer as a dialog, for protected chats and platforms without a viewer window. */
export function FullscreenImageViewerDialog(props: FullscreenImageViewerDialogProps) {
  const { images, activeIndex, open, returnFocusRef, onOpenChange } = props;
  // An index outside the list gives undefined, which keeps the dialog closed and the gallery
  // unmounted.
  const item = images[activeIndex];
  const box = useRef<HTMLDivElement>(null);
  // The pointer-down handler is taken out because watchEdge calls it itself during the capture
  // phase; the other handlers are spread on the dialog's content.
  const { onPointerDown, ...backGesture } = useEdgeBackGesture({
    enabled: open && window.matchMedia(PHONE_WIDTH).matches,
    onBack: () => onOpenChange(false),
    surface: (handler) => handler,
    respectModalGestureBoundary: false,
  });

  /** Without this the picture would use the touch for its own gesture. */
  function watchEdge(event: PointerEvent<HTMLDivElement>) {
    const surface = box.current?.querySelector('[data-slot="image-viewer-surface"]');
    // MediaGalleryViewer writes this attribute. While a zoomed picture can be moved, a touch at
    // the edge must pan it and not go back.
    if (surface?.getAttribute('data-is-at-fit') !== 'true') return;
    // The back gesture gets the event before it may be stopped below, or it would never see the
    // touches meant for it.
    onPointerDown(event);
    // On a phone, a touch at x = 20 goes to the back gesture alone, while one at x = 30 also
    // reaches the picture.
    const isAtEdge = event.pointerType === 'touch' && event.clientX <= EDGE_WIDTH_PX;
    if (isAtEdge && window.matchMedia(PHONE_WIDTH).matches) event.stopPropagation();
  }

  return (
    <Dialog open={open && item !== undefined} onOpenChange={onOpenChange}>
      <DialogContent
        ref={box}
        className={styles.box}
        overlayClassName={styles.overlay}
        mobilePresentation="fullscreen"
        showCloseButton={false}
        forceOverlay
        initialFocus={() => box.current?.querySelector<HTMLElement>('[data-slot="media-viewer-close"]')}
        finalFocus={returnFocusRef}
        onPointerDownCapture={watchEdge}
        {...backGesture}
      >
        <DialogParts.Title className="visually-hidden">
          {item?.alt || 'Просмотр изображения'}
        </DialogParts.Title>
        <DialogParts.Description className="visually-hidden">
          Полноэкранный просмотр изображения
        </DialogParts.Description>
        {item && <LoadedGallery {...props} item={item} />}
      </DialogContent>
    </Dialog>
  );
}

/**
 * A component of its own, so that its hooks only run while there is an item, and start loading
 * only then.
 */
function LoadedGallery(props: FullscreenImageViewerDialogProps & { item: ViewerMediaItem }) {
  const { images, activeIndex, item, onOpenChange, onActiveIndexChange } = props;
  const { save } = useMediaServices();
  const isVideo = item.kind === 'video';
  const playbackUrl = item.playbackUrl ?? item.originalUrl;
  // An encrypted attachment can't be played from its address, so it takes the way of pictures and
  // becomes a blob URL. Other videos are given to the player as an address.
  const isStreamed = isVideo && !isCryptoAttachmentUrl(playbackUrl);
  // Both hooks must run in each render, so the one that isn't needed is switched off: this one by
  // a null address, the next by its second argument.
  const stream = useVideoSource(isStreamed ? playbackUrl : null);
  const { blobUrl, ...file } = useAuthorizedBlobUrl(isVideo ? playbackUrl : item.originalUrl, !isStreamed);
  const { source, loading, error } = isStreamed ? stream : { source: blobUrl, ...file };
  const poster = useAuthorizedBlobUrl(item.posterUrl);
  return (
    <MediaGalleryViewer
      images={images}
      activeIndex={activeIndex}
      source={source}
      renewSource={stream.renew}
      posterSource={poster.blobUrl}
      previousSource={useNeighbour(images, activeIndex, -1)}
      nextSource={useNeighbour(images, activeIndex, 1)}
      loading={loading}
      error={error}
      saveItem={({ originalUrl, alt }) => save(originalUrl, alt || (isVideo ? 'media' : 'image.png'))}
      onClose={() => onOpenChange(false)}
      onActiveIndexChange={onActiveIndexChange}
    />
  );
}

/** Loaded in advance, so that a swipe shows it at once. */
function useNeighbour(images: readonly ViewerMediaItem[], index: number, delta: number): string | null {
  // With a single item there is no neighbour; wrapIndex would return 0, the item itself. With
  // three items, the one before index 0 is (0 - 1 + 3) % 3 = 2.
  const neighbour = images.length > 1 ? images[wrapIndex(index, images.length, delta)] : undefined;
  // The neighbour is drawn as a plain image, so a video is represented by its poster.
  return useAuthorizedBlobUrl(neighbour?.kind === 'video' ? neighbour.posterUrl : neighbour?.originalUrl)
    .blobUrl;
}
