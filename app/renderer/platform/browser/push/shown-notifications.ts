import type { PushTarget } from '@nadri/shared/push/push-message';
import { markPushNotifications } from './intent-records';
import { inNotificationTurn } from './notification-turn';
import type { PushNotificationRecord } from './push-database';

interface NotificationData {
  readonly target?: PushTarget;
  readonly messageCreatedAt?: string;
}

/**
 * Closes the notifications of what the user has read meanwhile, here or elsewhere: of each chat what was written until
 * the given time. Never fails.
 */
export async function closeReadNotifications(readUntil: ReadonlyMap<string, number>): Promise<number> {
  const isRead = ({ target, messageCreatedAt = '' }: NotificationData) => {
    const time = target?.kind === 'chat' && readUntil.get(target.chatId);
    return !!time && Date.parse(messageCreatedAt) <= time;
  };
  const closed = await closeNotifications(isRead);
  // A click still leads to its chat.
  const isSettled = ({ activatedAt, readAt }: PushNotificationRecord) => !!activatedAt || !!readAt;
  await markPushNotifications((record) => !isSettled(record) && isRead(record), { readAt: Date.now() });
  return closed;
}

async function shownNotifications(): Promise<Notification[]> {
  const registration = await navigator.serviceWorker.getRegistration();
  return (await inNotificationTurn(async () => registration?.getNotifications?.())) ?? [];
}

/** By chat: the time of the message that its notification is about. Never fails. */
export async function notifiedChats(): Promise<Map<string, string>> {
  const shown = await shownNotifications().catch(() => []);
  return new Map(
    shown.flatMap(({ data }) => {
      const { target, messageCreatedAt }: NotificationData = data ?? {};
      return target?.kind === 'chat' && messageCreatedAt ? [[target.chatId, messageCreatedAt]] : [];
    }),
  );
}

/** Returns how many were closed. */
export async function closeNotifications(
  matches: (data: NotificationData) => boolean = () => true,
): Promise<number> {
  try {
    const covered = (await shownNotifications()).filter(({ data }) => matches(data ?? {}));
    for (const notification of covered) notification.close();
    return covered.length;
  } catch {
    return 0;
  }
}
