import { Copy } from 'lucide-react';
import { type ReactNode, useId, useState } from 'react';
import { Button } from '../ui/button';
import styles from './dialog-parts.module.css';

/** What a dialog shows stays on the screen while it closes. */
export function useLastShown<Value>(isOpen: boolean, value: Value): Value {
  const [last, setLast] = useState(value);
  if (isOpen && last !== value) setLast(value);
  return isOpen ? value : last;
}

export const ActionError = ({ children }: { children: ReactNode }) =>
  children ? (
    <p role="alert" className={styles.error}>
      {children}
    </p>
  ) : null;

/** Always there, so that screen readers hear what is written into it. */
export const StatusLine = ({ children }: { children: ReactNode }) => (
  <output className={styles.status}>{children}</output>
);

interface ComparedCodeProps {
  label: string;
  code: string;
  copyLabel: string;
  isBusy: boolean;
  onCopy: () => void;
}

/** A code that the user carries to the other device. */
export function ComparedCode({ label, code, copyLabel, isBusy, onCopy }: ComparedCodeProps) {
  const id = useId();
  return (
    <div className={styles.compared}>
      <span id={id} className={styles.label}>
        {label}
      </span>
      <output aria-labelledby={id} className={styles.code}>
        {code}
      </output>
      <Button small aria-disabled={isBusy} onClick={onCopy}>
        <Copy size={15} aria-hidden="true" />
        {copyLabel}
      </Button>
    </div>
  );
}

interface SecretFieldProps {
  label: string;
  value: string;
  describedBy?: string;
  onChange: (value: string) => void;
}

/** For a recovery set or code, which takes several lines. */
export function SecretField({ label, value, describedBy, onChange }: SecretFieldProps) {
  const id = useId();
  return (
    <div className={styles.secret}>
      <label htmlFor={id} className={styles.label}>
        {label}
      </label>
      <textarea
        id={id}
        rows={3}
        value={value}
        autoComplete="off"
        autoCorrect="off"
        autoCapitalize="off"
        spellCheck={false}
        aria-describedby={describedBy}
        onChange={(event) => onChange(event.target.value)}
      />
    </div>
  );
}
