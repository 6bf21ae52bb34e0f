import { isCryptoAttachmentUrl } from '@nadri/shared/e2ee/attachment-registry';
import { createContext, type ReactNode, useContext, useMemo, useRef, useState } from 'react';
import { type MediaServices, useMediaServices } from '../media-services';
import { refreshVideos } from '../video/playback-status';
import { FullscreenImageViewerDialog } from './fullscreen-image-viewer-dialog';
import { buildImageViewerPayload, type ViewerMediaItem } from './viewer-media';

/** Shows one of the items; the element that was clicked gets the focus back. */
export type OpenMedia = (
  items: readonly ViewerMediaItem[],
  id: string,
  opener: HTMLElement | null,
) => Promise<void>;

const OpenMediaContext = createContext<OpenMedia | null>(null);

export function useOpenMedia(): OpenMedia {
  const open = useContext(OpenMediaContext);
  if (!open) throw new Error('This element belongs inside a MediaViewerHost');
  return open;
}

interface OpenViewer {
  readonly items: readonly ViewerMediaItem[];
  readonly id: string;
}

interface MediaViewerHostProps {
  /** Replaces the items that the viewer was opened with, for a list that grows. Removing the shown item closes the viewer. */
  items?: readonly ViewerMediaItem[] | undefined;
  /** Whether the shown item was deleted, which closes the viewer. */
  isGone?: (id: string) => boolean;
  /** Never opens the viewer window. */
  inPage?: boolean;
  onShown?: (index: number) => void;
  children: ReactNode;
}

/**
 * Opens pictures and videos for everything inside it. The viewer is here and not in the row that was clicked, which
 * may leave the list at any time.
 */
export function MediaViewerHost({ items, isGone, inPage = false, onShown, children }: MediaViewerHostProps) {
  const services = useMediaServices();
  const [viewer, setViewer] = useState<OpenViewer | null>(null);
  const opener = useRef<HTMLElement | null>(null);
  const isOpening = useRef(false);

  const shownItems = (viewer && (items ?? viewer.items)) ?? [];
  const activeIndex = shownItems.findIndex(({ id }) => id === viewer?.id);
  if (viewer && (activeIndex < 0 || isGone?.(viewer.id))) setViewer(null);

  const latestShown = useRef(onShown);
  latestShown.current = onShown;
  const open = useMemo<OpenMedia>(
    () => async (given, id, element) => {
      if (isOpening.current) return;
      isOpening.current = true;
      try {
        const index = given.findIndex((item) => item.id === id);
        if (!inPage && canUseWindow(services, given) && (await openInWindow(services, given, index))) return;
        opener.current = element;
        setViewer({ items: given, id });
        latestShown.current?.(index);
      } finally {
        isOpening.current = false;
      }
    },
    [services, inPage],
  );

  return (
    <OpenMediaContext value={open}>
      {children}
      <FullscreenImageViewerDialog
        images={shownItems}
        activeIndex={activeIndex}
        open={activeIndex >= 0}
        returnFocusRef={opener}
        onOpenChange={(isOpen) => !isOpen && setViewer(null)}
        onActiveIndexChange={(index) => {
          const item = shownItems[index];
          if (item) setViewer({ items: shownItems, id: item.id });
          onShown?.(index);
        }}
      />
    </OpenMediaContext>
  );
}

/** Keys of protected chats never leave the page. */
function canUseWindow({ openViewerWindow }: MediaServices, items: readonly ViewerMediaItem[]): boolean {
  return openViewerWindow !== null && !items.some(({ originalUrl }) => isCryptoAttachmentUrl(originalUrl));
}

/** Resolves with false when the window can't be opened; then the page's own viewer is used. */
async function openInWindow(services: MediaServices, items: readonly ViewerMediaItem[], index: number) {
  const payload = buildImageViewerPayload(items, index, services.blobs);
  await refreshVideos(payload, services);
  return (await services.openViewerWindow?.(payload).catch(() => false)) ?? false;
}
