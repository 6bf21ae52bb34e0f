/*
 * Keeps listeners by event name, calls them in the order they were added and collects what they
 * return. A separate small object lets a listener mark an event as prevented.
 */
import type { CancellableEvent, Unsubscribe } from './platform';

/** Listeners by event name. One that throws neither stops the others nor the sender. */
// biome-ignore lint/suspicious/noExplicitAny: each event has its own arguments.
export class Emitter<Events extends { [E in keyof Events]: (...args: any[]) => unknown }> {
  #listeners = new Map<keyof Events, Set<unknown>>();

  on<E extends keyof Events>(event: E, listener: Events[E]): Unsubscribe {
    // In a Set, the same listener added twice is called once, and either of the two returned
    // functions removes it.
    const all = this.#listeners.get(event) ?? new Set();
    this.#listeners.set(event, all.add(listener));
    return () => void all.delete(listener);
  }

  emit<E extends keyof Events>(event: E, ...args: Parameters<Events[E]>): ReturnType<Events[E]>[] {
    const answers: ReturnType<Events[E]>[] = [];
    // Goes over a copy, so listeners that come or go during the round do not change it.
    for (const listener of [...(this.#listeners.get(event) ?? [])] as Events[E][]) {
      try {
        answers.push(listener(...args) as ReturnType<Events[E]>);
      } catch (error) {
        console.error(`A listener of "${String(event)}" failed:`, error);
      }
    }
    return answers;
  }
}

/**
 * Starts unprevented; once prevented, it cannot be taken back.
 */
export function cancellableEvent(): CancellableEvent {
  let prevented = false;
  return {
    preventDefault() {
      prevented = true;
    },
    get defaultPrevented() {
      return prevented;
    },
  };
}
