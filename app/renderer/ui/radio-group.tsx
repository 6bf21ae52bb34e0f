/*
 * Draws a labelled group of radio buttons from a list of options and reports the chosen one. The
 * caller holds the value: a click calls onChange, and the dot moves once the new value comes back
 * as a prop.
 */
import { Radio } from '@base-ui/react/radio';
import { RadioGroup as RadioGroupRoot } from '@base-ui/react/radio-group';
import { useId } from 'react';
import styles from './radio-group.module.css';

interface RadioGroupProps<Value extends string> {
  label: string;
  /**
   * Null while nothing is chosen.
   */
  value: Value | null;
  /**
   * Values must differ within a group, as they are also the React keys.
   */
  options: readonly { value: Value; label: string; hint?: string; disabled?: boolean }[];
  disabled?: boolean;
  onChange: (value: Value) => void;
}

export function RadioGroup<Value extends string>({
  label,
  options,
  onChange,
  ...state
}: RadioGroupProps<Value>) {
  // Ties the group to its visible label, with an id that stays unique when several groups are on
  // the page.
  const id = useId();
  return (
    <RadioGroupRoot<Value | null>
      aria-labelledby={id}
      className={styles.group}
      onValueChange={(value) => value !== null && onChange(value)}
      {...state}
    >
      <span id={id} className={styles.label}>
        {label}
      </span>
      {options.map((option) => (
        // biome-ignore lint/a11y/noLabelWithoutControl: the radio is a control
        <label key={option.value} className={styles.option}>
          <Radio.Root value={option.value} disabled={option.disabled} className={styles.radio}>
            <Radio.Indicator className={styles.dot} />
          </Radio.Root>
          <span>
            {option.label}
            {option.hint && <small>{option.hint}</small>}
          </span>
        </label>
      ))}
    </RadioGroupRoot>
  );
}
