import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import {
  createDeferredEnvelopes,
  type DeferredEnvelope,
  deferredEventDigest,
} from '@nadri/shared/e2ee/deferred-history';
import { b64 } from '@nadri/shared/e2ee/encoding';
import { groupRekeyWaiting, isGroupChangeRefused } from '@nadri/shared/e2ee/enrollment-error';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import type { ApplicationPayload, HistoryMessage } from '@nadri/shared/e2ee/history-types';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import { runInOrder } from '../coordination';
import type { DeviceLink } from '../device-link';
import { apiFailureStatus, errorText, isCryptoNetworkError } from '../transport-errors';
import { activeDevices, type ChatCryptoState, type CryptoEvent, chatPath } from './chat-records';
import type { Commits } from './commits';
import {
  assertEventNotRefused,
  cancelledText,
  GroupMovedError,
  isConflict,
  isIdentityChanged,
  MAX_CONFLICTS,
  pauseAfterConflict,
} from './conflicts';
import type { GroupPolicy } from './group-policy';
import type { Groups } from './groups';
import type { Rosters } from './rosters';
import type { SelfDelivery } from './self-delivery';

type Withdrawal = Pick<OfferedSend, 'chatId' | 'messageId' | 'clientEventId'> &
  Partial<Pick<OfferedSend, 'attachmentObjectIds'>>;

/** Reads on in a chat in the midst of a send. */
interface Reader {
  /** Takes messages that have overtaken the send, without asking for anything. False when that doesn't suffice. */
  takeNews(chatId: string, events: readonly CryptoEvent[]): Promise<boolean>;
  catchUp(chatId: string): Promise<unknown>;
}

/** Why an event was refused. */
interface Overtaking {
  events: readonly CryptoEvent[];
  /** What was read for the refused event. */
  answers: ReadonlyMap<string, Promise<unknown>>;
}

interface CancelAnswer {
  status: string;
  bytes?: string;
  sequence: number;
  createdAt: string;
}

const REFUSED_STATUSES = new Set([400, 403]);

/** A message that was only overtaken by others costs fewer requests than one whose group has to be looked at again. */
const MAX_OVERTAKINGS = 4 * MAX_CONFLICTS;

/**
 * Encrypts events and brings them to the service, each exactly once. The account has one place for what is on its way: what
 * can't go on there is set aside as soon as another chat needs it.
 */
export class Delivery {
  private overtaking: Overtaking | undefined;

