import type { CSSProperties, ReactNode } from 'react';
import styles from './tag.module.css';

/** A short word on a person, chat or setting, such as "владелец". */
export function Tag({ tone, children }: { tone?: 'success'; children: ReactNode }) {
  return (
    <span className={styles.tag} data-tone={tone}>
      {children}
    </span>
  );
}

/** A role's name on a ground of its colour, which its owner chose: only its hue counts, so that the text can be read. */
export function RoleTag({ color, children }: { color: string; children: ReactNode }) {
  return (
    <span className={styles.role} style={{ '--role': color } as CSSProperties}>
      {children}
    </span>
  );
}

/** Text in a role's colour: the name of the role or of a person who has it. */
export function RoleText({ color, children }: { color: string; children: ReactNode }) {
  return (
    <span className={styles.roleText} style={{ '--role': color } as CSSProperties}>
      {children}
    </span>
  );
}
