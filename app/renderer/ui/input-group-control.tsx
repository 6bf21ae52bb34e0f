import type { ComponentProps } from 'react';
import styles from './input-group-control.module.css';

/** The input inside a bordered group, which draws border, focus and errors for both. */
export function InputGroupControl({ className, ...rest }: ComponentProps<'input'>) {
  return (
    <input
      data-slot="input-group-control"
      // A browser would keep it for whoever sits there next.
      autoComplete="off"
      className={className ? `${styles.control} ${className}` : styles.control}
      {...rest}
    />
  );
}
