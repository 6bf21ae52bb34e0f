import { type Reaction, type ReplyQuote, RequestTimeoutError } from '@nadri/api-client';
import { readAnswer, record } from '@nadri/api-client/reading';
import { isMissedIncomingCall } from '@nadri/shared/calls/call-record';
import { deviceRevoked } from '@nadri/shared/e2ee/enrollment-error';
import { reactionSpelling, recentReactions } from '../../content/emoji/recent-emojis';
import type { Message } from '../../content/message';
import { pinnedMessage, readPlainMessage } from '../../content/plain-messages';
import { SingleRun } from '../../core/single-run';
import {
  alreadySentText,
  historyGoneText,
  protectedTargetText,
  withoutPromise,
} from '../../core/user-error-message';
import type { MessageActionKind } from '../../e2ee/actions';
import { type Queue, runInOrder } from '../../e2ee/queues';
import { errorText, isCryptoNetworkError, isOnItsWay } from '../../e2ee/transport-errors';
import { isRetryable } from '../composer/outbox/outbox-delivery-queue';
import type { BegunChange, ChosenMessage, Done } from './begun-changes';
import type { Conversation } from './conversation';
import { asDeleted } from './plain-history';
import { ProtectedHistory } from './protected-history';
import { PINS_FAILED_TEXT, ShownConversation } from './shown-conversation';

