import { type DraftJournal, draftJournalCodec } from '@nadri/shared/chat/draft-journal-state';
import { emptyOutbox, outboxOps, updateOutbox } from '@nadri/shared/chat/outbox-state';

/** The device's encrypted store, as far as the composer needs it. It outlives the objects that use it. */
export class PlayedStore {
  readonly outbox = emptyOutbox();
  readonly drafts: DraftJournal = draftJournalCodec.empty();
  readonly operations: string[] = [];
  /** Called before each operation, which fails with what it throws. */
  before: (operation: string, input: unknown) => unknown = () => {};

  invokeCrypto = async (_userId: string, operation: string, input: unknown = {}): Promise<unknown> => {
    this.operations.push(operation);
    const copy = structuredClone(input);
    await this.before(operation, copy);
    const answer = (outboxOps as readonly string[]).includes(operation)
      ? updateOutbox(this.outbox, operation, copy)
      : operation === 'deferred_send'
        ? { deferred: null }
        : draftJournalCodec.update(this.drafts, operation, copy);
    return structuredClone(answer);
  };
}
