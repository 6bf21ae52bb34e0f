import type { PushMessage, PushTarget } from '@nadri/shared/push/push-message';
import type { DBSchema } from 'idb';
import { sharedConnection } from '../shared-connection';

/** A message's notification that was shown. The service worker writes it; the pages mark it as dealt with. */
export interface PushNotificationRecord extends Omit<PushMessage, 'title' | 'body'> {
  readonly notificationId: string;
  readonly receivedAt: number;
  /** The user clicked it. */
  readonly activatedAt?: number;
  readonly consumedAt?: number;
  readonly readAt?: number;
}

/** The last click on a notification that is not about a message. */
export interface PendingNavigation extends Partial<Omit<PushMessage, 'title' | 'body' | 'target'>> {
  readonly id: 'pending';
  readonly intentId: string;
  readonly notificationId?: string;
  readonly target: PushTarget;
}

/** One step on the way from a push message to the place that its notification leads to. */
export type PushTraceEvent = Readonly<Record<string, string | number | boolean | undefined>>;

interface PushDatabase extends DBSchema {
  events: { key: string; value: { eventId: string } };
  navigation: { key: string; value: PendingNavigation };
  trace: { key: number; value: PushTraceEvent };
  notifications: { key: string; value: PushNotificationRecord };
}

/** What the service worker and the pages tell each other, also while no page is open. */
export const openPushMetaDatabase = sharedConnection<PushDatabase>('nadri-push-meta', 5, (database) => {
  const has = (store: 'events' | 'navigation' | 'trace' | 'notifications') =>
    database.objectStoreNames.contains(store);
  if (!has('events')) database.createObjectStore('events', { keyPath: 'eventId' });
  if (!has('navigation')) database.createObjectStore('navigation', { keyPath: 'id' });
  if (!has('trace')) database.createObjectStore('trace', { keyPath: 'id', autoIncrement: true });
  if (!has('notifications')) database.createObjectStore('notifications', { keyPath: 'pushInteractionId' });
});
