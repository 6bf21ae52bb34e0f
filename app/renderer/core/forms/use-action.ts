import { useRef, useState } from 'react';
import { beforeClosing } from '../closing';
import { userErrorMessage } from '../user-error-message';

/** One request at a time, with its failure. */
export function useAction() {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const running = useRef(false);
  /** Returns whether it worked. */
  const run = async (action: () => Promise<unknown>): Promise<boolean> => {
    if (running.current) return false;
    running.current = true;
    setBusy(true);
    setError(null);
    let unsubscribe = () => {};
    try {
      const work = action();
      // It may take several requests, and would stay half done.
      unsubscribe = beforeClosing(() => work);
      await work;
      return true;
    } catch (failure) {
      setError(userErrorMessage(failure));
      return false;
    } finally {
      unsubscribe();
      running.current = false;
      setBusy(false);
    }
  };
  return { busy, error, run, clearError: () => setError(null) };
}
