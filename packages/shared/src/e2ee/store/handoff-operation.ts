import type { ArchiveStorage } from '../archive-storage';
import type { CryptoRecord } from '../crypto-record';
import type { StoreOp, StoreResult, UncheckedInput } from './store-operations';

/** One operation on an account's record, as passed to its handler. */
export interface HandoffCall<Op extends StoreOp = StoreOp> {
  readonly userId: string;
  /**
   * A working copy that is changed in place; the caller stores it only after the handler has succeeded. The lists, messages
   * and events of histories are frozen: replace them instead of changing them. So is everything in the record when an
   * operation only reads or observes contacts.
   */
  readonly record: CryptoRecord;
  readonly input: UncheckedInput<Op>;
  /** Chunked archives need it. */
  readonly storage?: ArchiveStorage;
}

/** Some of the operations, by name; `handoff-state.ts` collects them. Each throws an error code when it refuses. */
export type HandoffFamily = {
  readonly [Op in StoreOp]?: (call: HandoffCall<Op>) => StoreResult<Op> | Promise<StoreResult<Op>>;
};
