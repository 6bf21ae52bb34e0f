import type { Readable, Writable } from 'node:stream';
import type { Unsubscribe } from '../platform';

// biome-ignore lint/suspicious/noExplicitAny: the protocol is too wide to type; callers name the fields they read.
export type ProtocolFields = Record<string, any>;

type Listener = (fields: ProtocolFields, sessionId: string | undefined) => void;

interface Pending {
  method: string;
  resolve: (result: ProtocolFields) => void;
  reject: (error: Error) => void;
}

/** The engine's control protocol over a pair of pipes: JSON messages, each ended by a zero byte. */
export class DevTools {
  #nextId = 1;
  #pending = new Map<number, Pending>();
  #listeners = new Map<string, Set<Listener>>();
  #parts: Buffer[] = [];
  #closed = false;

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    input.on('data', (chunk: Buffer) => this.#receive(chunk));
    input.on('close', () => this.close());
    // A broken pipe means that the engine is gone; "close" tells the callers.
    input.on('error', () => this.close());
    output.on('error', () => this.close());
  }

  get isClosed(): boolean {
    return this.#closed;
  }

  /** Without a session the command goes to the browser as a whole. */
  send(method: string, params: ProtocolFields = {}, sessionId?: string): Promise<ProtocolFields> {
    if (this.#closed) return Promise.reject(new Error(`The page engine is gone (${method}).`));
    const id = this.#nextId++;
    return new Promise((resolve, reject) => {
      this.#pending.set(id, { method, resolve, reject });
      this.output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  on(method: string, listener: Listener): Unsubscribe {
    const listeners = this.#listeners.get(method) ?? new Set();
    this.#listeners.set(method, listeners.add(listener));
    return () => void listeners.delete(listener);
  }

  close(): void {
    if (this.#closed) return;
    this.#closed = true;
    for (const { method, reject } of this.#pending.values()) {
      reject(new Error(`The page engine is gone (${method}).`));
    }
    this.#pending.clear();
  }

  #receive(chunk: Buffer): void {
    let start = 0;
    for (let end = chunk.indexOf(0); end !== -1; end = chunk.indexOf(0, start)) {
      this.#parts.push(chunk.subarray(start, end));
      const text = Buffer.concat(this.#parts).toString('utf8');
      this.#parts = [];
      start = end + 1;
      this.#dispatch(JSON.parse(text));
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start));
  }

  #dispatch(message: ProtocolFields): void {
    if (message.id === undefined) {
      for (const listener of [...(this.#listeners.get(message.method) ?? [])]) {
        listener(message.params, message.sessionId);
      }
      return;
    }
    const pending = this.#pending.get(message.id);
    this.#pending.delete(message.id);
    if (message.error) pending?.reject(new Error(`${pending.method}: ${message.error.message}`));
    else pending?.resolve(message.result);
  }
}
