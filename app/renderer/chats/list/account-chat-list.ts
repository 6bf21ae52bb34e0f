import { ApiError, type Chat, type ChatCryptoMode, type ChatsClient } from '@nadri/api-client';
import { messagePreviewText } from '@nadri/shared/chat/message-content';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { createStore } from 'zustand/vanilla';
import { SingleRun } from '../../core/single-run';
import { UserError } from '../../core/user-error';
import { userErrorMessage } from '../../core/user-error-message';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { ChatList, ChatListState, MuteDuration } from './chat-list';
import type { SeenChats } from './seen-chats';

const HOUR_MS = 3_600_000;

export interface ChatListServices {
  readonly chatsApi: Pick<
    ChatsClient,
    | 'getChats'
    | 'getChat'
    | 'pinChat'
    | 'unpinChat'
    | 'enableChatScrollPin'
    | 'disableChatScrollPin'
    | 'updateChatNotificationSettings'
    | 'clearChatNotificationSettings'
    | 'deleteChat'
  >;
  /** Undefined when the service is to be asked. */
  readSaved?(): Promise<Chat[]> | undefined;
  readonly protectedChats: Pick<ProtectedChats, 'localPreviews' | 'protectedAmong' | 'checkPartners'>;
  readonly legacyHistory: { readonly purged: boolean; purge(): Promise<void> };
  readonly seenChats: SeenChats;
  /** The last call of a chat of two, which the service keeps apart from a protected history. */
  newestCall(chatId: string): Promise<LocalPreview | null>;
  now(): number;
}

const WRONG_CHAT = 'Сервер назвал чат с другим человеком. Он не открыт.';

/** How many chats are asked for a call after a pause: hardly anybody looks further down the list. */
const SEARCHED_CHATS = 20;

/** What this device knows of a protected chat, whose texts the service cannot read. */
export interface LocalPreview {
  lastMessagePreview: string;
  lastMessageAt: string;
}

/** The newest message of a history that this device can read: null when it is empty, undefined while it is locked. */
type LocalEnd = LocalPreview | null | undefined;

const PROTECTION: readonly ChatCryptoMode[] = ['legacy_plain', 'e2ee_enrolling', 'e2ee_required'];

/** A chat never returns to less protection, whatever the service says later. */
function moreProtected(first: ChatCryptoMode | undefined, second: ChatCryptoMode): ChatCryptoMode {
  return first && PROTECTION.indexOf(first) > PROTECTION.indexOf(second) ? first : second;
}

/** What an event or an action makes of the chats as the service lists them. */
type Change = (listed: readonly Chat[]) => readonly Chat[];

/** `ChatListState.chats` follows in `show` from what the service, this device and the user have said of each chat. */
export class AccountChatList implements ChatList {
  readonly state = createStore<ChatListState>(() => ({
    chats: [],
    chatCryptoModes: {},
    localHistoryStates: {},
    changes: {},
    loaded: false,
    chatsLoading: false,
    chatListError: null,
    chatListMutationError: null,
  }));

  private readonly reading = new SingleRun(() => this.read());
  /** As the service lists them, with what events have told since. */
  private listed: readonly Chat[] = [];
  /** What was told since the list was asked for: its answer may not know it. */
  private toldMeanwhile: Change[] = [];
  /** What the user has chosen and the service hasn't answered yet, the newest last. */
  private readonly choices = new Set<{ readonly chatId: string; readonly fields: Partial<Chat> }>();
  private readonly lastActions = new Map<string, Promise<unknown>>();
  private readonly localPreviews = new Map<string, LocalEnd>();
  /** The newest call of each chat, which the service's list does not have for a protected one. */
  private readonly callPreviews = new Map<string, LocalPreview>();
  /** Of a call in these chats no event may have told. */
  private readonly perhapsCalled = new Set<string>();
  private readonly callSearch = new SingleRun(() => this.findCalls());
  /** Those who wait for a list that has what came without a connection. */
  private whenCaughtUp: (() => void)[] = [];
  /** With whom chats of two are, as far as the account knows it. */
  private readonly partners = new Map<string, string>();
  private readonly plainChecks = new Map<string, Promise<ReadonlySet<string>>>();
  private readonly removalListeners = new Set<(chatId: string, isAnnounced: boolean) => void>();

