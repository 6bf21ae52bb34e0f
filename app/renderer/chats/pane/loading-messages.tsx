/*
 * Draws one placeholder row for each entry of BUBBLES, then the caller's text; the sizes reach the
 * stylesheet through data-size.
 */
import { LoadingText, Skeleton } from '../../ui/skeleton';
import styles from './loading-messages.module.css';

/**
 * Entries double as React keys, so they must stay distinct.
 */
const BUBBLES = ['medium', 'short', 'own', 'long'] as const;

export function LoadingMessages({ children }: { children: string }) {
  return (
    <div className={styles.area}>
      {BUBBLES.map((size) => (
        <div key={size} className={styles.row} data-size={size}>
          {size !== 'own' && <Skeleton shape="circle" className={styles.face} />}
          <Skeleton shape="block" className={styles.bubble} />
        </div>
      ))}
      <LoadingText>{children}</LoadingText>
    </div>
  );
}
