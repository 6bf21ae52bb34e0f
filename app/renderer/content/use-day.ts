import { useSyncExternalStore } from 'react';

const MINUTE_MS = 60_000;

function everyMinute(listener: () => void): () => void {
  const timer = setInterval(listener, MINUTE_MS);
  return () => clearInterval(timer);
}

/** For what says "today": draws the component again when the day is over. */
export function useDay(): string {
  return useSyncExternalStore(everyMinute, () => new Date().toDateString());
}
