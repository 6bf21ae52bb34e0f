import { ScrollArea as ScrollAreaParts } from '@base-ui/react/scroll-area';
import type { ReactNode } from 'react';
import styles from './scroll-area.module.css';

/** Scrolls up and down; its bar lies over the content and shows itself while it is of use. */
export function ScrollArea({ className, children }: { className?: string; children: ReactNode }) {
  return (
    <ScrollAreaParts.Root className={[styles.area, className].filter(Boolean).join(' ')}>
      <ScrollAreaParts.Viewport className={styles.viewport}>{children}</ScrollAreaParts.Viewport>
      <ScrollAreaParts.Scrollbar className={styles.bar}>
        <ScrollAreaParts.Thumb className={styles.thumb} />
      </ScrollAreaParts.Scrollbar>
    </ScrollAreaParts.Root>
  );
}
