import type { ChatsClient, Mention } from '@nadri/api-client';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import { DirectEnrollmentPending } from '@nadri/shared/e2ee/enrollment-error';
import { createStore } from 'zustand/vanilla';
import type { AccountPart } from '../../../core/account-part';
import { beforeClosing } from '../../../core/closing';
import type { PageSignals } from '../../../core/page-signals';
import type { RealtimeClient } from '../../../core/realtime-client';
import { subscribeRealtime } from '../../../core/realtime-subscription';
import { userErrorMessage } from '../../../core/user-error-message';
import type { CancelOutcome } from '../../../e2ee/actions';
import { beginCryptoActivity } from '../../../e2ee/crypto-activity';
import { isGivenUp } from '../../../e2ee/groups/sending';
import type { ProtectedChats } from '../../../e2ee/protected-chats';
import { type Queue, runInOrder, shareRun } from '../../../e2ee/queues';
import type { CryptoRuntime } from '../../../e2ee/transport-services';
import type { ChatModes } from '../drafts/drafts';
import {
  goesOutAlone,
  OutboxDeliveryQueue,
  type OutboxQueueServices,
  type QueuedItem,
  type SeenMessage,
} from './outbox-delivery-queue';

const WAKE_MS = 2_000;
const ONLINE_MS = 30_000;
/** Most failures pass soon. Doubles with each one until everything is sent that can be sent without the user. */
const FIRST_RETRY_MS = 2_000;

export interface OutboxState {
  /** Messages being sent, and sent ones that no loaded history contains yet. Unchanged entries stay the same objects. */
  readonly items: readonly QueuedItem[];
  /** The stored queue could not be opened. */
  readonly outboxError: string | null;
}

export interface OutboxServices {
  readonly userId: string;
  readonly runtime: Pick<CryptoRuntime, 'invokeCrypto'>;
  readonly chatsApi: Pick<ChatsClient, 'sendMessage'>;
  readonly protectedChats: Pick<
    ProtectedChats,
    'beginDirect' | 'resumeEnrollment' | 'send' | 'unsentMessages' | 'cancelPending' | 'localHistory'
  >;
  readonly modes: ChatModes;
  /** The user has chosen whom this new protected chat is with. */
  notePartner(chatId: string, userId: string): void;
  /** Deletes the draft that became this message. */
  releaseDraft(item: OutboxItem): Promise<void>;
  returnToDraft: OutboxQueueServices['returnToDraft'];
  /** The user has taken back a text of a plain chat, which may have arrived all the same. */
  discarded(chatId: string, messageId: string): void;
  /** The service has the message. */
  delivered(chatId: string, item: OutboxItem): void;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly signals: Pick<PageSignals, 'isOnline' | 'onReturn'>;
  readonly locks?: Pick<LockManager, 'request'>;
}

/** Sends the account's text messages. Unsent ones survive restarts and are sent when there is a connection. */
export class Outbox implements AccountPart {
  readonly state = createStore<OutboxState>(() => ({ items: [], outboxError: null }));
  private readonly queue: OutboxDeliveryQueue;
  private readonly discarding = new Map<string, Promise<CancelOutcome>>();
  private readonly cancelling: Queue = new Map();

  constructor(private readonly services: OutboxServices) {
    this.queue = new OutboxDeliveryQueue({
      userId: services.userId,
      runtime: services.runtime,
      send: (item, onChatCreated) => this.send(item, onChatCreated),
      changed: (items) => this.publish(items),
      stored: (item) => void services.releaseDraft(item).catch(() => {}),
      returnToDraft: services.returnToDraft,
      describe: userErrorMessage,
      isOnline: services.signals.isOnline,
      locks: services.locks,
    });
  }

