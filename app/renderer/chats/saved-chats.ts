import type { Chat, User } from '@nadri/api-client';
import type { AccountPart } from '../core/account-part';
import type { ProtectedChats } from '../e2ee/protected-chats';
import type { OfflineChats } from '../platform/browser/offline/offline-chats';

/** A chat that is read all the time is noted now and then. */
const NOTE_INTERVAL_MS = 10 * 60_000;

export interface SavedChatsServices {
  readonly user: User;
  readonly offline: OfflineChats;
  readonly protectedChats: Pick<ProtectedChats, 'localPreviews'>;
  /** Null unless the account trusts this device. */
  trustedDeviceId(): Promise<string | null>;
  /** Calls the listener when the service has said that the account trusts this device. */
  onTrusted(listener: () => void): () => void;
}

/** Notes which protected chats the user reads in a browser, so that they can be opened there without a connection. */
export class SavedChats implements AccountPart {
  private isRunning = false;
  /** On the monotonic clock. */
  private readonly notedAt = new Map<string, number>();
  private notedUnder: string | null = null;

  constructor(private readonly services: SavedChatsServices) {}

  start(): () => void {
    this.isRunning = true;
    const verify = () => this.verify(this.services.offline.currentOfflineFence());
    const unsubscribe = this.services.onTrusted(() => void verify().catch(() => {}));
    return () => {
      unsubscribe();
      this.isRunning = false;
      this.notedAt.clear();
    };
  }

  /** For the list, the one with the newest message first. */
  async read(): Promise<Chat[]> {
    const { offline, user, protectedChats } = this.services;
    const { cache } = await offline.offlineCacheOperation(user.id);
    const previews = await protectedChats.localPreviews(Object.keys(cache.entries));
    return Object.values(cache.entries)
      .map(({ chat }) => ({
        ...chat,
        avatarUrl: null,
        lastMessagePreview: null,
        lastMessageAt: previews[chat.id]?.createdAt ?? null,
        pinnedAt: null,
        scrollPinnedAt: null,
        mutedUntil: null,
        muteIndefinitely: false,
        muted: false,
      }))
      .sort((one, other) => (other.lastMessageAt ?? '').localeCompare(one.lastMessageAt ?? ''));
  }

  /** The user reads the chat, and the service is there. */
  readonly note = async (chat: Chat): Promise<void> => {
    // After the user has cleared what was saved, everything is new again.
    const fence = this.services.offline.currentOfflineFence();
    if (fence !== this.notedUnder) this.notedAt.clear();
    this.notedUnder = fence;
    const notedAt = this.notedAt.get(chat.id);
    if (!this.isRunning || (notedAt !== undefined && performance.now() - notedAt < NOTE_INTERVAL_MS)) return;
    this.notedAt.set(chat.id, performance.now());
    await this.save(chat).catch((error) => {
      this.notedAt.delete(chat.id);
      console.warn('[chats] a chat was not saved for reading offline', error);
    });
  };

  private async save(chat: Chat): Promise<void> {
    const { offline, user } = this.services;
    const fence = offline.currentOfflineFence();
    if (!(await this.verify(fence))) {
      this.notedAt.delete(chat.id);
      return;
    }
    const record = { ...chat, cryptoMode: 'e2ee_required' };
    await offline.offlineCacheOperation(user.id, 'open', { chat: record }, fence);
  }

  /** Returns whether the account can be opened here without a connection. */
  private async verify(fence: string | null): Promise<boolean> {
    const { offline, user, trustedDeviceId } = this.services;
    const deviceId = await trustedDeviceId();
    if (!deviceId) return false;
    await offline.verifyOfflineAccount(user, () => this.isRunning, deviceId, fence);
    return offline.offlineAccountUserId() === user.id;
  }

  readonly forgetChat = (chatId: string): void => {
    const { offline, user } = this.services;
    if (offline.offlineAccountUserId() !== user.id) return;
    offline.offlineCacheOperation(user.id, 'forget', { chatId }).catch(() => {});
  };
}
