/*
 * Each operation takes the stored record and returns a result and, where something changes, the
 * next record. One message at a time is encrypted into pendingSend, next to the core state from
 * before it. From there an acknowledgement settles it with its sequence, an abort keeps it as the
 * chat's deferred send and takes the state back, and a drop discards it in a self: chat. A
 * deferred send is encrypted again later under a new client event id. The latest cancelled ids are
 * remembered: prepare_send refuses them, and pass_dropped_send accepts no others.
 */
import { ownEntry } from '../../values';
import { attachmentObjectIds } from '../attachment-envelope';
import { type ContactTrustApplication, recordContactApplication } from '../contact-trust';
import type { CryptoRecord, DeferredSend, PendingAttachmentUpload, PendingSend } from '../crypto-record';
import { type ApplicationPayload, assertApplicationFits } from '../message-actions';
import { withApplication } from './application-record';
import { heldBy, isGroupSetAside, withoutGroup, withSetAside } from './set-aside';
import { type CallCore, changeCore, type StoreCall, type StoreFamily } from './store-operation';

/**
 * An acknowledgement repeated after 100 newer ones finds no receipt and has to match a held send
 * again.
 */
const REMEMBERED_RECEIPTS = 100;
const REMEMBERED_CANCELLATIONS = 100;

export const pendingSendOperations = {
  // The refusals come before the call to the core, because encrypting yields a new state that
  // would have to be undone.
  async prepare_send(call) {
    const { userId, record, input } = call;
    const chatId = String(input.chatId);
    const payload = input.payload as ApplicationPayload;
    // Checked on a copy, because a posted event must be valid.
    recordContactApplication({ ...record }, userId, chatId, payload as unknown as ContactTrustApplication);
    if (record.cancelledSendIds?.includes(String(input.clientEventId))) throw new Error('SEND_CANCELLED');
    // Messages of a chat stay in order.
    const isFirst = !heldBy(record, chatId, 'deferredSend') && !isGroupSetAside(record, chatId);
    // There is a single place for a pending send: a second encryption would overwrite the first
    // one's bytes and the state needed to undo it.
    if (record.pendingSend || record.pendingCommit || !isFirst) {
      throw new Error('Pending operation must be resolved');
    }
    assertApplicationFits(record, chatId, payload, record.id, userId);
    const message = { chatId, messageId: String(input.messageId), payload };
    return encrypt(call, message, input.expectedEpoch);
  },

  pending_send({ record, input: { chatId: onlyChatId } }) {
    const pendingSend = onlyChatId ? heldBy(record, String(onlyChatId), 'pendingSend') : record.pendingSend;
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

  // Can be repeated: once event A is acknowledged at sequence 7, the same call answers 7 again and
  // writes nothing, while A at sequence 8 or in another chat throws.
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
    const deferred = heldBy(record, String(input.chatId), 'deferredSend');
    // Its group was joined anew since: nothing of that is to be changed for an event from before.
    const isFromBefore = deferred?.mayHaveArrived && deferred.payload.clientEventId === clientEventId;
    const { chatId, payload } = isFromBefore ? deferred : requirePending(record, input);
    // A message from before leaves the core state and any current pending send alone. Otherwise
    // the core moves its state to the assigned position and the pending send is cleared.
    const settled = isFromBefore
      ? withoutDeferred(record, chatId)
      : { ...record, state: await stateAt(callCore, record, input), pendingSend: undefined };
    // New receipts go to the end, so the cut drops the oldest: with 100 stored, the next one
    // pushes out the first.
    const receipts = Object.entries(record.sendReceipts ?? {});
    receipts.push([clientEventId, { chatId, sequence }]);
    const acknowledged = {
      ...settled,
      sendReceipts: Object.fromEntries(receipts.slice(-REMEMBERED_RECEIPTS)),
    };
    // What enters the history is the payload kept in the record, as sent by this device, so the
    // own event needn't be decrypted.
    const next = withApplication(userId, acknowledged, {
      chatId,
      payload,
      senderDeviceId: record.id,
      senderUserId: userId,
      sequence,
      createdAt: input.createdAt,
    });
    return { result: { sequence }, next };
  },

  // Takes back the encryption but keeps the message: its bytes and the earlier state are left out,
  // while the payload waits for prepare_deferred_send.
  abort_send({ record, input }) {
    const { chatId, messageId, payload, firstEventId } = requirePending(record, input);
    const deferredSend = { chatId, messageId, payload, firstEventId };
    const next = withSetAside(withoutPending(record), chatId, { deferredSend });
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
    // If the event can't arrive any more, the state from before the encryption is restored and the
    // id is not remembered. Otherwise the advanced state stays and only the pending send goes.
    if (!input.mayArrive) return { result: { dropped: true }, next: withoutPending(record) };
    // Its key is never used again, and should it be accepted after all, it is known as this device's own.
    const cancelled = [...(record.cancelledSendIds ?? []), pendingSend.clientEventId];
    const cancelledSendIds = cancelled.slice(-REMEMBERED_CANCELLATIONS);
    return { result: { dropped: true }, next: { ...record, pendingSend: undefined, cancelledSendIds } };
  },

  // For a dropped event that was accepted after all: the state moves to its position, but neither
  // the history nor the receipts get an entry.
  async pass_dropped_send({ record, input, callCore }) {
    if (!record.cancelledSendIds?.includes(String(input.clientEventId))) {
      throw new Error('SECURITY_SELF_LOCAL_ROLLBACK');
    }
    const state = await stateAt(callCore, record, input);
    return { result: { sequence: input.sequence as number }, next: { ...record, state } };
  },

  deferred_send({ record, input: { chatId: onlyChatId } }) {
    const deferredSend = onlyChatId
      ? heldBy(record, String(onlyChatId), 'deferredSend')
      : record.deferredSend;
    if (!deferredSend) return { result: { deferred: null } };
    const { chatId, messageId, payload, mayHaveArrived } = deferredSend;
    const { clientEventId, kind } = payload;
    // The text is left out: the caller learns which message waits and whether it is something
    // other than a plain message.
    const deferred = { chatId, messageId, clientEventId, mayHaveArrived, isAction: kind !== 'message' };
    return { result: { deferred } };
  },

  async prepare_deferred_send(call) {
    const { record, input } = call;
    const deferredSend = heldBy(record, String(input.chatId), 'deferredSend');
    if (!deferredSend) throw new Error('Deferred send unavailable');
    if (record.pendingSend || record.pendingCommit) {
      throw new Error('Deferred send unavailable: Pending operation must be resolved');
    }
    const payload = { ...deferredSend.payload, clientEventId: String(input.clientEventId) };
    // The first id survives any number of attempts: sent as A, deferred and prepared as B, it is
    // A; deferred again and prepared as C, it is still A.
    const firstEventId = deferredSend.firstEventId ?? String(deferredSend.payload.clientEventId);
    // Unlike prepare_send, this hands the core no expected epoch, though the pending send still
    // notes the one from the input.
    return encrypt(call, { ...deferredSend, payload, firstEventId });
  },

  // A message can be held as pending send, as deferred send and as attachment upload. Whatever
  // belongs to the given event is removed from each place, and the other ids it was known by are
  // cancelled with it.
  cancel_local_send({ record, input }) {
    const chatId = String(input.chatId);
    const clientEventId = String(input.clientEventId);
    const pending = heldBy(record, chatId, 'pendingSend');
    const isPending = pending?.clientEventId === clientEventId;
    const deferred = heldBy(record, chatId, 'deferredSend');
    const isDeferred = deferred?.payload.clientEventId === clientEventId;
    // An upload keeps its message's first event id, even if the service refused that event and the message was
    // encrypted again.
    const removed = [isPending && pending, isDeferred && deferred].filter((send) => !!send);
    const upload = heldBy(record, chatId, 'attachmentUpload');
    const isEncrypted = [pending, deferred].some((send) => send && send.messageId === upload?.messageId);
    // With isUnencrypted, an upload whose message is already in a pending or deferred send is left
    // as it is, and nothing is written.
    if (input.isUnencrypted && isEncrypted) return { result: { cancelled: false } };
    const isUpload =
      upload?.clientEventId === clientEventId ||
      removed.some(({ messageId }) => messageId === upload?.messageId);
    const cancelled = new Set([...(record.cancelledSendIds ?? []), clientEventId]);
    // Its sender may be about to repeat it.
    for (const { firstEventId } of removed) if (firstEventId) cancelled.add(firstEventId);
    if (isUpload && upload?.clientEventId) cancelled.add(upload.clientEventId);
    let next = record;
    // Only the current send may take the core state back. For a send held elsewhere,
    // withoutPending could undo the encryption of another chat's message.
    if (isPending) next = pending === record.pendingSend ? withoutPending(next) : withoutGroup(next, chatId);
    if (isDeferred) next = withoutDeferred(next, chatId);
    if (isUpload) next = without(next, chatId, 'attachmentUpload');
    // A set keeps the order of insertion, and an id that was already there keeps its old place, so
    // the cut removes the ids remembered longest.
    const cancelledSendIds = [...cancelled].slice(-REMEMBERED_CANCELLATIONS);
    const objectIds = attachmentObjectIds(isUpload ? upload?.attachments : []);
    const result = input.isUnencrypted ? { cancelled: true, objectIds } : { cancelled: true };
    return { result, next: { ...next, cancelledSendIds } };
  },
} satisfies StoreFamily;

