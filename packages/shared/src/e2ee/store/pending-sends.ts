import { ownEntry } from '../../values';
import { attachmentObjectIds } from '../attachment-envelope';
import { type ContactTrustApplication, recordContactApplication } from '../contact-trust';
import type { CryptoRecord, DeferredSend, PendingAttachmentUpload, PendingSend } from '../crypto-record';
import { type ApplicationPayload, assertApplicationFits } from '../message-actions';
import { withApplication } from './application-record';
import { isMessageSetAside, withoutDeferred } from './set-aside';
import { changeCore, type StoreCall, type StoreFamily } from './store-operation';

const REMEMBERED_RECEIPTS = 100;
const REMEMBERED_CANCELLATIONS = 100;

export const pendingSendOperations = {
  async prepare_send(call) {
    const { userId, record, input } = call;
    const chatId = String(input.chatId);
    const payload = input.payload as ApplicationPayload;
    // Checked on a copy, because a posted event must be valid.
    recordContactApplication({ ...record }, userId, chatId, payload as unknown as ContactTrustApplication);
    if (record.cancelledSendIds?.includes(String(input.clientEventId))) throw new Error('SEND_CANCELLED');
    // Messages of a chat stay in order.
    const isFirst = record.deferredSend?.chatId !== chatId && !isMessageSetAside(record, chatId);
    if (record.pendingSend || record.pendingCommit || !isFirst) {
      throw new Error('Pending operation must be resolved');
    }
    assertApplicationFits(record, chatId, payload, record.id, userId);
    const message = { chatId, messageId: String(input.messageId), payload };
    return encrypt(call, message, input.expectedEpoch);
  },

  pending_send({ record: { pendingSend } }) {
    if (!pendingSend) return { result: { pending: null } };
    const { chatId, payload } = pendingSend;
    const forChat = chatId.startsWith('self:')
      ? {}
      : {
          draftVersion: payload.draftVersion as PendingAttachmentUpload['draftVersion'],
          attachmentObjectIds: attachmentObjectIds(payload.attachments),
        };
    return { result: { pending: { ...publicPart(pendingSend), payload, ...forChat } } };
  },

  async ack_send({ userId, record, input, callCore }) {
    const clientEventId = String(input.clientEventId);
    const sequence = Number(input.sequence);
    const receipt = ownEntry(record.sendReceipts, clientEventId);
    if (receipt) {
      if (receipt.chatId !== String(input.chatId) || receipt.sequence !== sequence) {
        throw new Error('SECURITY_SEND_RECEIPT');
      }
      return { result: { sequence } };
    }
    const pending = requirePending(record, input);
    const { state } = await changeCore(
      callCore,
      checkpointRequest(record, input),
      'Crypto checkpoint failed',
    );
    const receipts = Object.entries(record.sendReceipts ?? {});
    receipts.push([clientEventId, { chatId: pending.chatId, sequence }]);
    const acknowledged = {
      ...record,
      state,
      pendingSend: undefined,
      sendReceipts: Object.fromEntries(receipts.slice(-REMEMBERED_RECEIPTS)),
    };
    const next = withApplication(userId, acknowledged, {
      chatId: pending.chatId,
      payload: pending.payload,
      senderDeviceId: record.id,
      senderUserId: userId,
      sequence,
      createdAt: input.createdAt,
    });
    return { result: { sequence }, next };
  },

  abort_send({ record, input }) {
    const { chatId, messageId, payload, firstEventId } = requirePending(record, input);
    const deferredSend = { chatId, messageId, payload, firstEventId };
    const next = { ...withoutDeferred(withoutPending(record)), deferredSend };
    return { result: { deferred: true }, next };
  },

  drop_send({ record, input }) {
    const { pendingSend } = record;
    if (
      pendingSend?.clientEventId !== String(input.clientEventId) ||
      !pendingSend.chatId.startsWith('self:')
    ) {
      throw new Error('Pending self draft mismatch');
    }
    if (!input.mayArrive) return { result: { dropped: true }, next: withoutPending(record) };
    // Its key is never used again, and should it be accepted after all, it is known as this device's own.
    const cancelled = [...(record.cancelledSendIds ?? []), pendingSend.clientEventId];
    const cancelledSendIds = cancelled.slice(-REMEMBERED_CANCELLATIONS);
    return { result: { dropped: true }, next: { ...record, pendingSend: undefined, cancelledSendIds } };
  },

  async pass_dropped_send({ record, input, callCore }) {
    if (!record.cancelledSendIds?.includes(String(input.clientEventId))) {
      throw new Error('SECURITY_SELF_LOCAL_ROLLBACK');
    }
    const { state } = await changeCore(
      callCore,
      checkpointRequest(record, input),
      'Crypto checkpoint failed',
    );
    return { result: { sequence: input.sequence as number }, next: { ...record, state } };
  },

  deferred_send({ record: { deferredSend } }) {
    if (!deferredSend) return { result: { deferred: null } };
    const { chatId, messageId, payload } = deferredSend;
    return { result: { deferred: { chatId, messageId, clientEventId: payload.clientEventId } } };
  },

  async prepare_deferred_send(call) {
    const { record, input } = call;
    const { deferredSend } = record;
    if (deferredSend?.chatId !== String(input.chatId)) throw new Error('Deferred send unavailable');
    if (record.pendingSend || record.pendingCommit) {
      throw new Error('Deferred send unavailable: Pending operation must be resolved');
    }
    const payload = { ...deferredSend.payload, clientEventId: String(input.clientEventId) };
    const firstEventId = deferredSend.firstEventId ?? String(deferredSend.payload.clientEventId);
    return encrypt(call, { ...deferredSend, payload, firstEventId });
  },

  cancel_local_send({ record, input }) {
    const chatId = String(input.chatId);
    const clientEventId = String(input.clientEventId);
    const { pendingSend, deferredSend, attachmentUpload } = record;
    const isPending = pendingSend?.clientEventId === clientEventId;
    const isDeferred =
      deferredSend?.chatId === chatId && deferredSend.payload.clientEventId === clientEventId;
    // An upload keeps its message's first event id, even if the service refused that event and the message was
    // encrypted again.
    const removed = [isPending && pendingSend, isDeferred && deferredSend].filter((send) => !!send);
    const isUpload =
      (attachmentUpload?.chatId === chatId && attachmentUpload.clientEventId === clientEventId) ||
      removed.some(
        (send) => send.chatId === attachmentUpload?.chatId && send.messageId === attachmentUpload.messageId,
      );
    const cancelled = new Set([...(record.cancelledSendIds ?? []), clientEventId]);
    // Its sender may be about to repeat it.
    for (const { firstEventId } of removed) if (firstEventId) cancelled.add(firstEventId);
    if (isUpload && attachmentUpload?.clientEventId) cancelled.add(attachmentUpload.clientEventId);
    const next = {
      ...(isPending ? withoutPending(record) : record),
      deferredSend: isDeferred ? undefined : deferredSend,
      attachmentUpload: isUpload ? undefined : attachmentUpload,
      cancelledSendIds: [...cancelled].slice(-REMEMBERED_CANCELLATIONS),
    };
    return { result: { cancelled: true }, next };
  },
} satisfies StoreFamily;

