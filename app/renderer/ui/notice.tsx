import { CircleAlert, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './notice.module.css';

interface NoticeProps {
  tone?: 'warning' | 'error';
  title: string;
  action?: ReactNode;
  children: ReactNode;
}

export function Notice({ tone = 'warning', title, action, children }: NoticeProps) {
  const Icon = tone === 'error' ? CircleAlert : TriangleAlert;
  return (
    <div role="alert" className={styles.notice} data-tone={tone}>
      <Icon size={18} aria-hidden="true" />
      <div className={styles.text}>
        <strong>{title}</strong>
        <span>{children}</span>
      </div>
      {action}
    </div>
  );
}
