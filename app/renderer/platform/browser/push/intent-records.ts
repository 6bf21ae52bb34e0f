/*
 * Reads and updates two IndexedDB stores: the records of push notifications, and the navigation
 * entry under the key `pending`. `findPendingPushIntent` lets `resolveIntent` choose from both and
 * removes what that reports as expired or stale; `acknowledgePushIntent` deletes the pending entry
 * and stamps the record as consumed. Where both stores are involved, one transaction covers them,
 * so their changes take effect together or not at all. Database errors become a result or are
 * swallowed, except in `forgetPushIntents`, which rejects.
 */
import { openPushMetaDatabase, type PushNotificationRecord } from './push-database';
import { type ResolvedIntent, resolveIntent } from './resolve-intent';

export type IntentResult = ResolvedIntent & { readonly failure?: 'IDB_ERROR' };

export async function findPendingPushIntent(pushInteractionId?: string): Promise<IntentResult> {
  try {
    const database = await openPushMetaDatabase();
    const transaction = database.transaction(['navigation', 'notifications'], 'readwrite');
    const [navigation, notifications] = [
      transaction.objectStore('navigation'),
      transaction.objectStore('notifications'),
    ];
    // Between these reads and the deletes nothing else may be awaited, since IndexedDB commits a
    // transaction that has no requests left.
    const [pending, records] = await Promise.all([navigation.get('pending'), notifications.getAll()]);
    const intent = resolveIntent(records, pending, pushInteractionId, Date.now());
    await Promise.all([
      ...intent.expired.map((id) => notifications.delete(id)),
      intent.isPendingStale && navigation.delete('pending'),
      transaction.done,
    ]);
    return intent;
  } catch {
    // Looks like an empty result; only `failure` tells the two apart.
    return { target: null, ambiguous: [], diagnostics: [], failure: 'IDB_ERROR' };
  }
}

export type AcknowledgeOutcome = 'COMMITTED' | 'RECORD_MISSING' | 'IDB_ERROR';

/** The user has been where the notification leads. */
export async function acknowledgePushIntent(
  intentId: string,
  pushInteractionId?: string,
): Promise<AcknowledgeOutcome> {
  try {
    const database = await openPushMetaDatabase();
    const transaction = database.transaction(['navigation', 'notifications'], 'readwrite');
    const navigation = transaction.objectStore('navigation');
    const notifications = transaction.objectStore('notifications');
    const pending = await navigation.get('pending');
    // Either id is enough. Without the `!!` check, a missing interaction id would equal the
    // missing one of a pending entry, and the wrong entry would be deleted.
    const isPending =
      pending?.intentId === intentId ||
      (!!pushInteractionId && pending?.pushInteractionId === pushInteractionId);
    const record = pushInteractionId ? await notifications.get(pushInteractionId) : undefined;
    await Promise.all([
      isPending && navigation.delete('pending'),
      record && notifications.put({ ...record, consumedAt: Date.now() }),
      transaction.done,
    ]);
    // One of the two is enough for `COMMITTED`: a pending entry may have no record, and the
    // reverse.
    return isPending || record ? 'COMMITTED' : 'RECORD_MISSING';
  } catch {
    return 'IDB_ERROR';
  }
}

/** Merges the patch into the matching records. Never fails. */
export async function markPushNotifications(
  matches: (record: PushNotificationRecord) => boolean,
  patch: Partial<PushNotificationRecord>,
): Promise<void> {
  try {
    const transaction = (await openPushMetaDatabase()).transaction('notifications', 'readwrite');
    const records = await transaction.store.getAll();
    // The patch comes last in the spread, so its fields win over the stored ones.
    const changes = records.filter(matches).map((record) => transaction.store.put({ ...record, ...patch }));
    await Promise.all([...changes, transaction.done]);
  } catch {
    // The records only expire later.
  }
}

export async function forgetPushIntents(): Promise<void> {
  const transaction = (await openPushMetaDatabase()).transaction(
    ['navigation', 'notifications'],
    'readwrite',
  );
  await Promise.all([
    transaction.objectStore('navigation').clear(),
    transaction.objectStore('notifications').clear(),
    transaction.done,
  ]);
}
