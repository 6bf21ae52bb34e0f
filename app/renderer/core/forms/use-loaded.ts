import { useCallback, useEffect, useRef, useState } from 'react';
import { userErrorMessage } from '../user-error-message';

interface Loaded<Value> {
  /** The last result; it stays when a later load fails. */
  readonly value: Value | null;
  readonly error: string | null;
  /** Resolves when the newest load has ended; returns whether it worked. */
  reload(): Promise<boolean>;
}

/** Loads at first and whenever `version` changes. Only the newest load counts. `load` must keep its identity. */
export function useLoaded<Value>(load: () => Promise<Value>, version?: unknown): Loaded<Value> {
  const [state, setState] = useState<{ value: Value | null; error: string | null }>({
    value: null,
    error: null,
  });
  const newest = useRef(0);
  const reload = useCallback(async () => {
    const run = ++newest.current;
    try {
      const value = await load();
      if (run === newest.current) setState({ value, error: null });
      return true;
    } catch (error) {
      if (run === newest.current) setState(({ value }) => ({ value, error: userErrorMessage(error) }));
      return false;
    }
  }, [load]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another version is loaded again
  useEffect(() => {
    void reload();
    return () => {
      newest.current += 1;
    };
  }, [reload, version]);
  return { ...state, reload };
}
