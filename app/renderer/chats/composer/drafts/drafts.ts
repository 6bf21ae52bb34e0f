import type { ChatCryptoMode, DraftVersion, Mention, ReplyQuote } from '@nadri/api-client';
import { MAX_MESSAGE_LENGTH, type OutboxItem } from '@nadri/shared/chat/outbox-state';
import { createStore, type StoreApi } from 'zustand/vanilla';
import { type DraftValue, emptyDraftValue } from '../../../content/draft-value';
import type { AccountPart } from '../../../core/account-part';
import type { PageSignals } from '../../../core/page-signals';
import type { RealtimeClient } from '../../../core/realtime-client';
import { subscribeRealtime } from '../../../core/realtime-subscription';
import { SingleRuns } from '../../../core/single-run';
import { UserError } from '../../../core/user-error';
import { type DraftListener, type DraftStore, isPersonKey, withTextBelow } from './draft-store';
import { type LegacyDraftServices, LegacyDraftStore } from './legacy-draft-store';
import { type SecureDraftServices, SecureDraftStore } from './secure-draft-store';

const RECONNECT_MS = 15_000;
/** Events tell what other devices write; only a lost one is found this way. */
const LOOK_MS = 55_000;

const noRoomText = 'Текст не уйдёт, но остаётся в чате: в черновике для него нет места.';

/** How chats are protected. */
export interface ChatModes {
  readonly state: StoreApi<{ readonly chatCryptoModes: Readonly<Record<string, ChatCryptoMode>> }>;
  /** Also asks the protected store before it calls a chat plain. */
  cryptoMode(chatId: string): Promise<ChatCryptoMode>;
}

export interface DraftsServices extends LegacyDraftServices, SecureDraftServices {
  readonly userId: string;
  readonly modes: ChatModes;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly signals: PageSignals;
  /** Whether a text field of the page has the focus. */
  isTyping(): boolean;
}

export interface DraftFollower {
  /** Also after its own changes. */
  draftChanged(): void;
  draftError(text: string | null): void;
  /** Returns whether it keeps the text of a cancelled message until there is a place for it. */
  keepReturned(value: DraftValue): boolean;
}

/** A draft that goes out as the caption of files. */
export interface Caption {
  readonly mutationId: string;
  readonly value: DraftValue;
  /** What else the draft had, which doesn't go out. */
  readonly below?: DraftValue | null;
}

export const personKey = (userId: string): string => `direct:${userId}`;

/** For the correction of a sent message: it stays on this device, too, and no person has a chat's id. */
export const editKey = (chatId: string): string => personKey(chatId);

/** With a text that was not sent after all below it. The same object if that stands there already. */
function withReturned(written: DraftValue, value: DraftValue): DraftValue {
  // It has never left the draft, or the application has ended right after it was put back.
  if (`\n\n${written.text}`.endsWith(`\n\n${value.text}`)) return written;
  return written.text ? withTextBelow(written, value) : value;
}

/** The account's drafts, each in the store that its chat's protection asks for. */
export class Drafts implements AccountPart {
  /** What went wrong last; null once a draft could be brought to the service again. */
  readonly state = createStore(() => ({ draftErrorMessage: null as string | null }));
  readonly legacyStore: LegacyDraftStore;
  readonly secureStore: SecureDraftStore;
  private readonly followers = new Map<string, DraftFollower>();
  private readonly shown = new Set<string>();
  /** Chats that the protected store also knows as plain. */
  private readonly plain = new Set<string>();
  /** Each keystroke elsewhere may cause an event. */
  private readonly refreshes = new SingleRuns();
  private reconnecting: Promise<unknown> | null = null;
  private hasMissedEvents = true;
  /** On the monotonic clock. */
  private lookedAt = Number.NEGATIVE_INFINITY;

