import { type ReplyQuote, RequestTimeoutError } from '@nadri/api-client';
import { readAnswer, record } from '@nadri/api-client/reading';
import { isMissedIncomingCall } from '@nadri/shared/calls/call-record';
import { deviceRevoked } from '@nadri/shared/e2ee/enrollment-error';
import { reactionSpelling, recentReactions } from '../../content/emoji/recent-emojis';
import type { Message } from '../../content/message';
import { pinnedMessage, readPlainMessage } from '../../content/plain-messages';
import { SingleRun } from '../../core/single-run';
import { UserError } from '../../core/user-error';
import { alreadySentText, interruptedText, withoutPromise } from '../../core/user-error-message';
import type { MessageActionKind } from '../../e2ee/actions';
import { type Queue, runInOrder } from '../../e2ee/queues';
import { errorText, isCryptoNetworkError, isOnItsWay } from '../../e2ee/transport-errors';
import type { BegunChange, ChosenMessage, NewChange, Rest } from './begun-changes';
import type { Conversation } from './conversation';
import type { ConversationServices } from './conversation-services';
import { type Forward, Forwarding, isForwardable } from './forwarding';
import { asDeleted } from './plain-history';
import { ProtectedHistory } from './protected-history';
import { PINS_FAILED_TEXT, ShownConversation } from './shown-conversation';

const DELIVERY_CHECK_MS = 1_500;
const NOT_FORWARDED_TEXT = 'Не удалось переслать сообщение';
const MISSED = {
  title: 'Часть новых сообщений здесь не открыть',
  reason: 'Они отправлены раньше, чем это устройство подключилось к чату. Попросите прислать их ещё раз.',
  // The chat counts as read from now on: nothing else tells of them.
  staysUntilClosed: true,
};

/** One chat of the account, with what the user does to its messages. */
export class AccountConversation extends ShownConversation implements Conversation {
  private readonly changing: Queue = new Map();
  private readonly forwarding = new Forwarding(this, this.services);
  /** What is being forwarded or changed. */
  private readonly underWay = new Set<Promise<unknown>>();
  private cancellations = 0;
  /** The chat had a badge when it was opened, and it isn't known yet whether its messages explain it. */
  private wasUnread = false;
  private readonly explaining = new SingleRun(() => this.explainBadge());
  private readonly checkingPendingSend = new SingleRun(() => this.readPendingSend());

  /** Changes of a message go out in the order in which they were made; a protected chat makes one after the other. */
  inOrder<Result>(messageId: string, step: () => Promise<Result>): Promise<Result> {
    return this.follow(runInOrder(this.changing, this.plain ? messageId : this.chatId, step));
  }

  private follow<Result>(work: Promise<Result>): Promise<Result> {
    const end = () => {
      this.underWay.delete(work);
      if (this.state.getState().pendingSendActive) void this.checkPendingSend();
    };
    this.underWay.add(work);
    work.then(end, end);
    return work;
  }

  /** Whoever leaves waits for it. */
  get allDone(): Promise<unknown> {
    return Promise.allSettled(this.underWay);
  }

  /** What is under way is shown here, and its failure told here. */
  override get isInUse(): boolean {
    return this.underWay.size > 0 || !this.pending.isEmpty || super.isInUse;
  }

  /** Makes the change if the chat is protected. Returns false in a plain one, where the service makes it. */
  private async changeProtected(
    kind: MessageActionKind,
    messageId: string,
    isCancelled: () => boolean,
    fields?: Record<string, unknown>,
  ): Promise<boolean> {
    const { assertMayWrite, list, protectedChats } = this.services;
    // While it waited for its turn.
    if (isCancelled()) throw new UserError(interruptedText);
    if (kind !== 'delete') await assertMayWrite?.(this.chatId);
    if ((await list.cryptoMode(this.chatId)) === 'legacy_plain') return false;
    await protectedChats.action(this.chatId, kind, messageId, fields, async () => !isCancelled());
    await this.readStored();
    return true;
  }

  /** The store has an action or message as soon as the service has taken it. */
  async readStored(): Promise<void> {
    if (this.isNeeded && this.history instanceof ProtectedHistory) {
      await this.history.readLocal().catch(() => this.refresh());
    }
  }

