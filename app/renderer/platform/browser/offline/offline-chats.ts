import { offlineCacheOperation, verifyOfflineAccount } from './offline-cache';
import {
  currentOfflineFence,
  endOfflineSession,
  isLeaving,
  isOfFormerUser,
  joinOfflineSession,
  offlineAccountUserId,
  onOtherOfflineSession,
  setLeaving,
  startOfflineSession,
} from './offline-fence';

/** What a browser keeps of an account, so that its protected chats can be read without a connection. */
export const offlineChats = {
  currentOfflineFence,
  startOfflineSession,
  endOfflineSession,
  onOtherOfflineSession,
  setLeaving,
  isLeaving,
  isOfFormerUser,
  joinOfflineSession,
  offlineAccountUserId,
  verifyOfflineAccount,
  offlineCacheOperation,
};

export type OfflineChats = typeof offlineChats;
