/*
 * Renders a search box whose text is held by the caller: typing and the clear button both report
 * the next value through `onChange`. The clear button exists only while there is text to clear.
 */
import { Search, X } from 'lucide-react';
import { type Ref, useRef } from 'react';
import { InputGroupControl } from './input-group-control';
import styles from './search-field.module.css';

interface SearchFieldProps {
  /** Read out. */
  label: string;
  /** Shown while the field is empty, the label if there is none. */
  placeholder?: string;
  value: string;
  id?: string;
  ref?: Ref<HTMLInputElement>;
  onChange: (value: string) => void;
}

export function SearchField({ label, placeholder = label, value, id, ref, onChange }: SearchFieldProps) {
  const field = useRef<HTMLDivElement>(null);
  return (
    <div ref={field} className={styles.field}>
      <Search size={18} aria-hidden="true" />
      <InputGroupControl
        ref={ref}
        id={id}
        type="search"
        title=""
        aria-label={label}
        placeholder={placeholder}
        spellCheck={false}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
      {value && (
        <button
          type="button"
          aria-label="Очистить поиск"
          onClick={() => {
            onChange('');
            // The clicked button goes away once the value is empty, so the focus is moved to the
            // input. It is looked up inside the wrapper because `ref` is the caller's and may be
            // missing.
            field.current?.querySelector('input')?.focus();
          }}
        >
          <X size={16} aria-hidden="true" />
        </button>
      )}
    </div>
  );
}
