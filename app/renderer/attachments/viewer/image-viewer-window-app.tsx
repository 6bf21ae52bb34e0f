/*
 * Runs the gallery in a window of its own, fed by the host through the viewer API.
 * ImageViewerWindowApp keeps the last state received and applies the user's steps at once, without
 * waiting for the host to confirm them. WindowGallery then finds a source for the active item: the
 * opener's preview where it equals the original, otherwise an address requested from the host.
 * Revisions, ids and a counter of steps keep late answers from replacing newer content.
 */
import { useEffect, useRef, useState } from 'react';
import type { DesktopImageViewerState } from '../../../src/bridge/types';
import type { ImageViewerApi } from '../../../src/bridge/viewer-apis';
import { useAuthorizedBlobUrl } from '../blobs/use-authorized-blob-url';
import { MediaGalleryViewer, wrapIndex } from './media-gallery-viewer';
import type { ViewerMediaItem } from './viewer-media';

type ShownItem = DesktopImageViewerState['images'][number];

interface Shown {
  readonly state: DesktopImageViewerState;
  /** Changes with each opening, which resets zoom and position. */
  readonly opening: number;
}

/** The page of the viewer window. The host keeps the files' addresses and provides them one by one. */
export function ImageViewerWindowApp({ viewer }: { viewer: ImageViewerApi }) {
  const [shown, setShown] = useState<Shown | null>(null);

  /** Steps of this page that the host has not confirmed yet. */
  const steps = useRef(0);

  useEffect(() => {
    // Starts below zero, so that a first state with revision 0 is accepted.
    let revision = -1;
    const show = (state: DesktopImageViewerState | null) => {
      // The answer of getState may arrive after a newer state from the subscription; its lower or
      // equal revision drops it.
      if (!state || state.revision <= revision) return;
      revision = state.revision;
      // A confirmation isn't shown, since the page already has the step and a new opening number
      // would remount the gallery. After two quick steps the counter is 2, and the next two states
      // only bring it back to 0.
      if (steps.current > 0) steps.current--;
      else setShown({ state, opening: revision });
    };
    // Subscribed before the current state is requested, so that no change in between is missed.
    const unsubscribe = viewer.onState(show);
    viewer.getState().then(show, () => {});
    return unsubscribe;
  }, [viewer]);

  const item = shown?.state.images[shown.state.activeIndex];
  if (!shown || !item) return <output className="visually-hidden">Загрузка изображения</output>;
  const { state, opening } = shown;
  return (
    <main>
      <h1 className="visually-hidden">{item.alt || 'Просмотр изображения'}</h1>
      <WindowGallery
        key={opening}
        viewer={viewer}
        state={state}
        item={item}
        onStep={(activeIndex) => {
          // Counted before the host is told, so that its confirmation finds the step.
          steps.current++;
          // The opening number stays the same, so the gallery keeps its mounted components while
          // stepping.
          setShown({ opening, state: { ...state, activeIndex } });
          void viewer.setActiveIndex(activeIndex);
        }}
      />
    </main>
  );
}

interface WindowGalleryProps {
  viewer: ImageViewerApi;
  state: DesktopImageViewerState;
  item: ShownItem;
  onStep: (index: number) => void;
}

function WindowGallery({ viewer, state, item, onStep }: WindowGalleryProps) {
  const { images, activeIndex } = state;
  const { source, loading, error } = useSource(viewer, item);
  // Runs once per opening, because the key above remounts this component. The close button is
  // already in the page by then.
  useEffect(() => document.querySelector<HTMLElement>('[data-slot="media-viewer-close"]')?.focus(), []);
  const neighbour = (delta: number) => {
    // The empty object stands in for an index without an item.
    const { posterUrl, previewUrl } = images[wrapIndex(activeIndex, images.length, delta)] ?? {};
    return images.length > 1 ? (posterUrl ?? previewUrl ?? null) : null;
  };
  return (
    <MediaGalleryViewer
      images={images.map(toItem)}
      activeIndex={activeIndex}
      source={source}
      posterSource={item.posterUrl ?? item.previewUrl ?? null}
      previousSource={neighbour(-1)}
      nextSource={neighbour(1)}
      loading={loading}
      error={error}
      saveItem={({ id }) => viewer.saveOriginal(id)}
      onClose={() => viewer.close()}
      onActiveIndexChange={onStep}
    />
  );
}

/** The address stays in the host. */
const toItem = (item: ShownItem): ViewerMediaItem => ({ ...item, originalUrl: '' });

function useSource(viewer: ImageViewerApi, { id, kind, previewUrl, previewMatchesOriginal }: ShownItem) {
  // A preview is used only for a picture, and only when it is as good as the original.
  const preview = kind === 'image' && previewMatchesOriginal ? previewUrl : undefined;
  const isPreviewGone = useIsGone(preview);
  const usesPreview = preview !== undefined && !isPreviewGone;
  const [loaded, setLoaded] = useState<{ id: string; url: string | null } | null>(null);

  useEffect(() => {
    // When the preview turns out to be gone, usesPreview changes and the effect runs again, this
    // time asking the host.
    if (usesPreview) return;
    // An answer for an item that has since been left is ignored.
    let isCurrent = true;
    const take = (url: string | null) => isCurrent && setLoaded({ id, url });
    viewer.getImageSource(id).then(take, () => take(null));
    return () => {
      isCurrent = false;
    };
  }, [viewer, id, usesPreview]);

  // Undefined means no answer yet, null a failed request. The id is compared because right after a
  // step the state still holds the previous item's address.
  const url = !usesPreview && loaded?.id === id ? loaded.url : undefined;
  // A video's address is played directly, so only a picture's goes through the blob hook.
  const image = useAuthorizedBlobUrl(kind === 'image' ? url : null);
  if (usesPreview) return { source: preview, loading: false, error: false };
  const source = (kind === 'video' ? url : image.blobUrl) ?? null;
  const error = url === null || image.error;
  return { source, error, loading: !source && !error };
}

/** A preview belongs to the page that opened the viewer, which may have dropped it. */
function useIsGone(previewUrl: string | undefined): boolean {
  const [gone, setGone] = useState<string | null>(null);
  useEffect(() => {
    if (!previewUrl) return;
    const image = new Image();
    image.onerror = () => setGone(previewUrl);
    image.src = previewUrl;
    // An image that is no longer wanted must not report a failure.
    return () => {
      image.onerror = null;
    };
  }, [previewUrl]);
  // Compared with the current address, so a failed preview doesn't count against the next one.
  return previewUrl !== undefined && gone === previewUrl;
}
