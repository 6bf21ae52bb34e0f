import { ownEntry } from '../../values';
import type { ByChat, CryptoRecord, LeftChat } from '../crypto-record';
import { changeCore, type StoreFamily, selfChatId } from './store-operation';
import type { GroupMemberKey } from './store-operations';

const KEPT_MS = 30 * 24 * 60 * 60 * 1000;

/**
 * In devices. The keys of a smaller group take a few kilobytes, and may be the last ones: its other devices may be this user's,
 * too, or not in use any more. Then nobody could let anybody in, should the user come back.
 */
const SMALLEST_FORGOTTEN_GROUP = 16;

/**
 * A group's keys are of use as long as this device may go on where it was. Only the user can say that it won't: the service
 * may claim of any chat that it is gone, and give it back later with all that was written meanwhile. Who leaves by mistake
 * comes back within days, perhaps before a member has taken the device out. Whoever comes back later is let in anew, and reads
 * what is written from then on.
 */
export const leftGroupOperations = {
  async chats_left({ userId, record, input, callCore }) {
    const leftChats = { ...record.leftChats };
    for (const chatId of input.chatIds as string[]) {
      // The service names the chats of a community, and nobody leaves the group of their own devices.
      if (chatId === selfChatId(userId)) continue;
      const group = await callCore({ op: 'get_checkpoint', state: record.state, chatId });
      if (group.groupId) leftChats[chatId] = { leftAt: Number(input.now), sequence: Number(group.sequence) };
    }
    return { result: { noted: true }, next: { ...record, leftChats } };
  },

  async forget_left_groups({ record, input, callCore }) {
    const { leftChats = {}, pendingSend, pendingCommit } = record;
    const present = new Set(input.chatIds as string[]);
    const kept: ByChat<LeftChat> = {};
    let { state } = record;
    let isFirst = true;
    for (const [chatId, left] of Object.entries(leftChats)) {
      const group = await callCore({ op: 'get_checkpoint', state, chatId });
      const isBack = present.has(chatId) || group.sequence !== left.sequence;
      if (!group.groupId || isBack) continue;
      // Undoing what is on its way, in whatever chat, would bring the keys back.
      const isBusy = pendingSend || pendingCommit || isWaiting(record, chatId);
      // Everything else of the account waits meanwhile: after a community with many channels, they go one at a time.
      if (isBusy || !isFirst || Number(input.now) - left.leftAt < KEPT_MS) {
        kept[chatId] = left;
        continue;
      }
      isFirst = false;
      const { members = [] } = await callCore({ op: 'members', state, chatId });
      if ((members as GroupMemberKey[]).length < SMALLEST_FORGOTTEN_GROUP) continue;
      const request = { op: 'forget_group', state, chatId, identity: record.id };
      ({ state } = await changeCore(callCore, request, 'Crypto group could not be forgotten'));
    }
    const isUnchanged = Object.keys(kept).length === Object.keys(leftChats).length;
    return {
      result: { done: true },
      next: isUnchanged ? undefined : { ...record, state, leftChats: kept },
    };
  },
} satisfies StoreFamily;

/** Something of the chat is still to be sent, or to be shown. */
const isWaiting = (record: CryptoRecord, chatId: string): boolean =>
  [record.setAside, record.initialSends, record.withheldMessages].some((all: ByChat<unknown> | undefined) =>
    ownEntry(all, chatId),
  ) || [record.deferredSend, record.attachmentUpload].some((one) => one?.chatId === chatId);
