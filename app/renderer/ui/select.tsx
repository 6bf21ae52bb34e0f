/*
 * Offers one choice out of a list, on top of Base UI's select. The same `options` feed the root,
 * which finds the closed field's label in them, and the rows of the popup. A choice travels from
 * the row through the root to `onChange`, and the field shows it once the caller passes it back as
 * `value`.
 */
import { Select as SelectParts } from '@base-ui/react/select';
import { Check, ChevronDown } from 'lucide-react';
import { MODAL_GESTURE_BOUNDARY } from './gesture-boundary';
import { usePopupLayer } from './layers';
import menu from './menu.module.css';
import styles from './select.module.css';

interface SelectProps<Value extends string> {
  label: string;
  labelHidden?: boolean;
  value: Value;
  /**
   * Each `value` is also the React key of its row, so it must occur only once in the list. A
   * disabled option stays visible but can't be chosen.
   */
  options: readonly { value: Value; label: string; disabled?: boolean }[];
  /** The text of the closed field, if not the option's label. */
  valueText?: string | undefined;
  disabled?: boolean;
  onChange: (value: Value) => void;
}

export function Select<Value extends string>({
  label,
  labelHidden,
  value,
  options,
  valueText,
  disabled,
  onChange,
}: SelectProps<Value>) {
  // The layer's props are spread first, so the props written after them win if a name occurs
  // twice. The select can report null for "nothing chosen"; that is dropped, since `onChange`
  // promises a `Value`.
  return (
    <SelectParts.Root<Value>
      {...usePopupLayer(false, {})}
      items={options}
      value={value}
      disabled={disabled}
      onValueChange={(next) => next !== null && onChange(next)}
    >
      <div className={styles.field}>
        <SelectParts.Label className={labelHidden ? 'visually-hidden' : styles.label}>
          {label}
        </SelectParts.Label>
        <SelectParts.Trigger className={styles.trigger}>
          <SelectParts.Value className={styles.value}>{valueText}</SelectParts.Value>
          <ChevronDown size={16} aria-hidden="true" />
        </SelectParts.Trigger>
      </div>
      <SelectParts.Portal>
        <SelectParts.Positioner
          className={menu.positioner}
          alignItemWithTrigger={false}
          sideOffset={6}
          collisionPadding={8}
        >
          <SelectParts.Popup {...{ [MODAL_GESTURE_BOUNDARY]: '' }} className={menu.menu}>
            <SelectParts.List>
              {options.map((option) => (
                <SelectParts.Item
                  key={option.value}
                  value={option.value}
                  disabled={option.disabled}
                  className={menu.item}
                >
                  <SelectParts.ItemText className={menu.label}>{option.label}</SelectParts.ItemText>
                  <SelectParts.ItemIndicator
                    className={menu.trailing}
                    render={<Check aria-hidden="true" />}
                  />
                </SelectParts.Item>
              ))}
            </SelectParts.List>
          </SelectParts.Popup>
        </SelectParts.Positioner>
      </SelectParts.Portal>
    </SelectParts.Root>
  );
}