const DELIVERY_CHECK_MS = 1_500;
/** Of what was begun in a page that has ended, whatever fails longer than this is told to the user. */
const GIVE_UP_MS = 24 * 3_600_000;
/** Whoever forwards a message again later wants it there once more: the first try may have arrived after all. */
const REPEATED_MS = 3_600_000;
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
  /** Client ids of forwards that failed, so that a repeated one cannot arrive twice. */
  private readonly unfinishedForwards = new Map<string, { readonly id: string; readonly at: number }>();
  /** What is being forwarded, deleted or reacted to. */
  private readonly underWay = new Set<Promise<unknown>>();
  private readonly changingPins = new Set<string>();
  private isCheckingPending = false;
  private cancellations = 0;
  /** The chat had a badge when it was opened, and it isn't known yet whether its messages explain it. */
  private wasUnread = false;
  private readonly explaining = new SingleRun(() => this.explainBadge());

  /** Changes of a message go out in the order in which they were made; a protected chat makes one after the other. */
  inOrder<Result>(messageId: string, step: () => Promise<Result>): Promise<Result> {
    return runInOrder(this.changing, this.plain ? messageId : this.chatId, step);
  }

  private follow<Result>(work: Promise<Result>): Promise<Result> {
    const end = () => void this.underWay.delete(work);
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

  private async act(kind: MessageActionKind, messageId: string, fields?: Record<string, unknown>) {
    await this.services.protectedChats.action(this.chatId, kind, messageId, fields);
    await this.readStored();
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
    await this.readStored();
  }

  noteCancellation(): void {
    this.cancellations += 1;
    this.services.forwardsCancelled(this.chatId);
  }

  watchCancellation(): () => boolean {
    const before = this.cancellations;
    return () => this.cancellations !== before;
  }

  private async isPlainNow(): Promise<boolean> {
    return (await this.services.list.cryptoMode(this.chatId)) === 'legacy_plain';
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
      return call ? isMissedIncomingCall(callOf(call), userId) : senderId !== userId;
    });
  }

  /** Returns whether the service has it. */
  private async sendReceipt(): Promise<boolean> {
    const { newestIncoming: incoming, history, services, chatId } = this;
    if (!incoming) return true;
    const { id, serverId = id, call } = incoming;
    // The receipt for a message leaves calls unread, so a call is read with all that is in the chat.
    return services.markRead(chatId, serverId, !!call, !!history.withheldSince);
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

  // Reactions, pins, deletion

  async toggleReaction(messageId: string, chosen: string): Promise<void> {
    const message = this.find(messageId);
    if (!message) return;
    const present = (message.reactions ?? []).map((reaction) => reaction.emoji);
    const emoji = reactionSpelling(chosen, present);
    const { user, chatsApi } = this.services;
    const id = message.serverId ?? message.id;
    const hasReacted = () =>
      !!this.find(messageId)?.reactions?.some((reaction) => reaction.emoji === emoji && reaction.me);
    const isRemoved = hasReacted();
    if (!isRemoved) recentReactions.record(user.id, emoji);
    const person = { id: user.id, displayName: user.displayName, avatarUrl: user.avatarUrl ?? null };
    const takeBack = this.pending.add([id], (shown) => ({
      ...shown,
      reactions: withReaction(shown.reactions ?? [], emoji, isRemoved, person),
    }));
    this.clearActionError();
    const isCancelled = this.watchCancellation();
    try {
      const change = this.inOrder(id, async () => {
        await this.services.assertMayWrite?.(this.chatId);
        if (!(await this.isPlainNow())) {
          await this.act('reaction', id, { emoji, operation: isRemoved ? 'remove' : 'toggle' });
          return;
        }
        const { reactions } = await (isRemoved
          ? chatsApi.removeReaction(this.chatId, id, emoji)
          : chatsApi.addReaction(this.chatId, id, emoji));
        this.plain?.edited(id, { reactions });
      });
      await this.follow(change);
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

  async togglePin(messageId: string): Promise<void> {
    const message = this.find(messageId);
    const id = message?.serverId ?? messageId;
    if (this.changingPins.has(id)) return;
    this.changingPins.add(id);
    const isPinnedNow = () => this.state.getState().pinnedMessages.some((pin) => pin.messageId === id);
    const isPinned = isPinnedNow();
    const { chatsApi } = this.services;
    this.clearActionError();
    this.state.setState({ pinBusyMessageId: messageId });
    try {
      await this.services.assertMayWrite?.(this.chatId);
      if (!(await this.isPlainNow())) await this.act(isPinned ? 'unpin' : 'pin', id);
      else if (isPinned) {
        await chatsApi.unpinMessage(this.chatId, id);
        this.plain?.unpinned(id);
      } else {
        const pinned = record({ pinnedMessage });
        const answer = await readAnswer(pinned, chatsApi.pinMessage(this.chatId, id));
        this.plain?.pinned(answer.pinnedMessage);
      }
    } catch (error) {
      this.showErrorUntil(() => isPinnedNow() !== isPinned, PINS_FAILED_TEXT, error);
    } finally {
      this.changingPins.delete(id);
      if (this.state.getState().pinBusyMessageId === messageId) {
        this.state.setState({ pinBusyMessageId: null });
      }
    }
  }

  deleteMessages(messageIds: readonly string[]): Promise<readonly string[]> {
    return this.follow(this.deleteAll(messageIds));
  }

  private async deleteAll(messageIds: readonly string[]): Promise<readonly string[]> {
    this.clearActionError();
    const failed: string[] = [];
    const isCancelled = this.watchCancellation();
    let reason: unknown;
    let isCutOff = false;
    const deletions = [...new Set(messageIds)].map((messageId) => {
      const message = this.find(messageId);
      const id = message && (message.serverId ?? message.id);
      return { messageId, id, takeBack: id ? this.pending.add([id], asDeleted) : () => {} };
    });
    const messages = deletions.flatMap(({ id }) => (id ? { id } : []));
    const done = this.services.begin({ chatId: this.chatId, messages });
    for (const { messageId, id, takeBack } of deletions) {
      try {
        if (!id) throw new Error('Message not found');
        // The user would wait as long again for each further message.
        if (isCutOff) throw new RequestTimeoutError();
        await this.inOrder(id, () => this.deleteOne(id));
      } catch (error) {
        isCutOff ||= isUnanswered(error);
        if (isOnItsWay(error) || isCancelled()) {
          void this.settle(error).then(() => {
            takeBack();
            if (!isCancelled()) this.showUndeleted([messageId], error);
          });
          continue;
        }
        console.warn('[chats] a message could not be deleted', error);
        failed.push(messageId);
        reason = error;
      } finally {
        // The next page must know of a failure that the user hasn't been told of.
        if (id && !failed.includes(messageId)) done(id);
      }
      takeBack();
    }
    this.showUndeleted(failed, reason);
    this.onceRead(reason, () => done(...messages.map(({ id }) => id)));
    void this.services.list.refresh();
    return failed;
  }

  /**
   * Calls the listener when no error waits any more for the user to come back to the chat: until then the next page tries again.
   * On a device that is revoked, and may come back, none does.
   */
  private onceRead(reason: unknown, listener: () => void): void {
    const isUnread = () => !this.isShown && this.state.getState().actionError !== null;
    if (!isUnread() || errorText(reason) === deviceRevoked) {
      listener();
      return;
    }
    const unsubscribe = this.state.subscribe(() => {
      if (isUnread()) return;
      unsubscribe();
      listener();
    });
  }

  private showUndeleted(messageIds: readonly string[], reason: unknown): void {
    const what = messageIds.length === 1 ? 'сообщение' : `сообщения (${messageIds.length})`;
    const isDone = () => messageIds.every((messageId) => this.find(messageId)?.isDeleted);
    this.showErrorUntil(isDone, `Не удалось удалить ${what}`, reason);
  }

  private async deleteOne(id: string): Promise<void> {
    if (!(await this.isPlainNow())) return this.act('delete', id);
    await this.services.chatsApi.deleteMessage(this.chatId, id);
    this.plain?.deleted(id);
  }

  // Forwarding

  forward(...request: Parameters<Conversation['forward']>): Promise<void> {
    return this.follow(this.forwardAll(...request));
  }

  private async forwardAll(
    ...[messageIds, targetChatId, nameOf]: Parameters<Conversation['forward']>
  ): Promise<void> {
    const { list, refreshChat } = this.services;
    const keyOf = (id: string) => forwardKey(targetChatId, id);
    const messages = messageIds
      .flatMap((id) => this.find(id) ?? [])
      .filter(isForwardable)
      .map((message) => {
        const { id, serverId = id, senderId, text, contentFormat, attachments } = message;
        const stored = this.history.messages.find((one) => (one.serverId ?? one.id) === serverId);
        // The protected store has the others.
        const isTextNeeded = !!this.plain || (stored && stored.text !== text);
        const failed = this.unfinishedForwards.get(keyOf(serverId));
        const isRepeated = failed && Date.now() - failed.at < REPEATED_MS;
        const copyId = isRepeated ? failed.id : crypto.randomUUID();
        this.unfinishedForwards.set(keyOf(serverId), { id: copyId, at: Date.now() });
        const content = isTextNeeded && { text, contentFormat };
        const copy = { id: copyId, senderId, senderName: nameOf(message), hasFiles: !!attachments?.length };
        return { id: serverId, copy: { ...copy, ...content } };
      });
    // The service may give the chat to somebody else before all are out.
    const partnerId = list.partnerOf(targetChatId);
    const done = this.services.begin({ chatId: this.chatId, targetChatId, partnerId, messages });
    let reason: unknown;
    try {
      for (const message of messages) {
        await this.forwardOne(message, targetChatId, partnerId);
        done(message.id);
        this.unfinishedForwards.delete(keyOf(message.id));
        const shownId = this.find(message.id)?.id;
        this.state.setState(({ selectedMessageIds }) => ({
          selectedMessageIds: selectedMessageIds.filter((one) => one !== message.id && one !== shownId),
        }));
      }
    } catch (error) {
      reason = error;
      if (!this.isShown) this.showActionError(NOT_FORWARDED_TEXT, withoutPromise(error));
      throw withoutPromise(error);
    } finally {
      this.onceRead(reason, () => done(...messages.map(({ id }) => id)));
      refreshChat(targetChatId);
      void list.refresh();
    }
  }

  private async forwardOne(
    { id, copy }: ChosenMessage,
    targetChatId: string,
    partnerId: string | undefined,
  ): Promise<void> {
    if (!copy) return;
    const { list, chatsApi, protectedChats, legacyHistory } = this.services;
    const wasPlain = !!this.plain;
    const [source, target] = await Promise.all([list.cryptoMode(this.chatId), list.cryptoMode(targetChatId)]);
    if (wasPlain && (legacyHistory.purged || source !== 'legacy_plain')) throw new Error(historyGoneText);
    if (source === 'legacy_plain' && target === 'legacy_plain') {
      // The service must have the corrections that the user sees.
      await this.inOrder(id, async () => {});
      await chatsApi.forwardMessage(this.chatId, id, targetChatId, copy.id);
      return;
    }
    const { senderId, senderName, text, contentFormat = 'plain' } = copy;
    const attribution = { senderId, senderDisplayName: senderName || 'Пользователь' };
    if (target === 'legacy_plain') throw new Error(protectedTargetText);
    if (source !== 'legacy_plain') {
      const corrected = text === undefined ? undefined : { textSource: text ?? '', contentFormat };
      const details = { partnerId, corrected };
      await protectedChats.forward(this.chatId, id, targetChatId, attribution, copy.id, details);
      return;
    }
    if (copy.hasFiles) throw new Error(protectedTargetText);
    const snapshot = { textSource: text ?? '', contentFormat };
    const messageData = { forward: { snapshot, attribution } };
    const data = { contentFormat, messageData, partnerId };
    await protectedChats.sendCopy(targetChatId, copy.id, text ?? '', data);
  }

  /** Goes on with what the user had begun in a page that has ended. */
  goOn(change: BegunChange, done: Done): Promise<void> {
    return this.follow(this.finish(change, done));
  }

  private async finish(change: BegunChange, done: Done): Promise<void> {
    const { messages, targetChatId, partnerId, failingSince } = change;
    const showDeleted = (ids: readonly string[]) =>
      targetChatId ? () => {} : this.pending.add(ids, asDeleted);
    // What has failed before may fail each minute: it would come and go.
    const takeBack = failingSince ? () => {} : showDeleted(messages.map(({ id }) => id));
    const isLastTry = !!failingSince && Date.now() - failingSince >= GIVE_UP_MS;
    // Nothing shows that it is still to be forwarded, and its user may do it again.
    for (const { id, copy } of messages) {
      if (!targetChatId || !copy) continue;
      this.unfinishedForwards.set(forwardKey(targetChatId, id), { id: copy.id, at: Date.now() });
    }
    const failed: string[] = [];
    let reason: unknown;
    for (const message of messages) {
      try {
        await (targetChatId
          ? this.forwardOne(message, targetChatId, partnerId)
          : this.inOrder(message.id, () => this.deleteOne(message.id)));
        if (targetChatId) this.unfinishedForwards.delete(forwardKey(targetChatId, message.id));
      } catch (error) {
        // Their user has taken them back meanwhile.
        if (done().length === 0) return;
        if (isOnItsWay(error)) {
          const takeBackOne = showDeleted([message.id]);
          void this.settle(error).then(takeBackOne);
        } else if (isRetryable(error, true) && !isLastTry) {
          if (this.services.isConnected()) continue;
          // Each of the others would take as long to fail.
          break;
        } else {
          failed.push(message.id);
          reason = error;
          continue;
        }
      }
      done(message.id);
    }
    takeBack();
    if (targetChatId) this.services.refreshChat(targetChatId);
    if (failed.length === 0) return;
    if (targetChatId) {
      const title = this.services.list.find(targetChatId)?.title;
      // Its user chose the chat perhaps days ago.
      const text = title ? `${NOT_FORWARDED_TEXT} в чат «${title}»` : NOT_FORWARDED_TEXT;
      this.showActionError(text, withoutPromise(reason));
    } else this.showUndeleted(failed, reason);
    const unread = messages.filter(({ id }) => failed.includes(id));
    const read = this.services.begin({ chatId: this.chatId, targetChatId, partnerId, messages: unread });
    this.onceRead(reason, () => read(...failed));
    done(...failed);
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

  /** Whether the chat has a protected message that is not out yet. */
  async checkPendingSend(): Promise<void> {
    if (this.isCheckingPending) return;
    if (this.state.getState().cryptoMode !== 'e2ee_required') {
      this.setPendingSend(false);
      return;
    }
    this.isCheckingPending = true;
    try {
      this.setPendingSend((await this.services.protectedChats.pendingStatus(this.chatId)).pending);
    } catch {
      // The next check comes soon.
    } finally {
      this.isCheckingPending = false;
    }
  }

  private setPendingSend(pendingSendActive: boolean): void {
    if (this.state.getState().pendingSendActive !== pendingSendActive) {
      this.state.setState({ pendingSendActive });
    }
  }
}

const forwardKey = (targetChatId: string, messageId: string): string => `${targetChatId}:${messageId}`;

const isUnanswered = (error: unknown): boolean =>
  isCryptoNetworkError(error) || (error instanceof Error && error.name.endsWith('TimeoutError'));

const callOf = ({ endedAt, ...call }: NonNullable<Message['call']>) => ({
  ...call,
  ...(endedAt && { endedAt }),
});

const isForwardable = ({ isDeleted, status, outbox, call }: Message) =>
  !isDeleted &&
  !call &&
  status !== 'sending' &&
  status !== 'error' &&
  (!outbox || outbox.state === 'accepted');

function withReaction(
  reactions: readonly Reaction[],
  emoji: string,
  isRemoved: boolean,
  person: Reaction['users'][number],
): Reaction[] {
  const current = reactions.find((reaction) => reaction.emoji === emoji);
  const others = (current?.users ?? []).filter(({ id }) => id !== person.id);
  const users = isRemoved ? others : [...others, person];
  const next = { emoji, count: users.length, me: !isRemoved, users };
  if (!current) return isRemoved ? [...reactions] : [...reactions, next];
  return reactions.flatMap((reaction) => {
    if (reaction !== current) return [reaction];
    return users.length > 0 ? [next] : [];
  });
}
