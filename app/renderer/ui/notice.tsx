import { CircleAlert, CircleCheck, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './notice.module.css';

const icons = { warning: TriangleAlert, error: CircleAlert, success: CircleCheck };

interface NoticeProps {
  tone?: keyof typeof icons;
  title: string;
  action?: ReactNode;
  children?: ReactNode;
}

export function Notice({ tone = 'warning', title, action, children }: NoticeProps) {
  const Icon = icons[tone];
  return (
    <div role={tone === 'success' ? 'status' : 'alert'} className={styles.notice} data-tone={tone}>
      <Icon size={18} aria-hidden="true" />
      <div className={styles.text}>
        <strong>{title}</strong>
        {children && <span>{children}</span>}
      </div>
      {action}
    </div>
  );
}
