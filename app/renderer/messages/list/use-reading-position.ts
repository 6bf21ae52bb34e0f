import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from 'react';
import type { ReadingPosition } from '../../platform/browser/offline/offline-cache-codec';
import { EDGE_PX } from './use-stay-at-end';

export interface ReadingPlace {
  /** Where the list should begin; null while its messages don't include that place. */
  start(): ReadingPosition | null;
  /** The place that an earlier page saved can come after the messages. */
  readonly loaded: Promise<void>;
  moved(position: ReadingPosition): void;
}

/**
 * Lets a list begin where it was left, and reports where it is. Until the user scrolls, the list stays at its
 * beginning while messages come in and get their height. The returned function ends that for a jump to elsewhere.
 */
export function useReadingPosition(
  place: ReadingPlace | undefined,
  viewport: RefObject<HTMLElement | null>,
  content: RefObject<HTMLElement | null>,
  leaveEnd: () => void,
  /** Brings a message that isn't drawn to its place, which can end after the message has been drawn. */
  approach: (position: ReadingPosition) => void,
): () => void {
  const isHeld = useRef(true);
  const latestApproach = useRef(approach);
  const hold = useCallback(() => {
    const list = viewport.current;
    const start = isHeld.current && place?.start();
    if (!list || !start || start.atEnd) return;
    leaveEnd();
    const message = document.getElementById(`message-${start.messageId}`);
    if (message) list.scrollTop += distance(list, message) - start.offset;
    else latestApproach.current(start);
  }, [place, viewport, leaveEnd]);
  useLayoutEffect(() => {
    latestApproach.current = approach;
    hold();
  });
  const release = useCallback(() => {
    isHeld.current = false;
  }, []);

  useEffect(() => {
    const list = viewport.current;
    const column = content.current;
    if (!list || !column || !place) return;
    const end = new AbortController();
    const options = { passive: true, signal: end.signal };
    for (const name of ['wheel', 'touchmove', 'pointerdown', 'keydown']) {
      list.addEventListener(name, release, options);
    }
    const report = () => {
      if (isHeld.current) return;
      const { top } = list.getBoundingClientRect();
      const messages = Array.from(list.querySelectorAll('[data-slot="message-scroller-item"]'));
      const first = messages.find((message) => message.getBoundingClientRect().bottom > top);
      if (!first) return;
      place.moved({
        messageId: first.id.replace('message-', ''),
        offset: distance(list, first),
        atEnd: list.scrollHeight - list.clientHeight - list.scrollTop <= EDGE_PX,
      });
    };
    list.addEventListener('scroll', report, options);
    void place.loaded.then(() => !end.signal.aborted && hold());
    const observer = new ResizeObserver(hold);
    observer.observe(column);
    return () => {
      end.abort();
      observer.disconnect();
    };
  }, [place, viewport, content, hold, release]);
  return release;
}

const distance = (list: Element, message: Element) =>
  message.getBoundingClientRect().top - list.getBoundingClientRect().top;
