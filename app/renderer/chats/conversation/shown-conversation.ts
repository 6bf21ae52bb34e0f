import { startCryptoTimer } from '@nadri/shared/e2ee/crypto-diagnostics';
import { createStore, type StoreApi } from 'zustand/vanilla';
import type { Message } from '../../content/message';
import { SingleRun } from '../../core/single-run';
import { UserError } from '../../core/user-error';
import { userErrorMessage } from '../../core/user-error-message';
import { beginCryptoActivity } from '../../e2ee/crypto-activity';
import { type ActionError, type ConversationState, emptyConversation, type HistoryGap } from './conversation';
import type { ConversationServices } from './conversation-services';
import type { History } from './history';
import { PendingChanges } from './pending-changes';
import { PlainHistory } from './plain-history';
import { ProtectedHistory } from './protected-history';

/** Own messages farther back have been accepted long ago. */
const RECENT_MESSAGES = 50;
const HIGHLIGHT_MS = 1_800;

export const PREPARING_TEXT =
  'Подготавливаем защищённый чат. Подготовка продолжится автоматически, когда устройства участников будут готовы.';
export const PINS_FAILED_TEXT = 'Не удалось обновить закрепы';
const LOAD_FAILED_TEXT = 'Не удалось загрузить сообщения';
const JUMP_FAILED_TEXT = 'Не удалось перейти к сообщению';
const TOO_FAR_BACK_TEXT =
  'Сообщение находится глубже в истории. Загрузите более ранние сообщения и повторите переход.';
const JOIN_FAILED_TEXT = 'Соединение нестабильно';
const CALLS_FAILED_TEXT = 'Не удалось обновить историю звонков. Повторите после восстановления связи.';

/** The messages of one chat as the window shows them: its history with what is on its way, and the place in it. */
export abstract class ShownConversation {
  readonly state: StoreApi<ConversationState>;
  protected readonly pending = new PendingChanges(() => this.publish());
  /** A chat whose protection isn't known yet counts as protected. */
  history: PlainHistory | ProtectedHistory;
  /** The part of the state that came from the history last. */
  private historyState: History['state'] | null = null;
  private readonly reading = new SingleRun(() => this.read());
  private views = 0;
  /** When this device had all messages of a protected chat that it will ever have; 0 while that isn't known. */
  protected completeSince = 0;
  private jumps = 0;
  private hasReadingFailed = false;
  /** What the user was told when the pins could not be read, until they are. */
  private pinsError: ActionError | null = null;
  private highlightTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(
    readonly chatId: string,
    protected readonly services: ConversationServices,
  ) {
    const cryptoMode = services.list.state.getState().chatCryptoModes[chatId] ?? null;
    this.state = createStore<ConversationState>(() => ({ ...emptyConversation, cryptoMode }));
    this.history = this.newHistory(cryptoMode);
    this.publish();
  }

  show(): () => void {
    this.views += 1;
    void this.join();
    const { loaded } = this.state.getState();
    // Without a connection, the next one brings them.
    if (loaded && this.services.isConnected()) void this.readPins();
    void (loaded ? this.refresh() : this.load());
    return () => {
      this.views -= 1;
      if (this.isShown) return;
      this.completeSince = 0;
      this.jumps += 1;
      this.state.setState({ isCaughtUp: false, jumpTargetMessageId: null });
      if (!this.state.getState().actionError?.staysUntilClosed) this.clearActionError();
    };
  }

  /** Also called with each new connection. */
  async join(): Promise<void> {
    const { isConnected, joinChat } = this.services;
    if (!isConnected()) return;
    await joinChat(this.chatId).catch((error) => {
      if (this.isShown && isConnected()) this.showActionError(JOIN_FAILED_TEXT, error);
    });
  }

  get isShown(): boolean {
    return this.views > 0;
  }

  /** An error that has come since it was closed hasn't been read yet. */
  get isInUse(): boolean {
    return this.isShown || this.state.getState().actionError !== null;
  }

  /** The history of a plain chat; null in a protected one. */
  get plain(): PlainHistory | null {
    return this.history instanceof PlainHistory ? this.history : null;
  }

  private newHistory(cryptoMode: ConversationState['cryptoMode']): PlainHistory | ProtectedHistory {
    const Kind = cryptoMode === 'legacy_plain' ? PlainHistory : ProtectedHistory;
    const history: PlainHistory | ProtectedHistory = new Kind(this.chatId, this.services, () => {
      if (this.history === history) this.publish();
    });
    return history;
  }

  // Loading

  load(): Promise<void> {
    this.state.setState({
      messagesLoading: !this.state.getState().loaded,
      messagesError: null,
      backgroundHistoryError: null,
    });
    return this.reading.join();
  }

