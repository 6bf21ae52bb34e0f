import type { ArchiveStorage } from '../archive-storage';
import type { CryptoRecord } from '../crypto-record';
import type { StoreAnswer, StoreOp, UncheckedInput } from './store-operations';

/** One operation on an account's record as its handler gets it. */
export interface HandoffCall<Op extends StoreOp = StoreOp> {
  readonly userId: string;
  /**
   * A working copy, changed in place. The caller stores it only after the handler has succeeded, and never after a
   * read-only operation. The histories' lists, messages and events are frozen: replace them, don't change them.
   */
  readonly record: CryptoRecord;
  readonly input: UncheckedInput<Op>;
  /** Without it there are no chunked archives. */
  readonly storage?: ArchiveStorage;
}

/** Some of the operations, by name; they join the others in `handoff-state.ts`. Each refuses by failing with a code. */
export type HandoffFamily = {
  readonly [Op in StoreOp]?: (call: HandoffCall<Op>) => StoreAnswer<Op> | Promise<StoreAnswer<Op>>;
};
