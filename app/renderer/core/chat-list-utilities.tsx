/*
 * Draws the spinner shown while the application starts and the badge with the number of unread
 * messages.
 */
import './bootstrap-loader.css';
import { unreadBadgeText } from './chat-list';
import styles from './chat-list-utilities.module.css';

export function BootstrapLoader() {
  return (
    <div className="bootstrap-loader-shell" role="img" aria-label="Nadri запускается">
      <BootstrapSpinner />
    </div>
  );
}

export function BootstrapSpinner() {
  // Hidden from screen readers, so the shell around it carries the label.
  return (
    <span className="nadri-luma-spin" aria-hidden="true">
      <span className="nadri-luma-spin-contour" />
      <span className="nadri-luma-spin-contour nadri-luma-spin-contour-accent" />
    </span>
  );
}

export function UnreadCountBadge({ count, compact = false }: { count: number; compact?: boolean }) {
  // Zero and negative counts draw nothing.
  if (count <= 0) return null;
  // Tooltip and label give the exact count, whatever text `unreadBadgeText` makes of it.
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
