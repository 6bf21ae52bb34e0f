import type { ButtonHTMLAttributes, ReactNode } from 'react';
import styles from './button.module.css';
import { Spinner } from './spinner';

interface ButtonProps extends ButtonHTMLAttributes<HTMLButtonElement> {
  /** "primary" for the one thing a screen wants done, "outline" beside it, "link" within text, "icon" without text. */
  look?: 'primary' | 'outline' | 'quiet' | 'link' | 'icon' | 'danger';
  wide?: boolean;
  busy?: boolean;
  children: ReactNode;
}

export function Button({ look = 'outline', wide, busy, className, children, ...rest }: ButtonProps) {
  return (
    <button
      type="button"
      data-look={look}
      data-wide={wide || undefined}
      aria-busy={busy || undefined}
      className={[styles.button, className].filter(Boolean).join(' ')}
      {...rest}
    >
      {busy && <Spinner />}
      {children}
    </button>
  );
}
