/*
 * Keeps the host's handlers by channel and gives each window a peer that passes its calls on to
 * them, with that window as the sender. Requests and synchronous calls have one handler per
 * channel, while messages may have many listeners. Peers look handlers up at the time of a call,
 * so registrations made after peerOf count too.
 */
import type { PlatformMessages, PlatformWindow, Unsubscribe } from '../platform';
import type { BridgePeer } from './page-server';

type Handler = (sender: PlatformWindow, ...args: unknown[]) => unknown;

/** Leads what pages say to the host's handlers. */
export class MessageRouter implements PlatformMessages {
  #handlers = new Map<string, Handler>();
  #listeners = new Map<string, Set<Handler>>();
  #syncHandlers = new Map<string, Handler>();

  handle(channel: string, handler: Handler): Unsubscribe {
    return register(this.#handlers, channel, handler);
  }

  on(channel: string, listener: Handler): Unsubscribe {
    const all = this.#listeners.get(channel) ?? new Set();
    // A set holds the same function once, however often it is added, and a single unsubscribe then
    // removes it.
    this.#listeners.set(channel, all.add(listener));
    return () => void all.delete(listener);
  }

  onSync(channel: string, handler: Handler): Unsubscribe {
    return register(this.#syncHandlers, channel, handler);
  }

  peerOf(window: PlatformWindow): BridgePeer {
    return {
      onCall: async (channel, args) => {
        const handler = this.#handlers.get(channel);
        // Inside an async function this throw becomes a rejected promise, as does a failure of the
        // handler itself.
        if (!handler) throw new Error(`Nobody answers "${channel}".`);
        return handler(window, ...args);
      },
      onSend: (channel, args) => {
        // Goes through a copy, so listeners added or removed during delivery take effect from the
        // next message on.
        for (const listener of [...(this.#listeners.get(channel) ?? [])]) {
          // A listener may be asynchronous; its failure is the host's own affair, and the page hears nothing.
          // It starts at once, so that it is not overtaken by the page's next request.
          (async () => listener(window, ...args))().catch((error) =>
            console.error(`A listener of "${channel}" failed:`, error),
          );
        }
      },
      onSync: (channel, args) => {
        try {
          // A missing handler and a result of undefined both come back as null. A promise would be
          // returned as it is, not awaited.
          return this.#syncHandlers.get(channel)?.(window, ...args) ?? null;
        } catch (error) {
          console.error(`The synchronous handler of "${channel}" failed:`, error);
          return null;
        }
      },
    };
  }
}

function register(handlers: Map<string, Handler>, channel: string, handler: Handler): Unsubscribe {
  if (handlers.has(channel)) throw new Error(`"${channel}" has a handler already.`);
  handlers.set(channel, handler);
  return () => {
    // An unsubscribe called late or twice must not remove a handler that has since taken over the
    // channel.
    if (handlers.get(channel) === handler) handlers.delete(channel);
  };
}
