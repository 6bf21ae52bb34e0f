import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import { groupRekeyWaiting, isGroupChangeRefused } from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload, HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import { runInOrder } from '../coordination';
import type { DeviceLink } from '../device-link';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
import { chatPath } from './chat-records';
import type { Commits } from './commits';
import { cancelledText, isIdentityChanged } from './conflicts';
import type { Groups } from './groups';
import { type Posting, TooLateError } from './posting';
import type { SelfDelivery } from './self-delivery';

type Withdrawal = Pick<OfferedSend, 'chatId' | 'messageId' | 'clientEventId'> &
  Partial<Pick<OfferedSend, 'attachmentObjectIds'>>;

interface CancelAnswer {
  status: string;
  bytes?: string;
  sequence: number;
  createdAt: string;
}

const REFUSED_STATUSES = new Set([400, 403]);

/**
 * Encrypts events and brings them to the service, each exactly once. The account has one place for what is on its way: what
 * can't go on there is set aside as soon as another chat needs it.
 */
export class Delivery {
  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly commits: Commits,
    private readonly selfDelivery: SelfDelivery,
    private readonly posting: Posting,
  ) {}

  /**
   * As one turn in the queue: what was prepared outside of it would keep the send whose turn it is from preparing, and
   * would itself wait for that one's end.
   */
  prepareAndDeliver(
    chatId: string,
    payload: ApplicationPayload,
    messageId = payload.messageId,
  ): Promise<void> {
    return this.serializeSend(async () => {
      await this.retryPendingSendUnlocked(chatId);
      await this.takeUpUnlocked(chatId, false);
      // What was left over may have been this very message.
      if (payload.kind === 'message' && (await this.storedMessage(chatId, messageId))) return;
      await this.prepareSend(chatId, payload, messageId);
      await this.retryPendingSendUnlocked(chatId, payload.clientEventId);
      await this.assertSent(chatId, payload);
    });
  }

  /** Its user may have taken it back meanwhile, or the account has just lost the chat. */
  private async assertSent(chatId: string, { kind, messageId }: ApplicationPayload): Promise<void> {
    if (kind === 'message' && !(await this.storedMessage(chatId, messageId))) throw new Error(cancelledText);
  }

  /** At this device's own place in the group: if the chat has moved on, the service refuses the event and it is sent again. */
  private async prepareSend(chatId: string, payload: ApplicationPayload, messageId: string): Promise<void> {
    const { clientEventId } = payload;
    const position = await this.nextPosition(chatId);
    try {
      await this.link.store.prepare_send({ chatId, clientEventId, ...position, payload, messageId });
    } catch (error) {
      // The position was that after a change of the group which has been taken back since.
      if ((await this.nextPosition(chatId)).expectedEpoch === position.expectedEpoch) throw error;
      await this.prepareSend(chatId, payload, messageId);
    }
  }

  private async nextPosition(chatId: string) {
    const { sequence, epoch } = await this.groups.localCheckpoint(chatId);
    return { expectedSequence: sequence, expectedEpoch: epoch };
  }

  async storedMessage(chatId: string, messageId: string): Promise<HistoryMessage | undefined> {
    const { messages } = await this.link.store.get_history({
      chatId,
      messageId,
    });
    return messages.find((message) => message.messageId === messageId);
  }

  /** One send of the account at a time, in a browser also across its tabs. */
  private serializeSend<T>(step: () => Promise<T>): Promise<T> {
    return runInOrder(this.link.coordination.sends, this.link.userId, () => this.link.inOneTab('send', step));
  }

  async pendingSend(): Promise<OfferedSend | null> {
    return (await this.link.store.pending_send()).pending;
  }

  /** Only that of the given chat: what another one has left over is set aside. */
  async retryPendingSend(chatId: string): Promise<string | null> {
    if (!(await this.pendingSend()) && !(await this.deferredSend())) return null;
    return this.serializeSend(() => this.retryPendingSendUnlocked(chatId));
  }

  /** Goes on with what was set aside in the chat. */
  async takeUp(chatId: string, rebasing: boolean): Promise<void> {
    if (rebasing) await this.takeUpUnlocked(chatId, true);
    else if (await this.isSetAside(chatId)) {
      await this.serializeSend(() => this.takeUpUnlocked(chatId, false));
    }
  }

  /** Delivers it in the same turn: in between, another chat could set it aside again. */
  private async takeUpUnlocked(chatId: string, rebasing: boolean): Promise<void> {
    if (!(await this.isSetAside(chatId))) return;
    await this.retryPendingSendUnlocked(chatId, undefined, rebasing);
    if (await this.commits.takeUp(chatId)) {
      await this.retryPendingSendUnlocked(chatId, undefined, rebasing);
    }
  }

  private async isSetAside(chatId: string): Promise<boolean> {
    const { chats } = await this.link.store.set_aside_chats();
    return chats.some((one) => one.chatId === chatId && one.hasEvent);
  }

  /** For a step that takes back what is unsent in the chat: it finds also what was set aside there. */
  async takingBack<T>(chatId: string, step: () => Promise<T>): Promise<T> {
    if (!(await this.isSetAside(chatId))) return step();
    return this.serializeSend(async () => {
      await this.putBack(chatId);
      return step();
    });
  }

  /** Without delivering a message. */
  private async putBack(chatId: string): Promise<void> {
    if (!(await this.isSetAside(chatId)) || (await this.pendingSend())?.chatId === chatId) return;
    await this.retryPendingSendUnlocked(chatId);
    await this.commits.takeUp(chatId).catch(async (error) => {
      // A commit that can't be delivered now is no reason to keep a message.
      if (await this.isSetAside(chatId)) throw error;
    });
  }

  /** A message that is to be encrypted again: to the send that is just doing so, it would seem taken back. */
  async setAsideDeferred(deferred: HeldSend, askingChatId: string, rebasing = false): Promise<boolean> {
    if (deferred.chatId === askingChatId) return false;
    const step = () => this.groups.setAside(deferred, askingChatId);
    return rebasing ? step() : this.serializeSend(step);
  }

  /**
   * `ownEventId` names the caller's own event: giving it up is then the caller's failure. So it is when `rebasing`, while a
   * message is encrypted again: what is delivered then is that message.
   */
  async retryPendingSendUnlocked(
    askingChatId: string,
    ownEventId?: string,
    rebasing = false,
  ): Promise<string | null> {
    const pending = await this.pendingSend();
    if (!pending) {
      await this.giveUpLostDeferred();
      return null;
    }
    const { chatId, clientEventId, messageId } = pending;
    if (chatId === this.groups.selfChatId) return this.selfDelivery.deliverSelfSend(pending);
    if (await this.groups.setAside(pending, askingChatId)) return null;
    try {
      await this.deliver(pending, rebasing);
      return messageId;
    } catch (failure) {
      if (await this.storedMessage(chatId, messageId)) return messageId;
      const error = (await this.isTakenBack(pending, failure)) ? new Error(cancelledText) : failure;
      if ((await this.giveUp(pending, error)) === 'accepted') return messageId;
      await this.giveUpLostDeferred();
      if (ownEventId === clientEventId || rebasing) throw error;
      return null;
    }
  }

  /** A cancellation doesn't wait for its turn: the store then knows nothing of the message whose delivery goes on. */
  private async isTakenBack({ chatId, messageId }: OfferedSend, failure: unknown): Promise<boolean> {
    if (apiFailureStatus(failure) || isCryptoNetworkError(failure)) return false;
    const pending = await this.pendingSend();
    return pending?.messageId !== messageId && !(await this.isDeferred(chatId, messageId));
  }

  /** What can't be delivered would hold up every chat of the account. Fails with the reason when that may pass. */
  private async giveUp(pending: OfferedSend, reason: unknown): Promise<'accepted' | 'cancelled'> {
    if (isGroupChangeRefused(reason)) {
      await this.cancel(await this.presentForm(pending));
      return 'cancelled';
    }
    let failure = reason;
    if (isRefused(reason) || isIdentityChanged(reason)) {
      try {
        return await this.withdraw(await this.presentForm(pending));
      } catch (error) {
        failure = error;
      }
    }
    if (await this.groups.isChatLost(pending.chatId, failure)) {
      await this.cancel(pending);
      return 'cancelled';
    }
    throw isCryptoNetworkError(failure) ? failure : reason;
  }

  /** The message may have been set aside since, to be encrypted again. */
  private async presentForm(pending: OfferedSend): Promise<OfferedSend | HeldSend> {
    const deferred = await this.deferredSend();
    return deferred?.messageId === pending.messageId ? deferred : pending;
  }

  /** Cancelled on the service first, an event can't be taken late; one that the service has already counts as sent. */
  async withdraw({ chatId, messageId, clientEventId, attachmentObjectIds: objectIds = [] }: Withdrawal) {
    const body = { clientEventId, objectIds };
    const answer = await this.link.request<CancelAnswer>('POST', `${chatPath(chatId)}/cancel`, body, true);
    if (answer.status !== 'accepted') {
      await this.cancel({ chatId, clientEventId });
      return 'cancelled';
    }
    const pending = await this.pendingSend();
    if (pending?.clientEventId === clientEventId && pending.bytes === answer.bytes) {
      await this.posting.acknowledge(pending, answer);
    } else if (!(await this.storedMessage(chatId, messageId))) {
      throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    }
    return 'accepted';
  }

  /** When the chat has moved on, the message is encrypted again after catching up, and sent under a new event id. */
  private async deliver(pending: OfferedSend, rebasing: boolean): Promise<void> {
    const { chatId, messageId, clientEventId, payload } = pending;
    try {
      await this.posting.post(pending, rebasing);
    } catch (error) {
      if (!(error instanceof TooLateError)) throw error;
      await this.link.store.abort_send({ chatId, clientEventId });
      // The caller that encrypts it again tries again itself.
      if (rebasing) throw error;
      await this.posting.catchUpAndResend(pending, error);
      if (await this.isDeferred(chatId, messageId)) throw new Error(groupRekeyWaiting);
      await this.assertSent(chatId, payload);
    }
  }

  async isDeferred(chatId: string, messageId: string): Promise<boolean> {
    const deferred = await this.deferredSend();
    return deferred?.chatId === chatId && deferred.messageId === messageId;
  }

  async deferredSend(): Promise<HeldSend | null> {
    return (await this.link.store.deferred_send()).deferred;
  }

  /**
   * Encrypts the message again that was set aside. Outside of a send this waits in the queue as a whole: if it had
   * prepared the message before, a send that is catching up could read nothing meanwhile.
   */
  resendDeferred({ chatId, messageId }: HeldSend, rebasing: boolean): Promise<void> {
    const step = async () => {
      if (!(await this.isDeferred(chatId, messageId))) return;
      const event = { chatId, clientEventId: crypto.randomUUID(), ...(await this.nextPosition(chatId)) };
      try {
        await this.link.store.prepare_deferred_send(event);
      } catch (error) {
        // The user may have cancelled it.
        if (await this.isDeferred(chatId, messageId)) throw error;
      }
      await this.retryPendingSendUnlocked(chatId, undefined, rebasing);
    };
    return rebasing ? step() : this.serializeSend(step);
  }

  /** Only its own chat takes it up again: when that is lost, it would hold up all others permanently. */
  private async giveUpLostDeferred(): Promise<void> {
    const deferred = await this.deferredSend();
    if (deferred && (await this.groups.hasLostChat(deferred.chatId))) await this.cancel(deferred);
  }

  /** Takes the message back if it was set aside, and returns whether it was: while it waits, this device can't change the group itself. */
  takeBackDeferred(chatId: string, messageId: string): Promise<boolean> {
    return this.serializeSend(async () => {
      await this.putBack(chatId);
      const deferred = await this.deferredSend();
      if (deferred?.chatId !== chatId || deferred.messageId !== messageId) return false;
      await this.cancel(deferred);
      return true;
    });
  }

  private async cancel({ chatId, clientEventId }: Pick<HeldSend, 'chatId' | 'clientEventId'>): Promise<void> {
    await this.link.store.cancel_local_send({ chatId, clientEventId });
  }
}

/** The service will never take the event, for want of a right for example, or the user has stopped it. */
function isRefused(error: unknown): boolean {
  const failure = sendHttpFailure(error);
  return (
    errorText(error) === cancelledText ||
    (failure?.operation === 'EVENTS' && REFUSED_STATUSES.has(failure.status))
  );
}
