import { useState } from 'react';
import { type MediaServices, useMediaServices } from '../media-services';

const MOST_VALUES = 500;

/** Each account has its own, with those changed longest ago first. */
const memories = new WeakMap<MediaServices, Map<string, number>>();

/**
 * Like `useState`, but the value is still there when the element is shown again: rows leave the page when they are out
 * of view. `forget` lets the next element begin anew.
 */
export function useRemembered(
  key: string,
  initial: number,
): [value: number, set: (value: number) => void, forget: () => void] {
  const services = useMediaServices();
  const [value, setValue] = useState(() => memories.get(services)?.get(key) ?? initial);
  const forget = () => void memories.get(services)?.delete(key);
  const set = (next: number) => {
    forget();
    const memory = memories.get(services) ?? new Map<string, number>();
    memories.set(services, memory.set(key, next));
    if (memory.size > MOST_VALUES) memory.delete(memory.keys().next().value!);
    setValue(next);
  };
  return [value, set, forget];
}