  constructor(private readonly services: DraftsServices) {
    const listener: DraftListener = {
      userId: services.userId,
      changed: (key) => this.followers.get(key)?.draftChanged(),
      error: (key, text) => {
        this.state.setState({ draftErrorMessage: text });
        this.followers.get(key)?.draftError(text);
      },
      active: (key) => this.shown.has(key) && services.isTyping(),
    };
    this.legacyStore = new LegacyDraftStore(listener, services);
    this.secureStore = new SecureDraftStore(listener, services);
    services.modes.state.subscribe(({ chatCryptoModes }, before) => {
      if (chatCryptoModes === before.chatCryptoModes) return;
      for (const chatId of [...this.plain]) {
        if (chatCryptoModes[chatId] === 'legacy_plain') continue;
        this.plain.delete(chatId);
        this.legacyStore.forget(chatId);
        this.legacyStore.forget(editKey(chatId));
      }
      for (const follower of this.followers.values()) follower.draftChanged();
    });
  }

  start(): () => void {
    const reconnect = () => {
      this.lookedAt = Number.NEGATIVE_INFINITY;
      this.reconnect();
    };
    const connected = () => {
      this.hasMissedEvents = true;
      reconnect();
    };
    this.secureStore.hydrate().catch(() => {});
    this.legacyStore.removeThoseOfOthers();
    const timer = setInterval(() => this.reconnect(), RECONNECT_MS);
    const unsubscribe = subscribeRealtime(this.services.realtime, {
      // Whoever opens a chat may send at once what stands there.
      'draft:changed': ({ chatId }) => this.refresh(chatId),
      'realtime:ready': connected,
    });
    const stopWatching = this.services.signals.onReturn(reconnect);
    reconnect();
    return () => {
      clearInterval(timer);
      unsubscribe();
      stopWatching();
      this.legacyStore.pause();
      this.secureStore.pause();
    };
  }

  async forget(): Promise<void> {
    this.secureStore.dispose();
    this.legacyStore.purge();
  }

  /** Null until it is known how the chat is protected: nothing may be stored before. */
  store(key: string): DraftStore | null {
    if (isPersonKey(key)) return this.secureStore;
    const mode = this.services.modes.state.getState().chatCryptoModes[key];
    if (mode === 'legacy_plain') return this.plain.has(key) ? this.legacyStore : null;
    return mode ? this.secureStore : null;
  }

  /** Like `store`, but first looks up how the chat is protected. */
  async open(key: string): Promise<DraftStore> {
    const isPlain = !isPersonKey(key) && (await this.services.modes.cryptoMode(key)) === 'legacy_plain';
    if (isPlain && !this.plain.has(key)) {
      this.plain.add(key);
      this.followers.get(key)?.draftChanged();
    }
    return this.store(key) ?? this.secureStore;
  }

  follow(key: string, follower: DraftFollower): void {
    this.followers.set(key, follower);
    follower.draftChanged();
    this.open(key).catch(() => {});
  }

  /** Keeps the chat's draft in step with other devices until the returned function is called. */
  show(key: string): () => void {
    this.shown.add(key);
    this.refresh(key);
    return () => this.shown.delete(key);
  }

  private refresh(key: string): void {
    const read = async () => {
      const store = await this.open(key);
      if (this.services.signals.isOnline()) await store.refresh(key);
    };
    // The next reconnection tries again.
    const tryToRead = () => read().catch(() => {});
    void this.refreshes.of(key, tryToRead).run();
  }

  /** Brings what was written last to the service. */
  async write(): Promise<void> {
    await Promise.allSettled([this.legacyStore, this.secureStore].map((store) => store.writeUnsaved()));
  }

  /** One run at a time, since each may take long. */
  private reconnect(): void {
    if (this.services.signals.isHidden() || !this.services.signals.isOnline()) return;
    this.reconnecting ??= this.bringUpToDate().finally(() => {
      this.reconnecting = null;
    });
  }

  private async bringUpToDate(): Promise<void> {
    const isDue = performance.now() - this.lookedAt > LOOK_MS;
    if (isDue) this.lookedAt = performance.now();
    const shown = isDue ? [...this.shown] : [];
    const opened = await Promise.all(shown.map((key) => this.open(key).catch(() => null)));
    const shownIn = (store: DraftStore) => shown.filter((_, index) => opened[index] === store);
    const { hasMissedEvents } = this;
    this.hasMissedEvents = false;
    await Promise.allSettled(
      [this.legacyStore, this.secureStore].map((store) => store.reconnect(shownIn(store), hasMissedEvents)),
    );
  }

