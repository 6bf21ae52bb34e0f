/*
 * Wraps the D-Bus library with what it is used for here: a connection that knows when it is lost,
 * calls that end in time and signals filtered by their source. SharedBus hands out a BusConnection
 * and opens a new one when the last was lost; call and listen then work on that connection.
 * Subscriptions belong to one connection and are not carried over, so a user of SharedBus has to
 * listen again when get returns a different one.
 */
import { Message, type MessageBus, sessionBus, systemBus } from '@jellybrick/dbus-next';
import { Emitter } from '../emitter';
import type { Unsubscribe } from '../platform';

const callTimeLimit = 5_000;

export interface SignalSource {
  sender: string;
  path: string;
  interface: string;
  member: string;
}

/** One connection to the session's or the system's message bus. */
export class BusConnection {
  #events = new Emitter<{ closed: () => void }>();
  #closed = false;

  private constructor(readonly bus: MessageBus) {
    // The end of the underlying stream is what shows that the bus went away, and it is reached
    // through a field the library's types don't declare.
    const connection = (bus as unknown as { _connection: NodeJS.EventEmitter })._connection;
    connection.on('end', () => this.#end());
  }

  /** Rejects where there is no such bus. */
  static async open(kind: 'session' | 'system'): Promise<BusConnection> {
    const bus = kind === 'session' ? sessionBus() : systemBus();
    const connection = new BusConnection(bus);
    try {
      await withTimeLimit(
        new Promise<void>((resolve, reject) => {
          bus.once('connect', resolve);
          // Stays for the connection's life: without a listener an error would end the process.
          (bus as NodeJS.EventEmitter).on('error', (error: Error) => {
            reject(error);
            connection.#end();
          });
        }),
      );
    } catch (error) {
      // Also covers the time limit: an attempt that was given up must not leave a socket behind.
      connection.close();
      throw error;
    }
    return connection;
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  onClosed(listener: () => void): Unsubscribe {
    return this.#events.on('closed', listener);
  }

  async call(
    target: { destination: string; path: string; interface: string },
    member: string,
    signature = '',
    body: unknown[] = [],
  ): Promise<unknown[]> {
    const reply = await withTimeLimit(this.bus.call(new Message({ ...target, member, signature, body })));
    return reply?.body ?? [];
  }

  async listen(source: SignalSource, listener: (body: unknown[]) => void): Promise<Unsubscribe> {
    const receive = (message: Message) => {
      const { path, interface: name, member } = source;
      // One message event serves all listeners of the connection, so each has to pick out its own
      // signals.
      if (message.path === path && message.interface === name && message.member === member)
        listener(message.body);
    };
    // Gives for example type='signal',sender='org.freedesktop.DBus',path='/org/freedesktop/DBus'
    // and so on. Values are put in quotes unescaped, so they must not hold a quote themselves.
    const rule = Object.entries({ type: 'signal', ...source })
      .map(([key, value]) => `${key}='${value}'`)
      .join(',');
    // Attached before the bus is asked, so that no signal is missed between its answer and the
    // return.
    this.bus.on('message', receive);
    await this.call(busItself, 'AddMatch', 's', [rule]);
    return () => {
      this.bus.off('message', receive);
      if (!this.#closed) this.call(busItself, 'RemoveMatch', 's', [rule]).catch(() => undefined);
    };
  }

  close(): void {
    this.#end();
    try {
      this.bus.disconnect();
    } catch {
      // It was never connected.
    }
  }

  #end(): void {
    // Both an error and the stream's end may lead here, and close does too; listeners are told
    // once.
    if (this.#closed) return;
    this.#closed = true;
    this.#events.emit('closed');
  }
}

const busItself = {
  destination: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
};

/** Whether a service's name has an owner, told at each change. */
export function listenForOwner(
  connection: BusConnection,
  service: string,
  listener: (present: boolean) => void,
): Promise<Unsubscribe> {
  const { destination, ...object } = busItself;
  return connection.listen({ sender: destination, ...object, member: 'NameOwnerChanged' }, (body) => {
    // The signal's body is the name, its old owner and its new owner, and it comes for every name
    // on the bus.
    if (body[0] === service) listener(body[2] !== '');
  });
}

/** Opens the connection at first use, and again after it was lost. */
export class SharedBus {
  /**
   * Holds the promise, not the connection, so callers that arrive while it opens wait for the same
   * attempt.
   */
  #connection: Promise<BusConnection> | null = null;

  constructor(private readonly kind: 'session' | 'system') {}

  async get(): Promise<BusConnection> {
    this.#connection ??= BusConnection.open(this.kind);
    try {
      const connection = await this.#connection;
      if (!connection.isClosed) return connection;
    } catch (error) {
      // A failed attempt is forgotten, or each later call would get the same old error.
      this.#connection = null;
      throw error;
    }
    this.#connection = null;
    return this.get();
  }

  async close(): Promise<void> {
    // Waits for an opening still under way, so that it is closed too. Never opened or failed to
    // open both leave nothing to do.
    const connection = await this.#connection?.catch(() => null);
    connection?.close();
  }
}

/** A call on a lost connection never settles by itself. */
async function withTimeLimit<T>(promise: Promise<T>): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const expired = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The message bus did not answer')), callTimeLimit);
  });
  try {
    return await Promise.race([promise, expired]);
  } finally {
    // Without this a call answered at once would still keep the process alive for up to five
    // seconds.
    clearTimeout(timer);
  }
}
