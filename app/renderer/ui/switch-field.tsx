/*
 * Puts a switch and its text into one label, so that a click on the text toggles it too. The state
 * is the caller's: the switch moves once the new value comes back as `checked`.
 */
import { Switch } from '@base-ui/react/switch';
import type { ReactNode } from 'react';
import styles from './switch-field.module.css';

interface SwitchFieldProps {
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

export function SwitchField({ onChange, children, ...state }: SwitchFieldProps) {
  return (
    // biome-ignore lint/a11y/noLabelWithoutControl: the switch is a control
    <label className={styles.row}>
      <span>{children}</span>
      <Switch.Root className={styles.switch} onCheckedChange={onChange} {...state}>
        <Switch.Thumb className={styles.thumb} />
      </Switch.Root>
    </label>
  );
}
