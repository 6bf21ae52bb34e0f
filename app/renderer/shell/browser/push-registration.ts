/*
 * Ties the web push controller to the signed-in account for as long as the part runs. Device trust
 * decides whether a crypto binding is set, while realtime events, list changes and returns to the
 * page decide which notifications are closed. Live events are acted on at once; after a gap
 * closeReadElsewhere compares the shown notifications with fresh chat data. The returned function
 * removes the subscriptions, then clears the binding and the trace client.
 */
import type { Chat, ChatsClient, WebPushClient } from '@nadri/api-client';
import type { AccountChatList } from '../../chats/list/account-chat-list';
import type { AccountPart } from '../../core/account-part';
import type { PageSignals } from '../../core/page-signals';
import type { RealtimeClient } from '../../core/realtime-client';
import { subscribeRealtime } from '../../core/realtime-subscription';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { WebPushController } from '../../platform/browser/push/web-push-controller';
import type { DeviceTrust } from '../../security/device-trust';

interface PushRegistrationServices {
  readonly userId: string;
  readonly webPush: WebPushController;
  readonly webPushApi: WebPushClient;
  readonly chatsApi: Pick<ChatsClient, 'getChat'>;
  readonly realtime: Pick<RealtimeClient, 'on' | 'off'>;
  readonly protectedChats: Pick<ProtectedChats, 'bindPushInstallation'>;
  readonly list: Pick<AccountChatList, 'state' | 'refresh' | 'find'>;
  readonly signals: Pick<PageSignals, 'onReturn'>;
  readonly trust: Pick<DeviceTrust, 'state'>;
}

/** Keeps the browser's notifications those of this account, and closes them when their messages have been read. */
export class PushRegistration implements AccountPart {
  constructor(private readonly services: PushRegistrationServices) {}

  start(): () => void {
    const { userId, webPush, webPushApi, realtime, protectedChats, list, signals, trust } = this.services;
    const bind = (installationId: string) => protectedChats.bindPushInstallation(installationId);
    const followTrust = (isTrusted: boolean) => {
      webPush.setCryptoBinding(isTrusted ? bind : null);
      // Comes after setCryptoBinding, so that the refresh meets the new binding.
      if (isTrusted) void webPush.refreshRegistered(webPushApi);
    };
    const stops = [
      signals.onReturn(() => void this.closeReadElsewhere()),
      subscribeRealtime(realtime, {
        'realtime:ready': () => {
          void this.closeReadElsewhere();
          void webPush.retryRebind(webPushApi);
        },
        'call:accepted': ({ callId }) => void webPush.closeCallNotification(callId),
        'call:ended': ({ callId }) => void webPush.closeCallNotification(callId),
        'chat:read': (event) => {
          // Someone else's reading of the same chat says nothing of what this user has seen.
          if (event.userId === userId)
            void webPush.closeReadNotifications(new Map([[event.chatId, event.lastReadAt]]));
        },
      }),
      list.state.subscribe(({ chats }, before) => {
        // The store also changes for other reasons; the same array means that no chat was read.
        if (chats !== before.chats) void webPush.closeReadNotifications(newlyRead(chats, before.chats));
      }),
      trust.state.subscribe(({ deviceTrusted }, before) => {
        if (deviceTrusted !== before.deviceTrusted) followTrust(deviceTrusted);
      }),
    ];
    webPush.trace.setTraceClient(webPushApi);
    // What is still shown may be for the one who was signed in before.
    void webPush.refreshRegistered(webPushApi);
    return () => {
      for (const stop of stops) stop();
      // After the stops, or a trust change could set the binding again.
      webPush.setCryptoBinding(null);
      webPush.trace.setTraceClient(null);
    };
  }

  /** Without a connection this page hears of no reading, and pushes may come long after their messages. */
  private async closeReadElsewhere(): Promise<void> {
    const { webPush, list, chatsApi } = this.services;
    const notified = await webPush.notifiedChats();
    // Spares the requests below when no chat has a notification.
    if (notified.size === 0) return;
    await list.refresh();
    // A failed refresh may leave old counts in the list, which must not decide what is closed.
    if (list.state.getState().chatListError) return;
    for (const [chatId, time] of notified) {
      // The chats of a community's channels are in no list.
      const chat = list.find(chatId) ?? (await chatsApi.getChat(chatId).catch(() => null))?.chat;
      // A chat that neither the list nor the service gave has an undefined count, so its
      // notification stays.
      if (chat?.unreadCount === 0) await webPush.closeReadNotifications(new Map([[chatId, time]]));
    }
  }
}

/** Chats that were read elsewhere while this page could not hear of it. */
function newlyRead(chats: readonly Chat[], before: readonly Chat[]): Map<string, string> {
  // With a at 2 and b at 0 before, and a, b and the new c at 0 now, the result holds a and c, each
  // with the time of its last message. A chat without such a time is left out.
  const wereRead = new Set(before.filter(({ unreadCount }) => unreadCount === 0).map(({ id }) => id));
  return new Map(
    chats.flatMap(({ id, unreadCount, lastMessageAt }) =>
      unreadCount === 0 && lastMessageAt && !wereRead.has(id) ? [[id, lastMessageAt]] : [],
    ),
  );
}
