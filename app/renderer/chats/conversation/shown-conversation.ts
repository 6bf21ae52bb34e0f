import type { Chat, ChatsClient, MessagesClient } from '@nadri/api-client';
import { callHistoryLabel } from '@nadri/shared/calls/call-record';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Message } from '../../content/message';
import { messagePreviewText } from '../../content/message-preview';
import { readMessagePage } from '../../content/plain-messages';
import { ProtectedMessages } from '../../content/protected-messages';
import { SingleRun } from '../../core/single-run';
import { userErrorMessage } from '../../core/user-error-message';
import type { CancelOutcome } from '../../e2ee/actions';
import { beginCryptoActivity } from '../../e2ee/crypto-activity';
import type { ChatHistory, KnownHistory } from '../../e2ee/history';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { AccountChatList } from '../list/account-chat-list';
import type { ReadPositions } from '../read-positions';
import { CallHistoryStore } from './call-history-store';
import { type ConversationState, emptyConversation, type HistoryGap } from './conversation';
import { closeGaps, mergeMessagePage, mergeMessages, rangeOf } from './message-pages';
import { mergeCalls, PendingChanges } from './shown-messages';

const PAGE_SIZE = 50;
/** More than a window shows. */
const RECENT_MESSAGES = 100;
const HIGHLIGHT_MS = 1_800;

export const PREPARING_TEXT =
  'Подготавливаем защищённый чат. Подготовка продолжится автоматически, когда устройства участников будут готовы.';
const CALLS_FAILED_TEXT = 'Не удалось обновить историю звонков. Повторите после восстановления связи.';

/** The account's messages on their way out, as its conversations show them. */
export interface UnsentMessages {
  /** Adds those of the chat that its history does not show yet; without such the same list. */
  merge(chatId: string, messages: readonly Message[]): readonly Message[];
  /** See `Outbox`: whatever had arrived before a load began is in its answer, or older. */
  beginHistoryLoad(chatId: string): () => void;
  /** The history shows these messages of the user. */
  observeAccepted(chatId: string, messages: readonly Message[]): Promise<void>;
  retry(id: string): Promise<void>;
  discard(chatId: string, id: string): Promise<CancelOutcome>;
  cancelPending(chatId: string): Promise<CancelOutcome>;
}

export interface ConversationServices {
  readonly user: { readonly id: string; readonly displayName: string; readonly avatarUrl?: string | null };
  readonly baseUrl: string;
  readonly chatsApi: Pick<
    ChatsClient,
    | 'getPinnedMessages'
    | 'addReaction'
    | 'removeReaction'
    | 'getReactions'
    | 'deleteMessage'
    | 'pinMessage'
    | 'unpinMessage'
    | 'forwardMessage'
  >;
  readonly messagesApi: Pick<MessagesClient, 'getMessages' | 'getCalls'>;
  readonly protectedChats: Pick<
    ProtectedChats,
    | 'resumeEnrollment'
    | 'history'
    | 'incrementalHistory'
    | 'localHistory'
    | 'recentHistory'
    | 'action'
    | 'forward'
    | 'send'
    | 'pendingStatus'
  >;
  readonly list: Pick<
    AccountChatList,
    'state' | 'find' | 'cryptoMode' | 'readCryptoMode' | 'setLocalHistory' | 'noteCall' | 'refresh'
  >;
  readonly legacyHistory: { readonly purged: boolean };
  readonly readPositions: Pick<ReadPositions, 'get'>;
  readonly unsent: UnsentMessages;
  /** Tells the others what the user has seen last: a message or a call. */
  markRead(chatId: string, id: string, isCall: boolean): Promise<void>;
  /** Whether events of the service arrive without a break. */
  isConnected(): boolean;
  isOnline(): boolean;
  /** Brings another chat of the account up to date, if it is shown or remembered. */
  refreshChat(chatId: string): void;
}