  constructor(
    private readonly link: DeviceLink,
    private readonly groups: Groups,
    private readonly rosters: Rosters,
    private readonly policy: GroupPolicy,
    private readonly commits: Commits,
    private readonly selfDelivery: SelfDelivery,
    private readonly reader: Reader,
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
      return await this.deliver(pending, rebasing);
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
      await this.acknowledge(pending, answer);
    } else if (!(await this.storedMessage(chatId, messageId))) {
      throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    }
    return 'accepted';
  }

  private async deliver(pending: OfferedSend, rebasing: boolean): Promise<string> {
    const { chatId, messageId, clientEventId } = pending;
    await this.assertNotPaused(pending);
    await this.rosters.assertContactSend(chatId);
    const deferredEnvelopes = await this.deferredEnvelopes(pending);
    await this.assertNotPaused(pending);

    let accepted: { sequence: number; createdAt: string };
    const answers = this.link.chatAnswers;
    // Where others were faster, they may be so again: what they write then is here together with the refusal.
    const reading = rebasing ? this.readAfter(pending).catch(() => []) : [];
    try {
      const event = eventOf(pending, deferredEnvelopes);
      accepted = await this.policy.post(chatId, 'POST', `${chatPath(chatId)}/events`, event);
    } catch (error) {
      if (!isConflict(error)) throw error;
      assertEventNotRefused(error);
      const read = await reading;
      const events = read.length ? read : await this.readAfter(pending);
      if (await this.reconcileAcceptedSend(pending, events)) return messageId;
      this.overtaking = error instanceof GroupMovedError ? undefined : { events, answers };
      await this.rebase(pending, error, rebasing);
      return messageId;
    }
    if ((await this.pendingSend())?.clientEventId === clientEventId) {
      await this.acknowledge(pending, accepted);
    } else if ((await this.groups.localCheckpoint(chatId)).sequence < accepted.sequence) {
      throw new Error('SECURITY_SEND_ACK_STATE');
    }
    return messageId;
  }

  private readAfter({ chatId, expectedSequence }: OfferedSend): Promise<CryptoEvent[]> {
    return this.groups.groupEvents(chatId, expectedSequence);
  }

  private async acknowledge(
    { chatId, clientEventId }: OfferedSend,
    { sequence, createdAt }: { sequence: number; createdAt: string },
  ): Promise<void> {
    await this.link.store.ack_send({ chatId, clientEventId, sequence, createdAt });
  }

  /** The user has to decide on it first: until then others go before. */
  private async assertNotPaused(pending: OfferedSend): Promise<void> {
    if (await this.outboxSendPaused(pending)) throw new Error(cancelledText);
  }

  /** Whether the service has the event already, although its response was lost. */
  private async reconcileAcceptedSend(
    pending: OfferedSend,
    events: readonly CryptoEvent[],
  ): Promise<boolean> {
    const own = await this.groups.findOwnEvent(pending, 'application', undefined, events);
    if (own) await this.acknowledge(pending, own);
    return !!own;
  }

  /** The chat has moved on: the message is encrypted again after catching up, and sent under a new event id. */
  private async rebase(pending: OfferedSend, refusal: unknown, rebasing: boolean): Promise<void> {
    const { chatId, messageId, clientEventId, payload } = pending;
    await this.link.store.abort_send({ chatId, clientEventId });
    // The caller that encrypts it again tries again itself.
    if (rebasing) throw refusal;
    await this.catchUpAndResend(pending);
    if (await this.isDeferred(chatId, messageId)) throw new Error(groupRekeyWaiting);
    await this.assertSent(chatId, payload);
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

  /** In a busy chat others may be first several times. What is still too late then stays set aside. */
  private async catchUpAndResend({ chatId, messageId, clientEventId }: OfferedSend): Promise<void> {
    let [conflicts, overtakings] = [0, 0];
    while (conflicts < MAX_CONFLICTS && overtakings < MAX_OVERTAKINGS) {
      const isOvertaken = await this.takeNews(chatId);
      try {
        if (isOvertaken) await this.resendDeferred({ chatId, messageId, clientEventId }, true);
        else await this.reader.catchUp(chatId);
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
        if (isOvertaken) {
          overtakings++;
          continue;
        }
        this.link.forgetAnswers();
        await pauseAfterConflict(++conflicts);
      }
    }
  }

  /** Whether nothing but messages was in the way: who is in the group and who may be has not changed by them. */
  private async takeNews(chatId: string): Promise<boolean> {
    const { overtaking } = this;
    this.overtaking = undefined;
    if (!overtaking) return false;
    this.link.recallAnswers(overtaking.answers);
    if (await this.reader.takeNews(chatId, overtaking.events)) return true;
    this.link.forgetAnswers();
    return false;
  }

  /** Copies for devices that will join later; the first list made for an event is the one that is always sent. */
  private async deferredEnvelopes(pending: OfferedSend): Promise<DeferredEnvelope[]> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch } = pending;
    const state = await this.groups.requireGroupState(chatId);
    const { envelopes: bound } = await this.link.store.deferred_send_read({ clientEventId });
    if (bound) return bound;
    // Messages that have come since the state was read don't change it.
    const isCurrent = state.sequence <= expectedSequence && state.epoch === expectedEpoch;
    const envelopes =
      isCurrent && state.membershipPolicy === DEFERRED_HISTORY_POLICY
        ? await this.createDeferredEnvelopes(pending, state)
        : [];
    return (await this.link.store.deferred_send_bind({ chatId, clientEventId, bytes, envelopes })).envelopes;
  }

  private async createDeferredEnvelopes(
    pending: OfferedSend,
    state: ChatCryptoState,
  ): Promise<DeferredEnvelope[]> {
    const { chatId, clientEventId, bytes, payload, expectedSequence, expectedEpoch } = pending;
    // Without those that a reset has brought which no member has approved: anybody could have made it.
    const { rosters, allowed } = await this.rosters.groupDevices(chatId);
    const me = await this.link.identity();
    const deviceIds = state.deferredHistoryDeviceIds;
    const recipients = rosters
      .filter(({ canRead }) => canRead)
      .flatMap((roster) => activeDevices(roster).map(({ id }) => ({ userId: roster.userId, deviceId: id })))
      .filter(({ deviceId }) => deviceIds?.includes(deviceId) && Object.hasOwn(allowed, deviceId));
    if (!Array.isArray(deviceIds) || recipients.length !== deviceIds.length) {
      throw new Error('SECURITY_DEFERRED_RECIPIENTS');
    }
    const context = {
      chatId,
      groupId: state.groupId,
      generation: state.generation,
      epoch: expectedEpoch,
      sequence: expectedSequence + 1,
      clientEventId,
      eventDigest: await deferredEventDigest(bytes),
      senderUserId: this.link.userId,
      senderDeviceId: me.id,
    };
    return createDeferredEnvelopes(
      context,
      payload,
      recipients,
      rosters,
      async (text) => (await this.link.store.sign({ bytes: b64(text) })).signature,
    );
  }

  async outboxSendPaused({ chatId, messageId }: Pick<OfferedSend, 'chatId' | 'messageId'>): Promise<boolean> {
    if (chatId === this.groups.selfChatId) return false;
    const { items } = await this.link.store.outbox_list();
    if (!Array.isArray(items)) throw new Error('Не удалось проверить сохранённую очередь отправки.');
    return items.some(
      (item) =>
        item.chatId === chatId && item.id === messageId && item.state === 'error' && item.retryable === false,
    );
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

function eventOf(pending: OfferedSend, deferredEnvelopes: DeferredEnvelope[]): object {
  const { payload, bytes, clientEventId, expectedSequence, expectedEpoch, draftVersion } = pending;
  const routing = payload.chatId && {
    applicationKind: payload.kind,
    messageId: payload.messageId,
    targetMessageId: payload.targetMessageId ?? null,
    targetSequence: payload.targetSequence ?? null,
    moderation: !!payload.moderation,
  };
  return {
    kind: 'application',
    bytes,
    clientEventId,
    expectedSequence,
    expectedEpoch,
    deferredEnvelopes,
    ...(draftVersion && { draftVersion }),
    attachmentObjectIds: pending.attachmentObjectIds ?? [],
    ...routing,
  };
}
