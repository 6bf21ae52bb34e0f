import { useState } from 'react';

/** A form over stored values: what the user has touched stays, the rest follows whatever is stored. */
export function useDraft<Fields extends object>(stored: Fields) {
  const [touched, setTouched] = useState<Partial<Fields>>({});
  return {
    fields: { ...stored, ...touched },
    edit: (changes: Partial<Fields>) => setTouched((before) => ({ ...before, ...changes })),
    reset: () => setTouched({}),
    /** After these values have been stored: what was changed since then stays. */
    saved: (values: Partial<Fields>) =>
      setTouched((current) => {
        const names = Object.keys(current) as (keyof Fields)[];
        const newer = names.filter((name) => current[name] !== values[name]);
        return Object.fromEntries(newer.map((name) => [name, current[name]])) as Partial<Fields>;
      }),
  };
}
