import type { ArchiveStorage } from '../archive-storage';
import type { CryptoRecord } from '../crypto-record';

/** One operation on an account's record as its handler gets it. */
export interface HandoffCall {
  readonly userId: string;
  /**
   * A working copy, changed in place. The caller stores it only after the handler has succeeded, and never after a
   * read-only operation. The histories' lists, messages and events are frozen: replace them, don't change them.
   */
  readonly record: CryptoRecord;
  /** As the page sent it: every field is the handler's to check. */
  readonly input: Record<string, unknown>;
  /** Without it there are no chunked archives. */
  readonly storage?: ArchiveStorage;
}

/** What crosses the bridge to the page. */
export type HandoffResult = Record<string, unknown>;

/** Refuses by failing with a code as its message. */
export type HandoffHandler = (call: HandoffCall) => HandoffResult | Promise<HandoffResult>;

/** The operations of one family by name; it joins the others in `handoff-state.ts`. */
export type HandoffFamily = Readonly<Record<string, HandoffHandler>>;
