/*
 * Draws loudness as a row of bars and, when `onSeek` is given, lets the user choose a position by
 * click or arrow key. The same bars are rendered twice, plain and in the played style, and
 * `--unplayed` tells the stylesheet how much is left. No position is kept here: a seek is only
 * reported, and the drawing moves when the caller passes a new `progress`.
 */
import type { CSSProperties, KeyboardEvent, MouseEvent } from 'react';
import styles from './voice-waveform.module.css';

const SILENCE: readonly number[] = Array(32).fill(0.12);
const KEY_STEP = 0.05;

const fraction = (value: number) => Math.min(1, Math.max(0, value));

interface VoiceWaveformProps {
  /** Loudness from 0 to 1. */
  samples: readonly number[];
  /** How much has been played, from 0 to 1. */
  progress?: number;
  className?: string;
  onSeek?: (progress: number) => void;
}

export function VoiceWaveform({ samples, progress = 0, className, onSeek }: VoiceWaveformProps) {
  const played = fraction(progress);
  const shown = samples.length > 0 ? samples : SILENCE;
  const bars = shown.map((value, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: a bar is its place
    <i key={index} style={{ height: `${Math.max(12, fraction(value) * 100)}%` }} />
  ));
  // At a progress of 0.25, `--unplayed` is 75%.
  const look = {
    className: [styles.wave, className].filter(Boolean).join(' '),
    style: { '--unplayed': `${(1 - played) * 100}%`, '--count': shown.length } as CSSProperties,
  };
  const drawing = (
    <>
      <span className={styles.bars}>{bars}</span>
      <span className={`${styles.bars} ${styles.played}`}>{bars}</span>
    </>
  );
  if (!onSeek) {
    return (
      <span role="img" aria-label="Форма звуковой волны" {...look}>
        {drawing}
      </span>
    );
  }

  function seekToPointer(event: MouseEvent<HTMLElement>) {
    const { left, width } = event.currentTarget.getBoundingClientRect();
    // An element without width has no positions to divide into. With left 100 and width 200, a
    // click at 150 gives 0.25.
    if (width > 0) onSeek?.(fraction((event.clientX - left) / width));
  }

  function seekByKey(event: KeyboardEvent) {
    const direction = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    // Other keys keep their default action, so Tab still moves the focus on.
    if (!direction) return;
    event.preventDefault();
    // At 0.98 a step to the right gives 1, not 1.03.
    onSeek?.(fraction(played + direction * KEY_STEP));
  }

  return (
    <span
      role="slider"
      tabIndex={0}
      aria-label="Позиция голосового сообщения"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={Math.round(played * 100)}
      onClick={seekToPointer}
      onKeyDown={seekByKey}
      {...look}
    >
      {drawing}
    </span>
  );
}
