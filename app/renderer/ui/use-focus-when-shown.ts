import { type RefObject, useEffect } from 'react';

/**
 * Puts the focus on an element that has just appeared. Not at once, as `autoFocus` does: a dialog that opens with it first
 * notes where the focus has to return.
 */
export function useFocusWhenShown(element: RefObject<HTMLElement | null>, isWanted = true): void {
  useEffect(() => {
    if (!isWanted) return;
    const frame = requestAnimationFrame(() => element.current?.focus({ preventScroll: true }));
    return () => cancelAnimationFrame(frame);
  }, [element, isWanted]);
}
