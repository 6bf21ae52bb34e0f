import { useCallback, useEffect, useRef, useState } from 'react';
import { userErrorMessage } from '../user-error-message';

interface Loaded<Value> {
  /** The last result; it stays when a later load fails. */
  readonly value: Value | null;
  readonly error: string | null;
  /** Resolves when the newest load has ended; returns whether it worked. */
  reload(): Promise<boolean>;
}

/**
 * Loads at first and again after `version` has changed. Only the newest load counts, so a change waits for the load under
 * way: with many changes in a row none would ever end as the newest. `load` must keep its identity.
 */
export function useLoaded<Value>(load: () => Promise<Value>, version?: unknown): Loaded<Value> {
  const [state, setState] = useState<{ value: Value | null; error: string | null }>({
    value: null,
    error: null,
  });
  const newest = useRef(0);
  const isLoading = useRef(false);
  const isDue = useRef(false);
  const reload: () => Promise<boolean> = useCallback(async () => {
    const run = ++newest.current;
    isLoading.current = true;
    isDue.current = false;
    const ended = (next: (before: typeof state) => typeof state) => {
      if (run !== newest.current) return;
      setState(next);
      isLoading.current = false;
      if (isDue.current) void reload();
    };
    try {
      const value = await load();
      ended(() => ({ value, error: null }));
      return true;
    } catch (error) {
      ended(({ value }) => ({ value, error: userErrorMessage(error) }));
      return false;
    }
  }, [load]);
  useEffect(() => {
    void reload();
    return () => {
      newest.current += 1;
    };
  }, [reload]);
  const knownVersion = useRef(version);
  useEffect(() => {
    if (knownVersion.current === version) return;
    knownVersion.current = version;
    if (isLoading.current) isDue.current = true;
    else void reload();
  }, [reload, version]);
  return { ...state, reload };
}