  constructor(private readonly services: ChatListServices) {}

  refresh(): Promise<void> {
    return this.reading.run();
  }

  /** There was no connection: what came meanwhile is in the next list. Resolves once that could be read. */
  noteMissedEvents(): Promise<void> {
    return new Promise((resolve) => {
      this.whenCaughtUp.push(resolve);
    });
  }

  noteChange(chatId: string): void {
    this.state.setState(({ changes }) => ({ changes: { ...changes, [chatId]: (changes[chatId] ?? 0) + 1 } }));
  }

  /**
   * Calls the listener with each chat that has gone from the list. Unless its removal was announced, the service may have
   * it all the same. Returns a function that unsubscribes the listener.
   */
  onRemoved(listener: (chatId: string, isAnnounced: boolean) => void): () => void {
    this.removalListeners.add(listener);
    return () => this.removalListeners.delete(listener);
  }

  find(chatId: string): Chat | undefined {
    return this.state.getState().chats.find(({ id }) => id === chatId);
  }

  /**
   * The other person of a chat of two, also when the service names nobody or somebody else for one that the account knows. If it
   * names nobody, `others` does, who take part in the chat: nobody could be kept out of one that is shown as a chat of two.
   */
  partnerOf(chatId: string, others: readonly string[] = []): string | undefined {
    const chat = this.find(chatId);
    const listed = chat?.type === 'direct' ? (chat.directUserId ?? others[0]) : undefined;
    return this.partners.get(chatId) ?? listed;
  }

  /** The account knows it from now on. */
  notePartner(chatId: string, userId: string): void {
    this.partners.set(chatId, userId);
  }

  /** Throws when this device knows the chat as a group or as one with somebody else. */
  checkPartner(chatId: string, userId: string): void {
    const partner = this.partnerOf(chatId);
    if (partner ? partner !== userId : this.find(chatId)?.type === 'group') throw new UserError(WRONG_CHAT);
  }

  private async read(): Promise<void> {
    const { chatsApi, legacyHistory, readSaved } = this.services;
    const { whenCaughtUp } = this;
    this.whenCaughtUp = [];
    this.toldMeanwhile = [];
    this.state.setState({ chatsLoading: true });
    try {
      const saved = await readSaved?.();
      const answer = saved ? { chats: saved, legacyHistoryPurged: false } : await chatsApi.getChats();
      if (answer.legacyHistoryPurged) void legacyHistory.purge();
      this.takeList(answer.chats, !saved);
      await this.checkPlain();
      await this.checkPartners();
      await this.readLocalPreviews();
      if (whenCaughtUp.length > 0) this.noteUnexplained();
      if (this.perhapsCalled.size > 0) void this.callSearch.join();
      this.state.setState({ chatsLoading: false, chatListError: null });
      for (const resolve of whenCaughtUp) resolve();
    } catch (error) {
      this.whenCaughtUp.push(...whenCaughtUp);
      this.state.setState({ chatsLoading: false, chatListError: userErrorMessage(error) });
    }
  }

  /** What is saved on this device may lack chats that the account still has. */
  private takeList(answer: readonly Chat[], isComplete: boolean): void {
    const before = this.listed;
    const told = answer.map(({ id, cryptoMode = 'legacy_plain' }) => [id, cryptoMode] as const);
    this.addCryptoModes(
      Object.fromEntries(told.filter(([id, mode]) => mode !== 'legacy_plain' || this.knownMode(id))),
    );
    this.listed = this.toldMeanwhile.reduce((listed, change) => change(listed), answer);
    this.show({ loaded: true });
    const ids = new Set(answer.map(({ id }) => id));
    for (const { id } of before) if (isComplete && !ids.has(id)) this.notifyRemoved(id, false);
  }

  /** While the list is being read, the change is made in its answer as well: it must bear to be made twice. */
  private tell(change: Change): void {
    if (this.state.getState().chatsLoading) this.toldMeanwhile.push(change);
    this.listed = change(this.listed);
    this.show();
  }

