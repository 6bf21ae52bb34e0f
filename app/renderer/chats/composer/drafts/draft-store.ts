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

const WRITE_DELAY_MS = 300;
/** Each keystroke stores them; only the last few can still be on their way. */
const KEPT_SENT_DRAFTS = 32;

export interface DraftListener {
  readonly userId: string;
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

interface Waiter {
  readonly mutationId: string;
  version?: DraftVersion;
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
  protected readonly entries = new Map<string, DraftEntry>();
  /** The local version that is stored on the device, by chat. */
  protected readonly stored = new Map<string, string>();
  protected isDisposed = false;
  private readonly timers = new Map<string, ReturnType<typeof setTimeout>>();
  private readonly flights = new Map<string, Promise<void>>();
  /** The version that is being sent, by chat: the device keeps it until others have it, but it is no draft any more. */
  private readonly outgoing = new Map<string, string>();
  /** Changed here since the start, so that another device's version must not replace them unasked. */
  private readonly authored = new Set<string>();
  private readonly preparing = new Map<string, Set<Waiter>>();
  /** Another device may have changed them since they were last read. */
  private readonly unread = new Set<string>();
  /** Of chats that the service no longer has for the account. They may be back after an outage. */
  private readonly refused = new Set<string>();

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
    return this.preparing.size > 0;
  }

  entry(chatId: string): DraftEntry {
    const entry = this.entries.get(chatId) ?? emptyDraftEntry(chatId);
    if (!this.isClosed(chatId)) this.entries.set(chatId, entry);
    return entry;
  }

  /** What the user is writing, and not what is being sent already. */
  value(chatId: string): DraftValue {
    const { local, mutationId } = this.entry(chatId);
    return local && mutationId !== this.outgoing.get(chatId) ? local : emptyDraftValue();
  }

  isDurable(chatId: string): boolean {
    const { local, mutationId } = this.entry(chatId);
    return this.stored.get(chatId) === mutationId || (!local && !mutationId);
  }

  edit(chatId: string, value: DraftValue): void {
    if (this.isClosed(chatId)) return;
    const before = this.value(chatId);
    if (value.text ? sameDraftValue(before, value) : !before.text) return;
    const entry = this.entry(chatId);
    const local = value.text ? value : null;
    this.authored.add(chatId);
    this.replaceLocal(entry, local);
    void this.persist(chatId);
    this.schedule(chatId);
  }

  private replaceLocal(entry: DraftEntry, local: DraftValue | null): void {
    entry.local = local;
    entry.mutationId = crypto.randomUUID();
    entry.dirty = true;
  }

  protected schedule(chatId: string): void {
    clearTimeout(this.timers.get(chatId));
    if (this.isClosed(chatId)) return;
    const timer = setTimeout(() => {
      this.timers.delete(chatId);
      this.flush(chatId).catch(() => {});
    }, WRITE_DELAY_MS);
    this.timers.set(chatId, timer);
  }

  private scheduleIfDirty(chatId: string): void {
    const { dirty, conflict } = this.entry(chatId);
    if (dirty && !conflict) this.schedule(chatId);
  }

  /** Brings the local version to the service. */
  async flush(chatId: string): Promise<void> {
    if (this.isClosed(chatId) || isPersonKey(chatId)) return;
    const running = this.flights.get(chatId);
    if (running) {
      await running;
      const { dirty, conflict } = this.entry(chatId);
      return dirty && !conflict ? this.flush(chatId) : undefined;
    }
    const flight = this.sync(chatId).finally(() => this.flights.delete(chatId));
    this.flights.set(chatId, flight);
    return flight;
  }

  private async sync(chatId: string): Promise<void> {
    await this.ready();
    const entry = this.entry(chatId);
    if (this.isClosed(chatId) || !entry.dirty || entry.conflict) return;
    const { mutationId, local, server, writing } = entry;
    // Its response was lost, so the service may have stored it.
    if (writing && writing !== mutationId) rememberOwn(entry, writing);
    entry.writing = mutationId;
    // The application may close before the response.
    if (writing !== mutationId) void this.persist(chatId);
    let answer: DraftAnswer | null;
    try {
      answer = await this.write(chatId, server.revision, mutationId, local);
    } catch (error) {
      if (isChatGone(error)) this.refused.add(chatId);
      // The service may have it all the same, and this device may have seen that already.
      else if (!this.isClosed(chatId) && entry.dirty) {
        this.listener.error(chatId, this.syncFailedText(chatId));
      }
      throw error;
    }
    this.refused.delete(chatId);
    if (this.isClosed(chatId)) return;
    // Refused again, it may have been stored the first time.
    if (answer?.accepted || writing !== mutationId) delete entry.writing;
    this.listener.error(chatId, null);
    if (!answer) return this.refresh(chatId);
    const state = { ...answer.state, chatId };
    if (!answer.accepted) return this.merge(chatId, state);

    this.acknowledge(chatId, state);
    const { conflict } = this.entry(chatId);
    if (state.revision >= entry.server.revision) entry.server = state;
    delete entry.conflict;
    if (entry.mutationId === mutationId) entry.dirty = false;
    // Read before this response came: another device has gone on from what was written here.
    if (conflict && conflict.revision > state.revision) return this.merge(chatId, conflict);
    await this.persist(chatId);
    this.listener.changed(chatId);
    this.scheduleIfDirty(chatId);
  }

