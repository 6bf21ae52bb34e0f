import { ownEntry } from '../../values';
import type {
  CryptoRecord,
  DeviceFields,
  PendingAttachmentUpload,
  PendingSend,
  SetAside,
} from '../crypto-record';
import { changeCore, type StoreCall, type StoreFamily } from './store-operation';

/**
 * The record has one place for the event that is on its way, and undoing that takes the core's whole state back. What the
 * service doesn't take for now would keep all other chats waiting: it is set aside with its chat, until that one takes it
 * up again.
 */
export const setAsideOperations = {
  async set_aside(call) {
    const { record, input } = call;
    const { pendingSend, pendingCommit } = record;
    const pending = pendingSend ?? pendingCommit;
    const isMeant = pending?.chatId === input.chatId && pending?.clientEventId === input.clientEventId;
    if (!pending || !isMeant) return { result: { setAside: false } };

    const { chatId } = pending;
    const { state, part } = await exchangeGroup(call, record.state, pending.beforeState, chatId);
    const stored = { ...pending, beforeState: '' };
    const held = pending === pendingSend ? { pendingSend: stored } : { pendingCommit: stored };
    const next = withSetAside(record, chatId, { ...held, group: part } as SetAside);
    return {
      result: { setAside: true },
      next: { ...next, state, pendingSend: undefined, pendingCommit: undefined },
    };
  },

  async take_up(call) {
    const { record, input } = call;
    const chatId = String(input.chatId);
    const held = ownEntry(record.setAside, chatId);
    if (!held?.group) return { result: { takenUp: false } };
    const { pendingSend, pendingCommit } = held;
    // By a tab of an earlier version, which doesn't know what is set aside, and has gone on with the group.
    if (pendingSend && isSent(record, pendingSend)) {
      return { result: { takenUp: false }, next: withoutGroup(record, chatId) };
    }
    if (record.pendingSend || record.pendingCommit) throw new Error('Pending operation must be resolved');
    const { state } = await exchangeGroup(call, record.state, held.group, chatId);
    const beforeState = record.state;
    const next = {
      ...withoutGroup(record, chatId),
      state,
      pendingSend: pendingSend && { ...pendingSend, beforeState },
      pendingCommit: pendingCommit && { ...pendingCommit, beforeState },
    };
    return { result: { takenUp: true }, next };
  },

  set_aside_chats({ record }) {
    const isWaiting = ({ attachmentUpload: _, ...held }: SetAside) => Object.values(held).some(Boolean);
    const chats = Object.entries(record.setAside ?? {}).filter(([, held]) => isWaiting(held));
    return { result: { chatIds: chats.map(([chatId]) => chatId) } };
  },
} satisfies StoreFamily;

/** Only the latest receipts are kept, and histories hold messages alone. */
const isSent = (record: CryptoRecord, { chatId, messageId, clientEventId }: PendingSend): boolean =>
  !!ownEntry(record.sendReceipts, clientEventId) ||
  !!ownEntry(record.historyByChat, chatId)?.some((row) => row.messageId === messageId);

/** Whether the chat's group can't be used before its own event is settled. */
export const isGroupSetAside = (record: CryptoRecord, chatId: unknown): boolean =>
  !!ownEntry(record.setAside, String(chatId))?.group;

/** What the chat has on its way, be it in the account's place or set aside. */
export function heldBy<Field extends Exclude<keyof SetAside, 'group'>>(
  record: CryptoRecord,
  chatId: string,
  field: Field,
): SetAside[Field] {
  const inPlace = record[field];
  return inPlace?.chatId === chatId ? inPlace : ownEntry(record.setAside, chatId)?.[field];
}

/** The messages with files that wait to be sent. */
export const uploadsOf = ({ attachmentUpload, setAside = {} }: DeviceFields): PendingAttachmentUpload[] =>
  [attachmentUpload, ...Object.values(setAside).map((held) => held.attachmentUpload)].filter((one) => !!one);

/**
 * Only a device in the account makes backups. One that has its recovery keys, but no backup of its own, has got a new identity after
 * it was revoked: what has waited on it since may be somebody else's, and would go out by itself.
 */
export function dropForeignUploads(record: CryptoRecord): void {
  if (!record.recovery || record.recovery.contentHash) return;
  delete record.attachmentUpload;
  delete record.setAside;
}

/** Those that do not wait any more after a change. */
export function endedUploads(before: DeviceFields, after: DeviceFields): PendingAttachmentUpload[] {
  const waiting = new Set(uploadsOf(after).map(({ messageId }) => messageId));
  return uploadsOf(before).filter(({ messageId }) => !waiting.has(messageId));
}

/** Gives up the chat's event, as if it had never been prepared. */
export function withoutGroup(record: CryptoRecord, chatId: string): CryptoRecord {
  const { group: _, pendingSend: __, pendingCommit: ___, ...rest } = ownEntry(record.setAside, chatId) ?? {};
  return withHeld(record, chatId, rest);
}

/** In a group that is joined again a message that waits must be encrypted again, and no earlier change of it counts. */
export function withoutOldGroup(record: CryptoRecord, chatId: string): CryptoRecord {
  const send = ownEntry(record.setAside, chatId)?.pendingSend;
  const next = withoutGroup(record, chatId);
  // Drafts and verified contacts are written anew.
  if (!send || chatId.startsWith('self:')) return next;
  const { messageId, payload, firstEventId } = send;
  const deferredSend = { chatId, messageId, payload, firstEventId, mayHaveArrived: true } as const;
  return withSetAside(next, chatId, { deferredSend });
}

export const withSetAside = (record: CryptoRecord, chatId: string, held: SetAside): CryptoRecord =>
  withHeld(record, chatId, { ...ownEntry(record.setAside, chatId), ...held });

function withHeld(record: CryptoRecord, chatId: string, held: SetAside): CryptoRecord {
  const { [chatId]: _, ...others } = record.setAside ?? {};
  const isEmpty = Object.values(held).every((one) => one === undefined);
  return { ...record, setAside: isEmpty ? others : { ...others, [chatId]: held } };
}

function exchangeGroup({ callCore }: StoreCall, state: string, other: string, chatId: string) {
  const request = { op: 'exchange_group', state, other, chatId };
  return changeCore(callCore, request, 'Crypto group exchange failed', 'part');
}
