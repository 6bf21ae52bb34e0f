/*
 * Fills an empty place with a decorative icon, a text and, if given, a title and an action.
 */
import type { ReactNode } from 'react';
import styles from './empty-state.module.css';

interface EmptyStateProps {
  icon: ReactNode;
  title?: string;
  /** What can be done about it. */
  action?: ReactNode;
  /**
   * Lands in a paragraph, so no block elements.
   */
  children: ReactNode;
}

export function EmptyState({ icon, title, action, children }: EmptyStateProps) {
  return (
    <div className={styles.empty}>
      <span aria-hidden="true">{icon}</span>
      {title && <strong>{title}</strong>}
      <p>{children}</p>
      {action}
    </div>
  );
}
