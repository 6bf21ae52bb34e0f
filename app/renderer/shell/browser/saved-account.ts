import type { User } from '@nadri/api-client';
import type { OfflineCacheResult } from '../../platform/browser/offline/offline-cache';
import type { OfflineChats } from '../../platform/browser/offline/offline-chats';
import type { PlatformAdapter } from '../../platform/platform';

/** The account, or what the user should know when it can't be opened. */
export type SavedAccount = { readonly user: User } | { readonly message: string | null };

const UNREADABLE = 'Сохранённые чаты недоступны. Подключитесь к сети для входа.';
const NOT_CONFIRMED = 'Для доступа к сохранённым чатам подтвердите устройство с сетью.';

/** Finds the account that this browser has verified last, if this is still the device that was trusted then. */
export async function openSavedAccount(
  platform: Pick<PlatformAdapter, 'invokeCrypto'>,
  offline: OfflineChats,
): Promise<SavedAccount> {
  const userId = offline.offlineAccountUserId();
  if (!userId) return { message: null };
  let saved: OfflineCacheResult;
  try {
    saved = await offline.offlineCacheOperation(userId);
  } catch {
    return { message: UNREADABLE };
  }
  const { user, trustedDeviceId } = saved.cache;
  if (user?.id !== userId) return { message: null };
  try {
    // First, because it never makes a new device.
    await platform.invokeCrypto(userId, 'get_history', { previewChatIds: [] });
    const { id } = await platform.invokeCrypto(userId, 'identity');
    if (id !== trustedDeviceId || offline.offlineAccountUserId() !== userId) throw new Error('Changed');
  } catch {
    return { message: NOT_CONFIRMED };
  }
  return { user: user as User };
}
