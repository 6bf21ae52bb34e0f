import { useCallback, useEffect, useRef, useState } from 'react';
import { userErrorMessage } from '../user-error-message';

interface Loaded<Value> {
  /** The last result; it stays when a later load fails. */
  readonly value: Value | null;
  readonly error: string | null;
  /** For what the user has changed: an older load under way no longer counts. Returns whether it worked. */
  reload(): Promise<boolean>;
  /** Loads again unless that is happening already. */
  refresh(): void;
}

/** Loads at first and again after `version` has changed. `load` must keep its identity. */
export function useLoaded<Value>(load: () => Promise<Value>, version?: unknown): Loaded<Value> {
  const [state, setState] = useState<{ value: Value | null; error: string | null }>({
    value: null,
    error: null,
  });
  /** The load that counts. */
  const current = useRef<{ isOutdated: boolean } | null>(null);
  const reload = useCallback(async (): Promise<boolean> => {
    const run = { isOutdated: false };
    current.current = run;
    const result = await load().then(
      (value) => ({ value, error: null }),
      (error) => ({ error: userErrorMessage(error) }),
    );
    if (current.current === run) {
      current.current = null;
      setState((before) => ({ ...before, ...result }));
      if (run.isOutdated) void reload();
    }
    return result.error === null;
  }, [load]);
  useEffect(() => {
    void reload();
    return () => {
      current.current = null;
    };
  }, [reload]);

  const loadedVersion = useRef(version);
  useEffect(() => {
    if (loadedVersion.current === version) return;
    loadedVersion.current = version;
    // Where something changes all the time, no load would ever end if each change began another one.
    if (current.current) current.current.isOutdated = true;
    else void reload();
  }, [reload, version]);
  const refresh = useCallback(() => {
    if (!current.current) void reload();
  }, [reload]);
  return { ...state, reload, refresh };
}