  /**
   * Entries that look as before stay the same objects. Other changes of the state come with them: whoever sees it `loaded` must
   * find the chats there.
   */
  private show(changes: Partial<ChatListState> = {}): void {
    const { chats: shown } = this.state.getState();
    const known = new Map(shown.map((chat) => [chat.id, chat]));
    const chats = this.listed.map((chat) => {
      const before = known.get(chat.id);
      const entry = this.entryOf(chat);
      return before && isSameChat(before, entry) ? before : entry;
    });
    const isSame = chats.length === shown.length && chats.every((chat, index) => chat === shown[index]);
    this.state.setState({ ...changes, ...(!isSame && { chats }) });
  }

  /** The service's previews count for plain chats only, and only as long as there is a plain history. */
  private entryOf(chat: Chat): Chat {
    const chosen = [...this.choices].filter(({ chatId }) => chatId === chat.id).map(({ fields }) => fields);
    const entry: Chat = Object.assign({}, chat, ...chosen);
    const cryptoMode = this.knownMode(chat.id);
    if (cryptoMode === 'legacy_plain') return entry;
    Object.assign(entry, { cryptoMode }, this.newestPreview(chat) ?? { lastMessagePreview: null });
    // Otherwise what is written from somebody's profile would go to whomever the service likes.
    if (chat.directUserId) entry.directUserId = this.partners.get(chat.id) ?? chat.directUserId;
    return entry;
  }

  /** The protected store knows with whom chats are, whatever the service says. */
  private async checkPartners(): Promise<void> {
    const told = Object.fromEntries(this.listed.map(({ id, directUserId }) => [id, directUserId ?? null]));
    const known = await this.services.protectedChats.checkPartners(told).catch(() => undefined);
    if (!known) return;
    for (const id of Object.keys(told)) {
      const partnerId = known.partners[id];
      if (partnerId) this.partners.set(id, partnerId);
      else this.partners.delete(id);
    }
    // Whoever has a protected chat with the user has no plain one. The service may have named them only once.
    this.addCryptoModes(Object.fromEntries(known.doubles.map((id) => [id, 'e2ee_enrolling'])), false);
    this.show();
  }

  /** The protected store may know better than the service. */
  private async checkPlain(): Promise<void> {
    const called = this.listed
      .filter(({ id, cryptoMode = 'legacy_plain' }) => cryptoMode === 'legacy_plain' && !this.knownMode(id))
      .map(({ id }) => id);
    await this.learnPlain(called).catch(() => {});
  }

  private newestPreview({ id, lastMessageAt }: Chat): LocalEnd {
    const message = this.localPreviews.get(id);
    const call = this.callPreviews.get(id);
    // Messages that this device can't read are newer than a call all the same.
    const newest = message === undefined ? lastMessageAt : message?.lastMessageAt;
    return call && (!newest || newest <= call.lastMessageAt) ? call : message;
  }

  /** Something newer than this device knows: messages that it is about to read, or a call. */
  private noteUnexplained(): void {
    const unexplained = this.listed.filter(({ id, type, lastMessageAt }) => {
      if (type !== 'direct' || this.knownMode(id) !== 'e2ee_required' || !lastMessageAt) return false;
      const known = [this.localPreviews.get(id), this.callPreviews.get(id)];
      return !known.some((preview) => preview && preview.lastMessageAt >= lastMessageAt);
    });
    for (const { id } of unexplained.slice(0, SEARCHED_CHATS)) this.perhapsCalled.add(id);
  }

  /** One after another, so that the rest of the start isn't kept waiting. What fails is tried with the next list. */
  private async findCalls(): Promise<void> {
    for (const id of [...this.perhapsCalled]) {
      const call = await this.services.newestCall(id).catch((error) => {
        if (error instanceof ApiError && error.status < 500) return null;
        return undefined;
      });
      if (call === undefined) continue;
      this.perhapsCalled.delete(id);
      if (call) this.noteCall(id, call);
    }
  }

  private async readLocalPreviews(): Promise<void> {
    const asked = this.listed.map(({ id }) => id).filter((id) => this.knownMode(id) === 'e2ee_required');
    if (asked.length === 0) return;
    const before = new Map(this.localPreviews);
    // Without them the list shows what the service knows.
    const messages = await this.services.protectedChats.localPreviews(asked).catch(() => ({}));
    // What was told meanwhile is newer.
    const news = Object.entries(messages).filter(([id]) => this.localPreviews.get(id) === before.get(id));
    this.setLocalEnds(news.map(([id, message]) => [id, this.localEnd(id, message)]));
  }