  /** Its event may come late, or never. One that came first, with what happened since, is newer than the answer. */
  showSent(answer: { messageId: string }): void {
    const message = readPlainMessage(answer, answer.messageId);
    if (message && !this.find(message.id)) this.plain?.add(message);
  }

  /** This device repeats an interrupted action itself: resolves once nothing of the chat is on its way any more. */
  private async settle(error: unknown): Promise<void> {
    if (!isOnItsWay(error)) return;
    const isPending = () =>
      this.services.protectedChats.pendingStatus(this.chatId).then(
        ({ pending }) => pending,
        () => false,
      );
    do await new Promise((resolve) => setTimeout(resolve, DELIVERY_CHECK_MS));
    while (await isPending());
    // Only the history says whether it has arrived, also that of a chat which nobody has opened yet.
    await (this.isNeeded ? this.readStored() : this.load());
  }

  /** The user takes back what is on its way, so nothing will have failed. */
  noteCancellation(): void {
    this.cancellations += 1;
    this.services.begunChanges.takeBack(this.chatId);
  }

  /** Returns a function that says whether the user has taken back what was on its way since then. */
  watchCancellation(): () => boolean {
    const before = this.cancellations;
    return () => this.cancellations !== before;
  }

  /** Shows changed fields at once; the returned function takes them back. Does nothing if the message is gone. */
  change(messageId: string, fields: Partial<Message>): () => void {
    const message = this.find(messageId);
    return message && !message.isDeleted ? this.pending.set(message, fields) : () => {};
  }

  /** An edit that was interrupted stays on screen while it is on its way; `undo` takes it back. */
  async followEdit(
    { id, editedAt }: Message,
    undo: () => void,
    error: unknown,
    isCancelled: () => boolean,
  ): Promise<void> {
    await this.settle(error);
    undo();
    if (isCancelled()) return;
    this.showErrorUntil(() => this.find(id)?.editedAt !== editedAt, 'Не удалось изменить сообщение', error);
  }

  // Reading

  async markRead(): Promise<void> {
    // The receipts clear the badge before the history is complete.
    if (this.hasBadge && !this.state.getState().isCaughtUp) this.wasUnread = true;
    const isRestUnknown = this.completeSince > 0 && (this.wasUnread || this.hasBadge);
    const isReceived = await this.sendReceipt();
    // A lost receipt explains the badge.
    if (isRestUnknown && isReceived) await this.explaining.join();
  }

  private get hasBadge(): boolean {
    const { list, channels } = this.services;
    return !!(list.find(this.chatId) ?? channels.find(this.chatId))?.unreadCount;
  }

  private get newestIncoming(): Message | undefined {
    const { withheldSince } = this.history;
    const { id: userId } = this.services.user;
    return this.state.getState().messages.findLast(({ senderId, call, createdAt }) => {
      // A receipt is also for all that came before.
      if (withheldSince && (call || createdAt >= withheldSince)) return false;
      return call ? isMissedIncomingCall(call, userId) : senderId !== userId;
    });
  }

  /** Returns whether the service has it. */
  private async sendReceipt(): Promise<boolean> {
    const { newestIncoming: incoming, history, services, chatId } = this;
    if (!incoming) return true;
    const { id, call } = incoming;
    // The receipt for a message leaves calls unread, so a call is read with all that is in the chat.
    return services.markRead(chatId, id, !!call, !!history.withheldSince);
  }

  /** Finds out whether the chat has unread messages that this device can never open. */
  private async explainBadge(): Promise<void> {
    const { chatId, newestIncoming: newest } = this;
    const { list, channels, markRead } = this.services;
    if (!(await this.sendReceipt())) return;
    if (list.find(chatId)) await list.refresh();
    // Its count is from before the receipt.
    else if (!(await channels.refresh(chatId))) return;
    // Further receipts clear it.
    const isUnread = this.hasBadge;
    // A missed call counts as unread, too, and comes later than the messages.
    if (!(await this.readCalls())) return;
    // A device that wakes up, or has lost its connection unnoticed, knows the badge before the message.
    if (isUnread) await this.refresh();
    if (!this.isShown || !this.completeSince || this.newestIncoming?.id !== newest?.id) return;
    this.wasUnread = false;
    if (!isUnread) return;
    if (this.state.getState().actionError !== MISSED) this.state.setState({ actionError: MISSED });
    await markRead(chatId, `complete since ${this.completeSince}`, true);
  }

