import { markPushNotifications } from './intent-records';

interface NotificationData {
  readonly target?: { readonly kind: string; readonly chatId?: string };
  readonly messageCreatedAt?: string;
}

/** Closes the notifications of what the user has read of a chat meanwhile, here or elsewhere. Never fails. */
export async function closeReadNotifications(chatId: string, lastReadAt: string): Promise<number> {
  const readUntil = Date.parse(lastReadAt);
  const isRead = ({ target, messageCreatedAt = '' }: NotificationData) =>
    target?.kind === 'chat' && target.chatId === chatId && Date.parse(messageCreatedAt) <= readUntil;
  const closed = await closeNotifications(isRead);
  await markPushNotifications((record) => !record.readAt && isRead(record), { readAt: readUntil });
  return closed;
}

/** Returns how many were closed. */
export async function closeNotifications(
  matches: (data: NotificationData) => boolean = () => true,
): Promise<number> {
  try {
    const registration = await navigator.serviceWorker.getRegistration();
    const shown = (await registration?.getNotifications?.()) ?? [];
    const covered = shown.filter(({ data }) => matches(data ?? {}));
    for (const notification of covered) notification.close();
    return covered.length;
  } catch {
    return 0;
  }
}
