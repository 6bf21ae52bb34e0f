import { type ComponentProps, useId } from 'react';
import styles from './text-area.module.css';

interface TextAreaProps extends Omit<ComponentProps<'textarea'>, 'className' | 'onChange'> {
  label: string;
  /** For screen readers only. */
  hidesLabel?: boolean;
  onChange: (value: string) => void;
}

/** Several lines of text. */
export function TextArea({ label, hidesLabel, onChange, ...textarea }: TextAreaProps) {
  const id = useId();
  return (
    <div className={styles.field}>
      <label htmlFor={id} className={hidesLabel ? 'visually-hidden' : undefined}>
        {label}
      </label>
      <textarea
        id={id}
        title=""
        // Otherwise the engine keeps the text in its session files.
        autoComplete="off"
        onChange={(event) => onChange(event.target.value)}
        {...textarea}
      />
    </div>
  );
}
