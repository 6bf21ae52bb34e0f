import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import { groupRekeyWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload, HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import type { GiveWay, Turn } from '../coordination';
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

const REFUSED_STATUSES = new Set([400, 403, 413]);

/**
 * Encrypts events and brings them to the service, each exactly once. The account has one place for what is on its way: what
 * can't go on there waits with its chat.
 */
export class Delivery {
  /** By chat: a message that is encrypted again goes out in the turn of its first try. */
  private readonly turns = new Map<string, Turn>();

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
    return this.inTurn(chatId, async (turn) => {
      await this.retryPendingSendUnlocked(chatId, turn);
      // What was left over may have been this very message.
      if (payload.kind === 'message' && (await this.storedMessage(chatId, messageId))) return;
      await this.prepareSend(chatId, payload, messageId);
      await this.deliverPending(turn, payload.clientEventId);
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

  private inTurn<T>(chatId: string, step: (turn: Turn) => Promise<T>): Promise<T> {
    const { sends } = this.link.coordination;
    const follow = (turn: Turn) => {
      this.turns.set(chatId, turn);
      return step(turn).finally(() => this.turns.delete(chatId));
    };
    return this.link.inTurn(sends, chatId, follow, 'send');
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
    const { selfChatId } = this.groups;
    await this.commits.deliverPendingCommit(selfChatId).catch(() => {});
    await this.retryPendingSend(selfChatId).catch(() => {});
  }

  private async inPlace(): Promise<OfferedSend | null> {
    return (await this.link.store.pending_send()).pending;
  }

  private async makeRoomFor(chatId: string): Promise<void> {
    const pending = await this.inPlace();
    if (pending && pending.chatId !== chatId) await this.setAside(pending);
  }

  private async setAside({ chatId, clientEventId }: OfferedSend): Promise<void> {
    await this.link.store.set_aside({ chatId, clientEventId });
  }

  /** Goes on with what the chat has on its way. */
  async retryPendingSend(chatId: string): Promise<void> {
    if ((await this.inPlace()) || (await this.pendingSend(chatId))) {
      await this.inTurn(chatId, (turn) => this.retryPendingSendUnlocked(chatId, turn));
    }
  }

  /** Without a turn of its own this is part of a send, whose message is being encrypted again. */
  async retryPendingSendUnlocked(chatId: string, turn?: Turn): Promise<void> {
    await this.makeRoomFor(chatId);
    if (!(await this.pendingSend(chatId))) return;
    if (!(await this.inPlace())) await this.commits.takeUp(chatId);
    await this.deliverPending(turn);
  }

  /** Giving up the caller's own event, which `ownEventId` names, is the caller's failure. So is all of one without a turn. */
  private async deliverPending(turn?: Turn, ownEventId?: string): Promise<void> {
    const pending = await this.inPlace();
    if (!pending) return;
    const { chatId, clientEventId, messageId } = pending;
    const leave = () => this.setAside(pending);
    const held = turn ?? this.turns.get(chatId);
    const giveWay: GiveWay = (work) => (held ? held.giveWay(work, leave, () => this.comeBack(chatId)) : work);
    if (chatId === this.groups.selfChatId) {
      return this.selfDelivery.deliverSelfSend(pending, giveWay).catch(async (error) => {
        await this.setAside(pending);
        throw error;
      });
    }
    try {
      await this.deliver(pending, giveWay, !turn);
    } catch (failure) {
      if (!turn && failure instanceof TooLateError) throw failure;
      if (await this.storedMessage(chatId, messageId)) return;
      const error = (await this.isTakenBack(pending, failure)) ? new Error(cancelledText) : failure;
      if ((await this.giveUp(pending, error)) === 'accepted') return;
      if (ownEventId === clientEventId || !turn) throw error;
    }
  }

  private async comeBack(chatId: string): Promise<void> {
    await this.makeRoomFor(chatId);
    await this.commits.takeUp(chatId);
  }

  /** A cancellation doesn't wait for its turn: the store then knows nothing of the message whose delivery goes on. */
  private async isTakenBack({ chatId, messageId }: OfferedSend, failure: unknown): Promise<boolean> {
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
    const outcome = await this.cancelAtService(send);
    if (outcome === 'cancelled') await this.cancel(send);
    return outcome;
  }

  /** If the service doesn't have the event yet, it will never take it. */
  private async cancelAtService(send: Withdrawal): Promise<'accepted' | 'cancelled'> {
    const { chatId, messageId, clientEventId, attachmentObjectIds: objectIds = [] } = send;
    const body = { clientEventId, objectIds };
    const answer = await this.link.request<CancelAnswer>('POST', `${chatPath(chatId)}/cancel`, body, true);
    if (answer.status !== 'accepted') return 'cancelled';
    const isThis = (one: OfferedSend | null) =>
      one?.clientEventId === clientEventId && one.bytes === answer.bytes;
    const deferred = await this.deferredSend(chatId);
    const isFromBefore = deferred?.clientEventId === clientEventId && deferred.mayHaveArrived;
    if (isFromBefore || isThis(await this.inPlace())) {
      await this.posting.acknowledge(send, answer);
    } else if (!isThis(await this.pendingSend(chatId)) && !(await this.storedMessage(chatId, messageId))) {
      throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    }
    return 'accepted';
  }

  /** When the chat has moved on, the message is encrypted again after catching up, and sent under a new event id. */
  private async deliver(pending: OfferedSend, giveWay: GiveWay, isInSend: boolean): Promise<void> {
    const { chatId, messageId, clientEventId, payload } = pending;
    try {
      await this.posting.acknowledge(pending, await giveWay(this.posting.post(pending, isInSend)));
    } catch (error) {
      if (!(error instanceof TooLateError)) throw error;
      await this.link.store.abort_send({ chatId, clientEventId });
      // The caller that encrypts it again tries again itself.
      if (isInSend) throw error;
      await this.posting.catchUpAndResend(pending, error);
      if (await this.isDeferred(chatId, messageId)) throw new Error(groupRekeyWaiting);
      await this.assertSent(chatId, payload);
    }
  }

  /**
   * Encrypts the message again. Outside of a send this waits in the queue as a whole: if it had prepared the message
   * before, a send that is catching up could read nothing meanwhile.
   */
  resendDeferred({ chatId, messageId }: HeldSend, isInSend: boolean): Promise<void> {
    const step = async (turn?: Turn) => {
      if (!(await this.unsentDeferred(chatId, messageId))) return;
      await this.makeRoomFor(chatId);
      const event = { chatId, clientEventId: crypto.randomUUID(), ...(await this.nextPosition(chatId)) };
      try {
        await this.link.store.prepare_deferred_send(event);
      } catch (error) {
        // The user may have cancelled it.
        if (await this.isDeferred(chatId, messageId)) throw error;
      }
      await this.deliverPending(turn);
    };
    return isInSend ? step() : this.inTurn(chatId, step);
  }

  /** Takes the message back if it is to be encrypted again, and returns whether it was. */
  takeBackDeferred(chatId: string, messageId: string): Promise<boolean> {
    return this.inTurn(chatId, async () => {
      const deferred = await this.unsentDeferred(chatId, messageId);
      if (deferred) await this.cancel(deferred);
      return deferred !== null;
    });
  }

  /** The message if it is to be encrypted again, and the service will never take the event that it had before. */
  private async unsentDeferred(chatId: string, messageId: string): Promise<HeldSend | null> {
    const deferred = await this.deferredSend(chatId);
    if (deferred?.messageId !== messageId) return null;
    const isSent = deferred.mayHaveArrived && (await this.cancelAtService(deferred)) === 'accepted';
    return isSent ? null : deferred;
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
