/*
 * Shows one image or video of the viewer's state, with a close button, and replaces it when a
 * state with the same or a higher revision comes in. States reach `show` from the bridge's events
 * and from one request at the start. Keys draw nothing themselves: they close the viewer or ask
 * the bridge for another index.
 */
import type { ImageViewerApi } from '../src/bridge/viewer-apis';
import styles from './image-viewer.module.css';

declare const imageViewer: ImageViewerApi;

const root = document.getElementById('root')!;
let shownRevision = -1;

type ViewerState = NonNullable<Awaited<ReturnType<ImageViewerApi['getState']>>>;

async function show(state: ViewerState | null): Promise<void> {
  // Events and the first request can finish in either order, so a state older than the one shown
  // is dropped.
  if (!state || state.revision < shownRevision) return;
  shownRevision = state.revision;
  const item = state.images[state.activeIndex];
  if (!item) return;
  const source = await imageViewer.getImageSource(item.id);
  // A newer state may have come in while the source loaded; without this check a slow picture
  // would replace a later one.
  if (!source || shownRevision !== state.revision) return;
  const view =
    item.kind === 'video'
      ? Object.assign(document.createElement('video'), { src: source, controls: true, autoplay: true })
      : Object.assign(document.createElement('img'), { src: source, alt: item.alt });
  view.className = styles.media!;
  const close = Object.assign(document.createElement('button'), { textContent: '✕', ariaLabel: 'Закрыть' });
  close.className = styles.close!;
  close.addEventListener('click', () => imageViewer.close());
  root.replaceChildren(view, close);
}

function step(state: ViewerState | null, by: number): void {
  if (state) void imageViewer.setActiveIndex(state.activeIndex + by);
}

document.addEventListener('keydown', async (event) => {
  if (event.key === 'Escape') imageViewer.close();
  else if (event.key === 'ArrowLeft') step(await imageViewer.getState(), -1);
  else if (event.key === 'ArrowRight') step(await imageViewer.getState(), 1);
});
// Listening starts before the first request, so a change between the two is not missed.
imageViewer.onState((state) => void show(state));
void imageViewer.getState().then(show);
