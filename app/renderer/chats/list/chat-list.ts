import type { Chat, ChatCryptoMode } from '@nadri/api-client';
import type { StoreApi } from 'zustand/vanilla';

export type MuteDuration = { hours: number } | 'forever';

export interface ChatListState {
  /** In the service's order. Entries that did not change stay the same objects. */
  readonly chats: readonly Chat[];
  /** Also of chats that are in no list, such as a community's channels. A chat that is missing here is unknown. */
  readonly chatCryptoModes: Readonly<Record<string, ChatCryptoMode>>;
  readonly localHistoryStates: Readonly<Record<string, 'ready' | 'locked' | 'empty'>>;
  /** How often the service has reported a change of a chat, such as of its people. */
  readonly changes: Readonly<Record<string, number>>;
  /** A load has succeeded, so an empty list means that there are no chats. */
  readonly loaded: boolean;
  readonly chatsLoading: boolean;
  readonly chatListError: string | null;
  readonly chatListMutationError: string | null;
}

/** The account's chats in their order, each with its preview, its unread count and its protection. */
export interface ChatList {
  readonly state: StoreApi<ChatListState>;
  /** Loads the list again: one run at a time, and one more for all requests meanwhile. */
  refresh(): Promise<void>;
  /** Asks the service and the protected store when it isn't known. A chat never returns to less protection. */
  cryptoMode(chatId: string): Promise<ChatCryptoMode>;
  /** The user has made it as a protected one. */
  noteProtected(chatId: string): void;
  togglePinned(chatId: string): Promise<void>;
  toggleScrollPin(chatId: string): Promise<void>;
  mute(chatId: string, duration: MuteDuration): Promise<void>;
  unmute(chatId: string): Promise<void>;
  dismissMutationError(): void;
  /** For everybody in it. Rejects when the service does. */
  deleteChat(chatId: string): Promise<void>;
}
