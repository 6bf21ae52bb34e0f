import type { ReactNode } from 'react';
import styles from './skeleton.module.css';
import { Spinner } from './spinner';

interface SkeletonProps {
  /** "line" for text, "circle" for an avatar, "block" for a bubble, card or picture. */
  shape?: 'line' | 'circle' | 'block';
  /** Sets width and height. */
  className?: string;
}

export function Skeleton({ shape = 'line', className }: SkeletonProps) {
  return (
    <span
      data-shape={shape}
      className={[styles.shape, className].filter(Boolean).join(' ')}
      aria-hidden="true"
    />
  );
}

/** Rows of people or chats that are still to come. */
export function SkeletonRows({ count }: { count: number }) {
  return Array.from({ length: count }, (_, index) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: all rows are alike
    <div key={index} className={styles.row}>
      <Skeleton shape="circle" />
      <span className={styles.lines}>
        <Skeleton className={styles.name} />
        <Skeleton />
      </span>
    </div>
  ));
}

/** Says what is being loaded, under or in place of the resting shapes. */
export function LoadingText({ children }: { children: ReactNode }) {
  return (
    <output className={styles.text}>
      <Spinner />
      {children}
    </output>
  );
}
