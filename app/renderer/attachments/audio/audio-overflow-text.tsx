/*
 * Shows a text on one line, measures how far it sticks out of its box and hands distance and
 * duration to the stylesheet as custom properties.
 */
import { type CSSProperties, useLayoutEffect, useRef, useState } from 'react';
import styles from './audio-overflow-text.module.css';

/** One line that glides to its end and back when it doesn't fit. */
export function AudioOverflowText({ children, className }: { children: string; className?: string }) {
  const box = useRef<HTMLSpanElement>(null);
  const text = useRef<HTMLSpanElement>(null);
  const [overflow, setOverflow] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: another text has another width
  useLayoutEffect(() => {
    const measure = () => {
      if (!box.current || !text.current) return;
      setOverflow(Math.max(0, Math.ceil(text.current.scrollWidth - box.current.clientWidth)));
    };
    // Measured before the first paint, then again whenever the box or the text changes its size.
    measure();
    const observer = new ResizeObserver(measure);
    for (const { current } of [box, text]) if (current) observer.observe(current);
    return () => observer.disconnect();
  }, [children]);

  // Longer ways take longer, within limits: 90 pixels take 13 seconds, up to 18 pixels take 9, and
  // from 180 on it stays at 18.
  const seconds = Math.min(18, Math.max(9, 8 + overflow / 18));
  const travel = {
    '--audio-text-travel': `${-overflow}px`,
    '--audio-text-duration': `${seconds}s`,
  } as CSSProperties;
  return (
    <span
      ref={box}
      title={children}
      data-overflow={overflow > 1}
      className={[styles.box, className].filter(Boolean).join(' ')}
    >
      <span ref={text} className={styles.text} style={travel}>
        {children}
      </span>
    </span>
  );
}
