/*
 * Runs named operations on an account's protected record, archives, outbox and draft journal. The
 * public method checks the request, sends outbox operations straight to a store of their own and
 * puts the others into the account's queue. The queue is worked through under a lock that the tabs
 * share; each job goes to the archives or, once the record is read or newly made, to the record
 * operations. A changed record is then written in one go with the entries that belong to it,
 * before the answer goes back.
 */
import { invokeCore } from '@nadri/e2ee-crypto';
import { readerOfState } from '@nadri/e2ee-crypto/device-state';
import { draftJournalCodec } from '@nadri/shared/chat/draft-journal-state';
import { outboxCodec, outboxOps } from '@nadri/shared/chat/outbox-state';
import { archiveOperation, archiveOps, referencedArchives } from '@nadri/shared/e2ee/archive-storage';
import {
  type CryptoTimingIds,
  type FinishCryptoTimer,
  startCryptoTimer,
  withCryptoTiming,
} from '@nadri/shared/e2ee/crypto-diagnostics';
import type { CryptoRecord, PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { CoreCache } from '@nadri/shared/e2ee/store/core-cache';
import { callInProcess } from '@nadri/shared/e2ee/store/core-call';
import { createIdentity } from '@nadri/shared/e2ee/store/identity-operations';
import { workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import { recordOps, runRecordOperation } from '@nadri/shared/e2ee/store/record-operations';
import { endedUploads, heldBy, withSetAside } from '@nadri/shared/e2ee/store/set-aside';
import type { StoreOutcome } from '@nadri/shared/e2ee/store/store-operation';
import type { StoreResult } from '@nadri/shared/e2ee/store/store-operations';
import { BrowserArchives } from './browser-archives';
import { BrowserRecords } from './browser-records';
import { SWEEP_INTERVAL_MS } from './crypto-store-client';
import { objectKeys, readObjects, separateObjects } from './pending-uploads';
import { invokeProtectedJsonStore } from './protected-json-store';

type Fields = Record<string, unknown>;

/**
 * The outcome of run goes to the caller's promise, so one failed operation doesn't end the turn;
 * fail is for jobs that were not started.
 */
interface Job {
  run(): Promise<void>;
  fail(error: unknown): void;
}

const OUTBOX_OPS: ReadonlySet<string> = new Set(outboxOps);
const ARCHIVE_OPS: ReadonlySet<string> = new Set(archiveOps);
/** An account's first request of these makes its device identity. */
const FIRST_OPS: ReadonlySet<string> = new Set(['identity', 'device_proof']);

const OWN_OPS: ReadonlySet<string> = new Set(['identity', 'archive_gc']);

/** Then other tabs get their turn. */
const MAX_JOBS_OF_TURN = 16;

const timingIds = ({ chatId, messageId, expectedClientEventId, clientEventId }: Fields): CryptoTimingIds =>
  ({ chatId, messageId, clientEventId: expectedClientEventId ?? clientEventId }) as CryptoTimingIds;

/**
 * The protected state of the accounts in this browser. Operations of one account run one after another, in all tabs:
 * each tab has a store of its own over the same database. What was answered is on the disk.
 */
export class BrowserCryptoStore {
  private readonly queues = new Map<string, Job[]>();
  private readonly records = new BrowserRecords();
  private readonly callCore = callInProcess(invokeCore);
  private readonly coreCache = new CoreCache(this.callCore, readerOfState);
  /** By account: when its archives are looked through again. */
  private readonly nextSweeps = new Map<string, number>();

  /** The results may share frozen parts with the store: they are for reading and sending. */
  async invoke(userId: string, op: string, input: Fields = {}): Promise<Fields> {
    // The id becomes part of database keys and of the lock's name, so it is checked before
    // anything else.
    if (!isLooseId(userId)) throw new Error('Invalid crypto request');
    // Never behind the core: a message is safe as soon as it is here.
    if (OUTBOX_OPS.has(op)) return (await invokeProtectedJsonStore(userId, outboxCodec, op, input)) as Fields;
    if (!OWN_OPS.has(op) && !recordOps.has(op) && !ARCHIVE_OPS.has(op)) {
      throw new Error('Invalid crypto request');
    }
    const ids = timingIds(input);
    const result = await this.queue(userId, startCryptoTimer(`store.queue.${op}`, ids), () =>
      withCryptoTiming(`store.perform.${op}`, ids, () => this.perform(userId, op, input)),
    );
    // Under the journal's own lock, which must never be taken inside the account's.
    if (op === 'set_draft_journal') {
      return (await invokeProtectedJsonStore(userId, draftJournalCodec, op, input)) as Fields;
    }
    if (op === 'get_draft_journal') {
      const { journal } = (await invokeProtectedJsonStore(userId, draftJournalCodec, op)) as {
        journal: Fields;
      };
      // The journal's own entries win: { a: 1, b: 1 } in the record and { b: 2 } in the journal
      // give { a: 1, b: 2 }.
      return { journal: { ...(result.journal as Fields), ...journal } };
    }
    return result;
  }

  private queue<T>(userId: string, finishWaiting: FinishCryptoTimer, work: () => Promise<T>): Promise<T> {
    return new Promise((resolve, reject) => {
      const job: Job = {
        run() {
          finishWaiting();
          return work().then(resolve, reject);
        },
        fail(error) {
          finishWaiting(false, error);
          reject(error);
        },
      };
      // A queue in the map has a drain at work that will reach the new job; a second drain would
      // only compete for the same lock.
      const queue = this.queues.get(userId);
      if (queue) {
        queue.push(job);
        return;
      }
      const newQueue = [job];
      // Set before drain starts: without locks, drain fails and deletes the entry before it first
      // waits, and setting it afterwards would leave a queue that nothing works through.
      this.queues.set(userId, newQueue);
      void this.drain(userId, newQueue);
    });
  }

  private async drain(userId: string, queue: Job[]): Promise<void> {
    try {
      if (!navigator.locks) throw new Error('Secure crypto mutation lock unavailable');
      while (queue.length) {
        await navigator.locks.request(`nadri-e2ee-${userId}`, async () => {
          // A job leaves the queue before it runs, so the catch below fails only those not yet
          // started. Forty waiting jobs take three turns, of 16, 16 and 8.
          for (let count = 0; count < MAX_JOBS_OF_TURN; count++) await queue.shift()?.run();
        });
      }
    } catch (error) {
      for (const job of queue.splice(0)) job.fail(error);
    } finally {
      // Nothing is awaited between finding the queue empty and this line, so no job can slip into
      // a queue that is already given up.
      this.queues.delete(userId);
    }
  }

  private async perform(userId: string, op: string, input: Fields): Promise<Fields> {
    const storage = new BrowserArchives(userId);
    if (ARCHIVE_OPS.has(op)) return archiveOperation(storage, op, input);

    const record = (await this.records.read(userId)) ?? (await this.createRecord(userId, op));
    if (op === 'identity') return { id: record.id, publicKey: record.publicKey };
    if (op === 'archive_gc') return { swept: await this.sweep(userId, storage, record) };
    const call = {
      userId,
      record,
      input,
      storage,
      callCore: this.coreCache.call,
      // The record that was read is frozen and stays in memory as the latest one, so an operation
      // that changes something needs a copy.
      openRecord: () => workingCopy(record),
    };
    const outcome = await runRecordOperation(op, call);
    return (await this.complete(userId, op, record, outcome)) as Fields;
  }

  private async createRecord(userId: string, op: string): Promise<CryptoRecord> {
    // Other operations count on a record that already exists; a new identity would have none of
    // its keys or histories.
    if (!FIRST_OPS.has(op)) throw new Error('Crypto identity missing');
    return this.records.write(userId, null, await createIdentity(this.callCore));
  }

  /** Stores what has changed, the objects of an upload together with the record that names them. */
  private async complete(
    userId: string,
    op: string,
    record: CryptoRecord,
    { result, next }: StoreOutcome,
  ): Promise<object> {
    if (op === 'attachment_upload_get') {
      const { pending } = result as StoreResult<typeof op>;
      return { pending: pending && (await readObjects(userId, pending)) };
    }
    if (!next) return result;
    if (op === 'attachment_upload_set') {
      const { pending } = result as { pending: PendingAttachmentUpload };
      const { chatId, messageId } = pending;
      // If the record already held an upload for this chat, nothing is written and the stored
      // objects stay as they are.
      if (!heldBy(record, chatId, 'attachmentUpload')) {
        const { upload, added } = separateObjects(userId, pending);
        const stored = withSetAside(next, chatId, { attachmentUpload: upload });
        await this.records.write(userId, record, stored, { added });
      }
      return { pending: { messageId } };
    }
    // The objects of uploads that the new record no longer holds go in the same write, so a
    // failure can't delete them while the old record still names them.
    const removed = endedUploads(record, next).flatMap((one) => objectKeys(userId, one));
    await this.records.write(userId, record, next, { removed });
    return result;
  }

  /** Returns false when it was done a short while ago. */
  private async sweep(userId: string, archives: BrowserArchives, record: CryptoRecord): Promise<boolean> {
    if (performance.now() < (this.nextSweeps.get(userId) ?? 0)) return false;
    await withCryptoTiming('store.identity.archive-sweep', {}, () =>
      archives.sweep(referencedArchives(record)),
    );
    // Counted from the end of a sweep that succeeded: one that ends at 10 s allows the next from
    // 310 s. After a failure the time isn't moved, and the next request tries again.
    this.nextSweeps.set(userId, performance.now() + SWEEP_INTERVAL_MS);
    return true;
  }
}