async function encrypt(
  { record, input, callCore }: StoreCall,
  { chatId, messageId, payload, firstEventId }: DeferredSend,
  expectedEpoch?: unknown,
) {
  const request = { op: 'send', state: record.state, chatId, payload, expectedEpoch };
  const { state, bytes } = await changeCore(callCore, request, 'Crypto send preparation failed', 'bytes');
  const pendingSend: PendingSend = {
    chatId,
    clientEventId: String(input.clientEventId),
    messageId,
    payload,
    bytes,
    expectedSequence: Number(input.expectedSequence),
    expectedEpoch: Number(input.expectedEpoch),
    beforeState: record.state,
    firstEventId,
  };
  return {
    result: { pending: publicPart(pendingSend) },
    next: {
      ...record,
      state,
      pendingSend,
      ...(record.deferredSend?.chatId === chatId && { deferredSend: undefined }),
    },
  };
}

const publicPart = ({
  chatId,
  clientEventId,
  messageId,
  bytes,
  expectedSequence,
  expectedEpoch,
}: PendingSend) => ({ chatId, clientEventId, messageId, bytes, expectedSequence, expectedEpoch });

function requirePending(record: CryptoRecord, input: Record<string, unknown>): PendingSend {
  const { pendingSend } = record;
  if (pendingSend?.clientEventId !== String(input.clientEventId)) throw new Error('Pending send mismatch');
  return pendingSend;
}

/** Undoes the encryption, as if the message had never been prepared. */
function withoutPending(record: CryptoRecord): CryptoRecord {
  const state = record.pendingSend?.beforeState ?? record.state;
  return { ...record, state, pendingSend: undefined };
}

/** The service has assigned that position in the chat to the own event. */
export function checkpointRequest({ state }: CryptoRecord, input: Record<string, unknown>) {
  const { chatId, sequence, epoch } = input;
  return { op: 'checkpoint', state, chatId, sequence, expectedEpoch: epoch };
}
