/*
 * Ties a native checkbox to its label by a shared id and hands `onChange` the new boolean instead
 * of the event.
 */
import { type ReactNode, useId } from 'react';
import styles from './check-field.module.css';

interface CheckFieldProps {
  id?: string;
  name?: string;
  checked: boolean;
  required?: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

export function CheckField({ id, children, onChange, ...input }: CheckFieldProps) {
  // Called even when `id` is given, since hooks can't be conditional.
  const ownId = useId();
  return (
    <div className={styles.row}>
      <input
        id={id ?? ownId}
        type="checkbox"
        title=""
        className={styles.box}
        onChange={(event) => onChange(event.target.checked)}
        {...input}
      />
      <label htmlFor={id ?? ownId}>{children}</label>
    </div>
  );
}