  // Selecting

  toggleSelection(messageId: string): void {
    this.state.setState(({ selectedMessageIds }) => ({
      selectedMessageIds: selectedMessageIds.includes(messageId)
        ? selectedMessageIds.filter((id) => id !== messageId)
        : [...selectedMessageIds, messageId],
    }));
  }

  clearSelection(): void {
    this.state.setState({ selectedMessageIds: [] });
  }

  async jumpToQuote({ id, isDeleted }: ReplyQuote): Promise<void> {
    if (!isDeleted) await this.jumpTo(id);
  }

  // Reactions and pins

  async toggleReaction(id: string, chosen: string): Promise<void> {
    if (!this.find(id)) return;
    const { chatId } = this;
    const { user, chatsApi } = this.services;
    const reactions = () => this.find(id)?.reactions ?? [];
    const present = reactions().map((reaction) => reaction.emoji);
    const emoji = reactionSpelling(chosen, present);
    const hasReacted = () => reactions().some((reaction) => reaction.emoji === emoji && reaction.me);
    const isRemoved = hasReacted();
    if (!isRemoved) recentReactions.record(user.id, emoji);
    const takeBack = this.pending.add([id], (message) => withReaction(message, emoji, isRemoved, user));
    this.clearActionError();
    const isCancelled = this.watchCancellation();
    try {
      await this.inOrder(id, async () => {
        const fields = { emoji, operation: isRemoved ? 'remove' : 'toggle' };
        if (await this.changeProtected('reaction', id, isCancelled, fields)) return;
        const answer = await (isRemoved
          ? chatsApi.removeReaction(chatId, id, emoji)
          : chatsApi.addReaction(chatId, id, emoji));
        this.plain?.edited(id, { reactions: answer.reactions });
      });
      takeBack();
    } catch (error) {
      await this.settle(error);
      // The user may have clicked again meanwhile.
      const wanted = hasReacted();
      takeBack();
      const isDone = () => hasReacted() === wanted;
      if (this.isShown && !isCancelled()) this.showErrorUntil(isDone, 'Не удалось изменить реакцию', error);
    }
  }

  /** What failed without a connection may still be done later: a protected chat tries again by itself. */
  private showErrorUntil(isDone: () => boolean, title: string, error: unknown): void {
    if (isDone()) return;
    this.showActionError(title, withoutPromise(error));
    const { actionError } = this.state.getState();
    const unsubscribe = this.state.subscribe((state) => {
      const isOpen = state.actionError === actionError;
      if (isOpen && !isDone()) return;
      unsubscribe();
      if (isOpen) this.clearActionError();
    });
  }

  togglePin(messageId: string): Promise<void> {
    return this.follow(this.changePin(messageId));
  }

  private async changePin(id: string): Promise<void> {
    const { state, chatId } = this;
    const { chatsApi } = this.services;
    const isBusy = () => state.getState().pinBusyMessageId === id;
    if (isBusy()) return;
    const isPinnedNow = () => state.getState().pinnedMessages.some((pin) => pin.messageId === id);
    const isPinned = isPinnedNow();
    const isCancelled = this.watchCancellation();
    state.setState({ pinBusyMessageId: id, actionError: null });
    try {
      if (await this.changeProtected(isPinned ? 'unpin' : 'pin', id, isCancelled)) return;
      if (isPinned) {
        await chatsApi.unpinMessage(chatId, id);
        this.plain?.unpinned(id);
      } else {
        const answer = await readAnswer(record({ pinnedMessage }), chatsApi.pinMessage(chatId, id));
        this.plain?.pinned(answer.pinnedMessage);
      }
    } catch (error) {
      const isDone = () => isPinnedNow() !== isPinned;
      if (!isCancelled()) this.showErrorUntil(isDone, PINS_FAILED_TEXT, error);
    } finally {
      if (isBusy()) state.setState({ pinBusyMessageId: null });
    }
  }

  // Changes of several messages, which the next page goes on with

  /** Goes on with what the user had begun in a page that has ended. */
  goOn(change: BegunChange, rest: Rest): Promise<unknown> {
    const { targetChatId } = change;
    return this.follow<unknown>(
      targetChatId ? this.forwardRest({ ...change, targetChatId }, rest) : this.deleteAll(change, rest),
    );
  }

