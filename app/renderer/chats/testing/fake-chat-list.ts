/*
 * Builds chat records and a chat list for tests. The list's state is a real store filled with
 * defaults that the caller can override, but calling the list's methods doesn't change it: they
 * append their name and arguments to the shared asked array and resolve to a fixed answer.
 */
import type { Chat } from '@nadri/api-client';
import { createStore } from 'zustand/vanilla';
import type { ChatList, ChatListState } from '../list/chat-list';

/**
 * The changes are spread last, so they win over the defaults, even where a field is given as
 * undefined.
 */
export function aChat(changes: Partial<Chat> & Pick<Chat, 'id'>): Chat {
  return {
    type: 'direct',
    title: `Чат ${changes.id}`,
    avatarUrl: null,
    lastMessagePreview: null,
    lastMessageAt: null,
    unreadCount: 0,
    pinnedAt: null,
    scrollPinnedAt: null,
    mutedUntil: null,
    muteIndefinitely: false,
    muted: false,
    ...changes,
  };
}

/** A list that notes what it is asked to do. */
export function fakeChatList(state: Partial<ChatListState> = {}): ChatList & { asked: unknown[][] } {
  const asked: unknown[][] = [];
  const note =
    <Answer>(name: string, answer: Answer) =>
    async (...input: unknown[]) => {
      // Runs before the promise is returned, so a test sees the call without awaiting it:
      // mute('a', 'forever') adds ['mute', 'a', 'forever'].
      asked.push([name, ...input]);
      return answer;
    };
  return {
    asked,
    state: createStore<ChatListState>(() => ({
      chats: [],
      chatCryptoModes: {},
      localHistoryStates: {},
      changes: {},
      loaded: true,
      chatsLoading: false,
      chatListError: null,
      chatListMutationError: null,
      ...state,
    })),
    refresh: note('refresh', undefined),
    cryptoMode: note('cryptoMode', 'e2ee_required' as const),
    // Leaves no trace in asked.
    noteProtected: () => {},
    togglePinned: note('togglePinned', undefined),
    toggleScrollPin: note('toggleScrollPin', undefined),
    mute: note('mute', undefined),
    unmute: note('unmute', undefined),
    dismissMutationError: note('dismissMutationError', undefined),
    deleteChat: note('deleteChat', undefined),
  };
}