  /** The message is safe in the outbox, so its text must not come back as a draft. */
  async release(item: OutboxItem): Promise<void> {
    const { chatId, targetUserId, draftMutationId, draftStorage, draftVersion, state } = item;
    if (!draftMutationId) return;
    const store = draftStorage === 'legacy' ? this.legacyStore : this.secureStore;
    if (store === this.secureStore) await this.secureStore.hydrate();
    const isCurrent = (key: string) => store.entry(key).mutationId === draftMutationId;
    const person = targetUserId && personKey(targetUserId);
    if (person && isCurrent(person)) await store.releaseToOutbox(person, draftMutationId);
    // For a message sent long ago, only a draft that has returned must be deleted.
    else if (chatId && (state !== 'accepted' || isCurrent(chatId))) {
      await store.releaseToOutbox(chatId, draftMutationId, draftVersion);
    }
  }

  /** A first message has created the chat: moves what was written to the person since. */
  async moveToChat(userId: string, chatId: string): Promise<void> {
    const key = personKey(userId);
    await this.secureStore.hydrate();
    const written = this.secureStore.value(key);
    if (!written.text) return;
    const store = await this.openRead(chatId);
    if (store.value(chatId).text) return;
    store.edit(chatId, written);
    this.secureStore.edit(key, emptyDraftValue());
  }

  /** Makes a cancelled message a draft again. Resolves once that is stored; fails if it would be too long for the store. */
  async returnToDraft(item: OutboxItem): Promise<void> {
    const { chatId, targetUserId, sourceText: text, contentFormat, messageData, failureCode } = item;
    const { reply, mentions = [] } = messageData ?? {};
    const key = chatId ?? (targetUserId && personKey(targetUserId));
    if (!key) return;
    const returned: DraftValue = {
      text,
      contentFormat,
      mentions: mentions as Mention[],
      dismissedPreviewUrls: [],
      ...(reply && { replyToMessageId: reply.messageId, replyQuote: reply.quote as ReplyQuote }),
      // Its failure has told the user to look who is in the chat now.
      ...(targetUserId && failureCode !== 'SEND_OTHER_PARTNER' && { partnerId: targetUserId }),
    };
    const store = await this.openRead(key);
    const isTooLong = withReturned(store.value(key), returned).text.length > MAX_MESSAGE_LENGTH;
    if (isTooLong && store === this.secureStore) throw new UserError(noRoomText);
    await this.putBack(key, returned);
    await store.allStored;
  }

  /** Whether the device still has this version as the chat's draft. */
  async isDraft(chatId: string, mutationId: string, isProtected: boolean): Promise<boolean> {
    if (isProtected) await this.secureStore.hydrate();
    const store = isProtected ? this.secureStore : this.legacyStore;
    return store.entry(chatId).mutationId === mutationId;
  }

  /** The draft went out as the caption of files, or will with them. */
  async endCaption(chatId: string, { mutationId, below }: Caption, version?: DraftVersion): Promise<void> {
    const store = await this.openRead(chatId);
    if (below && store.entry(chatId).mutationId === mutationId) store.edit(chatId, below);
    await store.releaseToOutbox(chatId, mutationId, version);
  }

  /** Puts a text that was not sent after all below what is written there. */
  async putBack(key: string, value: DraftValue): Promise<void> {
    const store = await this.openRead(key);
    const written = store.value(key);
    const joined = withReturned(written, value);
    if (joined === written || this.followers.get(key)?.keepReturned(value)) return;
    store.edit(key, joined);
  }

  /** With what is stored on the device. */
  private async openRead(key: string): Promise<DraftStore> {
    const store = await this.open(key);
    if (store === this.secureStore) await this.secureStore.hydrate();
    return store;
  }
}
