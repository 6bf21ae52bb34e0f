/*
 * Keeps each chat's draft in a journal on the device, and exchanges it with the service through a
 * self-group transport. Journal writes run one after another along `journalTail`, and each stores
 * the entry as it is when its turn comes. `ready` waits for a quiet moment, for the stored entries
 * to be read and for that chain, so that the journal is up to date first. `read` and `write` turn
 * the transport's rows into the form that `merge-draft.ts` works with, and a conflict becomes null
 * instead of an error.
 */
import { RECORD_FIELDS } from '@nadri/shared/chat/draft-journal-state';
import {
  type DraftEntry,
  type DraftValue,
  emptyDraftValue,
  isValidDraftValue,
} from '../../../content/draft-value';
import { markCryptoActivity, waitForCryptoQuiet } from '../../../e2ee/crypto-activity';
import type { DraftRow } from '../../../e2ee/groups/self-group';
import type { SelfGroupTransport } from '../../../e2ee/self-group-transport';
import { storeClient } from '../../../e2ee/store-client';
import type { CryptoRuntime } from '../../../e2ee/transport-services';
import { type DraftAnswer, type DraftListener, DraftStore, type ServiceDraft } from './draft-store';

const NOT_STORED_TEXT = 'Не удалось сохранить защищённый черновик на этом устройстве.';

export interface SecureDraftServices {
  readonly runtime: Pick<CryptoRuntime, 'invokeCrypto'>;
  /** A new one for each operation. */
  selfGroup(): Pick<SelfGroupTransport, 'read' | 'write'>;
}

/**
 * The group is set whenever the row holds an encrypted value, even if `value` is null: merging
 * takes a group without a value for a draft that exists but can't be read.
 */
function serviceDraft({ revision, mutationId, value: encrypted }: DraftRow, value: DraftValue | null) {
  return { revision, mutationId, value, ...(encrypted && { groupId: encrypted.selfGroupId }) };
}

/** Drafts of protected chats: encrypted on the device, and for the account's own devices at the service. */
export class SecureDraftStore extends DraftStore {
  private hydration: Promise<void> | null = null;
  /**
   * A failed store call is caught inside its own link, so it doesn't stop the writes queued behind
   * it.
   */
  private journalTail: Promise<void> = Promise.resolve();
  /** Chats with a journal write that has not begun: it will store the entry as it is then. */
  private readonly queued = new Set<string>();

  /**
   * The callback looks up `services` and the user ID at each call, not while the fields are being
   * set up.
   */
  private readonly store = storeClient((operation, input) =>
    this.services.runtime.invokeCrypto(this.listener.userId, operation, { ...input }),
  );

  constructor(
    listener: DraftListener,
    private readonly services: SecureDraftServices,
  ) {
    super(listener);
  }

  /** Reads what is stored on the device, once. */
  hydrate(): Promise<void> {
    // Callers at the same time share one read. A failure reaches them all, but clears the field,
    // so the next call reads again.
    this.hydration ??= this.readJournal().catch((error) => {
      this.hydration = null;
      throw error;
    });
    return this.hydration;
  }

  private async readJournal(): Promise<void> {
    const { journal } = await this.store.get_draft_journal();
    for (const [chatId, entry] of Object.entries(journal as Record<string, DraftEntry>)) {
      // Entries without a boolean `dirty`, or stored under another chat's ID than their server
      // state names, are skipped rather than failing the whole read.
      if (typeof entry?.dirty !== 'boolean' || entry.server?.chatId !== chatId) continue;
      if (RECORD_FIELDS.some((field) => field in entry)) continue;
      this.restore(this.draft(chatId), entry);
      this.listener.changed(chatId);
    }
  }

  override edit(chatId: string, value: DraftValue): void {
    markCryptoActivity(this.listener.userId);
    super.edit(chatId, value);
  }

  /**
   * Covers the writes queued up to the moment it is read, not later ones. It also resolves if a
   * write has failed: that is reported through `listener.error`.
   */
  get allStored(): Promise<void> {
    return this.journalTail;
  }

