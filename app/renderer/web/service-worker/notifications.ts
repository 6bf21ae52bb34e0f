/*
 * Shows push messages as system notifications and leads a click on one to a page of the
 * application. A push is parsed, recorded if it is a chat message, and shown; the rest of the
 * message travels in the notification's data and comes back with the click. The click is stored
 * first and then signalled to an open window, or put into the address of a new one. Both the
 * stored entry and the signal carry the push interaction id, which ties them together.
 */
import {
  isChatMessageNotificationType,
  type PushMessage,
  readPushMessage,
} from '@nadri/shared/push/push-message';
import { inNotificationTurn } from '../../platform/browser/push/notification-turn';
import { openPushMetaDatabase } from '../../platform/browser/push/push-database';

declare const self: ServiceWorkerGlobalScope;

const APPEARANCE = { icon: '/icon-192.png', lang: 'ru' } as const;

self.addEventListener('push', (event) => event.waitUntil(announce(event.data)));

self.addEventListener('notificationclick', (event) => {
  event.notification.close();
  // The browser may stop the worker once its handlers are done, so waitUntil keeps it alive until
  // the window is found or opened.
  event.waitUntil(follow(event.notification.data));
});

self.addEventListener('message', (event) => {
  if (event.data?.type === 'NADRI_END_NOTIFICATIONS') event.waitUntil(end());
});

/** Browsers take the right to push away from pages that don't show a notification for each message. */
async function announce(data: PushMessageData | null): Promise<void> {
  const message = readPushMessage(parse(data));
  // An unreadable message still gets a general notification. It has no data, so a click on it
  // reaches follow as null and merely brings up a page.
  if (!message) {
    await show('Nadri', { ...APPEARANCE, body: 'Новое сообщение' });
    return;
  }
  // Recorded before it is shown, so that a quick click finds the record. A failed write is only
  // logged, as the notification must appear anyway.
  await keepRecord(message).catch((error) => console.warn('[push] a notification is not kept', error));
  const { title, body, ...context } = message;
  // A notification with the same tag replaces the earlier one, and renotify makes it alert again
  // instead of changing silently.
  const options = { ...APPEARANCE, body, tag: message.notificationTag, renotify: true, data: context };
  await show(title, options);
}

async function end(): Promise<void> {
  for (const notification of await inNotificationTurn(() => self.registration.getNotifications()))
    notification.close();
  const subscription = await self.registration.pushManager.getSubscription();
  await subscription?.unsubscribe();
}

const show = (title: string, options: NotificationOptions) =>
  inNotificationTurn(() => self.registration.showNotification(title, options));

/**
 * Gives undefined for a push without data and null for one that isn't JSON; neither throws.
 */
function parse(data: PushMessageData | null): unknown {
  try {
    return data?.json();
  } catch {
    return null;
  }
}

async function keepRecord({ title: _, body: __, ...message }: PushMessage): Promise<void> {
  if (!isChatMessageNotificationType(message.notificationType)) return;
  // IndexedDB commits a transaction that has no requests left, so only requests of this
  // transaction may be awaited until it is done.
  const transaction = (await openPushMetaDatabase()).transaction('notifications', 'readwrite');
  const { store } = transaction;
  // The new notification takes the place of the chat's earlier one, which nobody can click any more.
  const replaced = (await store.getAll()).filter(
    ({ notificationTag, activatedAt, consumedAt, readAt }) =>
      notificationTag === message.notificationTag && !activatedAt && !consumedAt && !readAt,
  );
  const notificationId = message.pushInteractionId;
  // The deletions are queued before the put: if the same message arrives twice, its old record is
  // among the replaced, and the new one still remains.
  await Promise.all([
    ...replaced.map(({ pushInteractionId }) => store.delete(pushInteractionId)),
    store.put({ ...message, notificationId, receivedAt: Date.now() }),
    transaction.done,
  ]);
}

type Clicked = Omit<PushMessage, 'title' | 'body'> | null;

async function follow(clicked: Clicked): Promise<void> {
  const signal = clicked && signalOf(clicked);
  if (clicked) await keepClick(clicked).catch((error) => console.warn('[push] a click is not kept', error));
  // Includes windows that this worker doesn't control, which would otherwise be missed and opened
  // a second time.
  const windows = await self.clients.matchAll({ type: 'window', includeUncontrolled: true });
  // Guests of a meeting have a page of their own.
  const pages = windows.filter(({ url }) => new URL(url).pathname === '/');
  const page = pages.find(({ focused }) => focused) ?? pages[0];
  if (!page) {
    // The address alone carries the click if the browser returns no window to post to.
    const opened = await self.clients.openWindow(signal?.address ?? '/');
    if (signal) opened?.postMessage({ ...signal.message, phase: 'AFTER_OPEN' });
    return;
  }
  // Sent on both sides of the focus, with a phase to tell them apart. A refused focus is ignored,
  // so the second message follows regardless.
  if (signal) page.postMessage({ ...signal.message, phase: 'BEFORE_FOCUS' });
  await page.focus().catch(() => {});
  if (signal) page.postMessage({ ...signal.message, phase: 'AFTER_FOCUS' });
}

const intentOf = ({ pushInteractionId, target: _, ...context }: NonNullable<Clicked>) => ({
  ...context,
  notificationId: pushInteractionId,
  intentId: pushInteractionId,
});

/** Stores the click for the pages, also for one that is opened later. */
async function keepClick(clicked: NonNullable<Clicked>): Promise<void> {
  const { pushInteractionId, notificationType, target } = clicked;
  const database = await openPushMetaDatabase();
  if (isChatMessageNotificationType(notificationType)) {
    const { store, done } = database.transaction('notifications', 'readwrite');
    const record = await store.get(pushInteractionId);
    // Without a record, for example after a failed write, nothing is stored, but the transaction
    // is still awaited.
    await Promise.all([record && store.put({ ...record, activatedAt: Date.now() }), done]);
  } else if (target) await database.put('navigation', { ...intentOf(clicked), id: 'pending', target });
}

/** What makes a page look for the click: a message to an open one, an address for a new one. */
function signalOf(clicked: NonNullable<Clicked>) {
  const { pushInteractionId, notificationType, target } = clicked;
  const intent = intentOf(clicked);
  if (isChatMessageNotificationType(notificationType)) {
    return {
      address: `/?pushInteractionId=${pushInteractionId}`,
      message: {
        type: 'NADRI_PUSH_INTENT_AVAILABLE',
        diagnostic: { ...target, ...intent },
        pushInteractionId,
      },
    };
  }
  // Without a target there is no signal, and the click only focuses or opens a page.
  return (
    target && {
      address: `/?pushTarget=${encodeURIComponent(JSON.stringify({ ...target, ...intent }))}`,
      message: { type: 'NADRI_NOTIFICATION_NAVIGATE', target, ...intent },
    }
  );
}