/**
 * Shared by both prepare operations. The message leaves the deferred place and becomes pending in
 * one and the same next record.
 */
async function encrypt(
  { record, input, callCore }: StoreCall,
  { chatId, messageId, payload, firstEventId }: DeferredSend,
  expectedEpoch?: unknown,
) {
  const request = { op: 'send', state: record.state, chatId, payload, expectedEpoch };
  const { state, bytes } = await changeCore(callCore, request, 'Crypto send preparation failed', 'bytes');
  // beforeState is the state the core was given, not the one it returned, so that withoutPending
  // can go back to it.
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
    next: { ...withoutDeferred(record, chatId), state, pendingSend },
  };
}

/**
 * Leaves out the earlier core state and the payload; pending_send adds the payload itself.
 */
const publicPart = ({
  chatId,
  clientEventId,
  messageId,
  bytes,
  expectedSequence,
  expectedEpoch,
}: PendingSend) => ({ chatId, clientEventId, messageId, bytes, expectedSequence, expectedEpoch });

/**
 * Without a pending send the id is undefined, which equals no string, so that case throws as well.
 */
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

const withoutDeferred = (record: CryptoRecord, chatId: string) => without(record, chatId, 'deferredSend');

function without(
  record: CryptoRecord,
  chatId: string,
  field: 'deferredSend' | 'attachmentUpload',
): CryptoRecord {
  if (!heldBy(record, chatId, field)) return record;
  // The field on the record belongs to one chat at a time. If that is another chat, clearing it
  // would lose the wrong message, so the change goes to what is set aside for this chat.
  if (record[field]?.chatId === chatId) return { ...record, [field]: undefined };
  return withSetAside(record, chatId, { [field]: undefined });
}

async function stateAt(
  callCore: CallCore,
  record: CryptoRecord,
  position: Record<string, unknown>,
): Promise<string> {
  const request = checkpointRequest(record, position);
  return (await changeCore(callCore, request, 'Crypto checkpoint failed')).state;
}

/** The service has assigned that position in the chat to the own event. */
export function checkpointRequest({ state }: CryptoRecord, input: Record<string, unknown>) {
  const { chatId, sequence, epoch } = input;
  return { op: 'checkpoint', state, chatId, sequence, expectedEpoch: epoch };
}
