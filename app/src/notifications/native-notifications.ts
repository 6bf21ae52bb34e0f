/*
 * Turns a payload into a system notification and, on a click, brings up the main window and tells
 * its page what to open. The target is worked out when the notification is shown and stays in the
 * closure that both the click and the button run. A stream goes before a chat; with neither, the
 * click just shows the window.
 */
import type { DesktopNotificationPayload, StreamNotificationTarget } from '../bridge/types';
import type { HostContext, NotificationService } from '../host-services';
import { notificationIcon } from './notification-icon';

/** The system's own notifications; a click opens what they are about. */
export class NativeNotifications implements NotificationService {
  constructor(private readonly context: Pick<HostContext, 'platform' | 'sendToMain' | 'showMainWindow'>) {}

  async show(payload: DesktopNotificationPayload): Promise<boolean> {
    const { app, notifications } = this.context.platform;
    const stream = streamTarget(payload);
    const open = () => this.open(payload, stream);
    // Other systems get no button, but a click there opens the same stream.
    const hasButton = stream && app.os === 'win32';
    return notifications.show({
      title: withoutZeros(payload.title),
      body: withoutZeros(payload.body),
      silent: true,
      iconRgba: notificationIcon(payload.kind),
      ...(hasButton ? { actions: [{ id: 'watch', label: 'Смотреть трансляцию' }] } : {}),
      onClick: open,
      onAction: open,
    });
  }

  closeAll(): Promise<void> {
    return this.context.platform.notifications.closeAll();
  }

  private open({ chatId }: DesktopNotificationPayload, stream: StreamNotificationTarget | null): void {
    // Without a window there is no page to tell, so the target is dropped.
    if (!this.context.showMainWindow()) return;
    if (stream) this.context.sendToMain('notifications:open-stream', stream);
    else if (chatId) this.context.sendToMain('notifications:open-chat', chatId);
  }
}

/** The system refuses texts with zero characters, which another user's message may hold. */
const withoutZeros = (text: string) => text.replaceAll('\0', '');

function streamTarget({
  kind,
  communityId,
  channelId,
  userId,
}: DesktopNotificationPayload): StreamNotificationTarget | null {
  // An empty id counts as missing; open then falls back to the chat, if there is one.
  if (kind !== 'stream' || !communityId || !channelId || !userId) return null;
  return { communityId, channelId, userId };
}