  /** Somebody has seen the messages, or waits for them. */
  protected get isNeeded(): boolean {
    return this.isShown || this.state.getState().loaded;
  }

  refresh(): Promise<void> {
    return this.isNeeded ? this.reading.run() : Promise.resolve();
  }

  /** Returns a function that reads a shown chat again, unless another reading has begun meanwhile and did not fail. */
  refreshLater(): () => Promise<void> {
    const { count } = this.reading;
    return async () => {
      if (!this.isShown) return;
      const isRead = this.reading.count > count;
      if (isRead) await this.reading.settled();
      if (!isRead || this.hasReadingFailed) await this.refresh();
    };
  }

  /** False when a message that the service has taken is missing because the chat could not be read. */
  async awaitSent(messageId: string): Promise<boolean> {
    const isMissing = () => this.isNeeded && !this.find(messageId);
    if (isMissing()) await this.refresh();
    return !isMissing() || !this.hasReadingFailed;
  }

  private readonly read = async (): Promise<void> => {
    this.completeSince = 0;
    const finishTiming = startCryptoTimer('app.history.load', { chatId: this.chatId });
    const endActivity = this.isShown ? beginCryptoActivity(this.services.user.id) : undefined;
    try {
      if (await this.prepare()) {
        this.noteOpened();
        await this.readHistory();
      } else this.state.setState({ messagesError: PREPARING_TEXT });
      this.hasReadingFailed = false;
      finishTiming();
    } catch (error) {
      finishTiming(false, error);
      this.showFailure(error);
    } finally {
      endActivity?.();
      this.state.setState({ messagesLoading: false, isCaughtUp: this.isShown });
    }
  };

  /** False while the devices of the chat's members still prepare its protection. */
  private async prepare(): Promise<boolean> {
    const { protectedChats, list, isOnline } = this.services;
    await list.cryptoMode(this.chatId);
    if (this.takeMode() !== 'e2ee_enrolling') return true;
    if (isOnline()) await protectedChats.resumeEnrollment(this.chatId);
    await list.readCryptoMode(this.chatId);
    return this.takeMode() === 'e2ee_required';
  }

  private async readHistory(): Promise<void> {
    const { history } = this;
    const isFirst = !history.state.loaded;
    const endLoad = this.services.unsent.beginHistoryLoad(this.chatId);
    const failure = await history.read();
    if (history !== this.history) return;
    endLoad();
    if (history instanceof ProtectedHistory) void this.readCalls();
    else if (isFirst || this.pinsError) void this.readPins();
    if (failure) throw failure;
    if (history instanceof ProtectedHistory && history.isComplete) this.completeSince = Date.now();
    this.state.setState({ messagesError: null, backgroundHistoryError: null });
  }

  /** Not after the history: that waits for messages on their way. */
  private noteOpened(): void {
    const { list, isOnline, noteRead } = this.services;
    const chat = this.isShown && !this.plain && isOnline() && list.find(this.chatId);
    if (chat) noteRead?.(chat);
  }

  /** Those of a protected chat are a part of its history. */
  async readPins(): Promise<void> {
    const { history } = this;
    if (!(history instanceof PlainHistory)) return;
    try {
      await history.readPins();
      if (this.pinsError && this.pinsError === this.state.getState().actionError) this.clearActionError();
      this.pinsError = null;
    } catch (error) {
      if (history !== this.history || !this.isShown || this.pinsError) return;
      this.showActionError(PINS_FAILED_TEXT, error);
      this.pinsError = this.state.getState().actionError;
    }
  }

  /** Returns whether all calls of a protected chat are in its history. */
  protected async readCalls(): Promise<boolean> {
    try {
      if (this.history instanceof ProtectedHistory) await this.history.readCalls();
      const { backgroundHistoryError } = this.state.getState();
      if (backgroundHistoryError === CALLS_FAILED_TEXT) this.state.setState({ backgroundHistoryError: null });
      return true;
    } catch (error) {
      console.warn('[chats] failed to load calls', error);
      if (!this.state.getState().backgroundHistoryError) {
        this.state.setState({ backgroundHistoryError: CALLS_FAILED_TEXT });
      }
      return false;
    }
  }

  /** Follows the list, which alone knows how the chat is protected. */
  private takeMode(): ConversationState['cryptoMode'] {
    const { cryptoMode: before } = this.state.getState();
    const cryptoMode = this.services.list.state.getState().chatCryptoModes[this.chatId] ?? null;
    if (before === cryptoMode) return cryptoMode;
    const isPlain = cryptoMode === 'legacy_plain';
    // What kept the chat from being prepared is over.
    this.state.setState({ cryptoMode, messagesError: null });
    if (isPlain !== !!this.plain) this.forget();
    return cryptoMode;
  }

