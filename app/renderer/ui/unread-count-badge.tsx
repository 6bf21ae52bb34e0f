/*
 * Shows a number of unread messages in short form, while the title and the spoken label keep the
 * exact count.
 */
import styles from './unread-count-badge.module.css';

/**
 * 99 stays "99", 100 becomes "99+", and a negative count becomes "0".
 */
export function unreadBadgeText(count: number): string {
  return count > 99 ? '99+' : String(Math.max(0, count));
}

interface UnreadCountBadgeProps {
  count: number;
  /** In place of the count, with "99+" for more. */
  text?: string;
  compact?: boolean;
  /** The chat is muted. */
  muted?: boolean;
}

export function UnreadCountBadge({ count, text, compact = false, muted = false }: UnreadCountBadgeProps) {
  // Without unread messages nothing is rendered, even if `text` is given.
  if (count <= 0) return null;
  const label = `Непрочитанных сообщений: ${count}`;
  return (
    <span
      className={`${styles.badge} ${compact ? styles.compact : ''} ${muted ? styles.muted : ''}`}
      role="img"
      title={label}
      aria-label={label}
    >
      {text ?? unreadBadgeText(count)}
    </span>
  );
}