  private localEnd(chatId: string, message: HistoryMessage | null): LocalEnd {
    // What could be read has been deleted. Where nothing could be, the history is still locked.
    if (!message) return this.localPreviews.get(chatId) && null;
    const { textSource, attachments, createdAt } = message;
    return { lastMessagePreview: messagePreviewText(textSource, attachments), lastMessageAt: createdAt };
  }

  private setLocalEnds(ends: readonly (readonly [chatId: string, end: LocalEnd])[]): void {
    const localHistoryStates = { ...this.state.getState().localHistoryStates };
    for (const [id, end] of ends) {
      this.localPreviews.set(id, end);
      localHistoryStates[id] = end ? 'ready' : end === null ? 'empty' : 'locked';
    }
    this.show({ localHistoryStates });
  }

  // Protection

  async cryptoMode(chatId: string): Promise<ChatCryptoMode> {
    const known = this.knownMode(chatId);
    if (!known) return this.firstMode(chatId);
    return known === 'legacy_plain' ? this.learnMode(chatId, known) : known;
  }

  /** The list may tell it while the service leaves the question unanswered. */
  private async firstMode(chatId: string): Promise<ChatCryptoMode> {
    let unsubscribe = () => {};
    const listed = new Promise<ChatCryptoMode>((resolve) => {
      unsubscribe = this.state.subscribe(({ chatCryptoModes }) => {
        const mode = chatCryptoModes[chatId];
        if (mode) resolve(mode);
      });
    });
    return Promise.race([this.readCryptoMode(chatId), listed]).finally(unsubscribe);
  }

  private async learnMode(chatId: string, told: ChatCryptoMode): Promise<ChatCryptoMode> {
    if (told === 'legacy_plain') await this.learnPlain([chatId]);
    else this.addCryptoModes({ [chatId]: told });
    return this.knownMode(chatId)!;
  }

  /** Takes no chat for plain before the protected store was asked. */
  private async learnPlain(chatIds: readonly string[]): Promise<void> {
    const known = await this.protectedAmong(
      chatIds.filter((id) => this.leastProtection(id) === 'legacy_plain'),
    );
    const modeOf = (id: string) => (known.has(id) ? 'e2ee_required' : 'legacy_plain');
    this.addCryptoModes(Object.fromEntries(chatIds.map((id) => [id, modeOf(id)])));
  }

  /** The protected store has learned more, perhaps of a chat that the service calls plain. */
  checkPlainAgain(): void {
    const checked = [...this.plainChecks.keys()].filter((id) => this.knownMode(id) === 'legacy_plain');
    this.plainChecks.clear();
    this.learnPlain(checked).catch(() => {});
  }

  /** Asks the service even when the mode is known: a chat that is being prepared may be ready. */
  async readCryptoMode(chatId: string): Promise<ChatCryptoMode> {
    const { chat } = await this.services.chatsApi.getChat(chatId);
    return this.learnMode(chatId, chat.cryptoMode ?? 'legacy_plain');
  }

  /** As far as this device knows, which is no permission to write there without protection. */
  async isPlainHere(chatId: string): Promise<boolean> {
    return (
      this.leastProtection(chatId) === 'legacy_plain' && !(await this.protectedAmong([chatId])).has(chatId)
    );
  }

  noteProtected(chatId: string): void {
    this.addCryptoModes({ [chatId]: 'e2ee_enrolling' });
  }

  private knownMode(chatId: string): ChatCryptoMode | undefined {
    return this.state.getState().chatCryptoModes[chatId];
  }

  /** The store is asked once for each chat, and for many in one request. */
  private async protectedAmong(chatIds: readonly string[]): Promise<Set<string>> {
    const unasked = chatIds.filter((id) => !this.plainChecks.has(id));
    if (unasked.length > 0) {
      const check = this.services.protectedChats.protectedAmong(unasked).then((found) => new Set(found));
      for (const id of unasked) this.plainChecks.set(id, check);
      check.catch(() => {
        for (const id of unasked) this.plainChecks.delete(id);
      });
    }
    const checks = await Promise.all(chatIds.map((id) => this.plainChecks.get(id)));
    return new Set(chatIds.filter((id, index) => checks[index]?.has(id)));
  }