  start(): () => void {
    const online = () => {
      this.queue.online().then(
        () => this.showError(null),
        (error) => {
          console.warn('[outbox] the stored queue can not be read', error);
          this.showError(
            'Не удалось открыть сохранённую очередь отправки. Повторите после восстановления доступа к устройству.',
          );
        },
      );
    };
    const timers = [setInterval(() => this.queue.wake(), WAKE_MS), setInterval(online, ONLINE_MS)];
    let retry: ReturnType<typeof setTimeout> | undefined;
    let retryMs = FIRST_RETRY_MS;
    const retrySoon = ({ items }: OutboxState) => {
      const unsent = items.filter(goesOutAlone);
      if (unsent.length === 0) retryMs = FIRST_RETRY_MS;
      if (retry || retryMs >= ONLINE_MS) return;
      if (!unsent.some(({ durable, state }) => durable && state === 'error')) return;
      retry = setTimeout(() => {
        retry = undefined;
        online();
      }, retryMs);
      retryMs *= 2;
    };
    const stops = [
      this.state.subscribe(retrySoon),
      this.services.signals.onReturn(online),
      beforeClosing(() => this.queue.storeLate()),
      beforeClosing(() => Promise.allSettled(this.discarding.values())),
      subscribeRealtime(this.services.realtime, { 'realtime:ready': online }),
      // Messages that waited for their chat's keys are sent as soon as the keys are there.
      this.services.modes.state.subscribe(({ chatCryptoModes }, { chatCryptoModes: before }) => {
        const isReady = ({ chatId = '', state }: QueuedItem) =>
          state === 'error' && before[chatId] !== chatCryptoModes[chatId];
        if (chatCryptoModes !== before && this.state.getState().items.some(isReady)) online();
      }),
    ];
    online();
    return () => {
      for (const timer of timers) clearInterval(timer);
      clearTimeout(retry);
      for (const stop of stops) stop();
      this.queue.stop();
    };
  }

  private showError(outboxError: string | null): void {
    if (this.state.getState().outboxError !== outboxError) this.state.setState({ outboxError });
  }

  /** The chat's messages; with `partnerId` also first messages to that person, sent before the chat existed. */
  itemsOf(chatId: string, partnerId?: string): readonly QueuedItem[] {
    const isFirst = (item: QueuedItem) => !item.chatId && !!partnerId && item.targetUserId === partnerId;
    return this.state.getState().items.filter((item) => item.chatId === chatId || isFirst(item));
  }

  private publish(items: readonly QueuedItem[]): void {
    const { items: shown } = this.state.getState();
    const isSame = items.length === shown.length && items.every((item, index) => item === shown[index]);
    if (!isSame) this.state.setState({ items });
  }

  /** Resolves once the message is safe on the device. */
  enqueue(item: OutboxItem): Promise<OutboxItem> {
    return this.queue.enqueue(item);
  }

  /** Tries at once what would be tried again in a while, also what other tabs have stored. */
  hurry(): Promise<void> {
    return this.queue.online();
  }

  retry(id: string): Promise<void> {
    return this.queue.retry(id);
  }

  /** The chat's history shows these messages of the user. */
  observeAccepted(chatId: string, messages: readonly SeenMessage[]): Promise<void> {
    return this.queue.observeAccepted(chatId, messages);
  }

  /** See `OutboxDeliveryQueue`: keeps messages delivered long ago from being shown below newer ones. */
  beginHistoryLoad(chatId: string): () => void {
    return this.queue.beginHistoryLoad(chatId);
  }

  private async send(item: QueuedItem, onChatCreated: (chatId: string) => Promise<void>): Promise<string> {
    const endActivity = beginCryptoActivity(this.services.userId);
    try {
      const chatId = item.chatId ?? (await this.createChat(item, onChatCreated));
      const mode = await this.services.modes.cryptoMode(chatId);
      const isPlain = mode === 'legacy_plain';
      if (mode === 'e2ee_enrolling') await this.services.protectedChats.resumeEnrollment(chatId, 'send');
      const messageId = await (isPlain ? this.sendPlain(chatId, item) : this.sendProtected(chatId, item));
      this.services.delivered(chatId, item);
      return messageId;
    } finally {
      endActivity();
    }
  }

  private async createChat(
    { id, targetUserId, text, contentFormat, messageData }: OutboxItem,
    onChatCreated: (chatId: string) => Promise<void>,
  ): Promise<string> {
    if (!targetUserId) throw new Error('Не удалось определить чат для отправки.');
    const { protectedChats, modes, notePartner } = this.services;
    const isWanted = () => this.queue.isWanted(id);
    const details = { messageId: id, contentFormat, messageData, isWanted };
    const created = async (chatId: string) => {
      notePartner(chatId, targetUserId);
      await onChatCreated(chatId);
    };
    try {
      const answer = await protectedChats.beginDirect(targetUserId, text, details);
      const { chatId, legacy } = answer;
      if (!legacy) await created(chatId);
      // Nobody has checked with whom it is.
      else if ((await modes.cryptoMode(chatId)) !== 'legacy_plain')
        throw new Error('SECURITY_E2EE_DOWNGRADE');
      else await onChatCreated(chatId);
      return chatId;
    } catch (error) {
      if (error instanceof DirectEnrollmentPending) await created(error.chatId);
      throw error;
    }
  }

