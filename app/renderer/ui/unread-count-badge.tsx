import styles from './unread-count-badge.module.css';

export function unreadBadgeText(count: number): string {
  return count > 99 ? '99+' : String(Math.max(0, count));
}

export function UnreadCountBadge({ count, compact = false }: { count: number; compact?: boolean }) {
  if (count <= 0) return null;
  const label = `Непрочитанных сообщений: ${count}`;
  return (
    <span
      className={`${styles.badge} ${compact ? styles.compact : ''}`}
      role="img"
      title={label}
      aria-label={label}
    >
      {unreadBadgeText(count)}
    </span>
  );
}
