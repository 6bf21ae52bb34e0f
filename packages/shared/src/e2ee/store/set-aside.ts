import { ownEntry } from '../../values';
import type { CryptoRecord, SetAside } from '../crypto-record';
import { changeCore, type StoreCall, type StoreFamily } from './store-operation';

/**
 * The record has one place for what is on its way, and undoing that takes the core's whole state back. What the service
 * doesn't take for now would keep all other chats waiting: it is set aside with its chat, until that one takes it up again.
 */
export const setAsideOperations = {
  async set_aside(call) {
    const { record, input } = call;
    const chatId = String(input.chatId);
    const { pendingSend, pendingCommit, deferredSend } = record;
    const isMeant = (one: { chatId: string } | undefined, clientEventId: unknown) =>
      one?.chatId === chatId && clientEventId === input.clientEventId;
    if (isMeant(deferredSend, deferredSend?.payload.clientEventId)) {
      return { result: { setAside: true }, next: withoutDeferred(record) };
    }
    const pending = [pendingSend, pendingCommit].find((one) => isMeant(one, one?.clientEventId));
    if (!pending) return { result: { setAside: false } };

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
    if (!held?.group && !held?.deferredSend) return { result: { takenUp: false } };
    if (record.pendingSend || record.pendingCommit) throw new Error('Pending operation must be resolved');
    const { group, pendingSend, pendingCommit, deferredSend, ...rest } = held;
    let next: CryptoRecord = { ...record, setAside: { ...record.setAside, [chatId]: rest } };
    if (!rest.attachmentUpload) delete next.setAside![chatId];
    if (deferredSend) next = { ...withoutDeferred(next), deferredSend };
    if (group) {
      const { state } = await exchangeGroup(call, record.state, group, chatId);
      const beforeState = record.state;
      next = {
        ...next,
        state,
        pendingSend: pendingSend && { ...pendingSend, beforeState },
        pendingCommit: pendingCommit && { ...pendingCommit, beforeState },
      };
    }
    return { result: { takenUp: true }, next };
  },

  /** The chats that wait with something, the messages among it, and whether it is more than files. */
  set_aside_chats({ record }) {
    const chats = Object.entries(record.setAside ?? {}).map(([chatId, held]) => {
      const messages = [held.pendingSend, held.deferredSend, held.attachmentUpload];
      const messageIds = [...new Set(messages.flatMap((one) => one?.messageId ?? []))];
      return { chatId, messageIds, hasEvent: isMessageSetAside(record, chatId) };
    });
    return { result: { chats } };
  },
} satisfies StoreFamily;

/** Whether the chat's group can't be used before its own event is settled. */
export const isGroupSetAside = (record: CryptoRecord, chatId: unknown): boolean =>
  !!ownEntry(record.setAside, String(chatId))?.group;

export function isMessageSetAside(record: CryptoRecord, chatId: string): boolean {
  const held = ownEntry(record.setAside, chatId);
  return !!held?.group || !!held?.deferredSend;
}

/** In a group that is joined again a message that waits must be encrypted again, and no earlier change of it counts. */
export function withoutOldGroup(record: CryptoRecord, chatId: string): CryptoRecord {
  const held = ownEntry(record.setAside, chatId);
  if (!held?.group) return record;
  const { group: _, pendingCommit: __, pendingSend: send, ...rest } = held;
  const deferredSend = send && {
    chatId,
    messageId: send.messageId,
    payload: send.payload,
    firstEventId: send.firstEventId,
  };
  return {
    ...record,
    setAside: { ...record.setAside, [chatId]: { ...rest, ...(deferredSend && { deferredSend }) } },
  };
}

export function withSetAside(record: CryptoRecord, chatId: string, held: SetAside): CryptoRecord {
  const entry = { ...ownEntry(record.setAside, chatId), ...held };
  return { ...record, setAside: { ...record.setAside, [chatId]: entry } };
}

/** Makes room for another chat's message that is to be encrypted again. */
export function withoutDeferred(record: CryptoRecord): CryptoRecord {
  const { deferredSend } = record;
  if (!deferredSend) return record;
  return { ...withSetAside(record, deferredSend.chatId, { deferredSend }), deferredSend: undefined };
}

function exchangeGroup({ callCore }: StoreCall, state: string, other: string, chatId: string) {
  const request = { op: 'exchange_group', state, other, chatId };
  return changeCore(callCore, request, 'Crypto group exchange failed', 'part');
}
