/*
 * Shows a message with an icon, a title and optional text and buttons. The tone chooses the icon,
 * the screen reader role and the close button's name, while the presence of text decides where the
 * retry button goes.
 */
import { CircleAlert, CircleCheck, TriangleAlert, X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from './button';
import styles from './notice.module.css';

/**
 * The keys are the tones a caller may pass, so a new icon here widens NoticeProps too.
 */
const icons = { warning: TriangleAlert, error: CircleAlert, success: CircleCheck };

interface NoticeProps {
  tone?: keyof typeof icons;
  title: string;
  action?: ReactNode;
  /** Gives it a button that tries again: behind the text, or beside the title when there is none. */
  onRetry?: (() => void) | undefined;
  /** Gives it a close button. */
  onClose?: (() => void) | undefined;
  children?: ReactNode;
}

/**
 * Success is a status, which waits its turn to be read out; the other tones are alerts, which
 * interrupt. An empty string as text counts as none, so the retry button then goes beside the
 * title.
 */
export function Notice({ tone = 'warning', title, action, onRetry, onClose, children }: NoticeProps) {
  const Icon = icons[tone];
  return (
    <div role={tone === 'success' ? 'status' : 'alert'} className={styles.notice} data-tone={tone}>
      <Icon size={18} aria-hidden="true" />
      <div className={styles.text}>
        <strong>{title}</strong>
        {children && (
          <span>
            {children}
            {onRetry && ' '}
            {onRetry && (
              <Button look="link" onClick={onRetry}>
                Повторить
              </Button>
            )}
          </span>
        )}
      </div>
      {action}
      {onRetry && !children && (
        <Button small onClick={onRetry}>
          Повторить
        </Button>
      )}
      {onClose && (
        <Button
          small
          look="icon"
          aria-label={tone === 'error' ? 'Закрыть ошибку' : 'Закрыть сообщение'}
          className={styles.close}
          onClick={onClose}
        >
          <X size={16} aria-hidden="true" />
        </Button>
      )}
    </div>
  );
}
