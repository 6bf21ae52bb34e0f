import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import { groupRekeyWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload, HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import { runInOrder } from '../coordination';
import type { DeviceLink } from '../device-link';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
import { chatPath } from './chat-records';
import type { Commits } from './commits';
import { cancelledText, isStuck } from './conflicts';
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
 * can't go on there waits with its chat.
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
      // What was left over may have been this very message.
      if (payload.kind === 'message' && (await this.storedMessage(chatId, messageId))) return;
      await this.prepareSend(chatId, payload, messageId);
      await this.deliverPending(payload.clientEventId);
      await this.assertSent(chatId, payload);
    });
  }

  /** Its user may have taken it back meanwhile. */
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

  /** The event that the chat has on its way, wherever it waits. */
  async pendingSend(chatId: string): Promise<OfferedSend | null> {
    return (await this.link.store.pending_send({ chatId })).pending;
  }

  /** The chat's message that is to be encrypted again. */
  async deferredSend(chatId: string): Promise<HeldSend | null> {
    return (await this.link.store.deferred_send({ chatId })).deferred;
  }

  async isDeferred(chatId: string, messageId: string): Promise<boolean> {
    return (await this.deferredSend(chatId))?.messageId === messageId;
  }

  /** Whatever a killed application has left in the account's place waits with its chat from now on. */
  async makeRoom(): Promise<void> {
    await this.commits.makeRoom();
    if (await this.inPlace()) await this.serializeSend(() => this.makeRoomFor());
  }

  private async inPlace(): Promise<OfferedSend | null> {
    return (await this.link.store.pending_send()).pending;
  }

  private async makeRoomFor(chatId?: string): Promise<void> {
    const pending = await this.inPlace();
    if (pending && pending.chatId !== chatId) await this.setAside(pending);
  }

  private async setAside({ chatId, clientEventId }: OfferedSend): Promise<void> {
    await this.link.store.set_aside({ chatId, clientEventId });
  }

  /** Goes on with what the chat has on its way. */
  async retryPendingSend(chatId: string): Promise<void> {
    if ((await this.inPlace()) || (await this.isSetAside(chatId))) {
      await this.serializeSend(() => this.retryPendingSendUnlocked(chatId));
    }
  }

  /** While a message is encrypted again, `rebasing` makes its failure that of the caller. */
  async retryPendingSendUnlocked(chatId: string, rebasing = false): Promise<void> {
    await this.makeRoomFor(chatId);
    if (await this.isSetAside(chatId)) await this.commits.takeUp(chatId);
    await this.deliverPending(undefined, rebasing);
  }

  private async isSetAside(chatId: string): Promise<boolean> {
    const { chats } = await this.link.store.set_aside_chats();
    return chats.some((one) => one.chatId === chatId && one.hasEvent);
  }

  /** Giving up the caller's own event, which `ownEventId` names, is the caller's failure. */
  private async deliverPending(ownEventId?: string, rebasing = false): Promise<void> {
    const pending = await this.inPlace();
    if (!pending) return;
    const { chatId, clientEventId, messageId } = pending;
    try {
      if (chatId === this.groups.selfChatId) await this.selfDelivery.deliverSelfSend(pending);
      else await this.deliver(pending, rebasing);
    } catch (failure) {
      if (rebasing && failure instanceof TooLateError) throw failure;
      if (await this.storedMessage(chatId, messageId)) return;
      const error = (await this.isTakenBack(pending, failure)) ? new Error(cancelledText) : failure;
      if ((await this.giveUp(pending, error)) === 'accepted') return;
      if (ownEventId === clientEventId || rebasing) throw error;
    }
  }

  /** A cancellation doesn't wait for its turn: the store then knows nothing of the message whose delivery goes on. */
  private async isTakenBack({ chatId, messageId }: OfferedSend, failure: unknown): Promise<boolean> {
    if (chatId === this.groups.selfChatId) return false;
    if (apiFailureStatus(failure) || isCryptoNetworkError(failure)) return false;
    const pending = await this.pendingSend(chatId);
    return pending?.messageId !== messageId && !(await this.isDeferred(chatId, messageId));
  }

  /** Fails with the reason when that may pass: the event then waits with its chat. */
  private async giveUp(pending: OfferedSend, reason: unknown): Promise<'accepted' | 'cancelled'> {
    const deferred = await this.deferredSend(pending.chatId);
    const send = deferred?.messageId === pending.messageId ? deferred : pending;
    let failure = reason;
    if (isRefused(reason) || isStuck(reason)) {
      try {
        return await this.withdraw(send);
      } catch (error) {
        failure = error;
      }
    }
    if (await this.groups.isChatLost(pending.chatId, failure)) {
      await this.cancel(send);
      return 'cancelled';
    }
    await this.setAside(pending);
    throw isCryptoNetworkError(failure) ? failure : reason;
  }

  /** Cancelled on the service first, an event can't be taken late; one that the service has already counts as sent. */
  async withdraw(send: Withdrawal): Promise<'accepted' | 'cancelled'> {
    if (await this.hasArrived(send)) return 'accepted';
    await this.cancel(send);
    return 'cancelled';
  }

  /** If the service doesn't have the event yet, it will never take it. */
  private async hasArrived(send: Withdrawal): Promise<boolean> {
    const { chatId, messageId, clientEventId, attachmentObjectIds: objectIds = [] } = send;
    const body = { clientEventId, objectIds };
    const answer = await this.link.request<CancelAnswer>('POST', `${chatPath(chatId)}/cancel`, body, true);
    if (answer.status !== 'accepted') return false;
    const [pending, deferred, inPlace] = await Promise.all([
      this.pendingSend(chatId),
      this.deferredSend(chatId),
      this.inPlace(),
    ]);
    const isPending = pending?.clientEventId === clientEventId && pending.bytes === answer.bytes;
    const isFromBefore = deferred?.clientEventId === clientEventId && deferred.mayHaveArrived;
    if (isFromBefore || (isPending && inPlace?.clientEventId === clientEventId)) {
      await this.posting.acknowledge(send, answer);
    } else if (isPending) {
      await this.retryPendingSend(chatId);
    }
    if (!(await this.storedMessage(chatId, messageId))) throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    return true;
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

  /**
   * Encrypts the message again. Outside of a send this waits in the queue as a whole: if it had prepared the message
   * before, a send that is catching up could read nothing meanwhile.
   */
  resendDeferred({ chatId, messageId }: HeldSend, rebasing: boolean): Promise<void> {
    const step = async () => {
      const deferred = await this.deferredSend(chatId);
      if (deferred?.messageId !== messageId) return;
      if (deferred.mayHaveArrived && (await this.hasArrived(deferred))) return;
      await this.makeRoomFor(chatId);
      const event = { chatId, clientEventId: crypto.randomUUID(), ...(await this.nextPosition(chatId)) };
      try {
        await this.link.store.prepare_deferred_send(event);
      } catch (error) {
        // The user may have cancelled it.
        if (await this.isDeferred(chatId, messageId)) throw error;
      }
      await this.deliverPending(undefined, rebasing);
    };
    return rebasing ? step() : this.serializeSend(step);
  }

  /** Takes the message back if it is to be encrypted again, and returns whether it was. */
  takeBackDeferred(chatId: string, messageId: string): Promise<boolean> {
    return this.serializeSend(async () => {
      const deferred = await this.deferredSend(chatId);
      if (deferred?.messageId !== messageId) return false;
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