/** What of one chat has been read, and the reading of it. Only this class writes the list of messages. */
export abstract class ConversationHistory {
  readonly state: StoreApi<ConversationState>;
  protected readonly pending = new PendingChanges(() => this.publish());
  /** What the service or this device has told, oldest first, without what is only on its way. */
  private history: readonly Message[] = [];
  private calls: readonly Message[] = [];
  private readonly reading = new SingleRun(() => this.read());
  private readonly protectedMessages: ProtectedMessages;
  private known: KnownHistory = { revision: null, rows: [] };
  /** What the messages of a protected chat are made of. */
  private rows: ChatHistory = [];
  /** Up to this time nothing is missing but what the gaps tell. */
  private completeUntil: string | null = null;
  /** Every new message has come as an event since then. */
  private isFollowing = false;
  /** For each page on its way, the changes made since it was asked for. */
  private readonly missedByPages = new Set<((message: Message) => Message)[]>();
  private areCallsRead = false;
  private readonly callHistory: CallHistoryStore;
  private views = 0;
  private isAsked = false;
  private highlightTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly chatId: string,
    protected readonly services: ConversationServices,
  ) {
    const { user, baseUrl, list, messagesApi } = services;
    this.callHistory = new CallHistoryStore(chatId, messagesApi);
    this.protectedMessages = new ProtectedMessages({ chatId, baseUrl, user });
    this.protectedMessages.readByOther(services.readPositions.get(chatId));
    const cryptoMode = list.state.getState().chatCryptoModes[chatId] ?? null;
    this.state = createStore<ConversationState>(() => ({ ...emptyConversation, cryptoMode }));
    this.publish();
  }

  show(): () => void {
    this.views += 1;
    void (this.state.getState().loaded ? this.refresh() : this.load());
    return () => {
      this.views -= 1;
    };
  }

  get isShown(): boolean {
    return this.views > 0;
  }

  protected get isPlain(): boolean {
    return this.state.getState().cryptoMode === 'legacy_plain';
  }

  // Loading

  load(): Promise<void> {
    this.isAsked = true;
    this.state.setState({
      messagesLoading: !this.state.getState().loaded,
      messagesError: null,
      backgroundHistoryError: null,
    });
    return this.reading.join();
  }

  refresh(): Promise<void> {
    // Nobody has asked for these messages yet.
    if (!this.state.getState().loaded && !this.isShown) return Promise.resolve();
    return this.reading.run();
  }

  private readonly read = async (): Promise<void> => {
    const endActivity = this.isShown ? beginCryptoActivity(this.services.user.id) : undefined;
    try {
      const cryptoMode = await this.services.list.cryptoMode(this.chatId);
      this.takeMode(cryptoMode);
      const isRead = await (cryptoMode === 'legacy_plain'
        ? this.readPlain()
        : this.readProtected(cryptoMode));
      if (isRead) this.state.setState({ messagesError: null, backgroundHistoryError: null });
    } catch (error) {
      this.tellFailure(error);
    } finally {
      endActivity?.();
      this.isAsked = false;
      this.state.setState({ messagesLoading: false });
    }
  };

  private takeMode(cryptoMode: ConversationState['cryptoMode']): void {
    const { cryptoMode: before } = this.state.getState();
    if (before === cryptoMode) return;
    // Nothing of a plain history may stay in a chat that has become protected.
    if (before === 'legacy_plain') this.forget();
    // What kept the chat from being prepared is over.
    this.state.setState({ cryptoMode, messagesError: null });
  }

  /** The list has learned more of the chat's protection. */
  followMode(): void {
    const { cryptoMode } = this.state.getState();
    const current = this.services.list.state.getState().chatCryptoModes[this.chatId];
    if (!current || current === cryptoMode) return;
    this.takeMode(current);
    if (cryptoMode && this.isShown) void this.refresh();
  }

  /** The chat's messages here are gone; it is loaded anew when it is shown. */
  forget(): void {
    this.history = [];
    this.calls = [];
    this.areCallsRead = false;
    this.known = { revision: null, rows: [] };
    this.rows = [];
    this.completeUntil = null;
    const { cryptoMode } = this.state.getState();
    this.state.setState({ ...emptyConversation, cryptoMode });
    this.publish();
  }

  private tellFailure(error: unknown): void {
    const text = userErrorMessage(error);
    const { loaded } = this.state.getState();
    if (!loaded || (this.isAsked && this.isPlain)) this.state.setState({ messagesError: text });
    else if (!this.isPlain) this.state.setState({ backgroundHistoryError: text });
  }

  /** What events have told while a page was on its way is newer than the page. */
  private async readPage(options?: Parameters<MessagesClient['getMessages']>[1]) {
    const missed: ((message: Message) => Message)[] = [];
    this.missedByPages.add(missed);
    try {
      const { messages, ...answer } = await this.services.messagesApi.getMessages(this.chatId, options);
      const page = readMessagePage(messages).map((message) =>
        missed.reduce((changed, change) => change(changed), message),
      );
      return { ...answer, page };
    } finally {
      this.missedByPages.delete(missed);
    }
  }

  /** Puts the newest page under what is on screen: whoever reads far back keeps the place. */
  private async readPlain(): Promise<boolean> {
    const { unsent, isConnected } = this.services;
    const endLoad = unsent.beginHistoryLoad(this.chatId);
    const { completeUntil } = this;
    this.isFollowing = isConnected();
    const answer = await this.readPage();
    if (!this.isPlain) return false;
    const { page } = answer;
    const range = rangeOf(page);
    const { loaded, historyGaps } = this.state.getState();
    if (!loaded) {
      // What events have told meanwhile is newer than the page.
      const newer = this.history.filter(({ createdAt }) => !range || createdAt >= range.oldest);
      this.history = mergeMessages(page, newer);
      this.state.setState({ historyCursor: answer.nextCursor, hasMoreHistory: answer.hasMore });
    } else if (range) {
      this.history = mergeMessages(this.history, page);
      const isMissing = answer.hasMore && completeUntil !== null && range.oldest > completeUntil;
      const left = closeGaps(historyGaps, range);
      const hole = { before: range.oldest, until: completeUntil ?? '' };
      this.state.setState({ historyGaps: isMissing ? [...left, hole] : left });
    }
    if (range) {
      const newest = rangeOf(this.history)?.newest ?? range.newest;
      this.completeUntil = this.isFollowing ? newest : range.newest;
    }
    this.state.setState({ loaded: true });
    this.publish();
    endLoad();
    if (!loaded) void this.readPins();
    return true;
  }

  private async readProtected(mode: 'e2ee_enrolling' | 'e2ee_required'): Promise<boolean> {
    const { protectedChats, list, isOnline, unsent } = this.services;
    const { chatId } = this;
    if (mode === 'e2ee_enrolling') {
      if (isOnline()) await protectedChats.resumeEnrollment(chatId);
      const current = await list.readCryptoMode(chatId);
      this.takeMode(current);
      if (current !== 'e2ee_required') {
        this.state.setState({ messagesError: PREPARING_TEXT });
        return false;
      }
    }
    const endLoad = unsent.beginHistoryLoad(chatId);
    const isFirst = !this.state.getState().loaded;
    if (isFirst) await this.readRecent().catch(() => {});
    // A first message that still waits must not keep the others from being read.
    let failure: unknown;
    if (isFirst && isOnline()) {
      await protectedChats.resumeEnrollment(chatId, true).catch((error) => {
        failure = error;
      });
    }
    const history = await (isFirst
      ? protectedChats.history(chatId, undefined, this.known)
      : protectedChats.incrementalHistory(chatId, this.known));
    this.showProtected(history);
    this.state.setState({ loaded: true });
    endLoad();
    void this.readCalls();
    if (failure || history.failure) throw failure ?? history.failure;
    return true;
  }

  /** What the user wants to see first is on this device already. */
  private async readRecent(): Promise<void> {
    const recent = await this.services.protectedChats.recentHistory(this.chatId, RECENT_MESSAGES);
    if (recent.length === 0) return;
    this.showProtected(recent);
    this.state.setState({ loaded: true, messagesLoading: false });
    await this.readLocal();
  }

  /** Shows what this device has, without asking the service. */
  protected async readLocal(): Promise<void> {
    const history = await this.services.protectedChats.localHistory(this.chatId, this.known);
    if (history.length === 0 && !this.state.getState().loaded) return;
    this.showProtected(history);
    this.state.setState({ loaded: true, messagesLoading: false });
  }

  private isShownAlready(history: ChatHistory): boolean {
    const { rows } = this;
    return (
      this.state.getState().localHistoryState !== null &&
      history.pendingMaterial === rows.pendingMaterial &&
      history.length === rows.length &&
      history.every((row, index) => row === rows[index])
    );
  }

  private showProtected(history: ChatHistory): void {
    if (this.isShownAlready(history)) return;
    this.rows = history;
    const messages = this.protectedMessages.read(history);
    const isSame =
      messages.length === this.history.length &&
      messages.every((message, index) => message === this.history[index]);
    const last = messages.findLast(({ isDeleted }) => !isDeleted);
    const localHistoryState = last ? 'ready' : history.pendingMaterial ? 'locked' : 'empty';
    if (!isSame) {
      this.history = messages;
      this.publish();
    }
    // No part of the messages, which may be the same as before.
    const pinnedMessages = this.protectedMessages.pins(history, messages);
    if (JSON.stringify(pinnedMessages) !== JSON.stringify(this.state.getState().pinnedMessages)) {
      this.state.setState({ pinnedMessages });
    }
    this.state.setState({ localHistoryState });
    const preview = last && {
      lastMessagePreview: messagePreviewText(last.text, last.attachments),
      lastMessageAt: last.createdAt,
    };
    const isUnknown = !last && history.pendingMaterial;
    this.services.list.setLocalHistory(
      this.chatId,
      localHistoryState,
      isUnknown ? undefined : (preview ?? null),
    );
  }

  /** Calls are no part of a protected history. */
  private async readCalls(): Promise<void> {
    if (this.areCallsRead || this.chat?.type !== 'direct' || !this.services.isOnline()) return;
    this.areCallsRead = true;
    try {
      await this.callHistory.load().finally(() => this.addCalls(this.callHistory.list()));
      if (this.state.getState().backgroundHistoryError === CALLS_FAILED_TEXT) {
        this.state.setState({ backgroundHistoryError: null });
      }
    } catch (error) {
      // The chat itself is gone.
      if ((error as { status?: number }).status === 404) return;
      this.areCallsRead = false;
      console.warn('[chats] failed to load calls', error);
      if (!this.state.getState().backgroundHistoryError) {
        this.state.setState({ backgroundHistoryError: CALLS_FAILED_TEXT });
      }
    }
  }

  protected get chat(): Chat | undefined {
    return this.services.list.find(this.chatId);
  }

  private async readPins(): Promise<void> {
    try {
      const { pinnedMessages } = await this.services.chatsApi.getPinnedMessages(this.chatId);
      if (this.isPlain) this.state.setState({ pinnedMessages, pinsError: null });
    } catch (error) {
      if (this.isPlain) this.state.setState({ pinsError: userErrorMessage(error) });
    }
  }

  // The list on screen

  /** Makes the shown list of the history and of what is under way. */
  publish(): void {
    const { chatId, services } = this;
    const told = mergeCalls(this.history, this.calls);
    const messages = services.unsent.merge(chatId, this.pending.apply(told));
    const { messages: shown, selectedMessageIds } = this.state.getState();
    const isSame =
      messages.length === shown.length && messages.every((message, index) => message === shown[index]);
    if (isSame) return;
    this.state.setState({ messages });
    if (selectedMessageIds.length > 0) {
      const isStanding = (id: string) => !!this.find(id) && !this.find(id)?.isDeleted;
      if (!selectedMessageIds.every(isStanding)) {
        this.state.setState({ selectedMessageIds: selectedMessageIds.filter(isStanding) });
      }
    }
    const own = this.history.slice(-PAGE_SIZE).filter(({ senderId }) => senderId === services.user.id);
    if (own.length > 0) services.unsent.observeAccepted(chatId, own).catch(() => {});
  }

  /** A message on screen, by any id that it has had. */
  find(messageId: string): Message | undefined {
    return this.state
      .getState()
      .messages.find(({ id, serverId }) => id === messageId || serverId === messageId);
  }

  private changeHistory(matches: (message: Message) => boolean, change: (message: Message) => Message): void {
    if (!this.isPlain) return;
    const changeMatching = (message: Message) => (matches(message) ? change(message) : message);
    for (const missed of this.missedByPages) missed.push(changeMatching);
    const history = this.history.map(changeMatching);
    if (history.every((message, index) => message === this.history[index])) return;
    this.history = history;
    this.publish();
  }

  private changeOne(messageId: string, fields: Partial<Message>): void {
    this.changeHistory(
      ({ id, serverId }) => id === messageId || serverId === messageId,
      (message) => ({ ...message, ...fields }),
    );
  }

  // What events of the service tell

  /** From now on events may be missing, until the history has been read again. */
  connectionLost(): void {
    this.isFollowing = false;
    this.areCallsRead = false;
  }

  /** A message of a plain chat. A protected one takes messages from this device's own history only. */
  receive(message: Message): void {
    if (!this.isPlain) return;
    this.history = mergeMessages(this.history, [message]);
    const isNext = this.completeUntil !== null && message.createdAt > this.completeUntil;
    if (this.isFollowing && isNext) this.completeUntil = message.createdAt;
    this.publish();
  }

  receiveCall(call: Message): void {
    if (this.isPlain) this.receive(call);
    else this.addCalls([call]);
  }

  private addCalls(calls: readonly Message[]): void {
    const merged = mergeMessages(this.calls, calls);
    if (merged === this.calls) return;
    this.calls = merged;
    this.publish();
    const last = merged.at(-1);
    if (!last?.call) return;
    const { list, user } = this.services;
    list.noteCall(this.chatId, {
      lastMessagePreview: callHistoryLabel(last.call, user.id),
      lastMessageAt: last.createdAt,
    });
  }

  edited(messageId: string, fields: Partial<Message>): void {
    this.changeOne(messageId, fields);
  }

  /** The message stays as a deleted one, also where others quote it. */
  deleted(messageId: string): void {
    this.unpinned(messageId);
    this.changeHistory(
      ({ id, serverId, replyQuote }) =>
        id === messageId || serverId === messageId || replyQuote?.id === messageId,
      (message) => {
        const { replyQuote } = message;
        if (replyQuote?.id !== messageId) return asDeleted(message);
        const { id, senderId } = replyQuote;
        return { ...message, replyQuote: { id, senderId, text: null, isDeleted: true } };
      },
    );
  }

  delivered(messageIds: readonly string[]): void {
    const ids = new Set(messageIds);
    this.changeHistory(
      ({ id, serverId, senderId, status }) =>
        senderId === this.services.user.id &&
        status === 'sent' &&
        (ids.has(id) || (serverId !== undefined && ids.has(serverId))),
      (message) => ({ ...message, status: 'delivered' }),
    );
  }

  /** Somebody else has read the chat up to this time. */
  readByOther(lastReadAt: string): void {
    if (!this.isPlain) {
      this.protectedMessages.readByOther(lastReadAt);
      const { rows } = this;
      this.rows = [];
      if (rows.length > 0) this.showProtected(rows);
      return;
    }
    const time = Date.parse(lastReadAt);
    this.changeHistory(
      ({ senderId, createdAt, status }) =>
        senderId === this.services.user.id && status !== 'read' && Date.parse(createdAt) <= time,
      (message) => ({ ...message, status: 'read' }),
    );
  }

  setReactions(messageId: string, reactions: NonNullable<Message['reactions']>): void {
    this.changeOne(messageId, { reactions });
  }

  pinned(): void {
    if (this.isPlain) void this.readPins();
  }

  unpinned(messageId: string): void {
    if (!this.isPlain) return;
    const { pinnedMessages } = this.state.getState();
    const left = pinnedMessages.filter((pin) => pin.messageId !== messageId);
    if (left.length < pinnedMessages.length) this.state.setState({ pinnedMessages: left });
  }

  // Farther back

  async loadOlder(): Promise<void> {
    const { historyCursor, hasMoreHistory, loadingOlderHistory } = this.state.getState();
    if (!this.isPlain) return this.refresh();
    if (!historyCursor || !hasMoreHistory || loadingOlderHistory) return;
    this.state.setState({ loadingOlderHistory: true });
    try {
      const { page, nextCursor, hasMore } = await this.readPage({ before: historyCursor, limit: PAGE_SIZE });
      // Since a jump farther back, or after the list was cut, the page no longer touches its oldest message.
      if (!this.isPlain || this.state.getState().historyCursor !== historyCursor) return;
      this.history = mergeMessages(this.history, page);
      this.state.setState({ historyCursor: nextCursor, hasMoreHistory: hasMore });
      this.publish();
    } catch (error) {
      console.error('[App] failed to load history:', error);
    } finally {
      this.state.setState({ loadingOlderHistory: false });
    }
  }

  async fillGap(gap: HistoryGap): Promise<void> {
    const { before, until } = gap;
    this.state.setState({ actionError: null });
    try {
      const { page, hasMore } = await this.readPage({ before, limit: PAGE_SIZE });
      const { historyGaps } = this.state.getState();
      const others = historyGaps.filter((one) => one.before !== before || one.until !== until);
      // Closed meanwhile, or cut off together with what lay behind it.
      if (!this.isPlain || others.length === historyGaps.length) return;
      const range = rangeOf(page);
      this.history = mergeMessages(this.history, page);
      const isHoleLeft = hasMore && range !== null && range.oldest > until;
      this.state.setState({
        historyGaps: isHoleLeft ? [...others, { before: range.oldest, until }] : others,
      });
      this.publish();
    } catch (error) {
      this.state.setState({ actionError: userErrorMessage(error) });
    }
  }

  async jumpTo(messageId: string): Promise<boolean> {
    this.state.setState({ actionError: null });
    try {
      if (!this.find(messageId)) await this.loadAround(messageId);
    } catch (error) {
      this.state.setState({ actionError: userErrorMessage(error) });
      return false;
    }
    const message = this.find(messageId);
    if (!message || message.isDeleted) return false;
    this.state.setState({ jumpTargetMessageId: message.id });
    return true;
  }

  private async loadAround(messageId: string): Promise<void> {
    const cryptoMode = await this.services.list.cryptoMode(this.chatId);
    this.takeMode(cryptoMode);
    // The newest page comes first: everything else is placed by it.
    const { loaded } = this.state.getState();
    if (!loaded) await this.load();
    else if (cryptoMode !== 'legacy_plain') await this.refresh();
    if (this.find(messageId) || !this.isPlain) return;
    const answer = await this.readPage({ around: messageId, limit: PAGE_SIZE });
    const { page } = answer;
    if (!this.isPlain || !page.some(({ id }) => id === messageId)) return;
    const oldest = rangeOf(this.history)?.oldest;
    const { historyGaps } = this.state.getState();
    const merged = mergeMessagePage({ messages: this.history, gaps: historyGaps }, page);
    this.history = merged.messages;
    this.state.setState({ historyGaps: merged.gaps });
    if (!oldest || (rangeOf(page)?.oldest ?? oldest) < oldest) {
      this.state.setState({ historyCursor: answer.nextCursor, hasMoreHistory: answer.hasMore });
    }
    this.publish();
  }

  jumped(messageId: string, found: boolean): void {
    if (this.state.getState().jumpTargetMessageId !== messageId) return;
    clearTimeout(this.highlightTimer);
    this.state.setState({ jumpTargetMessageId: null, highlightedMessageId: found ? messageId : null });
    this.highlightTimer = setTimeout(() => this.state.setState({ highlightedMessageId: null }), HIGHLIGHT_MS);
  }

  scrollToLatest(messageId: string): void {
    this.state.setState({ scrollToLatestTarget: messageId });
  }

  scrolledToLatest(messageId: string): void {
    if (this.state.getState().scrollToLatestTarget === messageId) {
      this.state.setState({ scrollToLatestTarget: null });
    }
  }

  /** For a chat that nobody looks at: keeps the newest messages only. */
  trim(count: number): void {
    if (this.history.length <= count || this.isShown) return;
    if (!this.isPlain) {
      this.forget();
      return;
    }
    const history = this.history.slice(-count);
    const oldest = history[0]!.createdAt;
    this.history = history;
    this.state.setState(({ historyGaps }) => ({
      historyCursor: oldest,
      hasMoreHistory: true,
      historyGaps: historyGaps.filter(({ until }) => until >= oldest),
    }));
    this.publish();
  }
}

export const asDeleted = (message: Message): Message => ({
  ...message,
  text: null,
  isDeleted: true,
  reactions: [],
  attachments: [],
});
