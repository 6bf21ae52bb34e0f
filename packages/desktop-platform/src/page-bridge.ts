/** Undoes a subscription or registration; calling it again does nothing. */
export type Unsubscribe = () => void;

/** What a window's bridge script receives as `bridge`. */
export interface PageBridge {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  sendSync(channel: string, ...args: unknown[]): unknown;
  on(channel: string, listener: (...args: unknown[]) => void): Unsubscribe;
  /** Defines a frozen, unwritable global for the page's scripts. */
  expose(name: string, api: object): void;
}
