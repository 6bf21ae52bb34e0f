import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react';

/** This close to the end counts as being there. */
export const EDGE_PX = 64;
/** A scroll this soon after the user moved a wheel, a finger or a key is the user's. */
const USER_SCROLL_MS = 400;
/** In a list of another size the rows get theirs within this time. */
const RESIZE_MS = 400;

const SCROLL_KEYS = ['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' ', 'Tab'];

/**
 * Keeps the newest message in view while messages arrive and pictures get their height, until the user scrolls away.
 * Scrolling that the page itself caused doesn't count.
 */
export function useStayAtEnd(
  viewport: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  newestKey?: string | undefined,
) {
  const isHeld = useRef(true);
  /**
   * So far above the end the user has stopped. Until the next message, nothing may move under the mouse, unless the list
   * itself gets another size, as by a phone's keyboard.
   */
  const restPx = useRef(0);
  const listSize = useRef('');
  const resizedAt = useRef(Number.NEGATIVE_INFINITY);
  const userScrolledAt = useRef(Number.NEGATIVE_INFINITY);
  const [isAway, setAway] = useState(false);

  const hold = useCallback(() => {
    const list = viewport.current;
    if (!list || !isHeld.current) return;
    const { scrollHeight, clientWidth, clientHeight } = list;
    const size = `${clientWidth}×${clientHeight}`;
    if (listSize.current && listSize.current !== size) resizedAt.current = performance.now();
    listSize.current = size;
    const lowest = scrollHeight - clientHeight;
    if (restPx.current <= 1) list.scrollTop = scrollHeight;
    else if (performance.now() - resizedAt.current < RESIZE_MS) list.scrollTop = lowest - restPx.current;
    else restPx.current = lowest - list.scrollTop;
  }, [viewport]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: for each new message
  useLayoutEffect(() => {
    restPx.current = 0;
  }, [newestKey]);
  useLayoutEffect(hold);

  useEffect(() => {
    const list = viewport.current;
    const column = content.current;
    if (!list || !column) return;
    const end = new AbortController();
    const options = { passive: true, signal: end.signal };
    const distance = () => list.scrollHeight - list.clientHeight - list.scrollTop;
    const note = () => {
      userScrolledAt.current = performance.now();
    };
    let isDragging = false;
    /** In some browsers a click with the middle button lets the list follow the mouse. */
    let isFollowing = false;
    for (const name of ['wheel', 'touchmove']) list.addEventListener(name, note, options);
    list.addEventListener('keydown', ({ key }) => SCROLL_KEYS.includes(key) && note(), options);
    // The scroll bar, or a text selection that pulls the list along.
    list.addEventListener(
      'pointerdown',
      ({ button, target }) => {
        isDragging = true;
        isFollowing = button === 1 && !(target as Element).closest('a');
      },
      options,
    );
    for (const name of ['pointerup', 'pointercancel']) {
      window.addEventListener(name, () => (isDragging = false), options);
    }
    list.addEventListener(
      'scroll',
      () => {
        const isAtEnd = distance() <= EDGE_PX;
        const isUser =
          isDragging || isFollowing || performance.now() - userScrolledAt.current < USER_SCROLL_MS;
        isFollowing = false;
        if (isUser) {
          isHeld.current = isAtEnd;
          restPx.current = distance();
          // The list is still gliding after the finger was lifted.
          if (!isDragging) note();
        }
        setAway(!isAtEnd && !isHeld.current);
      },
      options,
    );
    const observer = new ResizeObserver(hold);
    observer.observe(list);
    observer.observe(column);
    return () => {
      end.abort();
      observer.disconnect();
    };
  }, [viewport, content, hold]);

  return {
    isAway,
    hold,
    /** Goes to the end and stays there. */
    stay: useCallback(() => {
      userScrolledAt.current = Number.NEGATIVE_INFINITY;
      isHeld.current = true;
      restPx.current = 0;
      hold();
      setAway(false);
    }, [hold]),
    /** For a jump to somewhere else. */
    leave: useCallback(() => {
      isHeld.current = false;
    }, []),
  };
}
