import { useSyncExternalStore } from 'react';

const MINUTE_MS = 60_000;

const listeners = new Set<() => void>();
let timer: ReturnType<typeof setInterval> | undefined;

/** The time of midnight alone wouldn't do: the computer may sleep then. */
function everyMinute(listener: () => void): () => void {
  if (listeners.size === 0) {
    timer = setInterval(() => {
      for (const one of [...listeners]) one();
    }, MINUTE_MS);
  }
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
    if (listeners.size === 0) clearInterval(timer);
  };
}

/** For what says "today": draws the component again when the day is over. */
export function useDay(): string {
  return useSyncExternalStore(everyMinute, () => new Date().toDateString());
}