  private async sendPlain(
    chatId: string,
    { id, text, contentFormat, draftVersion, messageData = {} }: OutboxItem,
  ): Promise<string> {
    const { messageId } = await this.services.chatsApi.sendMessage(chatId, text, {
      clientMessageId: id,
      contentFormat,
      linkPreviewDisabled: messageData.linkPreviewDisabled === true,
      draftVersion,
      mentions: messageData.mentions as Mention[] | undefined,
      replyToMessageId: messageData.reply?.messageId,
    });
    return messageId;
  }

  private async sendProtected(chatId: string, item: OutboxItem): Promise<string> {
    const { id: messageId, text, contentFormat, draftVersion, messageData, targetUserId: partnerId } = item;
    const isWanted = () => this.queue.isWanted(messageId);
    const details = { messageId, contentFormat, draftVersion, messageData, isWanted, partnerId };
    const send = (clientEventId?: string) =>
      this.services.protectedChats.send(chatId, text, { ...details, clientEventId });
    try {
      return await send(item.clientEventId);
    } catch (error) {
      // The user has retried a message that was given up.
      if (!isGivenUp(error) || !(await isWanted())) throw error;
      return send();
    }
  }

  /** The user deletes one unsent message; its text goes back to the draft. A first message may have no chat yet. */
  discard(knownChatId: string | undefined, id: string): Promise<CancelOutcome> {
    // It may take long, and whoever presses again wants the text back once.
    return shareRun(this.discarding, id, () => this.discardOnce(knownChatId, id));
  }

  private async discardOnce(knownChatId: string | undefined, id: string): Promise<CancelOutcome> {
    const { queue } = this;
    const { modes, protectedChats } = this.services;
    if (!(await queue.find(id))) return 'cancelled';
    // First, so that it isn't sent even if this window closes now.
    await queue.hold([id]);
    // Only the attempt that is under way knows whether there is one.
    if (!knownChatId) await queue.idle(id);
    const chatId = knownChatId ?? (await queue.find(id))?.chatId;
    const isProtected = !!chatId && (await modes.cryptoMode(chatId)) !== 'legacy_plain';
    if (!isProtected) await queue.idle(id);
    // What isn't encrypted yet never will be, however long the attempt still waits for the service.
    else if ((await protectedChats.cancelPending(chatId, id)) === 'accepted') await queue.accept(id);
    if (!(await queue.takeBack(id))) return 'accepted';
    if (chatId && !isProtected) this.services.discarded(chatId, id);
    return 'cancelled';
  }

  /** The account has lost the chat, perhaps by a slip that is soon put right: its texts wait there as a draft. */
  async removeChat(chatId: string): Promise<void> {
    await this.queue.refresh();
    const unsent = this.itemsOf(chatId).filter(({ state }) => state !== 'accepted');
    await this.queue.hold(unsent.map(({ id }) => id));
    for (const { id } of unsent) {
      await this.discard(chatId, id).catch((error) =>
        console.warn('[outbox] an unsent message of a lost chat waits there', error),
      );
    }
  }

  /** Cancels the unsent messages of a protected chat. Texts return to its draft. */
  cancelPending(chatId: string): Promise<CancelOutcome> {
    // Whoever presses again would mix up the texts that are still coming back.
    const work = runInOrder(this.cancelling, chatId, () => this.cancelAll(chatId), false);
    // Whoever has chosen the wrong chat may close the application right after.
    return work.finally(beforeClosing(() => work));
  }

  private async cancelAll(chatId: string): Promise<CancelOutcome> {
    const { queue } = this;
    const { protectedChats } = this.services;
    const unsent = await protectedChats.unsentMessages(chatId);
    await queue.refresh();
    // Also those that still wait for their turn, as files do.
    const waiting = this.itemsOf(chatId).filter(goesOutAlone);
    const messageIds = [...new Set([...unsent, ...waiting.map(({ id }) => id)])];
    // First, so that nothing is sent automatically even if this window closes now.
    await queue.hold(messageIds);
    const outcome = await protectedChats.cancelPending(chatId);
    if (messageIds.length === 0) return outcome;
    // One may have gone out before, though others were cancelled.
    const history = new Set((await protectedChats.localHistory(chatId)).map(({ messageId }) => messageId));
    for (const id of messageIds) await (history.has(id) ? queue.accept(id) : queue.takeBack(id));
    return messageIds.some((id) => history.has(id)) ? 'accepted' : 'cancelled';
  }
}