  private addCryptoModes(told: Readonly<Record<string, ChatCryptoMode>>, isLasting = true): void {
    const { chatCryptoModes } = this.state.getState();
    const changed = { ...chatCryptoModes };
    for (const [id, mode] of Object.entries(told)) {
      const possible = mode === 'legacy_plain' ? this.leastProtection(id) : mode;
      const known = chatCryptoModes[id];
      const highest = moreProtected(known, PROTECTION.includes(possible) ? possible : 'e2ee_enrolling');
      changed[id] = highest;
      if (isLasting && highest !== known && highest !== 'legacy_plain') {
        this.services.seenChats.noteProtection(id, highest);
      }
    }
    const ids = Object.keys(told).filter((id) => changed[id] !== chatCryptoModes[id]);
    if (ids.length === 0) return;
    this.state.setState({ chatCryptoModes: changed });
    this.show();
    // What this device has in place of the service's preview is read with the next list.
    if (ids.some((id) => chatCryptoModes[id] === 'legacy_plain')) void this.refresh();
  }

  /** What a chat has that the service calls plain. */
  private leastProtection(chatId: string): ChatCryptoMode {
    const { legacyHistory, seenChats } = this.services;
    return seenChats.protection(chatId) ?? (legacyHistory.purged ? 'e2ee_enrolling' : 'legacy_plain');
  }

  /** The plain history is gone: nothing of it stays in the list, and every chat is on its way to protection. */
  forgetPlainHistory(): void {
    this.addCryptoModes(this.state.getState().chatCryptoModes);
    this.listed = this.listed.map((chat) =>
      this.knownMode(chat.id) === 'e2ee_required'
        ? chat
        : { ...chat, lastMessagePreview: null, lastMessageAt: null, unreadCount: 0 },
    );
    this.show();
  }

  // Events

  /** A new message or call, which puts the chat on top. False when the chat is not in the list. */
  noteLatest(chatId: string, latest: { preview: string; at: string; isUnread: boolean }): boolean {
    if (!this.find(chatId)) return false;
    const { preview: lastMessagePreview, at: lastMessageAt, isUnread } = latest;
    const note = (chat: Chat): Partial<Chat> => {
      // The list may have been read after the message came, and then counts it already, perhaps with later ones.
      const known = chat.lastMessageAt ?? '';
      if (known > lastMessageAt) return {};
      const isCounted = known === lastMessageAt;
      const unreadCount = chat.unreadCount + (isUnread && !isCounted ? 1 : 0);
      return { lastMessagePreview, lastMessageAt, unreadCount };
    };
    this.tell((listed) => onTop(changeOne(listed, chatId, note), chatId));
    return true;
  }

  /** What a protected history on this device ends with. While it is locked, what was known of it stays. */
  setLocalHistory(chatId: string, end: LocalEnd): void {
    this.setLocalEnds([[chatId, end === undefined ? this.localPreviews.get(chatId) || undefined : end]]);
    this.raiseNewest(chatId);
  }

  /** The newest message of a protected chat that nobody reads here. */
  noteNewest(chatId: string, message: HistoryMessage | null): void {
    this.setLocalEnds([[chatId, this.localEnd(chatId, message)]]);
    this.raiseNewest(chatId);
  }

  /** The service's next list has it on top, too. */
  private raiseNewest(chatId: string): void {
    const { chats } = this.state.getState();
    const newest = chats.find(({ id }) => id === chatId);
    const at = newest?.lastMessageAt;
    if (!at || newest === chats[0] || chats.some(({ lastMessageAt }) => (lastMessageAt ?? '') > at)) return;
    this.tell((listed) => onTop(listed, chatId));
  }

  noteCall(chatId: string, preview: LocalPreview): void {
    const known = this.callPreviews.get(chatId);
    if (known && known.lastMessageAt > preview.lastMessageAt) return;
    this.callPreviews.set(chatId, preview);
    this.show();
  }

  setRead(chatId: string): void {
    this.tell((listed) =>
      changeOne(listed, chatId, ({ unreadCount }) => {
        // Some of it may be newer than what was read: only the service knows.
        if (unreadCount) void this.refresh();
        return { unreadCount: 0 };
      }),
    );
  }

