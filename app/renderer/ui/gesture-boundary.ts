/** Marks an element inside which no gesture of the page starts. */
export const MODAL_GESTURE_BOUNDARY = 'data-modal-gesture-boundary';

export function isInsideModalGestureBoundary(event: Event): boolean {
  return event
    .composedPath()
    .some((target) => target instanceof Element && target.hasAttribute(MODAL_GESTURE_BOUNDARY));
}
