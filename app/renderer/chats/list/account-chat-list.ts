import { ApiError, type Chat, type ChatCryptoMode, type ChatsClient } from '@nadri/api-client';
import { messagePreviewText } from '@nadri/shared/chat/message-content';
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

const PROTECTION: readonly ChatCryptoMode[] = ['legacy_plain', 'e2ee_enrolling', 'e2ee_required'];

/** A chat never returns to less protection, whatever the service says later. */
function moreProtected(first: ChatCryptoMode | undefined, second: ChatCryptoMode): ChatCryptoMode {
  return first && PROTECTION.indexOf(first) > PROTECTION.indexOf(second) ? first : second;
}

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
  private readonly localPreviews = new Map<string, LocalPreview>();
  /** The newest call of each chat, which the service's list does not have for a protected one. */
  private readonly callPreviews = new Map<string, LocalPreview>();
  /** Of a call in these chats no event may have told. */
  private readonly perhapsCalled = new Set<string>();
  private readonly callSearch = new SingleRun(() => this.findCalls());
  private hasMissedEvents = false;
  /** What was told of protected chats while the previews were being read is newer. */
  private readonly previewedWhileReading = new Set<string>();
  /** What events and actions told while the list was being read is newer than the answer. */
  private readonly changedWhileLoading = new Set<string>();
  private readonly removedWhileLoading = new Set<string>();
  private readonly raisedWhileLoading = new Set<string>();
  private readonly runningActions = new Map<string, number>();
  private readonly lastActions = new Map<string, Promise<unknown>>();
  /** By chat and changed fields: the result of an older change is not shown any more. */
  private readonly newestActions = new Map<string, Partial<Chat>>();
  /** With whom chats of two are, as far as the account knows it. */
  private readonly partners = new Map<string, string>();
  private readonly plainChecks = new Map<string, Promise<ReadonlySet<string>>>();
  private readonly removalListeners = new Set<(chatId: string, isAnnounced: boolean) => void>();

  constructor(private readonly services: ChatListServices) {}

  refresh(): Promise<void> {
    return this.reading.run();
  }

  /** There was no connection: what came meanwhile is in the next list. */
  noteMissedEvents(): void {
    this.hasMissedEvents = true;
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
    this.changedWhileLoading.clear();
    this.removedWhileLoading.clear();
    this.raisedWhileLoading.clear();
    this.state.setState({ chatsLoading: true });
    const { hasMissedEvents } = this;
    this.hasMissedEvents = false;
    try {
      const saved = await readSaved?.();
      const answer = saved ? { chats: saved, legacyHistoryPurged: false } : await chatsApi.getChats();
      if (answer.legacyHistoryPurged) void legacyHistory.purge();
      this.takeList(answer.chats, !saved);
      const isPlain = await this.checkPlain(answer.chats);
      if ((await this.checkPartners(answer.chats)) || isPlain) this.takeList(answer.chats, !saved);
      await this.readLocalPreviews();
      if (hasMissedEvents) this.noteUnexplained(answer.chats);
      if (this.perhapsCalled.size > 0) void this.callSearch.join();
      this.state.setState({ chatsLoading: false, chatListError: null });
    } catch (error) {
      this.hasMissedEvents ||= hasMissedEvents;
      this.state.setState({ chatsLoading: false, chatListError: userErrorMessage(error) });
    }
  }

  /** What is saved on this device may lack chats that the account still has. */
  private takeList(listed: readonly Chat[], isComplete: boolean): void {
    const previous = new Map(this.state.getState().chats.map((chat) => [chat.id, chat]));
    const isNewerHere = (id: string) => this.changedWhileLoading.has(id) || this.runningActions.has(id);
    const isOutdated = this.changedWhileLoading.size > 0 || this.removedWhileLoading.size > 0;
    const told = listed.map(({ id, cryptoMode = 'legacy_plain' }) => [id, cryptoMode] as const);
    this.addCryptoModes(
      Object.fromEntries(told.filter(([id, mode]) => mode !== 'legacy_plain' || this.knownMode(id))),
    );
    const current = listed.flatMap((chat) => {
      if (this.removedWhileLoading.has(chat.id)) return [];
      const known = previous.get(chat.id);
      if (known && isNewerHere(chat.id)) return [known];
      const readable = this.withWhatIsReadable(chat);
      return [known && isSameChat(known, readable) ? known : readable];
    });
    const { chats: shown } = this.state.getState();
    const isRaised = ({ id }: Chat) => this.raisedWhileLoading.has(id);
    const raised = shown.filter((chat) => isRaised(chat) && current.includes(chat));
    const chats = [...raised, ...current.filter((chat) => !raised.includes(chat))];
    const isSameList = chats.length === shown.length && chats.every((chat, index) => chat === shown[index]);
    this.state.setState({ chats: isSameList ? shown : chats, loaded: true });
    const listedIds = new Set(listed.map(({ id }) => id));
    for (const id of previous.keys()) {
      if (isComplete && !listedIds.has(id)) this.notifyRemoved(id, false);
    }
    if (isOutdated) void this.refresh();
  }

  /** The protected store knows with whom chats are. Returns whether the service has told it otherwise. */
  private async checkPartners(listed: readonly Chat[]): Promise<boolean> {
    const told = Object.fromEntries(listed.map(({ id, directUserId }) => [id, directUserId ?? null]));
    const known = await this.services.protectedChats.checkPartners(told).catch(() => undefined);
    if (!known) return false;
    for (const { id } of listed) {
      const partnerId = known.partners[id];
      if (partnerId) this.partners.set(id, partnerId);
      else this.partners.delete(id);
    }
    const wrong = Object.entries(known.partners).filter(([id, userId]) => told[id] && told[id] !== userId);
    // Whoever has a protected chat with the user has no plain one. The service may have named them only once.
    this.addCryptoModes(Object.fromEntries(known.doubles.map((id) => [id, 'e2ee_enrolling'])), false);
    return wrong.length + known.doubles.length > 0;
  }

  /** The protected store may know better than the service. Returns whether it has just shown that a chat is plain. */
  private async checkPlain(listed: readonly Chat[]): Promise<boolean> {
    const called = listed
      .filter(({ id, cryptoMode = 'legacy_plain' }) => cryptoMode === 'legacy_plain' && !this.knownMode(id))
      .map(({ id }) => id);
    await this.learnPlain(called).catch(() => {});
    return called.some((id) => this.knownMode(id) === 'legacy_plain');
  }

  /** The service's previews count for plain chats only, and only as long as there is a plain history. */
  private withWhatIsReadable(chat: Chat): Chat {
    const cryptoMode = this.state.getState().chatCryptoModes[chat.id];
    if (cryptoMode === 'legacy_plain') return chat;
    const preview = this.newestPreview(chat) ?? { lastMessagePreview: null };
    const readable = { ...chat, cryptoMode, ...preview };
    const partnerId = this.partners.get(chat.id);
    // Otherwise what is written from somebody's profile would go to whomever the service likes.
    return chat.directUserId && partnerId ? { ...readable, directUserId: partnerId } : readable;
  }

  private newestPreview({ id, lastMessageAt }: Chat): LocalPreview | undefined {
    const message = this.localPreviews.get(id);
    const call = this.callPreviews.get(id);
    // Messages that this device can't read are newer than a call all the same.
    const isEmpty = this.state.getState().localHistoryStates[id] === 'empty';
    const newest = message?.lastMessageAt ?? (isEmpty ? null : lastMessageAt);
    return call && (!newest || newest <= call.lastMessageAt) ? call : message;
  }

  /** Something newer than this device knows: messages that it is about to read, or a call. */
  private noteUnexplained(listed: readonly Chat[]): void {
    const { chatCryptoModes } = this.state.getState();
    const unexplained = listed.filter(({ id, type, lastMessageAt }) => {
      if (type !== 'direct' || chatCryptoModes[id] !== 'e2ee_required' || !lastMessageAt) return false;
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
    const { chats, chatCryptoModes } = this.state.getState();
    const asked = chats.filter(({ id }) => chatCryptoModes[id] === 'e2ee_required').map(({ id }) => id);
    if (asked.length === 0) return;
    this.previewedWhileReading.clear();
    // Without them the list shows what the service knows.
    const previews = await this.services.protectedChats.localPreviews(asked).catch(() => null);
    if (!previews) return;
    const states: Record<string, 'ready' | 'locked' | 'empty'> = {};
    for (const id of asked.filter((one) => !this.previewedWhileReading.has(one))) {
      const message = previews[id];
      const known = this.state.getState().localHistoryStates[id];
      const isDeleted = message === null && this.localPreviews.delete(id);
      states[id] = message ? 'ready' : known === 'empty' || isDeleted ? 'empty' : 'locked';
      if (!message) continue;
      const { textSource, attachments, createdAt } = message;
      this.localPreviews.set(id, {
        lastMessagePreview: messagePreviewText(textSource, attachments),
        lastMessageAt: createdAt,
      });
    }
    this.setLocalHistoryStates(states);
    this.change((chat) => (chat.id in previews ? this.withWhatIsReadable(chat) : chat));
  }

  private setLocalHistoryStates(states: ChatListState['localHistoryStates']): void {
    const { localHistoryStates } = this.state.getState();
    const isChanged = Object.entries(states).some(([id, state]) => localHistoryStates[id] !== state);
    if (isChanged) this.state.setState({ localHistoryStates: { ...localHistoryStates, ...states } });
  }

  // Protection

  async cryptoMode(chatId: string): Promise<ChatCryptoMode> {
    const known = this.knownMode(chatId);
    if (!known) return this.firstMode(chatId);
    if (known !== 'legacy_plain') return known;
    const mode = await this.learnMode(chatId, known);
    // The list shows a preview that the service has made up.
    if (mode !== known) void this.refresh();
    return mode;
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
    const learn = async () => {
      await this.learnPlain(checked);
      // The list shows previews that the service has made up.
      if (checked.some((id) => this.knownMode(id) !== 'legacy_plain')) void this.refresh();
    };
    learn().catch(() => {});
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
    const isChanged = Object.keys(told).some((id) => changed[id] !== chatCryptoModes[id]);
    if (isChanged) this.state.setState({ chatCryptoModes: changed });
  }

  /** What a chat has that the service calls plain. */
  private leastProtection(chatId: string): ChatCryptoMode {
    const { legacyHistory, seenChats } = this.services;
    return seenChats.protection(chatId) ?? (legacyHistory.purged ? 'e2ee_enrolling' : 'legacy_plain');
  }

  /** The plain history is gone: nothing of it stays in the list, and every chat is on its way to protection. */
  forgetPlainHistory(): void {
    this.addCryptoModes(this.state.getState().chatCryptoModes);
    const { chatCryptoModes } = this.state.getState();
    this.change((chat) =>
      chatCryptoModes[chat.id] === 'e2ee_required'
        ? chat
        : { ...chat, lastMessagePreview: null, lastMessageAt: null, unreadCount: 0 },
    );
  }

  // Events

  /** A new message or call, which puts the chat on top. False when the chat is not in the list. */
  noteLatest(chatId: string, latest: { preview: string; at: string; isUnread: boolean }): boolean {
    const { chats } = this.state.getState();
    const chat = chats.find(({ id }) => id === chatId);
    if (!chat) return false;
    this.changedWhileLoading.add(chatId);
    this.raisedWhileLoading.add(chatId);
    // The list may have been read after the message came, and then counts it already, perhaps with later ones.
    const { lastMessageAt, unreadCount } = chat;
    const isCounted = lastMessageAt !== null && lastMessageAt >= latest.at;
    const changed = {
      ...chat,
      ...((!isCounted || lastMessageAt === latest.at) && {
        lastMessagePreview: latest.preview,
        lastMessageAt: latest.at,
      }),
      unreadCount: unreadCount + (latest.isUnread && !isCounted ? 1 : 0),
    };
    this.state.setState({ chats: [changed, ...chats.filter((other) => other !== chat)] });
    return true;
  }

  /** What a protected history on this device ends with; undefined leaves the preview as it is. */
  setLocalHistory(
    chatId: string,
    state: 'ready' | 'locked' | 'empty',
    preview: LocalPreview | null | undefined,
  ): void {
    this.setLocalHistoryStates({ [chatId]: state });
    if (preview === undefined) return;
    this.previewedWhileReading.add(chatId);
    if (preview) this.localPreviews.set(chatId, preview);
    else this.localPreviews.delete(chatId);
    this.change((chat) => (chat.id === chatId ? this.withWhatIsReadable(chat) : chat));
    this.raiseNewest(chatId);
  }

  /** The service's next list has it on top, too. */
  private raiseNewest(chatId: string): void {
    const { chats } = this.state.getState();
    const newest = chats.find(({ id }) => id === chatId);
    const at = newest?.lastMessageAt;
    if (!at || newest === chats[0] || chats.some(({ lastMessageAt }) => (lastMessageAt ?? '') > at)) return;
    this.raisedWhileLoading.add(chatId);
    this.state.setState({ chats: [newest, ...chats.filter((chat) => chat !== newest)] });
  }

  noteCall(chatId: string, preview: LocalPreview): void {
    const known = this.callPreviews.get(chatId);
    if (known && known.lastMessageAt > preview.lastMessageAt) return;
    this.callPreviews.set(chatId, preview);
    this.change((chat) => (chat.id === chatId ? this.withWhatIsReadable(chat) : chat));
  }

  setRead(chatId: string): void {
    const hadBadge = !!this.find(chatId)?.unreadCount;
    this.changedWhileLoading.add(chatId);
    this.change((chat) => (chat.id === chatId ? { ...chat, unreadCount: 0 } : chat));
    // Some of it may be newer than what was read: only the service knows.
    if (hadBadge) void this.refresh();
  }

  remove(chatId: string): void {
    this.removedWhileLoading.add(chatId);
    const { chats } = this.state.getState();
    if (chats.some(({ id }) => id === chatId)) {
      this.state.setState({ chats: chats.filter(({ id }) => id !== chatId) });
    }
    this.notifyRemoved(chatId, true);
  }

  private notifyRemoved(chatId: string, isAnnounced: boolean): void {
    this.localPreviews.delete(chatId);
    for (const listener of [...this.removalListeners]) listener(chatId, isAnnounced);
  }

  private change(make: (chat: Chat) => Chat): void {
    const { chats } = this.state.getState();
    const changed = chats.map((chat) => {
      const next = make(chat);
      return next === chat || isSameChat(next, chat) ? chat : next;
    });
    if (changed.some((chat, index) => chat !== chats[index])) this.state.setState({ chats: changed });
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

  /** One after another for each chat. Shows the change at once, then what the service made of it; a failure takes back these fields alone. */
  private async act(
    chatId: string,
    fields: Partial<Chat>,
    call: (api: ChatListServices['chatsApi']) => Promise<Partial<Chat>>,
  ): Promise<void> {
    const before = this.find(chatId);
    if (!before) return;
    const only = (source: Partial<Chat>) =>
      Object.fromEntries(Object.keys(fields).map((name) => [name, source[name as keyof Chat]]));
    const apply = (values: Partial<Chat>) =>
      this.change((chat) => (chat.id === chatId ? { ...chat, ...values } : chat));

    this.state.setState({ chatListMutationError: null });
    this.runningActions.set(chatId, (this.runningActions.get(chatId) ?? 0) + 1);
    const kind = `${chatId}:${Object.keys(fields)}`;
    this.newestActions.set(kind, fields);
    const isNewest = () => this.newestActions.get(kind) === fields;
    apply(fields);
    const run = (this.lastActions.get(chatId) ?? Promise.resolve()).then(() => call(this.services.chatsApi));
    this.lastActions.set(
      chatId,
      run.catch(() => {}),
    );
    try {
      const made = await run;
      if (isNewest()) apply(only({ ...fields, ...made }));
    } catch (error) {
      if (isNewest()) apply(only(before));
      this.state.setState({ chatListMutationError: userErrorMessage(error) });
      void this.refresh();
    } finally {
      this.changedWhileLoading.add(chatId);
      const left = (this.runningActions.get(chatId) ?? 1) - 1;
      if (left > 0) this.runningActions.set(chatId, left);
      else this.runningActions.delete(chatId);
    }
  }
}

/** Compares the fields, some of which are small records. */
function isSameChat(first: Chat, second: Chat): boolean {
  const names = new Set([...Object.keys(first), ...Object.keys(second)]) as Set<keyof Chat>;
  return [...names].every(
    (name) =>
      first[name] === second[name] ||
      (typeof first[name] === 'object' && JSON.stringify(first[name]) === JSON.stringify(second[name])),
  );
}
