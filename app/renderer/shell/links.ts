import { ApiError, type Chat, type ChatsClient, type UsersClient } from '@nadri/api-client';
import { USER_LINK_USERNAME_PATTERN } from '@nadri/shared/links/public-invite';
import type { AccountPart } from '../core/account-part';
import type { ProtectedChats } from '../e2ee/protected-chats';
import type { PlatformAdapter } from '../platform/platform';
import type { Navigation } from './window/navigation';

export interface LinksServices {
  readonly platform: Pick<
    PlatformAdapter,
    'onInviteOpen' | 'consumeInviteToken' | 'onUserLinkOpen' | 'consumeUserLink' | 'onNotificationOpenChat'
  >;
  readonly usersApi: Pick<UsersClient, 'getByUsername'>;
  readonly chatsApi: Pick<ChatsClient, 'createDirectChat' | 'getChat'>;
  readonly protectedChats: Pick<ProtectedChats, 'notificationContext'>;
  readonly navigation: Pick<
    Navigation,
    'beginLookup' | 'openChat' | 'openChannel' | 'openProfile' | 'showError' | 'knowsChat'
  >;
  openInvite(token: string): void;
  /** A voice channel shows its messages again. */
  leaveStage(): void;
  /** Whether somebody is calling the user from this chat. */
  isRinging(chatId: string): boolean;
  /** Whether a browser has opened the account without the service, whose return starts the account's parts again. */
  isSavedOnly(): boolean;
}

const UNREACHABLE = 'Не удалось открыть этот чат. Проверьте ссылку или настройки доступа.';

/** Leads where a link or a notification outside of the window points to. */
export class Links implements AccountPart {
  constructor(private readonly services: LinksServices) {}

  start(): () => void {
    const { platform, openInvite, isSavedOnly, isRinging } = this.services;
    // The host keeps the last link of each kind until it is taken, also one that came before the sign-in.
    const takeInvite = async () => {
      const token = await platform.consumeInviteToken();
      if (token) openInvite(token);
    };
    const takeUser = async () => {
      const username = await platform.consumeUserLink();
      if (username && USER_LINK_USERNAME_PATTERN.test(username)) void this.openUser(username);
    };
    const stops = [
      platform.onInviteOpen(() => void takeInvite()),
      platform.onUserLinkOpen(() => void takeUser()),
      platform.onNotificationOpenChat((chatId) => {
        // The call is shown over any chat, and a voice note that is being recorded would be lost with its chat.
        if (!isRinging(chatId)) void this.openNotifiedChat(chatId);
      }),
    ];
    // Without the service they would lead nowhere.
    if (!isSavedOnly()) {
      void takeInvite();
      void takeUser();
    }
    return () => {
      for (const stop of stops) stop();
    };
  }

  /** Opens the chat with this user, or their profile when it is the own one. */
  readonly openUser = async (username: string): Promise<void> => {
    const { usersApi, chatsApi, navigation } = this.services;
    const isWanted = navigation.beginLookup();
    try {
      const { id, isSelf, canMessage } = await usersApi.getByUsername(username);
      if (!isWanted()) return;
      if (isSelf) {
        navigation.openProfile(id);
        return;
      }
      const chat = canMessage ? await chatsApi.createDirectChat(id) : null;
      if (!isWanted()) return;
      if (chat) navigation.openChat(chat.chatId);
      else navigation.showError(UNREACHABLE);
    } catch {
      if (isWanted()) navigation.showError(UNREACHABLE);
    }
  };

  /**
   * The chats of a community's channels are in no list, so the service has to say where they belong. Returns
   * false when it can't, or when the chat may not be opened by then, so that another attempt may lead there.
   */
  async openNotifiedChat(chatId: string, mayOpen = () => true): Promise<boolean> {
    const { chatsApi, navigation, leaveStage } = this.services;
    if (navigation.knowsChat(chatId)) {
      if (!mayOpen()) return false;
      navigation.openChat(chatId);
      return true;
    }
    const isWanted = navigation.beginLookup();
    try {
      const { chat } = await chatsApi.getChat(chatId);
      const channel = chat.communityChannel ?? (await this.channelOf(chat));
      if (!isWanted()) return true;
      if (!mayOpen()) return false;
      if (channel) {
        leaveStage();
        navigation.openChannel(channel.communityId, channel.id);
      } else {
        navigation.openChat(chatId);
      }
      return true;
    } catch (error) {
      if (isWanted()) navigation.showError(UNREACHABLE);
      return error instanceof ApiError && [403, 404].includes(error.status);
    }
  }

  /** The place of a protected chat comes together with its notification settings. */
  private async channelOf({ id, cryptoMode = 'legacy_plain' }: Pick<Chat, 'id' | 'cryptoMode'>) {
    if (cryptoMode === 'legacy_plain') return undefined;
    const { communityId, channelId } = await this.services.protectedChats.notificationContext(id);
    return communityId && channelId ? { communityId, id: channelId } : undefined;
  }
}
