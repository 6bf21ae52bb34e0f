/*
 * Copies what the browser reports about pointer, orientation and visible height onto the root
 * element, where styles can read it. Two functions do the writing, one for the media queries and
 * one for the viewport; they run once at the start and then on each change event. The function
 * returned to the caller stops the listeners and takes the attributes and variables away again.
 */
import { isPhoneLayout } from '../../ui/phone-layout';

/** An on-screen keyboard takes more than this; browser bars take less. */
const KEYBOARD_MIN_HEIGHT = 120;

/** Keeps the root element's attributes and variables for pointer, orientation and visible height current. */
export function installViewportEnvironment(): () => void {
  const root = document.documentElement;
  // One signal is shared by the listeners below, so a single abort removes them together.
  const released = new AbortController();
  const { signal } = released;
  const queries = {
    coarse: matchMedia('(pointer: coarse)'),
    hover: matchMedia('(hover: hover)'),
    anyCoarse: matchMedia('(any-pointer: coarse)'),
    anyHover: matchMedia('(any-hover: hover)'),
    portrait: matchMedia('(orientation: portrait)'),
  };

  // Rewrites all five attributes whichever query has changed, which keeps them consistent with
  // each other.
  function describePointer() {
    root.dataset.pointer = queries.coarse.matches ? 'coarse' : 'fine';
    root.dataset.hover = queries.hover.matches ? 'available' : 'none';
    root.dataset.anyCoarsePointer = String(queries.anyCoarse.matches);
    root.dataset.anyHover = String(queries.anyHover.matches);
    root.dataset.orientation = queries.portrait.matches ? 'portrait' : 'landscape';
  }

  function describeVisibleArea() {
    const visible = window.visualViewport;
    // Without `visualViewport` the window's own height stands in, and the offset below becomes 0.
    const height = visible?.height ?? window.innerHeight;
    // Takes the larger height, so that the difference still shows when only one of the two shrinks
    // with the visible area.
    const layout = Math.max(root.clientHeight, window.innerHeight);
    const shown = Math.max(1, Math.round(height));
    const offset = Math.max(0, Math.round(visible?.offsetTop ?? 0));
    root.style.setProperty('--nadri-visual-viewport-height', `${shown}px`);
    root.style.setProperty('--nadri-visual-viewport-offset-top', `${offset}px`);
    // With a layout of 800, a visible height of 500 and an offset of 20, 280px remain below.
    root.style.setProperty(
      '--nadri-visual-viewport-bottom',
      `${Math.max(0, Math.round(layout - shown - offset))}px`,
    );
    // The offset is left out here, so scrolling the visible area doesn't change the answer: 800 −
    // 500 = 300 means open, while a difference of exactly 120 is still closed.
    root.dataset.visualKeyboard = layout - height > KEYBOARD_MIN_HEIGHT ? 'open' : 'closed';
  }

  /** In the browser edition's phone layout only the image viewer may be pinched. */
  function blockPinch(event: Event) {
    // An event's target may be the document or a text node, which have no `closest`.
    const target = event.target instanceof Element ? event.target : null;
    if (!isPhoneLayout() || !target?.closest('.app-shell[data-runtime="web"]')) return;
    if (!target.closest('[data-slot="image-viewer-surface"]')) event.preventDefault();
  }

  for (const query of Object.values(queries)) query.addEventListener('change', describePointer, { signal });
  window.addEventListener('resize', describeVisibleArea, { signal });
  for (const type of ['resize', 'scroll']) {
    window.visualViewport?.addEventListener(type, describeVisibleArea, { signal, passive: true });
  }
  // `preventDefault` has no effect in a passive listener, hence the explicit `passive: false`.
  document.addEventListener('gesturestart', blockPinch, { signal, capture: true, passive: false });
  // The listeners report changes only, so the first values have to be written here.
  describePointer();
  describeVisibleArea();

  return () => {
    // The names below repeat those written above; a new variable or attribute has to be added in
    // both places.
    released.abort();
    for (const name of ['height', 'offset-top', 'bottom']) {
      root.style.removeProperty(`--nadri-visual-viewport-${name}`);
    }
    for (const name of [
      'pointer',
      'hover',
      'anyCoarsePointer',
      'anyHover',
      'orientation',
      'visualKeyboard',
    ]) {
      delete root.dataset[name];
    }
  };
}
