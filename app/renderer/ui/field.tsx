import { type InputHTMLAttributes, type ReactNode, type Ref, useId } from 'react';
import styles from './field.module.css';
import { InputGroupControl } from './input-group-control';

interface FieldProps extends InputHTMLAttributes<HTMLInputElement> {
  label: string;
  /** What may be entered; an error takes its place. */
  hint?: string;
  leading?: ReactNode;
  trailing?: ReactNode;
  /** Marks the field invalid. Shown under it unless `errorHidden`, which leaves it to screen readers. */
  error?: string | null;
  errorHidden?: boolean;
  ref?: Ref<HTMLInputElement>;
}

export function Field({ label, hint, leading, trailing, error, errorHidden, ref, ...input }: FieldProps) {
  const id = useId();
  const errorId = `${id}-error`;
  const hintId = `${id}-hint`;
  return (
    <div className={styles.field}>
      <label htmlFor={id}>{label}</label>
      <div className={styles.group} data-invalid={error ? true : undefined}>
        {leading}
        <InputGroupControl
          ref={ref}
          id={id}
          // Without one the page engine shows its own hint on an empty field, in its own language.
          title=""
          aria-invalid={error ? true : undefined}
          aria-describedby={error ? errorId : hint ? hintId : undefined}
          {...input}
        />
        {trailing}
      </div>
      {hint && (!error || errorHidden) && (
        <span id={hintId} className={styles.hint}>
          {hint}
        </span>
      )}
      {error && (
        <span id={errorId} className={errorHidden ? 'visually-hidden' : styles.error}>
          {error}
        </span>
      )}
    </div>
  );
}