  /** Does one message after the other. Returns those that have failed for good, and why. */
  private async doEach(
    messages: readonly ChosenMessage[],
    rest: Rest,
    step: (message: ChosenMessage) => Promise<void>,
  ) {
    const failed: ChosenMessage[] = [];
    let reason: unknown;
    for (const message of messages) {
      try {
        await step(message);
        rest.done(message);
      } catch (error) {
        if (rest.isRetried(error)) {
          if (this.services.isConnected()) continue;
          // Each of the others would take as long to fail.
          break;
        }
        failed.push(message);
        reason = error;
      }
    }
    // Their user may have taken them back meanwhile.
    return { failed: failed.filter(rest.has), reason };
  }

  /**
   * This page does nothing more about these messages. The next one tries again if their user hasn't come back by then to read
   * that it has failed; on a device that is revoked, and may come back, none does.
   */
  private endFailed(failed: NewChange, rest: Rest, reason: unknown): void {
    const isUnread = () => !this.isShown && this.state.getState().actionError !== null;
    if (isUnread() && errorText(reason) !== deviceRevoked) {
      const unread = this.services.begunChanges.begin(failed, true);
      const unsubscribe = this.state.subscribe(() => {
        if (isUnread()) return;
        unsubscribe();
        unread.done(...failed.messages);
      });
    }
    rest.done(...failed.messages);
  }

  deleteMessages(messageIds: readonly string[]): Promise<readonly string[]> {
    this.clearActionError();
    const change = { chatId: this.chatId, messages: [...new Set(messageIds)].map((id) => ({ id })) };
    return this.follow(this.deleteAll(change, this.services.begunChanges.begin(change)));
  }

  /** Returns the ids of those for which that has failed. */
  private async deleteAll(change: NewChange, rest: Rest): Promise<readonly string[]> {
    const { messages, failingSince } = change;
    const isCancelled = this.watchCancellation();
    const showDeleted = (ids: readonly string[]) => this.pending.add(ids, asDeleted);
    // What has failed before may fail each minute: it would come and go.
    const takeBack = failingSince ? () => {} : showDeleted(messages.map(({ id }) => id));
    let isCutOff = false;
    const { failed, reason } = await this.doEach(messages, rest, async ({ id }) => {
      // The user would wait as long again for each further message.
      if (isCutOff) throw new RequestTimeoutError();
      try {
        await this.inOrder(id, () => this.deleteOne(id, isCancelled));
      } catch (error) {
        isCutOff = isUnanswered(error) && !rest.isTakenOver;
        if (!isOnItsWay(error)) throw error;
        const takeBackOne = showDeleted([id]);
        void this.settle(error).then(() => {
          takeBackOne();
          if (!isCancelled()) this.showUndeleted([id], error);
        });
      }
    });
    takeBack();
    void this.services.list.refresh();
    const ids = failed.map(({ id }) => id);
    if (ids.length > 0) {
      this.showUndeleted(ids, reason);
      this.endFailed({ ...change, messages: failed }, rest, reason);
    }
    return ids;
  }

  private async deleteOne(id: string, isCancelled: () => boolean): Promise<void> {
    if (await this.changeProtected('delete', id, isCancelled)) return;
    await this.services.chatsApi.deleteMessage(this.chatId, id);
    this.plain?.deleted(id);
  }

  private showUndeleted(messageIds: readonly string[], reason: unknown): void {
    const what = messageIds.length === 1 ? 'сообщение' : `сообщения (${messageIds.length})`;
    const isDone = () => messageIds.every((messageId) => this.find(messageId)?.isDeleted);
    this.showErrorUntil(isDone, `Не удалось удалить ${what}`, reason);
  }

  forward(...request: Parameters<Conversation['forward']>): Promise<void> {
    return this.follow(this.forwardAll(...request));
  }