  /** The list has learned more of the chat's protection. */
  followMode(): void {
    const { cryptoMode: before, messagesLoading } = this.state.getState();
    if (this.takeMode() === before || !this.isShown) return;
    if (before) void this.refresh();
    // The first reading failed because nobody knew the mode.
    else if (!messagesLoading) void this.load();
  }

  /** Begins with an empty history; it is loaded again when it is shown. */
  private forget(): void {
    const { cryptoMode, messagesLoading } = this.state.getState();
    this.history = this.newHistory(cryptoMode);
    this.state.setState({ ...emptyConversation, cryptoMode, messagesLoading });
    this.publish();
  }

  private showFailure(error: unknown): void {
    this.hasReadingFailed = true;
    const text = userErrorMessage(error);
    const { loaded } = this.state.getState();
    if (!loaded) this.state.setState({ messagesError: text });
    else if (!this.plain) this.state.setState({ backgroundHistoryError: text });
  }

  /** For a chat that nobody looks at: keeps the newest messages only. */
  trim(count: number): void {
    if (this.history.messages.length <= count || this.isShown) return;
    if (this.plain) this.plain.trim(count);
    else this.forget();
  }

  /** Tells of a failure above the text field. */
  showActionError(title: string, error?: unknown): void {
    this.state.setState({
      actionError: { title, ...(error !== undefined && { reason: userErrorMessage(error) }) },
    });
  }

  clearActionError(): void {
    this.state.setState({ actionError: null });
  }

  // The list on screen

  /** Brings the history and what is on its way into the state. */
  publish(): void {
    const { chatId, services, history } = this;
    const { hasMoreHistory } = history.state;
    const messages = services.unsent.merge(chatId, this.pending.apply(history.messages), hasMoreHistory);
    const { messages: shown, selectedMessageIds } = this.state.getState();
    const isSame =
      messages.length === shown.length && messages.every((message, index) => message === shown[index]);
    if (isSame && history.state === this.historyState) return;
    this.historyState = history.state;
    this.state.setState({
      ...history.state,
      ...(history.state.loaded && { messagesLoading: false }),
      ...(!isSame && { messages }),
    });
    if (isSame) return;
    const isWritten = (id: string) => !!this.find(id) && !this.find(id)?.isDeleted;
    if (!selectedMessageIds.every(isWritten)) {
      this.state.setState({ selectedMessageIds: selectedMessageIds.filter(isWritten) });
    }
    const own = history.messages
      .slice(-RECENT_MESSAGES)
      .filter(({ senderId }) => senderId === services.user.id);
    if (own.length > 0) services.unsent.observeAccepted(chatId, own).catch(() => {});
  }

  /** A message on screen. */
  find(messageId: string): Message | undefined {
    return this.state.getState().messages.find(({ id }) => id === messageId);
  }

  // Farther back

  loadOlder(): Promise<void> {
    return this.plain ? this.loadMore(this.plain.loadOlder()) : this.refresh();
  }

  async fillGap(gap: HistoryGap, fromStart: boolean): Promise<void> {
    this.clearActionError();
    await this.loadMore(this.plain?.fillGap(gap, fromStart));
  }

  private async loadMore(loading: Promise<void> | undefined): Promise<void> {
    try {
      await loading;
      if (this.state.getState().actionError?.title === LOAD_FAILED_TEXT) this.clearActionError();
    } catch (error) {
      // Whoever has left meanwhile doesn't wait for it any more.
      if (this.isShown) this.showActionError(LOAD_FAILED_TEXT, error);
    }
  }

  async jumpTo(messageId: string): Promise<boolean> {
    const jump = ++this.jumps;
    this.clearActionError();
    try {
      if (!this.find(messageId)) await this.loadAround(messageId);
      if (jump !== this.jumps) return false;
      const message = this.find(messageId);
      if (!message) throw new UserError(TOO_FAR_BACK_TEXT);
      if (!message.isDeleted) this.state.setState({ jumpTargetMessageId: messageId });
      return !message.isDeleted;
    } catch (error) {
      if (jump === this.jumps) this.showActionError(JUMP_FAILED_TEXT, error);
      return false;
    }
  }

  private async loadAround(messageId: string): Promise<void> {
    await this.services.list.cryptoMode(this.chatId);
    this.takeMode();
    // The newest page comes first: everything else is placed by it.
    if (!this.state.getState().loaded) await this.load();
    else if (!this.plain) await this.refresh();
    if (!this.find(messageId)) await this.plain?.loadAround(messageId);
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
}
