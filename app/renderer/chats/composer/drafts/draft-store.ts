import type { DraftVersion } from '@nadri/api-client';
import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import {
  type DraftEntry,
  type DraftServerState,
  type DraftValue,
  emptyDraftEntry,
  emptyDraftValue,
  sameDraftValue,
} from '../../../content/draft-value';
import { changedWhilePreparingText, draftConflictText } from '../../../core/user-error-message';
import { isRetryable } from '../outbox/outbox-delivery-queue';
import { beingSaved, isUnsaved, KEPT_VERSIONS, merged, sent, taken, withOwn, written } from './merge-draft';

const WRITE_DELAY_MS = 300;

export interface DraftListener {
  readonly userId: string;
  /** Told of every change, also of what the user types. */
  changed(chatId: string): void;
  /** Null once it works again. */
  error(chatId: string, text: string | null): void;
  /** Whether the user is writing in the chat right now. */
  active(chatId: string): boolean;
}

/** A chat's draft as the service has it. */
export type ServiceDraft = Omit<DraftServerState, 'chatId'>;

export interface DraftAnswer {
  accepted: boolean;
  state: ServiceDraft;
}

/** All that this run of the application knows of one chat's draft. The ids are its versions' `mutationId`s. */
export interface ChatDraft {
  /** As the device keeps it. Replaced at each change, never changed itself. */
  entry: DraftEntry;
  /** The version that is stored on the device. */
  storedId: string;
  /** The version that is being sent: the device keeps it until others have it, but it is no draft any more. */
  outgoingId?: string;
  /** The last version written here since the start: another device's must not replace it unasked. */
  authoredId?: string;
  /** The last versions that the service has had. */
  acknowledged: readonly DraftVersion[];
  /** Another device may have changed it since it was last read. */
  isUnread?: boolean;
  /** The service no longer has the chat for the account. It may be back after an outage. */
  isRefused?: boolean;
  /** Runs until the next write to the service. */
  timer?: ReturnType<typeof setTimeout>;
  /** The write that is under way. */
  flight?: Promise<void>;
}

/** Reading again would not help. */
function isRefusal(error: unknown): boolean {
  if (isRetryable(error, true)) return false;
  const failure = sendHttpFailure(error);
  return failure ? failure.status < 500 : String(error).includes('SECURITY_');
}

/** The account is no longer in the chat, so the user has nothing to wait for. */
function isChatGone(error: unknown): boolean {
  return [403, 404].includes(sendHttpFailure(error)?.status ?? 0);
}

/** For a person without a chat yet. Such drafts stay on this device. */
export const isPersonKey = (chatId: string): boolean => chatId.startsWith('direct:');

/**
 * The drafts of one account's chats: kept on the device at each change, then brought to the service, where the account's
 * other devices find them. A version written elsewhere replaces what the user is not working on; otherwise they choose.
 */
export abstract class DraftStore {
  protected readonly drafts = new Map<string, ChatDraft>();
  protected isDisposed = false;
  private preparing = 0;

  protected constructor(protected readonly listener: DraftListener) {}

  /** Resolves once the device has all that was written, or has failed to store it. */
  abstract get allStored(): Promise<void>;
  /** Stores the entry on the device. Never fails: errors go to the listener. */
  protected abstract persist(chatId: string): Promise<void>;
  /** Resolves when background work may go on and what is stored on the device has been read. */
  protected abstract ready(): Promise<void>;
  protected abstract read(chatId: string): Promise<ServiceDraft>;
  /** Resolves with null when the chat's state has to be read again. */
  protected abstract write(
    chatId: string,
    baseRevision: number,
    mutationId: string,
    value: DraftValue | null,
  ): Promise<DraftAnswer | null>;
  protected abstract syncFailedText(chatId: string): string;

  protected isClosed(_chatId: string): boolean {
    return this.isDisposed;
  }

  protected get isPreparing(): boolean {
    return this.preparing > 0;
  }

  protected draft(chatId: string): ChatDraft {
    const draft = this.drafts.get(chatId) ?? {
      entry: emptyDraftEntry(chatId),
      storedId: '',
      acknowledged: [],
    };
    if (!this.isClosed(chatId)) this.drafts.set(chatId, draft);
    return draft;
  }

  entry(chatId: string): DraftEntry {
    return this.draft(chatId).entry;
  }

  /** What the user is writing, and not what is being sent already. */
  value(chatId: string): DraftValue {
    const { entry, outgoingId } = this.draft(chatId);
    return entry.local && entry.mutationId !== outgoingId ? entry.local : emptyDraftValue();
  }

  isDurable(chatId: string): boolean {
    const { entry, storedId } = this.draft(chatId);
    return storedId === entry.mutationId;
  }

