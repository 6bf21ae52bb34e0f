/*
 * Keeps the drafts of plain chats as JSON in the device's key storage and exchanges them with the
 * service through `getDraft` and `saveDraft`. The base class calls the hooks defined here to load,
 * persist, read and write a draft. Stored entries are loaded lazily, when a chat's draft is first
 * asked for, and `reconnect` asks for those of the whole account. `isClosed` is the gate before
 * both loading and persisting: it holds once the store is disposed or the chat has become
 * protected.
 */
import type { ChatsClient, DraftState } from '@nadri/api-client';
import {
  type DraftEntry,
  type DraftValue,
  emptyDraftEntry,
  isDraftValue,
} from '../../../content/draft-value';
import {
  isLegacyHistoryPurged,
  type KeyStorage,
  legacyDraftPrefix,
  removeDraftsOfOthers,
  removeLegacyDrafts,
} from '../../legacy-history-purge';
import { type ChatDraft, type DraftAnswer, type DraftListener, DraftStore } from './draft-store';

export interface LegacyDraftServices {
  readonly api: Pick<ChatsClient, 'getDraft' | 'saveDraft'>;
  readonly storage: KeyStorage;
}

/** A value that no composer could show would be stored here, and come back at each start. */
const usable = (state: DraftState): DraftState<DraftValue> => ({
  ...state,
  value: isDraftValue(state.value) ? state.value : null,
});

/** Drafts of plain chats. They are deleted permanently with the account's plain history. */
export class LegacyDraftStore extends DraftStore {
  /** Chats that have become protected, whose drafts must not be stored as plain text. */
  private readonly blocked = new Set<string>();

  constructor(
    listener: DraftListener,
    private readonly services: LegacyDraftServices,
  ) {
    super(listener);
  }

  /**
   * The prefix depends on the user, which keeps accounts that share one storage apart.
   */
  private key(chatId: string): string {
    return legacyDraftPrefix(this.listener.userId) + chatId;
  }

  protected override isClosed(chatId: string): boolean {
    // A purge of the history is noticed here, at the next access to a draft, and ends the store.
    // Once disposed, it skips this check.
    if (!this.isDisposed && isLegacyHistoryPurged(this.services.storage, this.listener.userId)) this.purge();
    return this.isDisposed || this.blocked.has(chatId);
  }

  protected override draft(chatId: string): ChatDraft {
    // Must be asked before `super.draft`, since a draft registered there would count as read and
    // its stored text would be ignored.
    const isRead = this.drafts.has(chatId) || this.isClosed(chatId);
    const draft = super.draft(chatId);
    const stored = isRead ? null : this.load(chatId);
    if (stored) this.restore(draft, stored);
    return draft;
  }

  /** Only in a protected chat is a draft for one person alone. */
  override edit(chatId: string, { partnerId: _, ...value }: DraftValue): void {
    super.edit(chatId, value);
  }

  private load(chatId: string): DraftEntry | null {
    try {
      const text = this.services.storage.getItem(this.key(chatId));
      const entry = text === null ? null : (JSON.parse(text) as DraftEntry | null);
      // Entries of another shape count as absent, without an error. Only a throwing storage or
      // broken JSON is reported.
      if (!entry?.server || typeof entry.dirty !== 'boolean') return null;
      const values = [entry.local, entry.conflict?.value];
      if (values.some((value) => value && !isDraftValue(value))) return null;
      // The defaults fill in fields that the stored entry lacks.
      return { ...emptyDraftEntry(chatId), ...entry };
    } catch {
      this.listener.error(chatId, 'Не удалось прочитать локальный черновик.');
      return null;
    }
  }

  /**
   * Storage writes are synchronous, so there is nothing to wait for. A failed one is reported to
   * the listener and doesn't reject here.
   */
  get allStored(): Promise<void> {
    return Promise.resolve();
  }

  protected async persist(chatId: string): Promise<void> {
    if (this.isClosed(chatId)) return;
    const draft = this.draft(chatId);
    try {
      this.services.storage.setItem(this.key(chatId), JSON.stringify(draft.entry));
      // Set only after `setItem` has returned, so after a failure it still names the version
      // stored before.
      draft.storedId = draft.entry.mutationId;
    } catch {
      this.listener.error(
        chatId,
        'Не удалось сохранить черновик на этом устройстве. Не закрывайте приложение до восстановления хранения.',
      );
    }
  }

  protected async ready(): Promise<void> {}

  protected async read(chatId: string): Promise<DraftState<DraftValue>> {
    return usable(await this.services.api.getDraft(chatId));
  }

  protected async write(
    chatId: string,
    baseRevision: number,
    mutationId: string,
    value: DraftValue | null,
  ): Promise<DraftAnswer> {
    const answer = await this.services.api.saveDraft(chatId, { baseRevision, mutationId, value });
    return { ...answer, state: usable(answer.state) };
  }

  protected syncFailedText(chatId: string): string {
    return this.isDurable(chatId)
      ? 'Черновик сохранён только на устройстве. Синхронизация повторится при восстановлении связи.'
      : 'Черновик не сохранён: недоступны локальное хранилище и сервер.';
  }

  /** Also writes what an earlier run of the application left unwritten. */
  override async reconnect(shownChatIds: readonly string[], hasMissedEvents: boolean): Promise<void> {
    const { storage } = this.services;
    const prefix = legacyDraftPrefix(this.listener.userId);
    try {
      // The keys are collected first because loading an entry can trigger a purge, which would
      // shift the indexes.
      const keys = Array.from({ length: storage.length }, (_, index) => storage.key(index));
      for (const key of keys) if (key?.startsWith(prefix)) this.entry(key.slice(prefix.length));
    } catch {
      for (const chatId of shownChatIds) {
        this.listener.error(chatId, 'Локальное хранилище черновиков недоступно.');
      }
    }
    // Runs even if the storage failed, so that syncing with the service goes on.
    await super.reconnect(shownChatIds, hasMissedEvents);
  }

  /** The chat has become protected. */
  forget(chatId: string): void {
    // Blocked before the removal, so that a late `persist` can't write the plain text back.
    this.blocked.add(chatId);
    clearTimeout(this.drafts.get(chatId)?.timer);
    this.drafts.delete(chatId);
    try {
      this.services.storage.removeItem(this.key(chatId));
    } catch {
      this.listener.error(chatId, 'Не удалось очистить локальный черновик защищённого чата.');
    }
  }

  removeThoseOfOthers(): void {
    try {
      removeDraftsOfOthers(this.services.storage, this.listener.userId);
    } catch (error) {
      // Only logged, because an exception would interrupt the start of this account's drafts.
      console.warn('[composer] drafts of another account may remain', error);
    }
  }

  /** Ends the store and deletes the account's plain drafts from this device. */
  purge(): void {
    // Disposing comes first, so that `isClosed` already keeps the removed drafts from being stored
    // again.
    this.dispose();
    this.drafts.clear();
    removeLegacyDrafts(this.services.storage, this.listener.userId);
  }
}
