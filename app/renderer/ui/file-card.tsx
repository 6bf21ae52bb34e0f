import { FileText } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './file-card.module.css';
import { ProgressBar } from './progress-bar';

interface FileCardProps {
  name: string;
  /** Size, type, or how far it is. */
  detail: ReactNode;
  /** In place of the file's sign. */
  icon?: ReactNode;
  /** From 0 to 100 while it is under way. */
  progress?: number | null;
  /** Makes the name a button. */
  onOpen?: (() => void) | undefined;
  /** Buttons at the right end. */
  children?: ReactNode;
}

export function FileCard({ name, detail, icon, progress, onOpen, children }: FileCardProps) {
  return (
    <div className={styles.card}>
      <span className={styles.icon} aria-hidden="true">
        {icon ?? <FileText size={18} />}
      </span>
      <div className={styles.text}>
        {onOpen ? (
          <button type="button" title={name} onClick={onOpen}>
            <b>{name}</b>
          </button>
        ) : (
          <b title={name}>{name}</b>
        )}
        <small>{detail}</small>
        {progress !== undefined && <ProgressBar label={`Загрузка ${name}`} value={progress} />}
      </div>
      {children}
    </div>
  );
}
