import { useEffect, useRef } from 'react';
import { useMessageScroller } from '../../messages/message-scroller-context';

interface ScrollToLatestProps {
  /** The message just sent, or null. */
  targetId: string | null;
  onScrolled: (id: string) => void;
}

/** Shows the end of the message list around it as soon as there is a target. */
export function ScrollToLatest({ targetId, onScrolled }: ScrollToLatestProps) {
  const scroller = useMessageScroller();
  const latest = useRef({ scroller, onScrolled });
  latest.current = { scroller, onScrolled };
  useEffect(() => {
    if (!targetId) return;
    latest.current.scroller.scrollToEnd({ behavior: 'auto' });
    // Once more when the new message has its height.
    const frame = requestAnimationFrame(() => {
      latest.current.scroller.scrollToEnd({ behavior: 'auto' });
      latest.current.onScrolled(targetId);
    });
    return () => cancelAnimationFrame(frame);
  }, [targetId]);
  return null;
}