  /** The way in for each change: the device stores it, the chat's composer hears of it, the service gets what it lacks. */
  private change(chatId: string, entry: DraftEntry): Promise<void> {
    const draft = this.draft(chatId);
    if (entry.dirty && entry.mutationId !== draft.entry.mutationId) draft.authoredId = entry.mutationId;
    draft.entry = entry;
    const stored = this.persist(chatId);
    this.listener.changed(chatId);
    this.schedule(chatId);
    return stored;
  }

  edit(chatId: string, value: DraftValue): void {
    if (this.isClosed(chatId)) return;
    const before = this.value(chatId);
    if (before.text === value.text && (!value.text || sameDraftValue(before, value))) return;
    void this.change(chatId, written(this.entry(chatId), value.text ? value : null));
  }

  /** The user has chosen. */
  resolve(chatId: string, keepLocal: boolean): void {
    const entry = this.entry(chatId);
    if (!entry.conflict) return;
    const other = taken(entry, entry.conflict);
    void this.change(chatId, keepLocal ? written(other, entry.local) : other);
  }

  /** An earlier run has left it on the device. */
  protected restore(draft: ChatDraft, stored: DraftEntry): void {
    const { local, mutationId, dirty } = draft.entry;
    // Earlier versions asked about a text without calling it unsaved: the other one would replace it now.
    const isDirty = stored.dirty || !!stored.conflict;
    // It may have reached the service without that run hearing of it.
    const entry = isDirty ? { ...withOwn(stored, stored.mutationId), dirty: true } : stored;
    // What was typed before the device was read is newer.
    draft.entry = dirty ? { ...entry, local, mutationId, dirty } : entry;
    draft.storedId = stored.mutationId;
  }

  // The service

  private schedule(chatId: string): void {
    const draft = this.draft(chatId);
    if (this.isClosed(chatId) || !isUnsaved(draft.entry)) return;
    clearTimeout(draft.timer);
    draft.timer = setTimeout(() => this.flush(chatId).catch(() => {}), WRITE_DELAY_MS);
  }

  /** Brings the local version to the service. */
  async flush(chatId: string): Promise<void> {
    if (this.isClosed(chatId) || isPersonKey(chatId)) return;
    const draft = this.draft(chatId);
    if (draft.flight) {
      await draft.flight;
      if (!isUnsaved(draft.entry)) return;
    }
    draft.flight ??= this.sync(chatId).finally(() => {
      draft.flight = undefined;
    });
    return draft.flight;
  }

  private async sync(chatId: string): Promise<void> {
    await this.ready();
    const draft = this.draft(chatId);
    if (this.isClosed(chatId) || !isUnsaved(draft.entry)) return;
    const { mutationId, local, server, writing } = draft.entry;
    const isRepeated = writing === mutationId;
    if (!isRepeated) {
      draft.entry = beingSaved(draft.entry);
      // The application may close before the answer.
      void this.persist(chatId);
    }
    let answer: DraftAnswer | null;
    try {
      answer = await this.write(chatId, server.revision, mutationId, local);
    } catch (error) {
      draft.isRefused = isChatGone(error);
      // The service may have it all the same, and this device may have seen that already.
      if (!draft.isRefused && !this.isClosed(chatId) && draft.entry.dirty) {
        this.listener.error(chatId, this.syncFailedText(chatId));
      }
      throw error;
    }
    draft.isRefused = false;
    if (this.isClosed(chatId)) return;
    this.listener.error(chatId, null);
    if (answer?.accepted) return this.merge(chatId, answer.state, mutationId);
    // Refused again, it may have been stored the first time.
    if (!isRepeated) draft.entry = { ...draft.entry, writing: undefined };
    return answer ? this.merge(chatId, answer.state) : this.refresh(chatId);
  }

  /** Reads what other devices have written. */
  async refresh(chatId: string): Promise<void> {
    if (this.isClosed(chatId) || isPersonKey(chatId)) return;
    const draft = this.draft(chatId);
    draft.isUnread = true;
    await this.ready();
    if (this.isClosed(chatId)) return;
    const state = await this.read(chatId).catch((error) => {
      // For example in a chat that the account has left.
      draft.isUnread = !isRefusal(error);
      throw error;
    });
    draft.isUnread = false;
    if (!this.isClosed(chatId)) await this.merge(chatId, state);
  }

