import type { CSSProperties } from 'react';
import styles from './playback-range.module.css';

interface PlaybackRangeProps {
  label: string;
  value: number;
  max: number;
  step: number;
  /** The value as people read it. */
  valueText: string;
  className?: string | undefined;
  onChange: (value: number) => void;
}

/** A thin line to set a place or a volume on, for players. */
export function PlaybackRange({ label, valueText, className, onChange, ...range }: PlaybackRangeProps) {
  const filled = range.max > 0 ? (range.value / range.max) * 100 : 0;
  return (
    <input
      type="range"
      min={0}
      aria-label={label}
      aria-valuetext={valueText}
      className={[styles.range, className].filter(Boolean).join(' ')}
      style={{ '--filled': `${filled}%` } as CSSProperties}
      onChange={(event) => onChange(Number(event.target.value))}
      {...range}
    />
  );
}
