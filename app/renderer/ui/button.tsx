import type { ComponentProps } from 'react';
import styles from './button.module.css';
import { Spinner } from './spinner';

interface ButtonProps extends ComponentProps<'button'> {
  /**
   * "primary" for the one thing a screen wants done, "outline" beside it, "link" within text, "icon" without text;
   * "danger" starts something destructive, "danger-solid" confirms it.
   */
  look?: 'primary' | 'outline' | 'quiet' | 'link' | 'icon' | 'danger' | 'danger-solid';
  /** For rows, cards and toolbars. */
  small?: boolean;
  wide?: boolean;
  /** Waits for what it started: takes no clicks, but keeps the keyboard's focus, which `disabled` would drop. */
  busy?: boolean;
  /** What it says while it is busy; without it a spinner takes the place of its words. */
  busyLabel?: string;
}

export function Button({
  look = 'outline',
  small,
  wide,
  busy,
  busyLabel,
  className,
  onClick,
  children,
  ...rest
}: ButtonProps) {
  return (
    <button
      type="button"
      data-look={look}
      data-small={small || undefined}
      data-wide={wide || undefined}
      aria-busy={busy || undefined}
      aria-disabled={busy || undefined}
      data-covered={(busy && !busyLabel && !wide) || undefined}
      onClick={busy ? (event) => event.preventDefault() : onClick}
      className={[styles.button, className].filter(Boolean).join(' ')}
      {...rest}
    >
      {busy && (
        <span className={styles.spinner}>
          <Spinner />
        </span>
      )}
      {(busy && busyLabel) || children}
    </button>
  );
}
