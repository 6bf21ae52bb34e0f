import { isPlainRecord } from '@nadri/shared/values';
import { guardedLocalStorage } from '../../core/guarded-storage';
import { readStoredJson } from '../../core/stored-json';

interface PendingGroupCreation {
  title: string;
  /** Sorted. */
  participantIds: string[];
  requestId: string;
}

const keyOf = (userId: string) => `nadri-pending-group-create:${userId}`;

function read(key: string): Partial<PendingGroupCreation> {
  const stored = readStoredJson(guardedLocalStorage, key);
  return isPlainRecord(stored) ? stored : {};
}

/**
 * The id under which the service makes this group at most once. It outlives lost responses and restarts, until
 * `forgetPendingGroup`.
 */
export function pendingGroupRequestId(userId: string, title: string, participantIds: string[]): string {
  const key = keyOf(userId);
  const stored = read(key);
  const isSame =
    stored.title === title && JSON.stringify(stored.participantIds) === JSON.stringify(participantIds);
  const requestId =
    isSame && stored.requestId && typeof stored.requestId === 'string'
      ? stored.requestId
      : crypto.randomUUID();
  try {
    localStorage.setItem(key, JSON.stringify({ title, participantIds, requestId }));
  } catch {
    // A full storage costs only the protection from a second group.
  }
  return requestId;
}

export function forgetPendingGroup(userId: string): void {
  try {
    localStorage.removeItem(keyOf(userId));
  } catch {
    // As above.
  }
}
