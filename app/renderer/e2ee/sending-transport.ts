import { sendHttpFailure } from '@nadri/shared/chat/send-failure';
import { type AttachmentEnvelope, validateAttachments } from '@nadri/shared/e2ee/attachment-envelope';
import { startCryptoTimer, withCryptoTiming } from '@nadri/shared/e2ee/crypto-diagnostics';
import {
  createDeferredEnvelopes,
  type DeferredEnvelope,
  deferredEventDigest,
} from '@nadri/shared/e2ee/deferred-history';
import { b64 } from '@nadri/shared/e2ee/encoding';
import {
  existingChatKeyWaiting,
  existingChatPeerWaiting,
  groupRekeyWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import type { ApplicationPayload, ContentFormat, HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { fetchLocalLinkPreview } from '@nadri/shared/e2ee/link-preview';
import { fetchNadriPreview } from '@nadri/shared/e2ee/nadri-link-preview';
import type { HeldSend, OfferedSend } from '@nadri/shared/e2ee/store/store-operations';
import { parsePublicInviteLink } from '@nadri/shared/links/public-invite';
import { firstPreviewUrl } from '../content/first-preview-url';
import { activeDevices, type ChatCryptoState, chatPath, memberDevices } from './chat-records';
import { runInOrder } from './coordination';
import {
  assertEventNotRefused,
  cancelledText,
  isConflict,
  MAX_CONFLICTS,
  pauseAfterConflict,
} from './membership-transport';
import { type DraftVersion, SelfSendTransport } from './self-send-transport';
import { apiFailureStatus, errorText, isCryptoNetworkError } from './transport-errors';

/** What accompanies a message's text: mentions, reply, forward and link previews. */
export type MessageData = Record<string, unknown>;

/** An event to be taken back, of which a message set aside has no bytes. */
type Withdrawal = Pick<OfferedSend, 'chatId' | 'messageId' | 'clientEventId'> &
  Partial<Pick<OfferedSend, 'bytes' | 'attachmentObjectIds'>>;

interface CancelAnswer {
  status: string;
  bytes?: string;
  sequence: number;
  createdAt: string;
}

const REFUSED_STATUSES = new Set([400, 403]);

/** The service will never take the event, for want of a right for example, or the user has stopped it. */
function isRefused(error: unknown): boolean {
  const failure = sendHttpFailure(error);
  return (
    errorText(error) === cancelledText ||
    (failure?.operation === 'EVENTS' && REFUSED_STATUSES.has(failure.status))
  );
}

/** The message's event was taken back: the message can go out only under a new event id. */
export const isGivenUp = (error: unknown): boolean =>
  [cancelledText, 'SEND_CANCELLED'].some((text) => errorText(error).includes(text));

/** Encrypts messages and brings them to the service, each exactly once. */
export class SendingTransport extends SelfSendTransport {
  /** Resolves with the message's id once the service has taken it. A repeated call passes the same ids. */
  send(
    chatId: string,
    textSource: string,
    contentFormat: ContentFormat = 'plain',
    messageId?: string,
    draftVersion?: DraftVersion,
    attachments?: AttachmentEnvelope[],
    messageData?: MessageData,
    clientEventId?: string,
  ): Promise<string> {
    return this.withMetadataSnapshot(() =>
      this.sendWithMetadata(
        chatId,
        textSource,
        contentFormat,
        messageId,
        draftVersion,
        attachments,
        messageData,
        clientEventId,
      ),
    );
  }

  /** For a message that its user repeats: one that was given up can't go out under its old event id. */
  async sendAgain(...message: Parameters<SendingTransport['send']>): Promise<string> {
    try {
      return await this.send(...message);
    } catch (error) {
      if (!isGivenUp(error)) throw error;
      const [chatId, textSource, contentFormat, messageId, draftVersion, attachments, data] = message;
      return this.send(chatId, textSource, contentFormat, messageId, draftVersion, attachments, data);
    }
  }

  async sendWithMetadata(
    chatId: string,
    textSource: string,
    contentFormat: ContentFormat,
    givenId?: string,
    draftVersion?: DraftVersion,
    attachments: AttachmentEnvelope[] = [],
    messageData?: MessageData,
    givenEventId?: string,
  ): Promise<string> {
    validateAttachments(chatId, attachments);
    const ids = { chatId, messageId: givenId };
    const checks = await Promise.allSettled([
      withCryptoTiming('send.contacts', ids, () => this.assertContactSend(chatId)),
      withCryptoTiming('send.prepare-chat', ids, () => this.prepareChatSend(chatId)),
    ]);
    for (const check of checks) if (check.status === 'rejected') throw check.reason;

    const { pending } = await this.store.pending_send();
    const { deferred } = await this.store.deferred_send();
    if (!pending && !deferred && (await this.currentSendHead(chatId))) {
      startCryptoTimer('send.sync.head-current', ids)();
    } else {
      await withCryptoTiming('send.sync', ids, () => this.sync(chatId));
      await this.regroupForDeferred(chatId);
      if (givenId && (await this.#isDeferred(chatId, givenId))) throw new Error(groupRekeyWaiting);
    }
    const isRegrouped = await withCryptoTiming('send.membership', ids, () =>
      this.reconcileMembership(chatId),
    );
    if (isRegrouped) await this.sync(chatId);

    if (givenId && (await this.storedMessage(chatId, givenId))) return givenId;
    const earlierId = [pending, deferred].find((held) => held?.chatId === chatId)?.messageId;
    if (earlierId && (!givenId || givenId === earlierId) && !attachments.length) {
      const earlier = await this.storedMessage(chatId, earlierId);
      if (earlier?.textSource === textSource && earlier.contentFormat === contentFormat) return earlierId;
    }
    await withCryptoTiming('send.rotation', ids, () => this.routineUpdate(chatId));

    const payload: ApplicationPayload = {
      ...(await this.previewData(textSource, contentFormat, messageData)),
      chatId,
      senderUserId: this.userId,
      contentVersion: 1,
      kind: 'message',
      messageId: givenId ?? crypto.randomUUID(),
      clientEventId: givenEventId ?? crypto.randomUUID(),
      textSource,
      contentFormat,
      ...(attachments.length && { attachments }),
      ...(draftVersion && { draftVersion }),
    };
    const { messageId } = payload;
    try {
      await this.prepareAndDeliver(chatId, payload);
    } catch (error) {
      if (!(await this.#isDeferred(chatId, messageId))) throw error;
      await this.regroupForDeferred(chatId);
      if (!(await this.storedMessage(chatId, messageId))) throw error;
    }
    return messageId;
  }

  /**
   * A message is set aside when the members have changed while it was sent. Its group may have nobody else to settle
   * that, and until then no chat's message can go out.
   */
  async regroupForDeferred(sendingTo: string): Promise<void> {
    const deferred = await this.#deferredSend();
    if (!deferred) return;
    const { chatId } = deferred;
    try {
      if (await this.reconcileMembership(chatId)) await this.sync(chatId);
    } catch (error) {
      // Whatever is wrong there is told to who sends there.
      if (chatId === sendingTo) throw error;
    }
  }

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
      await this.retryPendingSendUnlocked();
      // What was left over may have been this very message.
      if (payload.kind === 'message' && (await this.storedMessage(chatId, messageId))) return;
      await this.#prepareSend(chatId, payload, messageId);
      await this.retryPendingSendUnlocked(payload.clientEventId);
      await this.#assertSent(chatId, payload);
    });
  }

  /** Its user may have taken it back meanwhile, or the account has just lost the chat. */
  async #assertSent(chatId: string, { kind, messageId }: ApplicationPayload): Promise<void> {
    if (kind === 'message' && !(await this.storedMessage(chatId, messageId))) throw new Error(cancelledText);
  }

  /** At this device's own place in the group: has the chat moved on, the service refuses the event and it is sent anew. */
  async #prepareSend(chatId: string, payload: ApplicationPayload, messageId: string): Promise<void> {
    const { sequence, epoch } = await this.localCheckpoint(chatId);
    const { clientEventId } = payload;
    const position = { expectedSequence: sequence, expectedEpoch: epoch };
    await this.store.prepare_send({ chatId, payload, messageId, clientEventId, ...position });
  }

  async storedMessage(chatId: string, messageId: string): Promise<HistoryMessage | undefined> {
    const { messages } = await this.store.get_history({
      chatId,
      messageId,
    });
    return messages.find((message) => message.messageId === messageId);
  }

  /** Tells from what this operation has read already that the group needs no catching up. */
  async currentSendHead(chatId: string): Promise<boolean> {
    const path = `${chatPath(chatId)}/state`;
    if (!this.operationMetadata?.has(path)) return false;
    const [state, local, { pending }] = await Promise.all([
      this.chatState(chatId),
      this.localCheckpoint(chatId),
      this.store.pending_commit(),
    ]);
    if (
      !local.groupId ||
      pending ||
      local.rotationRequired ||
      state?.rekeyRequired !== false ||
      !Number.isSafeInteger(state.sequence) ||
      state.sequence !== local.sequence ||
      state.epoch !== local.epoch
    ) {
      return false;
    }
    await this.checkChatRosters(chatId);
    return true;
  }

  /** Returns once this device can encrypt for the chat; otherwise fails with what it waits for. */
  async prepareChatSend(chatId: string): Promise<void> {
    await this.ensureCurrentAdmission(chatId);
    const local = await this.localCheckpoint(chatId);
    if (local.groupId) {
      const [state, me] = await Promise.all([this.chatState(chatId), this.identity()]);
      const isCurrent = state?.epoch === local.epoch && state.rekeyRequired === false;
      if (isCurrent && memberDevices(state).has(me.id)) return;
    }
    await this.joinWelcomes(chatId);
    if ((await this.localCheckpoint(chatId)).groupId) return;
    await this.ensureKeyPackage();
    const { present, needsPeerAdmission } = await this.membershipDifference(chatId);
    const me = await this.identity();
    if (present.has(me.id)) await this.request('POST', `${chatPath(chatId)}/rejoin`, {}, true);
    throw new Error(needsPeerAdmission ? existingChatPeerWaiting : existingChatKeyWaiting);
  }

  /** Settles the link previews, which only the sender ever fetches. */
  async previewData(
    textSource: string,
    contentFormat: ContentFormat,
    data: MessageData = {},
  ): Promise<MessageData> {
    if (data['linkPreviewDisabled']) return { ...data, linkPreview: null, nadriLinkPreview: null };
    const url = firstPreviewUrl(textSource, contentFormat);
    if (url && parsePublicInviteLink(url)) {
      const nadriLinkPreview =
        'nadriLinkPreview' in data ? data['nadriLinkPreview'] : await fetchNadriPreview(url, this.baseUrl);
      return { ...data, linkPreview: null, nadriLinkPreview };
    }
    if ('linkPreview' in data) return data;
    const { runtime } = this;
    const fetcher =
      runtime.fetchPreviewResource &&
      (async (address: string, image: boolean) =>
        (await runtime.fetchPreviewResource?.(address, image)) ?? null);
    return { ...data, linkPreview: url ? await fetchLocalLinkPreview(url, fetcher, this.baseUrl) : null };
  }

  /** One send of the account at a time, in a browser also across its tabs. */
  serializeSend<T>(step: () => Promise<T>): Promise<T> {
    return runInOrder(this.coordination.sends, this.userId, () => {
      if (this.runtime.capabilities.kind !== 'web') return step();
      const { locks } = this.services;
      if (!locks) throw new Error('Secure crypto mutation lock unavailable');
      return locks.request(`nadri-e2ee-send-${this.userId}`, step);
    });
  }

  async pendingSend(): Promise<OfferedSend | null> {
    return (await this.store.pending_send()).pending;
  }

  async retryPendingSend(clientEventId?: string): Promise<string | null> {
    if (!(await this.pendingSend()) && !(await this.#deferredSend())) return null;
    return this.serializeSend(() => this.retryPendingSendUnlocked(clientEventId));
  }

  /** `ownEventId` names the caller's own event: giving it up is then the caller's failure. */
  async retryPendingSendUnlocked(ownEventId?: string): Promise<string | null> {
    const pending = await this.pendingSend();
    if (!pending) {
      await this.#giveUpLostDeferred();
      return null;
    }
    const { chatId, clientEventId, messageId } = pending;
    if (chatId === this.selfChatId) return this.deliverSelfSend(pending);
    try {
      return await this.#deliver(pending);
    } catch (failure) {
      if (await this.storedMessage(chatId, messageId)) return messageId;
      const error = (await this.#isTakenBack(pending, failure)) ? new Error(cancelledText) : failure;
      if ((await this.#giveUp(pending, error)) === 'accepted') return messageId;
      await this.#giveUpLostDeferred();
      // What is delivered while a message is encrypted anew is that message.
      if (ownEventId === clientEventId || this.rebasingSend) throw error;
      return null;
    }
  }

  /** A cancellation doesn't wait for its turn: the store then knows nothing of the message whose delivery goes on. */
  async #isTakenBack({ chatId, messageId }: OfferedSend, failure: unknown): Promise<boolean> {
    if (apiFailureStatus(failure) || isCryptoNetworkError(failure)) return false;
    const pending = await this.pendingSend();
    return pending?.messageId !== messageId && !(await this.#isDeferred(chatId, messageId));
  }

  /** What can't be delivered would hold up every chat of the account. Fails with the reason when that may pass. */
  async #giveUp(pending: OfferedSend, reason: unknown): Promise<'accepted' | 'cancelled'> {
    let failure = reason;
    if (isRefused(reason)) {
      try {
        return await this.withdraw(pending);
      } catch (error) {
        failure = error;
      }
    }
    if (await this.isChatLost(pending.chatId, failure)) {
      await this.#cancel(pending);
      return 'cancelled';
    }
    throw isCryptoNetworkError(failure) ? failure : reason;
  }

  /** Cancelled on the service first, an event can't be taken late; one that the service has already counts as sent. */
  async withdraw({ chatId, messageId, clientEventId, ...send }: Withdrawal) {
    const { bytes, attachmentObjectIds: objectIds = [] } = send;
    const body = { clientEventId, ...(bytes && { bytes }), objectIds };
    const answer = await this.request<CancelAnswer>('POST', `${chatPath(chatId)}/cancel`, body, true);
    if (answer.status !== 'accepted') {
      await this.#cancel({ chatId, clientEventId });
      return 'cancelled';
    }
    const pending = await this.pendingSend();
    if (pending?.clientEventId === clientEventId && pending.bytes === answer.bytes) {
      await this.#acknowledge(pending, answer);
    } else if (!(await this.storedMessage(chatId, messageId))) {
      throw new Error('SECURITY_CANCEL_ACCEPTED_BINDING');
    }
    return 'accepted';
  }

  async #deliver(pending: OfferedSend): Promise<string> {
    const { chatId, messageId, clientEventId } = pending;
    await this.#assertNotPaused(pending);
    await this.assertContactSend(chatId);
    const deferredEnvelopes = await this.#deferredEnvelopes(pending);
    await this.#assertNotPaused(pending);

    let accepted: { sequence: number; createdAt: string };
    try {
      accepted = await this.request(
        'POST',
        `${chatPath(chatId)}/events`,
        eventOf(pending, deferredEnvelopes),
        true,
      );
    } catch (error) {
      if (!isConflict(error)) throw error;
      assertEventNotRefused(error);
      if (await this.reconcileAcceptedSend(pending)) return messageId;
      await this.#rebase(pending, error);
      return messageId;
    }
    if ((await this.pendingSend())?.clientEventId === clientEventId) {
      await this.#acknowledge(pending, accepted);
    } else if ((await this.localCheckpoint(chatId)).sequence < accepted.sequence) {
      throw new Error('SECURITY_SEND_ACK_STATE');
    }
    return messageId;
  }

  async #acknowledge(
    { chatId, clientEventId }: OfferedSend,
    { sequence, createdAt }: { sequence: number; createdAt: string },
  ): Promise<void> {
    await this.store.ack_send({ chatId, clientEventId, sequence, createdAt });
  }

  /** The user has to decide on it first: until then others go before. */
  async #assertNotPaused(pending: OfferedSend): Promise<void> {
    if (await this.outboxSendPaused(pending)) throw new Error(cancelledText);
  }

  /** Whether the service holds the event already, though its answer was lost. */
  async reconcileAcceptedSend(pending: OfferedSend): Promise<boolean> {
    const own = await this.findOwnEvent(pending, 'application');
    if (own) await this.#acknowledge(pending, own);
    return !!own;
  }

  /** The chat has moved on: the message is encrypted anew after catching up, and goes out under a new event id. */
  async #rebase(pending: OfferedSend, refusal: unknown): Promise<void> {
    const { chatId, messageId, clientEventId, payload } = pending;
    await this.store.abort_send({ chatId, clientEventId });
    if (this.rebasingSend) throw refusal;
    this.rebasingSend = true;
    try {
      await this.#catchUpAndResend(chatId);
    } finally {
      this.rebasingSend = false;
    }
    // Another catch-up may have taken it up, and waits with it for the turn that this one holds.
    const renewed = await this.pendingSend();
    if (renewed?.messageId === messageId) await this.retryPendingSendUnlocked(renewed.clientEventId);
    if (await this.#isDeferred(chatId, messageId)) throw new Error(groupRekeyWaiting);
    await this.#assertSent(chatId, payload);
  }

  async #isDeferred(chatId: string, messageId: string): Promise<boolean> {
    const deferred = await this.#deferredSend();
    return deferred?.chatId === chatId && deferred.messageId === messageId;
  }

  async #deferredSend(): Promise<HeldSend | null> {
    return (await this.store.deferred_send()).deferred;
  }

  /** Only its own chat takes it up again: when that is lost, it would hold up all others for ever. */
  async #giveUpLostDeferred(): Promise<void> {
    const deferred = await this.#deferredSend();
    if (deferred && (await this.hasLostChat(deferred.chatId))) await this.#cancel(deferred);
  }

  /** Answers whether it was set aside, and takes it back: while it waits, this device can't change the group itself. */
  takeBackDeferred(chatId: string, messageId: string): Promise<boolean> {
    return this.serializeSend(async () => {
      const deferred = await this.#deferredSend();
      if (deferred?.chatId !== chatId || deferred.messageId !== messageId) return false;
      await this.#cancel(deferred);
      return true;
    });
  }

  async #cancel({ chatId, clientEventId }: Pick<HeldSend, 'chatId' | 'clientEventId'>): Promise<void> {
    await this.store.cancel_local_send({ chatId, clientEventId });
  }

  /** In a busy chat others may be first several times. What is still too late then stays set aside. */
  async #catchUpAndResend(chatId: string): Promise<void> {
    for (let attempt = 1; ; attempt++) {
      try {
        await this.syncUnlocked(chatId, true);
        return;
      } catch (error) {
        if (!isConflict(error)) throw error;
        if (attempt === MAX_CONFLICTS) return;
        this.operationMetadata?.clear();
        await pauseAfterConflict(attempt);
      }
    }
  }

  /** Copies for devices that will join later; the first list made for an event is the one that is always sent. */
  async #deferredEnvelopes(pending: OfferedSend): Promise<DeferredEnvelope[]> {
    const { chatId, clientEventId, bytes, expectedSequence, expectedEpoch } = pending;
    const state = await this.requireGroupState(chatId);
    const { envelopes: bound } = await this.store.deferred_send_read({ clientEventId });
    if (bound) return bound;
    const isCurrent = state.sequence === expectedSequence && state.epoch === expectedEpoch;
    const envelopes =
      isCurrent && state.membershipPolicy === DEFERRED_HISTORY_POLICY
        ? await this.#createDeferredEnvelopes(pending, state)
        : [];
    return (await this.store.deferred_send_bind({ chatId, clientEventId, bytes, envelopes })).envelopes;
  }

  async #createDeferredEnvelopes(pending: OfferedSend, state: ChatCryptoState): Promise<DeferredEnvelope[]> {
    const { chatId, clientEventId, bytes, payload, expectedSequence, expectedEpoch } = pending;
    const rosters = await this.checkedRosters(chatId);
    const me = await this.identity();
    const deviceIds = state.deferredHistoryDeviceIds;
    const recipients = rosters
      .filter(({ canRead }) => canRead)
      .flatMap((roster) => activeDevices(roster).map(({ id }) => ({ userId: roster.userId, deviceId: id })))
      .filter(({ deviceId }) => deviceIds?.includes(deviceId));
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
      senderUserId: this.userId,
      senderDeviceId: me.id,
    };
    return createDeferredEnvelopes(
      context,
      payload,
      recipients,
      rosters,
      async (text) => (await this.store.sign({ bytes: b64(text) })).signature,
    );
  }

  async outboxSendPaused({ chatId, messageId }: Pick<OfferedSend, 'chatId' | 'messageId'>): Promise<boolean> {
    if (chatId === this.selfChatId) return false;
    const { items } = await this.store.outbox_list();
    if (!Array.isArray(items)) throw new Error('Не удалось проверить сохранённую очередь отправки.');
    return items.some(
      (item) =>
        item.chatId === chatId && item.id === messageId && item.state === 'error' && item.retryable === false,
    );
  }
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
