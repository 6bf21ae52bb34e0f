import { useEffect, useRef } from 'react';

/** Returns a function that says, after a wait, whether the element has been unmounted meanwhile. */
export function useIsLeft(): () => boolean {
  const left = useRef(false);
  useEffect(() => {
    left.current = false;
    return () => {
      left.current = true;
    };
  }, []);
  return () => left.current;
}