  /** Reads what other devices have written. */
  async refresh(chatId: string): Promise<void> {
    if (this.isClosed(chatId) || isPersonKey(chatId)) return;
    this.unread.add(chatId);
    await this.ready();
    if (this.isClosed(chatId)) return;
    const state = await this.read(chatId).catch((error) => {
      // For example in a chat that the account has left.
      if (isRefusal(error)) this.unread.delete(chatId);
      throw error;
    });
    this.unread.delete(chatId);
    if (!this.isClosed(chatId)) await this.merge(chatId, { ...state, chatId });
  }

  private async merge(chatId: string, server: DraftServerState): Promise<void> {
    const entry = this.entry(chatId);
    const newest = Math.max(entry.server.revision, entry.conflict?.revision ?? 0);
    if (server.revision < newest) return;
    this.acknowledge(chatId, server);
    if (server.revision === entry.server.revision && server.mutationId === entry.server.mutationId) {
      this.scheduleIfDirty(chatId);
      return;
    }
    // What was written there can't be read any more since a restore: that deletes nothing here.
    if (server.groupId && !server.value && entry.local && !entry.dirty) this.replaceLocal(entry, entry.local);
    const isCurrent = server.mutationId === entry.mutationId;
    // Saved without this device hearing of it, the text itself may be what has been sent: two changes, not one.
    const mayBeSent = entry.writing === entry.mutationId && server.revision > entry.server.revision + 1;
    // Otherwise a draft that is gone is no other version to choose: taking it would only delete what is written here.
    const isGone = !server.value && entry.dirty && !mayBeSent;
    if (isCurrent || isGone || isOwn(entry, server)) {
      entry.server = server;
      delete entry.conflict;
      if (isCurrent || (!server.value && !entry.local)) entry.dirty = false;
      // For example when the service has stored a text of the last run only after the user deleted it here.
      else entry.dirty ||= !sameDraftValue(server.value, entry.local);
    } else if (this.competes(chatId, entry, server)) {
      entry.conflict = server;
    } else {
      this.adopt(chatId, entry, server);
    }
    if (!entry.dirty) this.listener.error(chatId, null);
    await this.persist(chatId);
    this.listener.changed(chatId);
    this.scheduleIfDirty(chatId);
  }

  private competes(chatId: string, entry: DraftEntry, { value, groupId }: DraftServerState): boolean {
    const { local, dirty, server } = entry;
    if (!local || sameDraftValue(local, value)) return false;
    if (dirty || !value) return dirty;
    // Whoever has restored the account since may have written without being able to read this.
    const isUnread = !!server.groupId && server.groupId !== groupId && !value.text.includes(local.text);
    return isUnread || (this.authored.has(chatId) && this.listener.active(chatId));
  }

  private adopt(chatId: string, entry: DraftEntry, server: DraftServerState): void {
    this.authored.delete(chatId);
    entry.server = server;
    entry.local = server.value;
    entry.mutationId = server.mutationId;
    entry.dirty = false;
    delete entry.conflict;
  }

  resolve(chatId: string, keepLocal: boolean): void {
    const entry = this.entry(chatId);
    const { conflict, local } = entry;
    if (!conflict) return;
    this.adopt(chatId, entry, conflict);
    if (keepLocal) {
      this.authored.add(chatId);
      this.replaceLocal(entry, local);
    }
    void this.persist(chatId);
    this.listener.changed(chatId);
    this.scheduleIfDirty(chatId);
  }

  // Sending

  /** From now on this version is on its way. */
  goesOut(chatId: string, mutationId: string): void {
    this.outgoing.set(chatId, mutationId);
  }

  /** It isn't sent after all: unless something else was written since, it is the draft again. */
  staysHere(chatId: string, mutationId: string): void {
    if (this.outgoing.get(chatId) === mutationId) this.outgoing.delete(chatId);
    this.listener.changed(chatId);
  }

  private acknowledge(chatId: string, { revision, mutationId }: DraftVersion): void {
    for (const waiter of this.preparing.get(chatId) ?? []) {
      if (waiter.mutationId === mutationId) waiter.version = { revision, mutationId };
    }
  }