  private async forwardAll(
    ...[messageIds, targetChatId, nameOf]: Parameters<Conversation['forward']>
  ): Promise<void> {
    const { list, begunChanges, refreshChat } = this.services;
    const messages = messageIds
      .flatMap((id) => this.find(id) ?? [])
      .filter(isForwardable)
      .map((message) => this.forwarding.choose(message, targetChatId, nameOf(message)));
    // The service may give the chat to somebody else before all are out.
    const change = { chatId: this.chatId, targetChatId, partnerId: list.partnerOf(targetChatId), messages };
    const rest = begunChanges.begin(change);
    try {
      for (const message of messages) {
        await this.forwarding.forward(message, change, rest);
        rest.done(message);
        this.state.setState(({ selectedMessageIds }) => ({
          selectedMessageIds: selectedMessageIds.filter((id) => id !== message.id),
        }));
      }
    } catch (failure) {
      // Their user has taken them back.
      if (!messages.some(rest.has)) return;
      const error = withoutPromise(failure);
      if (!this.isShown) this.showActionError(NOT_FORWARDED_TEXT, error);
      this.endFailed({ ...change, messages: messages.filter(rest.has) }, rest, failure);
      throw error;
    } finally {
      refreshChat(targetChatId);
      void list.refresh();
    }
  }

  private async forwardRest(change: Forward, rest: Rest): Promise<void> {
    const { list, refreshChat } = this.services;
    const { messages, targetChatId } = change;
    const { failed, reason } = await this.doEach(messages, rest, (message) =>
      this.forwarding.forward(message, change, rest),
    );
    refreshChat(targetChatId);
    if (failed.length === 0) return;
    const title = list.find(targetChatId)?.title;
    // Its user chose the chat perhaps days ago.
    const text = title ? `${NOT_FORWARDED_TEXT} в чат «${title}»` : NOT_FORWARDED_TEXT;
    this.showActionError(text, withoutPromise(reason));
    this.endFailed({ ...change, messages: failed }, rest, reason);
  }

  // Messages on their way out

  async discardUnsent({ id, outbox }: Message): Promise<void> {
    this.clearActionError();
    try {
      const outcome = await this.services.unsent.discard(this.chatId, outbox?.id ?? id);
      if (outcome === 'accepted') this.showActionError(alreadySentText);
    } catch (error) {
      this.showActionError('Не удалось удалить сообщение', error);
    }
  }

  async retrySend({ id, outbox }: Message): Promise<void> {
    this.clearActionError();
    try {
      await this.services.unsent.retry(outbox?.id ?? id);
    } catch (error) {
      this.showActionError('Не удалось отправить сообщение', error);
    }
  }

  /** Whether the chat has something protected that is not out yet. */
  checkPendingSend(): Promise<void> {
    return this.checkingPendingSend.join();
  }

  private async readPendingSend(): Promise<void> {
    const { state, chatId } = this;
    const isProtected = state.getState().cryptoMode === 'e2ee_required';
    try {
      const pendingSendActive =
        isProtected &&
        ((await this.services.protectedChats.pendingStatus(chatId)).pending || this.hasMoreToSend);
      if (state.getState().pendingSendActive !== pendingSendActive) state.setState({ pendingSendActive });
    } catch {
      // The next check comes soon.
    }
  }

  /** Between two messages nothing is on its way, but the user still wants to stop the others. */
  private get hasMoreToSend(): boolean {
    const { pendingSendActive, messages } = this.state.getState();
    if (this.services.begunChanges.isChanging(this.chatId)) return true;
    // Most texts go out at once: for them alone nothing should flash up.
    return pendingSendActive && messages.some(({ outbox }) => outbox?.state === 'waiting');
  }
}

const isUnanswered = (error: unknown): boolean =>
  isCryptoNetworkError(error) || (error instanceof Error && error.name.endsWith('TimeoutError'));

/** The message once the user has reacted, or taken that back. */
function withReaction(
  message: Message,
  emoji: string,
  isRemoved: boolean,
  { id, displayName, avatarUrl = null }: ConversationServices['user'],
): Message {
  const { reactions = [] } = message;
  const current = reactions.find((reaction) => reaction.emoji === emoji);
  const others = (current?.users ?? []).filter((user) => user.id !== id);
  const users = isRemoved ? others : [...others, { id, displayName, avatarUrl }];
  const next = { emoji, count: users.length, me: !isRemoved, users };
  const changed = current ? reactions.map((one) => (one === current ? next : one)) : [...reactions, next];
  return { ...message, reactions: changed.filter(({ count }) => count > 0) };
}
