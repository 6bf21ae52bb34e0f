/*
 * Serves the crypto operations of the accounts on this computer by routing each one to a store
 * under a shared root folder. Outbox operations go straight to their own store, while the others
 * wait in a queue for their account. Archive operations then use just the chunk store; the rest
 * load the protected record, run a shared operation on it and write back the record that comes
 * out. Draft journals live in an encrypted document of their own, and pending uploads keep files
 * apart from the record.
 */
import { readerOfState } from '@nadri/e2ee-crypto/device-state';
import { draftJournalCodec } from '@nadri/shared/chat/draft-journal-state';
import { outboxOps } from '@nadri/shared/chat/outbox-state';
import { archiveOperation, archiveOps } from '@nadri/shared/e2ee/archive-storage';
import type { CryptoRecord, PendingAttachmentUpload } from '@nadri/shared/e2ee/crypto-record';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { CoreCache } from '@nadri/shared/e2ee/store/core-cache';
import { createIdentity } from '@nadri/shared/e2ee/store/identity-operations';
import { recordOps, runRecordOperation } from '@nadri/shared/e2ee/store/record-operations';
import { endedUploads, heldBy, withSetAside } from '@nadri/shared/e2ee/store/set-aside';
import type { StoreOutcome } from '@nadri/shared/e2ee/store/store-operation';
import type { StoreResult } from '@nadri/shared/e2ee/store/store-operations';
import type { CryptoStoreService } from '../host-services';
import { ArchiveChunkStore } from './archive-chunk-store';
import type { Core } from './core-processes';
import { DesktopEncryptedJsonStore, type SecretCipher } from './desktop-encrypted-json-store';
import { DesktopOutboxStore } from './desktop-outbox-store';
import { PendingUploadFiles } from './pending-upload-files';
import { ProtectedRecordStore } from './protected-record-store';
import { sweepFiles } from './sweep-files';
import { UserQueues } from './user-queues';

type Fields = Record<string, unknown>;

const OUTBOX_OPS: ReadonlySet<string> = new Set(outboxOps);
const ARCHIVE_OPS: ReadonlySet<string> = new Set(archiveOps);
/** An account's first request of these makes its device identity. */
const FIRST_OPS: ReadonlySet<string> = new Set(['identity', 'device_proof']);

/**
 * The protected state of the accounts on this computer: keys, messages, trust and everything under way. Operations of
 * one account run one after another; what has resolved is on the disk.
 */
export class DesktopCryptoStore implements CryptoStoreService {
  readonly #queues = new UserQueues();
  readonly #records: ProtectedRecordStore;
  readonly #coreCache: CoreCache;
  readonly #outbox: DesktopOutboxStore;
  readonly #journal: DesktopEncryptedJsonStore<unknown>;

  /** Nothing is touched before the first operation. */
  constructor(
    private readonly root: string,
    private readonly core: Core,
    private readonly cipher: SecretCipher,
  ) {
    this.#records = new ProtectedRecordStore(root, cipher);
    this.#coreCache = new CoreCache(this.core.invokeBinary, readerOfState);
    this.#outbox = new DesktopOutboxStore(root, cipher);
    this.#journal = new DesktopEncryptedJsonStore<unknown>(root, cipher, draftJournalCodec);
  }

  /** The results may share frozen parts with the store: they are for reading and sending. */
  async invoke(userId: string, op: string, input: Fields = {}): Promise<Fields> {
    // A malformed account id ends in the same error as an unknown operation, before it can become
    // part of a path.
    if (isLooseId(userId)) {
      // Never behind the core: a message is safe as soon as it is here.
      if (OUTBOX_OPS.has(op)) return (await this.#outbox.invoke(userId, op, input)) as Fields;
      if (op === 'identity' || recordOps.has(op) || ARCHIVE_OPS.has(op)) {
        // Queued because `#perform` reads a record, changes it and writes it back: two such runs
        // interleaved for one account could lose a change.
        return this.#queues.run(userId, () => this.#perform(userId, op, input));
      }
    }
    throw new Error('Invalid crypto request');
  }

  close(): void {
    this.core.close();
  }

  async #perform(userId: string, op: string, input: Fields): Promise<Fields> {
    if (!this.cipher.isEncryptionAvailable()) throw new Error('Secure OS storage unavailable');
    const storage = new ArchiveChunkStore(this.root, userId);
    // Returns before the core is prepared and the record is read, so an archive operation neither
    // needs an identity nor creates one.
    if (ARCHIVE_OPS.has(op)) return archiveOperation(storage, op, input);

    this.core.prepare();
    const record = (await this.#records.read(userId)) ?? (await this.#createRecord(userId, op));
    if (op === 'identity') {
      // Runs within the account's queue, so no other queued operation of this account adds or
      // removes files during the sweep.
      await sweepFiles(this.root, userId, record);
      return { id: record.id, publicKey: record.publicKey };
    }
    const call = {
      userId,
      record,
      input,
      storage,
      callCore: this.#coreCache.call,
      // Falls back to the record already in hand when the store has none to open.
      openRecord: async () => (await this.#records.open(userId)) ?? record,
    };
    const outcome = await runRecordOperation(op, call);
    // Entries of the separate journal win over those still in the record: `{ a: 1, b: 1 }` in the
    // record and `{ b: 2 }` in the journal give `{ a: 1, b: 2 }`.
    if (op === 'get_draft_journal') {
      const { journal } = (await this.#journal.invoke(userId, op)) as { journal: Fields };
      return { journal: { ...record.draftJournal, ...journal } };
    }
    // The outcome of the record operation is dropped here, but it had to succeed first: had it
    // thrown, the journal would not be written.
    if (op === 'set_draft_journal') return (await this.#journal.invoke(userId, op, input)) as Fields;
    return (await this.#complete(userId, op, record, outcome)) as Fields;
  }

  /**
   * The new identity is on the disk before it is returned. If the write fails, no caller has seen
   * a public key that would be gone after a restart.
   */
  async #createRecord(userId: string, op: string): Promise<CryptoRecord> {
    if (!FIRST_OPS.has(op)) throw new Error('Crypto identity missing');
    const record = await createIdentity(this.core.invokeBinary);
    await this.#records.write(userId, record);
    return record;
  }

  /** Stores what has changed. Files of an upload are there before the record names them, and go after it forgot them. */
  async #complete(
    userId: string,
    op: string,
    record: CryptoRecord,
    { result, next }: StoreOutcome,
  ): Promise<object> {
    const files = new PendingUploadFiles(this.root, userId);
    if (op === 'attachment_upload_get') {
      const { pending } = result as StoreResult<typeof op>;
      return { pending: pending && (await files.read(pending)) };
    }
    // Without a next record nothing has changed, so the disk is not touched.
    if (!next) return result;
    if (op === 'attachment_upload_set') {
      const { pending } = result as { pending: PendingAttachmentUpload };
      const { chatId, messageId } = pending;
      // When the record already holds an upload for this chat, neither files nor record are
      // written again, and the caller gets the same form of answer.
      if (!heldBy(record, chatId, 'attachmentUpload')) {
        const stored = { attachmentUpload: await files.write(pending) };
        await this.#records.write(userId, withSetAside(next, chatId, stored));
      }
      return { pending: { messageId } };
    }
    await this.#records.write(userId, next);

    // The ended uploads come from comparing the record before the operation with the one just
    // written, so both are needed here.
    if (op === 'attachment_upload_clear' || op === 'cancel_local_send') {
      for (const one of endedUploads(record, next)) await files.remove(one);
    }
    return result;
  }
}
