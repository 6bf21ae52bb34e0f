import type { RECORD_FIELDS } from '@nadri/shared/chat/draft-journal-state';
import { storeClient } from '../e2ee/store-client';
import type { CryptoRuntime } from '../e2ee/transport-services';

export interface PageRecordsServices {
  readonly userId: string;
  readonly runtime: Pick<CryptoRuntime, 'invokeCrypto'>;
  /** Tell which pages are still open. */
  readonly locks?: Pick<LockManager, 'request'>;
}

interface PageRecord {
  readonly id: string;
  /** The page that works on it. */
  readonly pageId: string;
}

/** What the page has begun, kept on the device: if the page ends before it is done, the next one takes it over. */
export class PageRecords<Kind extends PageRecord> {
  readonly pageId = crypto.randomUUID();
  private writes: Promise<unknown> = Promise.resolve();
  /** What the device has yet to store. It may have no room for that. */
  private readonly unwritten = new Map<string, Kind | null>();
  private isSignedOut = false;

  private readonly store = storeClient((operation, input) =>
    this.services.runtime.invokeCrypto(this.services.userId, operation, { ...input }),
  );

  constructor(
    private readonly field: (typeof RECORD_FIELDS)[number],
    private readonly services: PageRecordsServices,
  ) {}

  /** Others leave this page its records until the returned function is called. */
  hold(): () => void {
    let end = () => {};
    const isOver = new Promise<void>((resolve) => {
      end = resolve;
    });
    this.services.locks?.request(this.lockOf(this.pageId), () => isOver).catch(() => {});
    return end;
  }

  private lockOf(pageId: string): string {
    return `nadri-${this.field}-${pageId}`;
  }

  /** What the sign-out cuts off keeps its record for the next sign-in. */
  signedOut(): void {
    this.isSignedOut = true;
  }

  private async read(): Promise<Kind[]> {
    const { journal } = await this.store.get_draft_journal();
    return Object.values(journal as Record<string, { [field: string]: Kind | undefined }>).flatMap(
      (entry) => entry[this.field] ?? [],
    );
  }

  /** Calls `taken` with each record of a page that has ended, as `prepare` returns it. */
  async takeOver(
    taken: (record: Kind) => void,
    prepare: (record: Kind) => Promise<Kind> = async (record) => record,
  ): Promise<void> {
    // There may be room again.
    for (const [id, record] of this.unwritten) void this.write(id, record);
    for (const record of await this.read()) {
      // What is unwritten has been taken over already.
      if (record.pageId === this.pageId || this.unwritten.has(record.id)) continue;
      // The next call tries it again.
      const own = await this.takeOverOne(record, prepare).catch((error) =>
        console.warn(`[chats] ${this.field} of a page that has ended wait`, error),
      );
      if (own) taken(own);
    }
  }

  /** Its page may be another tab that is still open. */
  private async takeOverOne(
    { id, pageId }: Kind,
    prepare: (record: Kind) => Promise<Kind>,
  ): Promise<Kind | undefined> {
    const { locks } = this.services;
    const take = async (): Promise<Kind | undefined> => {
      const record = (await this.read()).find((one) => one.id === id);
      if (record?.pageId !== pageId) return undefined;
      const own = { ...(await prepare(record)), pageId: this.pageId };
      await this.write(id, own);
      return own;
    };
    if (!locks) return take();
    const lock = this.lockOf(pageId);
    return locks.request(lock, { ifAvailable: true }, async (isOver) => (isOver ? take() : undefined));
  }

  /** Each record is an entry of its own among the drafts, which no other tab writes. Null ends it. Never fails. */
  write(id: string, record: Kind | null): Promise<unknown> {
    const entry = { server: { chatId: id }, dirty: false, local: null, [this.field]: record };
    this.unwritten.set(id, record);
    this.writes = this.writes
      .then(async () => {
        if (this.isSignedOut) return;
        await this.store.set_draft_journal({ chatId: id, entry });
        if (this.unwritten.get(id) === record) this.unwritten.delete(id);
      })
      .catch((error) => console.warn(`[chats] it is not noted which ${this.field} are under way`, error));
    return this.writes;
  }

  /** Resolves once all that was written is stored. */
  get allWritten(): Promise<unknown> {
    return this.writes;
  }
}
