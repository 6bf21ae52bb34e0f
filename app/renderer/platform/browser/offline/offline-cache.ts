import type { User } from '@nadri/api-client';
import { isLooseId } from '@nadri/shared/e2ee/identifiers';
import { invokeProtectedJsonStore } from '../protected-json-store';
import { type OfflineChatCache, offlineCacheCodec } from './offline-cache-codec';
import {
  currentOfflineFence,
  isCurrentOfflineFence,
  offlineAccountUserId,
  renewCacheFence,
  setOfflineAccount,
} from './offline-fence';

export interface OfflineCacheResult {
  readonly cache: OfflineChatCache;
  readonly bytes: number;
  /** Another one than before, after a clear. */
  readonly fence: string | null;
}

/**
 * Reads or changes what is saved for an account. Rejects when the session or the account has changed since the fence
 * was taken, and then nothing is written.
 */
export async function offlineCacheOperation(
  userId: string,
  op = 'read',
  input: Record<string, unknown> = {},
  fence = currentOfflineFence(),
): Promise<OfflineCacheResult> {
  if (!isLooseId(userId)) throw new Error('Invalid offline account');
  let held = fence;
  const check = () => {
    if (!isCurrentOfflineFence(held)) throw new Error('Offline session changed');
    if ((offlineAccountUserId() ?? userId) !== userId) throw new Error('Offline account changed');
  };
  check();
  if (op === 'clear') held = renewCacheFence();
  const codec: typeof offlineCacheCodec = {
    ...offlineCacheCodec,
    update(...update) {
      // Others may have changed it while this operation waited for its turn.
      check();
      return offlineCacheCodec.update(...update);
    },
  };
  const run = async (operation: string) => {
    const result = (await invokeProtectedJsonStore(userId, codec, operation, input)) as OfflineCacheResult;
    check();
    return { ...result, fence: held };
  };
  // With a full disk nothing can be removed, but it can still be read.
  return op === 'read' ? run(op).catch(() => run('peek')) : run(op);
}

/** From now on the account can be opened without a connection, on this trusted device. */
export async function verifyOfflineAccount(
  user: User,
  stillCurrent: () => boolean,
  trustedDeviceId: string,
  fence = currentOfflineFence(),
): Promise<void> {
  const isCurrent = () => stillCurrent() && isCurrentOfflineFence(fence);
  if (!isCurrent() || !isLooseId(trustedDeviceId)) return;
  await offlineCacheOperation(user.id, 'verify', { user, trustedDeviceId }, fence);
  if (isCurrent()) setOfflineAccount(user.id, fence!);
}
