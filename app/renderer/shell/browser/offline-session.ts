/*
 * Lets a saved account be opened without the network, once the device proves to be the one stored
 * with it. open reads the account's id, then its cache, then asks the crypto platform for its
 * identity, and stops at the first step that fails. Beginning, ending and leaving a session are
 * passed on to the offline chats.
 */
import type { User } from '@nadri/api-client';
import { isPageOnline } from '../../core/page-environment';
import type { OfflineCacheResult } from '../../platform/browser/offline/offline-cache';
import type { OfflineChats } from '../../platform/browser/offline/offline-chats';
import type { PlatformAdapter } from '../../platform/platform';
import type { OfflineSession } from '../session/session-controller';

const UNREADABLE = 'Сохранённые чаты недоступны. Подключитесь к сети для входа.';
const NOT_CONFIRMED = 'Для доступа к сохранённым чатам подтвердите устройство с сетью.';

/** Opens the account that this browser has verified last, if this is still the device that was trusted then. */
export class BrowserOfflineSession implements OfflineSession {
  readonly isOnline = isPageOnline;
  readonly begin = () => {
    // A leaving mark from before is cleared before the new session starts.
    this.offline.setLeaving(false);
    this.offline.startOfflineSession();
  };
  readonly end = () => this.offline.endOfflineSession();
  readonly setLeaving = (isLeaving: boolean) => this.offline.setLeaving(isLeaving);
  readonly isLeaving = () => this.offline.isLeaving();
  readonly onOther = (listener: () => void) => this.offline.onOtherOfflineSession(listener);

  constructor(
    private readonly platform: Pick<PlatformAdapter, 'invokeCrypto'>,
    private readonly offline: OfflineChats,
  ) {}

  async open(): ReturnType<OfflineSession['open']> {
    const { offline, platform } = this;
    const userId = offline.offlineAccountUserId();
    // Without an account there is nothing to explain, so the message is null.
    if (!userId) return { message: null };
    let saved: OfflineCacheResult;
    try {
      saved = await offline.offlineCacheOperation(userId);
    } catch {
      return { message: UNREADABLE };
    }
    const { user, trustedDeviceId } = saved.cache;
    // Also covers a cache that holds no user.
    if (user?.id !== userId) return { message: null };
    try {
      // First, because it never makes a new device.
      await platform.invokeCrypto(userId, 'get_history', { previewChatIds: [] });
      const { id } = await platform.invokeCrypto(userId, 'identity');
      // The account is read again because it may have changed during the awaits; the throw lands
      // in the catch below, as a failed crypto call does.
      if (id !== trustedDeviceId || offline.offlineAccountUserId() !== userId) throw new Error('Changed');
    } catch {
      return { message: NOT_CONFIRMED };
    }
    return { user: user as User };
  }
}
