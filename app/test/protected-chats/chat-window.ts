import type { User } from '@nadri/api-client';
import { type AccountChats, openChats } from '../../renderer/chats/open-chats';
import { AccountServices } from '../../renderer/core/account-services';
import { pageSignals } from '../../renderer/core/page-signals';
import { RealtimeClient } from '../../renderer/core/realtime-client';
import { accountTransportServices } from '../../renderer/e2ee/account-runtime';
import { CryptoTransport } from '../../renderer/e2ee/crypto-transport';
import { createProtectedChats } from '../../renderer/e2ee/protected-chats';
import { SelfGroupTransport } from '../../renderer/e2ee/self-group-transport';
import type { PlatformAdapter } from '../../renderer/platform/platform';
import type { DesktopNotificationPayload } from '../../src/bridge/types';
import type { Installation } from './installation';

class SilentAudio {
  async play(): Promise<void> {}
  pause(): void {}
}

/** What the chats ask of the page around them; all windows of a test share it. */
export function playPage(): void {
  const stored = new Map<string, string>();
  const storage = {
    get length() {
      return stored.size;
    },
    key: (index: number) => [...stored.keys()][index] ?? null,
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  };
  const document = Object.assign(new EventTarget(), {
    visibilityState: 'visible',
    hasFocus: () => false,
    activeElement: null,
  });
  const page = { window: new EventTarget(), document, localStorage: storage, navigator: { onLine: true } };
  Object.assign(globalThis, page, { Audio: SilentAudio });
}

/** The chats of one installation as its window has them, over the real clients. */
export class ChatWindow {
  readonly chats: AccountChats;
  readonly notifications: DesktopNotificationPayload[] = [];
  /** Chats whose files were cancelled. */
  readonly cancelledUploads: string[] = [];
  private readonly realtime: RealtimeClient;
  private readonly services: AccountServices;
  private readonly stop: () => void;

  constructor(
    readonly device: Installation,
    displayName: string,
  ) {
    const { client, runtime, userId } = device;
    const { origin: baseUrl, accessToken } = client;
    this.services = new AccountServices(userId, { baseUrl, refresh: async () => false });
    this.services.authorize(accessToken);
    this.realtime = new RealtimeClient(`${baseUrl}/ws`, { recordSignaling: () => {} });
    const transportServices = accountTransportServices(
      device.services,
      { fetch: device.services.fetch as typeof fetch, isOnline: device.services.isOnline },
      { partnerOf: (...asked) => this.chats.list.partnerOf(...asked) },
    );
    const platform = {
      showNotification: async (notification: DesktopNotificationPayload) => {
        this.notifications.push(notification);
      },
      getNotificationSoundUrl: async () => '',
      purgeLegacyResources: async () => {},
    };
    this.chats = openChats({
      user: { id: userId, displayName } as User,
      services: this.services,
      protectedChats: createProtectedChats(
        () => new CryptoTransport(runtime, userId, baseUrl, transportServices),
      ),
      platform: platform as unknown as PlatformAdapter,
      realtime: this.realtime,
      baseUrl,
      signals: pageSignals,
      runtime,
      selfGroup: () => new SelfGroupTransport(runtime, userId, baseUrl, transportServices),
      uploads: {
        enqueue: () => '',
        acknowledge: () => {},
        cancelAll: (chatId) => this.cancelledUploads.push(chatId),
      },
      uploadPart: async () => '',
      channelName: () => undefined,
      channels: { find: () => undefined, refresh: async () => true },
      plainHistoryPurged: () => {},
    });
    this.realtime.connect(accessToken);
    this.stop = this.chats.start();
  }

  /** As the user does it: the messages are shown from now on. */
  open(chatId: string) {
    const conversation = this.chats.conversation(chatId);
    conversation.show();
    this.chats.setVisibleChat(chatId);
    return conversation;
  }

  texts(chatId: string): (string | null)[] {
    return this.chats
      .conversation(chatId)
      .state.getState()
      .messages.map(({ text }) => text);
  }

  async write(chatId: string, text: string): Promise<void> {
    const composer = this.chats.composer({ chatId });
    composer.change({ text });
    await composer.submit();
  }

  close(): void {
    this.stop();
    this.realtime.disconnect();
    this.services.close();
  }
}
