/*
 * Keeps one protected record and its archive chunks in memory and runs the shared store operations
 * on them by name. `write` and `invoke` go through one queue, since each builds the next record
 * from the current one and would lose changes if two overlapped. Written messages go straight into
 * the history of one fixed chat, from which `texts` reads them back.
 */
import { readerOfState } from '@nadri/e2ee-crypto/device-state';
import { invokeCore } from '@nadri/e2ee-crypto/node';
import { type ArchiveStorage, archiveOperation, archiveOps } from '@nadri/shared/e2ee/archive-storage';
import type { CryptoRecord } from '@nadri/shared/e2ee/crypto-record';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { CoreCache } from '@nadri/shared/e2ee/store/core-cache';
import { callInProcess } from '@nadri/shared/e2ee/store/core-call';
import { createIdentity } from '@nadri/shared/e2ee/store/identity-operations';
import { workingCopy } from '@nadri/shared/e2ee/store/record-copy';
import { runRecordOperation } from '@nadri/shared/e2ee/store/record-operations';

const callCore = callInProcess(invokeCore);
const CHAT_ID = crypto.randomUUID();

/** A protected store in memory, for plays that open and close it hundreds of times. What is written to it needs no group. */
export class PlayedStore {
  private record: CryptoRecord | undefined;
  private readonly chunks = new Map<string, Uint8Array>();
  private readonly core = new CoreCache(callCore, readerOfState);
  /**
   * The end of the queue. It never rejects, because `inTurn` stores the result with its failure
   * swallowed.
   */
  private last: Promise<unknown> = Promise.resolve();
  private readonly storage: ArchiveStorage = {
    put: async (archiveId, { index }, bytes) => void this.chunks.set(`${archiveId} ${index}`, bytes),
    get: async (archiveId, { index }) => {
      const bytes = this.chunks.get(`${archiveId} ${index}`);
      if (!bytes) throw new Error('No such chunk');
      return bytes;
    },
    remove: async (archiveId) => {
      // A Map may lose entries while its keys are walked through; the remaining keys are still
      // visited.
      for (const name of this.chunks.keys()) if (name.startsWith(archiveId)) this.chunks.delete(name);
    },
  };

  private get messages(): HistoryMessage[] {
    return this.record?.historyByChat?.[CHAT_ID] ?? [];
  }

  get texts(): string[] {
    // The sorting works on the new array from `map`, so the history itself keeps its order.
    return this.messages.map(({ textSource }) => textSource).sort();
  }

  /**
   * The identity has to exist before the first call. Without a record the spread yields one that
   * holds nothing but the history, and `invoke` would then no longer create an identity, since it
   * does so only when there is no record.
   */
  write(text: string, messageId = text): Promise<void> {
    const message = { messageId, textSource: text, contentFormat: 'plain', sequence: 1 };
    return this.inTurn(async () => {
      // The messages are read within the turn, so two writes started without waiting both remain.
      const historyByChat = { [CHAT_ID]: [...this.messages, message as HistoryMessage] };
      this.record = { ...this.record!, historyByChat };
    });
  }

  invoke(userId: string, op: string, input: Record<string, unknown> = {}): Promise<object> {
    return this.inTurn(async () => {
      // Answered before the record is touched, so this question creates no identity, and neither
      // do the archive operations below.
      if (op === 'outbox_list') return { items: [] };
      if ((archiveOps as readonly string[]).includes(op)) return archiveOperation(this.storage, op, input);
      this.record ??= await createIdentity(callCore);
      const { record, storage } = this;
      if (op === 'identity') return { id: record.id, publicKey: record.publicKey };
      const openRecord = () => workingCopy(record);
      const call = { userId, record, input, storage, callCore: this.core.call, openRecord };
      const { result, next } = await runRecordOperation(op, call);
      // An operation without a next record, or one that throws, leaves the current one in place.
      if (next) this.record = next;
      return result;
    });
  }

  /**
   * The caller gets the failure of its own step, while the queue goes on: the next step starts
   * whether the former one succeeded or not.
   */
  private inTurn<T>(step: () => Promise<T>): Promise<T> {
    const result = this.last.then(step);
    this.last = result.catch(() => {});
    return result;
  }

  close(): void {}
}
