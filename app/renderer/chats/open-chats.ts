import type { AccountPart } from '../core/account-part';
import type { AccountServices } from '../core/account-services';
import type { RealtimeClient } from '../core/realtime-client';
import type { ProtectedChats } from '../e2ee/protected-chats';
import type { PlatformAdapter } from '../platform/platform-adapter';
import { LegacyHistory } from './legacy-history';
import { guardedLocalStorage } from './legacy-history-purge';
import { AccountChatList } from './list/account-chat-list';

export interface ChatsSurroundings {
  readonly userId: string;
  readonly services: AccountServices;
  readonly protectedChats: ProtectedChats;
  readonly platform: PlatformAdapter;
  readonly realtime: RealtimeClient;
}

/** Everything that belongs to the account's chats. */
export interface AccountChats extends AccountPart {
  readonly list: AccountChatList;
}

export function openChats({ userId, services, protectedChats, platform }: ChatsSurroundings): AccountChats {
  const { chatsApi, messagesApi } = services;
  const legacyHistory = new LegacyHistory({
    userId,
    clients: [chatsApi, messagesApi],
    storage: guardedLocalStorage,
    events: window,
    purgeLegacyResources: () => platform.purgeLegacyResources(),
    report: (chatListMutationError) => list.state.setState({ chatListMutationError }),
  });
  const list = new AccountChatList({ chatsApi, protectedChats, legacyHistory, now: Date.now });
  legacyHistory.onPurged(() => list.forgetPlainHistory());

  return {
    list,
    start() {
      const stop = legacyHistory.start();
      void list.refresh();
      return stop;
    },
  };
}