  remove(chatId: string): void {
    this.tell((listed) => listed.filter(({ id }) => id !== chatId));
    this.notifyRemoved(chatId, true);
  }

  private notifyRemoved(chatId: string, isAnnounced: boolean): void {
    this.localPreviews.delete(chatId);
    for (const listener of [...this.removalListeners]) listener(chatId, isAnnounced);
  }

  // What the user does

  async togglePinned(chatId: string): Promise<void> {
    const isPinned = !!this.find(chatId)?.pinnedAt;
    await this.act(chatId, { pinnedAt: isPinned ? null : this.timeIn(0) }, (api) =>
      isPinned ? api.unpinChat(chatId) : api.pinChat(chatId),
    );
  }

  async toggleScrollPin(chatId: string): Promise<void> {
    const isPinned = !!this.find(chatId)?.scrollPinnedAt;
    await this.act(chatId, { scrollPinnedAt: isPinned ? null : this.timeIn(0) }, (api) =>
      isPinned ? api.disableChatScrollPin(chatId) : api.enableChatScrollPin(chatId),
    );
  }

  async mute(chatId: string, duration: MuteDuration): Promise<void> {
    const muteIndefinitely = duration === 'forever';
    const mutedUntil = duration === 'forever' ? null : this.timeIn(duration.hours * HOUR_MS);
    await this.act(chatId, { mutedUntil, muteIndefinitely, muted: true }, (api) =>
      api.updateChatNotificationSettings(chatId, { mutedUntil, muteIndefinitely }),
    );
  }

  async unmute(chatId: string): Promise<void> {
    await this.act(chatId, { mutedUntil: null, muteIndefinitely: false, muted: false }, (api) =>
      api.clearChatNotificationSettings(chatId),
    );
  }

  private timeIn(milliseconds: number): string {
    return new Date(this.services.now() + milliseconds).toISOString();
  }

  dismissMutationError(): void {
    this.state.setState({ chatListMutationError: null });
  }

  async deleteChat(chatId: string): Promise<void> {
    try {
      await this.services.chatsApi.deleteChat(chatId);
      this.remove(chatId);
    } finally {
      void this.refresh();
    }
  }

  /** One after another for each chat. Shows the change at once, then what the service made of it. */
  private async act(
    chatId: string,
    fields: Partial<Chat>,
    call: (api: ChatListServices['chatsApi']) => Promise<Partial<Chat>>,
  ): Promise<void> {
    if (!this.find(chatId)) return;
    const choice = { chatId, fields };
    this.choices.add(choice);
    this.show({ chatListMutationError: null });
    const run = (this.lastActions.get(chatId) ?? Promise.resolve())
      .then(() => call(this.services.chatsApi))
      .finally(() => this.choices.delete(choice));
    this.lastActions.set(
      chatId,
      run.catch(() => {}),
    );
    try {
      const made: Partial<Chat> = { ...fields, ...(await run) };
      const names = Object.keys(fields) as (keyof Chat)[];
      const changed = Object.fromEntries(names.map((name) => [name, made[name]]));
      this.tell((listed) => changeOne(listed, chatId, () => changed));
    } catch (error) {
      this.show({ chatListMutationError: userErrorMessage(error) });
      void this.refresh();
    }
  }
}

function changeOne(chats: readonly Chat[], chatId: string, change: (chat: Chat) => Partial<Chat>) {
  return chats.map((chat) => (chat.id === chatId ? { ...chat, ...change(chat) } : chat));
}

function onTop(chats: readonly Chat[], chatId: string): readonly Chat[] {
  return [...chats.filter(({ id }) => id === chatId), ...chats.filter(({ id }) => id !== chatId)];
}

/** Compares the fields, some of which are small records. */
function isSameChat(first: Chat, second: Chat): boolean {
  const names = Object.keys(first) as (keyof Chat)[];
  return (
    names.length === Object.keys(second).length &&
    names.every(
      (name) =>
        first[name] === second[name] ||
        (typeof first[name] === 'object' && JSON.stringify(first[name]) === JSON.stringify(second[name])),
    )
  );
}
