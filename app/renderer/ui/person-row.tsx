import type { ReactNode } from 'react';
import styles from './person-row.module.css';
import { UserAvatar } from './user-avatar';

interface PersonRowProps {
  userId: string;
  avatarUrl?: string | null;
  name: string;
  online?: boolean;
  /** Under the name: a status, a username. */
  detail?: ReactNode;
  /** Marks the chosen person in a list. */
  current?: boolean;
  /** Makes avatar and name a button. */
  onClick?: () => void;
  /** What that button does, in place of the name. */
  actionLabel?: string;
  /** At the row's right end: tags, a menu button. */
  children?: ReactNode;
}

export function PersonRow({
  name,
  detail,
  current,
  onClick,
  actionLabel,
  children,
  ...avatar
}: PersonRowProps) {
  const person = (
    <>
      <UserAvatar {...avatar} label={name} />
      <span className={styles.text}>
        <b>{name}</b>
        {detail && <small>{detail}</small>}
      </span>
    </>
  );
  return (
    <div
      className={styles.row}
      data-current={current || undefined}
      data-clickable={onClick ? true : undefined}
    >
      {onClick ? (
        <button
          type="button"
          className={styles.person}
          aria-label={actionLabel}
          aria-current={current || undefined}
          onClick={onClick}
        >
          {person}
        </button>
      ) : (
        <div className={styles.person}>{person}</div>
      )}
      {children}
    </div>
  );
}