  protected persist(chatId: string): Promise<void> {
    // Three edits during another chat's slow write lead to one write here, with the third text.
    if (this.queued.has(chatId)) return this.journalTail;
    this.queued.add(chatId);
    this.journalTail = this.journalTail.then(async () => {
      // Removed before the entry is read: an edit during the store call below then queues a write
      // of its own instead of being lost.
      this.queued.delete(chatId);
      if (this.isDisposed) return;
      const draft = this.draft(chatId);
      // Held across the await, so that `storedId` names the version that was stored, not one typed
      // meanwhile.
      const { entry } = draft;
      try {
        await this.store.set_draft_journal({ chatId, entry });
      } catch {
        if (this.isDisposed) return;
        this.listener.error(chatId, NOT_STORED_TEXT);
        return;
      }
      // Compared before and after, so that the listener hears only of a real change in durability.
      const wasDurable = this.isDurable(chatId);
      draft.storedId = entry.mutationId;
      if (!this.isDisposed && this.isDurable(chatId) !== wasDurable) this.listener.changed(chatId);
    });
    return this.journalTail;
  }

  /** What still waits for the store goes to it at once: the next sign-in reads it from there. Interrupted edits end. */
  override dispose(): void {
    for (const [key, { entry }] of this.drafts) {
      if (entry.local?.editedMessage) this.edit(key, emptyDraftValue());
    }
    super.dispose();
    // Links of the chain that begin after disposal return without storing, so these entries bypass
    // it. Nobody is left to be told of a failure.
    for (const chatId of this.queued) {
      this.store.set_draft_journal({ chatId, entry: this.entry(chatId) }).catch(() => {});
    }
  }

  /**
   * An arrow function in a field, because `read` and `write` hand it to the transport as a bare
   * callback.
   */
  private readonly backgroundPhase = (): Promise<void> =>
    waitForCryptoQuiet(this.listener.userId, () => this.isPreparing || this.isDisposed);

  protected async ready(): Promise<void> {
    await this.backgroundPhase();
    await this.hydrate();
    // The device has it before the service does.
    await this.journalTail;
  }

  protected async read(chatId: string): Promise<ServiceDraft> {
    const { state, value } = await this.services.selfGroup().read(chatId, this.backgroundPhase);
    // Checked on the way in as well, since the text may come from another device. Null, for no
    // readable draft, passes.
    if (value && !isValidDraftValue(value)) throw new Error('SECURITY_INVALID_DRAFT_PAYLOAD');
    await this.backgroundPhase();
    return serviceDraft(state, value);
  }

  protected async write(
    chatId: string,
    baseRevision: number,
    mutationId: string,
    value: DraftValue | null,
  ): Promise<DraftAnswer | null> {
    // No device would accept it.
    if (value && !isValidDraftValue(value)) throw new Error('SECURITY_INVALID_DRAFT_PAYLOAD');
    try {
      const transport = this.services.selfGroup();
      const answer = await transport.write(chatId, baseRevision, mutationId, value, this.backgroundPhase);
      // The transport answers either with `accepted` and a state or with a bare row. A bare row
      // counts as accepted only if it carries the mutation ID sent here.
      const { accepted, state } =
        'accepted' in answer ? answer : { accepted: answer.mutationId === mutationId, state: answer };
      if (!accepted) return null;
      return { accepted, state: serviceDraft(state, value) };
    } catch (error) {
      // Matches on the error's text: `Error: 409: …` counts as a conflict and gives null, like an
      // answer that wasn't accepted. Anything else is thrown on.
      if (/DRAFT_CONFLICT| 409:/.test(String(error))) return null;
      throw error;
    }
  }

  protected syncFailedText(chatId: string): string {
    // Asked first, because the other text promises that the device has the draft.
    if (!this.isDurable(chatId)) return NOT_STORED_TEXT;
    return 'Черновик сохранён только на устройстве. Синхронизация повторится после восстановления связи.';
  }
}
