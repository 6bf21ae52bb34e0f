/*
 * Folds content under a summary with native details, so the browser keeps the open state.
 */
import type { ReactNode } from 'react';
import styles from './disclosure.module.css';

export function Disclosure({ summary, children }: { summary: string; children: ReactNode }) {
  return (
    <details className={styles.disclosure}>
      <summary>{summary}</summary>
      <div>{children}</div>
    </details>
  );
}
