import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import { ChatWaitingError, groupRekeyWaiting } from '@nadri/shared/e2ee/enrollment-error';
import type { ApplicationPayload, HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import { chatPath } from '../chat-records';
import type { DeviceLink } from '../device-link';
import type { Turn } from '../queues';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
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

/** A new session or version may still bring the event to the service. */
const PASSING_STATUSES = new Set([401, 409, 426]);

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
   * would itself wait for that one's end. `isWanted` says whether the user still wants to send it.
   */
  prepareAndDeliver(
    chatId: string,
    payload: ApplicationPayload,
    messageId = payload.messageId,
    isWanted = async () => true,
  ): Promise<void> {
    return this.inTurn(chatId, async (turn) => {
      await this.retryInTurn(chatId, turn);
      // What was left over may have been this very message.
      if (payload.kind === 'message' && (await this.storedMessage(chatId, messageId))) return;
      const { clientEventId } = payload;
      await this.prepareSend(chatId, payload, messageId, isWanted);
      if (!(await isWanted())) {
        await this.cancel({ chatId, clientEventId });
        throw new Error(cancelledText);
      }
      await this.deliverPending(turn, clientEventId);
      await this.assertSent(chatId, payload);
    });
  }

  /** Its user may have taken it back meanwhile. */
  private async assertSent(chatId: string, { kind, messageId }: ApplicationPayload): Promise<void> {
    if (kind === 'message' && !(await this.storedMessage(chatId, messageId))) throw new Error(cancelledText);
  }

  /** At this device's own place in the group: if the chat has moved on, the service refuses the event and it is sent again. */
  private async prepareSend(
    chatId: string,
    payload: ApplicationPayload,
    messageId: string,
    isWanted: () => Promise<boolean>,
  ): Promise<void> {
    const { clientEventId } = payload;
    const position = await this.nextPosition(chatId);
    if (!(await isWanted())) throw new Error(cancelledText);
    try {
      await this.link.store.prepare_send({ chatId, clientEventId, ...position, payload, messageId });
    } catch (error) {
      // The position was that after a change of the group which has been taken back since.
      if ((await this.nextPosition(chatId)).expectedEpoch === position.expectedEpoch) throw error;
      await this.prepareSend(chatId, payload, messageId, isWanted);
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
    return this.link.inTurn(this.link.coordination.sends, chatId, step, 'send');
  }

  /** The event that the chat has on its way, wherever it waits. */
  async pendingSend(chatId: string): Promise<OfferedSend | null> {
    return (await this.link.store.pending_send({ chatId })).pending;
  }

  /** The chat's message that others were faster than: it is to be encrypted again. */
  async overtakenSend(chatId: string): Promise<HeldSend | null> {
    return (await this.link.store.deferred_send({ chatId })).deferred;
  }

  async isOvertaken(chatId: string, messageId: string): Promise<boolean> {
    return (await this.overtakenSend(chatId))?.messageId === messageId;
  }

  /** Whatever a killed application has left in the account's place waits with its chat from now on. */
  async makeRoom(): Promise<void> {
    const { selfChatId } = this.groups;
    await this.commits.deliverPendingCommit(selfChatId).catch(() => {});
    await this.retryPendingSend(selfChatId).catch(() => {});
  }

  /** The event in the account's one place. */
  private async underWay(): Promise<OfferedSend | null> {
    return (await this.link.store.pending_send()).pending;
  }

  private async makeRoomFor(chatId: string): Promise<void> {
    const pending = await this.underWay();
    if (pending && pending.chatId !== chatId) await this.setAside(pending);
  }

  private async setAside({ chatId, clientEventId }: OfferedSend): Promise<void> {
    await this.link.store.set_aside({ chatId, clientEventId });
  }

  /** Goes on with what the chat has on its way. */
  async retryPendingSend(chatId: string): Promise<void> {
    if (!(await this.underWay()) && !(await this.pendingSend(chatId))) return;
    await this.inTurn(chatId, (turn) => this.retryInTurn(chatId, turn));
  }

  private async retryInTurn(chatId: string, turn: Turn): Promise<void> {
    await this.makeRoomFor(chatId);
    if (!(await this.pendingSend(chatId))) return;
    if (!(await this.underWay())) await this.commits.takeUp(chatId);
    await this.deliverPending(turn);
  }

  /**
   * When the chat has moved on, the message is encrypted again after catching up, and sent under a new event id. Giving up
   * the caller's own event, which `ownEventId` names, is the caller's failure.
   */
  private async deliverPending(turn: Turn, ownEventId?: string): Promise<void> {
    const pending = await this.underWay();
    if (!pending) return;
    const { chatId, clientEventId, messageId, payload } = pending;
    // Who may read what was left over is asked again.
    if (clientEventId !== ownEventId) this.link.forgetAnswers();
    if (chatId === this.groups.selfChatId) {
      const giveWay = <T>(work: Promise<T>) => this.giveWay(turn, pending, work);
      return this.selfDelivery.deliverSelfSend(pending, giveWay).catch(async (error) => {
        await this.setAside(pending);
        throw error;
      });
    }
    try {
      const refusal = await this.post(pending, turn, false);
      if (!refusal) return;
      await this.posting.catchUpAndResend(pending, refusal, turn);
      if (await this.isOvertaken(chatId, messageId)) throw new ChatWaitingError(groupRekeyWaiting);
      // Another tab may have encrypted it again meanwhile.
      if ((await this.pendingSend(chatId))?.messageId === messageId) await this.retryInTurn(chatId, turn);
      await this.assertSent(chatId, payload);
    } catch (failure) {
      const error = await this.settleFailure(pending, failure);
      if (error && ownEventId === clientEventId) throw error;
    }
  }

  /** Returns what has overtaken the event, if the service has not taken it. Its message is then to be encrypted again. */
  private async post(pending: OfferedSend, turn: Turn, isRepeated: boolean): Promise<TooLateError | null> {
    const { chatId, clientEventId } = pending;
    try {
      const place = await this.giveWay(turn, pending, this.posting.post(pending, isRepeated));
      await this.posting.acknowledge(pending, place);
      return null;
    } catch (error) {
      if (!(error instanceof TooLateError)) throw error;
      await this.link.store.abort_send({ chatId, clientEventId });
      return error;
    }
  }

  private giveWay<T>(turn: Turn, pending: OfferedSend, work: Promise<T>): Promise<T> {
    const { chatId } = pending;
    const comeBack = async () => {
      await this.makeRoomFor(chatId);
      await this.commits.takeUp(chatId);
    };
    return turn.giveWay(work, () => this.setAside(pending), comeBack);
  }

  /** Returns why the event was given up; null when the service has it after all. */
  private async settleFailure(pending: OfferedSend, failure: unknown): Promise<unknown> {
    if (await this.storedMessage(pending.chatId, pending.messageId)) return null;
    const error = (await this.isTakenBack(pending, failure)) ? new Error(cancelledText) : failure;
    return (await this.giveUp(pending, error)) === 'accepted' ? null : error;
  }

  /** A cancellation doesn't wait for its turn: the store then knows nothing of the message whose delivery goes on. */
  private async isTakenBack({ chatId, messageId }: OfferedSend, failure: unknown): Promise<boolean> {
    if (apiFailureStatus(failure) || isCryptoNetworkError(failure)) return false;
    const pending = await this.pendingSend(chatId);
    return pending?.messageId !== messageId && !(await this.isOvertaken(chatId, messageId));
  }

  /** Fails with the reason when that may pass: the event then waits with its chat. */
  private async giveUp(pending: OfferedSend, reason: unknown): Promise<'accepted' | 'cancelled'> {
    const overtaken = await this.overtakenSend(pending.chatId);
    const send = overtaken?.messageId === pending.messageId ? overtaken : pending;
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
    const answer = await this.link.signedRequest<CancelAnswer>('POST', `${chatPath(chatId)}/cancel`, body);
    if (answer.status !== 'accepted') return 'cancelled';
    const isThis = (one: OfferedSend | null) =>
      one?.clientEventId === clientEventId && one.bytes === answer.bytes;
    const overtaken = await this.overtakenSend(chatId);
    const isFromBefore = overtaken?.clientEventId === clientEventId && overtaken.mayHaveArrived;
    if (isFromBefore || isThis(await this.underWay())) {
      await this.posting.acknowledge(send, answer);
      return 'accepted';
    }
    const pending = await this.pendingSend(chatId);
    const isKnown =
      isThis(pending) ||
      (await this.storedMessage(chatId, messageId)) ||
      (pending?.clientEventId !== clientEventId && (await this.hasReceipt(send, answer)));
    if (!isKnown) throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    return 'accepted';
  }

  /** Nothing else is left in the store of a change that has just gone out. */
  private hasReceipt(send: Withdrawal, answer: CancelAnswer): Promise<boolean> {
    return this.posting.acknowledge(send, answer).then(
      () => true,
      () => false,
    );
  }

  /**
   * Encrypts the message again and sends it. This waits in the queue as a whole: if the message were encrypted before, a send
   * that is catching up could read nothing meanwhile.
   */
  resend(message: HeldSend): Promise<void> {
    return this.inTurn(message.chatId, async (turn) => {
      if (await this.encryptAgain(message)) await this.deliverPending(turn);
    });
  }

  /** In the turn of the send that was overtaken, which tries again itself. */
  async resendInTurn(message: HeldSend, turn: Turn): Promise<void> {
    const pending = (await this.encryptAgain(message)) && (await this.underWay());
    if (!pending) return;
    const refusal = await this.post(pending, turn, true).catch((error) => this.settleFailure(pending, error));
    if (refusal) throw refusal;
  }

  /** False when there is nothing to send any more. */
  private async encryptAgain({ chatId, messageId }: HeldSend): Promise<boolean> {
    if (!(await this.unsentOvertaken(chatId, messageId))) return false;
    await this.makeRoomFor(chatId);
    const event = { chatId, clientEventId: crypto.randomUUID(), ...(await this.nextPosition(chatId)) };
    try {
      await this.link.store.prepare_deferred_send(event);
    } catch (error) {
      // The user may have cancelled it.
      if (await this.isOvertaken(chatId, messageId)) throw error;
    }
    return true;
  }

  /** Takes the message back if it is to be encrypted again, and returns whether it was. */
  takeBackOvertaken(chatId: string, messageId: string): Promise<boolean> {
    return this.inTurn(chatId, async () => {
      const overtaken = await this.unsentOvertaken(chatId, messageId);
      if (overtaken) await this.cancel(overtaken);
      return overtaken !== null;
    });
  }

  /** The message if it is to be encrypted again, and the service will never take the event that it had before. */
  private async unsentOvertaken(chatId: string, messageId: string): Promise<HeldSend | null> {
    const overtaken = await this.overtakenSend(chatId);
    if (overtaken?.messageId !== messageId) return null;
    const isSent = overtaken.mayHaveArrived && (await this.cancelAtService(overtaken)) === 'accepted';
    return isSent ? null : overtaken;
  }

  private async cancel({ chatId, clientEventId }: Pick<HeldSend, 'chatId' | 'clientEventId'>): Promise<void> {
    await this.link.store.cancel_local_send({ chatId, clientEventId });
  }
}

/** The service will never take the event, for want of a right for example, or the user has stopped it. */
function isRefused(error: unknown): boolean {
  if (errorText(error) === cancelledText) return true;
  const failure = sendHttpFailure(error);
  return (
    failure?.operation === 'EVENTS' && !isCryptoNetworkError(error) && !PASSING_STATUSES.has(failure.status)
  );
}