  /** The service has told what it has, in answer to the given version if it has taken that. */
  private async merge(chatId: string, state: ServiceDraft, savedId?: string): Promise<void> {
    const draft = this.draft(chatId);
    const { revision, mutationId } = state;
    draft.acknowledged = [...draft.acknowledged, { revision, mutationId }].slice(-KEPT_VERSIONS);
    // With a conflict, another device has replaced it since.
    const isSaved = draft.entry.mutationId === savedId && !draft.entry.conflict;
    const here = isSaved ? { ...draft.entry, dirty: false } : draft.entry;
    const entry = merged(here, { ...state, chatId }, this.isBeingWritten(chatId));
    if (entry === draft.entry) return this.schedule(chatId);
    if (!entry.dirty) this.listener.error(chatId, null);
    await this.change(chatId, entry);
  }

  private isBeingWritten(chatId: string): boolean {
    const { entry, authoredId, outgoingId } = this.draft(chatId);
    const isAuthored = entry.mutationId === authoredId && authoredId !== outgoingId;
    return isAuthored && this.listener.active(chatId);
  }

  // Sending

  /** From now on this version is on its way. */
  goesOut(chatId: string, mutationId: string): void {
    this.draft(chatId).outgoingId = mutationId;
  }

  /** It isn't sent after all: unless something else was written since, it is the draft again. */
  staysHere(chatId: string, mutationId: string): void {
    const draft = this.draft(chatId);
    if (draft.outgoingId === mutationId) draft.outgoingId = undefined;
    this.listener.changed(chatId);
  }

  /** The version under which the service has the draft: a message that names it clears the draft everywhere. */
  async prepareSend(chatId: string, mutationId: string): Promise<DraftVersion> {
    const draft = this.draft(chatId);
    if (draft.entry.conflict) throw new Error(draftConflictText);
    const find = () =>
      [draft.entry.server, ...draft.acknowledged].find((known) => known.mutationId === mutationId);
    this.preparing += 1;
    try {
      if (!find()) await this.flush(chatId);
    } catch (error) {
      if (!find()) throw error;
    } finally {
      this.preparing -= 1;
    }
    if (this.isDisposed) throw new Error('Аккаунт изменился во время подготовки отправки.');
    const version = find();
    if (!version) throw new Error(changedWhilePreparingText);
    return { revision: version.revision, mutationId };
  }

  /** The user waits for it, as for a message: in a busy chat, the moment for work behind the scenes never comes. */
  async writeUnsaved(): Promise<void> {
    const unsaved = [...this.drafts].filter(([, { entry }]) => isUnsaved(entry));
    await Promise.allSettled(
      unsaved.map(([chatId, { entry }]) => this.prepareSend(chatId, entry.mutationId)),
    );
  }

  /** The version was sent, or is stored in the outbox: deletes the draft, unless it has changed since. */
  async releaseToOutbox(chatId: string, mutationId: string, version?: DraftVersion): Promise<void> {
    if (this.isClosed(chatId)) return;
    const before = this.entry(chatId);
    const entry = sent(before, mutationId, version, this.isBeingWritten(chatId));
    if (entry !== before) await this.change(chatId, entry);
  }

  // Start and end

  /**
   * Stores and writes unsaved drafts, and reads those of the given chats. After missed events also all others, until that
   * has worked: Enter would send what another device has corrected.
   */
  async reconnect(shownChatIds: readonly string[], hasMissedEvents: boolean): Promise<void> {
    await this.ready();
    // There may be room on the disk again.
    for (const chatId of [...this.drafts.keys()].filter((id) => !this.isDurable(id))) {
      await this.persist(chatId);
      this.listener.changed(chatId);
    }
    const waiting = [...this.drafts].filter(
      ([, { entry, isRefused }]) => isUnsaved(entry) && (hasMissedEvents || !isRefused),
    );
    for (const [chatId] of waiting) await this.flush(chatId).catch(() => {});
    const others = [...this.drafts].filter(
      ([, { entry, isUnread }]) => entry.local && !entry.dirty && (hasMissedEvents || isUnread),
    );
    const chatIds = new Set([...shownChatIds, ...others.map(([chatId]) => chatId)]);
    for (const chatId of chatIds) await this.refresh(chatId).catch(() => {});
  }

  /** Unsaved drafts are written at the next `reconnect`. */
  pause(): void {
    for (const { timer } of this.drafts.values()) clearTimeout(timer);
  }

  dispose(): void {
    this.isDisposed = true;
    this.pause();
  }
}

export function withTextBelow(written: DraftValue, below: DraftValue): DraftValue {
  const above = `${written.text}\n\n`;
  const moved = below.mentions.map((mention) => ({ ...mention, start: mention.start + above.length }));
  // The service may have named somebody else since the older text was written.
  const partnerId = below.partnerId ?? written.partnerId;
  return {
    ...written,
    text: above + below.text,
    mentions: [...written.mentions, ...moved],
    ...(partnerId && { partnerId }),
  };
}