  /** The version under which the service has the draft: a message that names it clears the draft everywhere. */
  async prepareSend(chatId: string, mutationId: string): Promise<DraftVersion> {
    const { conflict, server } = this.entry(chatId);
    if (conflict) throw new Error(draftConflictText);
    const waiter: Waiter = { mutationId };
    const waiters = this.preparing.get(chatId) ?? new Set();
    this.preparing.set(chatId, waiters.add(waiter));
    this.acknowledge(chatId, server);
    try {
      if (!waiter.version) await this.flush(chatId);
    } catch (error) {
      if (!waiter.version) throw error;
    } finally {
      waiters.delete(waiter);
      if (waiters.size === 0) this.preparing.delete(chatId);
    }
    if (this.isDisposed) throw new Error('Аккаунт изменился во время подготовки отправки.');
    if (this.entry(chatId).conflict) throw new Error(draftConflictText);
    if (!waiter.version) throw new Error(changedWhilePreparingText);
    return waiter.version;
  }

  /** The user waits for it, as for a message: in a busy chat, the moment for work behind the scenes never comes. */
  async writeUnsaved(): Promise<void> {
    const unsaved = [...this.entries].filter(([, { dirty, conflict }]) => dirty && !conflict);
    await Promise.allSettled(unsaved.map(([chatId, { mutationId }]) => this.prepareSend(chatId, mutationId)));
  }

  /** The version was sent, or is stored in the outbox: deletes the draft, unless it has changed since. */
  async releaseToOutbox(chatId: string, mutationId: string, version?: DraftVersion): Promise<void> {
    if (this.isClosed(chatId)) return;
    const entry = this.entry(chatId);
    const { queuedMutations = [], queuedVersions = [] } = entry;
    const isCurrent = entry.mutationId === mutationId;
    const isVersionKnown =
      !version || queuedVersions.some((known) => known.mutationId === version.mutationId);
    if (!isCurrent && queuedMutations.includes(mutationId) && isVersionKnown) return;
    rememberOwn(entry, mutationId);
    if (!isVersionKnown) entry.queuedVersions = [...queuedVersions, version].slice(-KEPT_SENT_DRAFTS);
    if (entry.conflict && isOwn(entry, entry.conflict)) {
      entry.server = entry.conflict;
      delete entry.conflict;
    }
    if (isCurrent) this.replaceLocal(entry, null);
    this.listener.changed(chatId);
    await this.persist(chatId);
    this.scheduleIfDirty(chatId);
  }

  // Start and end

  /**
   * Stores and writes unsaved drafts, and reads those of the given chats. After missed events also all others, until that
   * has worked: Enter would send what another device has corrected.
   */
  async reconnect(shownChatIds: readonly string[], hasMissedEvents: boolean): Promise<void> {
    await this.ready();
    // There may be room on the disk again.
    for (const chatId of [...this.entries.keys()].filter((id) => !this.isDurable(id))) {
      await this.persist(chatId);
      this.listener.changed(chatId);
    }
    if (hasMissedEvents) this.refused.clear();
    const waiting = [...this.entries].filter(
      ([chatId, entry]) => entry.dirty && !entry.conflict && !this.refused.has(chatId),
    );
    for (const [chatId] of waiting) await this.flush(chatId).catch(() => {});
    const others = [...this.entries].filter(
      ([chatId, { local, dirty }]) => local && !dirty && (hasMissedEvents || this.unread.has(chatId)),
    );
    const chatIds = new Set([...shownChatIds, ...others.map(([chatId]) => chatId)]);
    for (const chatId of chatIds) await this.refresh(chatId).catch(() => {});
  }

  protected drop(chatId: string): void {
    clearTimeout(this.timers.get(chatId));
    this.timers.delete(chatId);
    this.entries.delete(chatId);
    this.stored.delete(chatId);
    this.authored.delete(chatId);
    this.unread.delete(chatId);
  }

  /** Unsaved drafts are written at the next `reconnect`. */
  pause(): void {
    for (const timer of this.timers.values()) clearTimeout(timer);
    this.timers.clear();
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

/** For what is read from the device: an earlier run may have brought it to the service without hearing back. */
export function rememberUnsaved(entry: DraftEntry): void {
  if (entry.dirty) rememberOwn(entry, entry.mutationId);
}

/** Remembers a version written here, so that the service's copy isn't taken for another device's. */
function rememberOwn(entry: DraftEntry, mutationId: string): void {
  const { queuedMutations = [] } = entry;
  const others = queuedMutations.filter((id) => id !== mutationId);
  entry.queuedMutations = [...others, mutationId].slice(-KEPT_SENT_DRAFTS);
}

/** Whether the service's state comes from this device, or says what it said before: drafts are encrypted again for new keys. */
function isOwn(entry: DraftEntry, { mutationId, revision, value }: DraftServerState): boolean {
  return (
    sameDraftValue(value, entry.server.value) ||
    mutationId === entry.writing ||
    !!entry.queuedMutations?.includes(mutationId) ||
    (value === null && !!entry.queuedVersions?.some((version) => revision === version.revision + 1))
  );
}
