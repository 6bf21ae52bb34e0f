import { useState } from 'react';

/** A form over stored values: what the user has touched stays, the rest follows whatever is stored. */
export function useDraft<Fields extends object>(stored: Fields) {
  const [touched, setTouched] = useState<Partial<Fields>>({});
  return {
    fields: { ...stored, ...touched },
    edit: (changes: Partial<Fields>) => setTouched((before) => ({ ...before, ...changes })),
    /** After what was written has been stored. */
    reset: () => setTouched({}),
  };
}
