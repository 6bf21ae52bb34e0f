import type { Chat, ChatsClient, MessagesClient } from '@nadri/api-client';
import type { Message } from '../../content/message';
import type { CancelOutcome } from '../../e2ee/actions';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { AccountChatList } from '../list/account-chat-list';
import type { ReadByOthers } from '../read-by-others';
import type { BegunChanges } from './begun-changes';

/** The account's messages on their way out, as its conversations show them. */
export interface UnsentMessages {
  /** Adds those of the chat that its history does not show yet; without such the same list. */
  merge(chatId: string, messages: readonly Message[], hasMoreHistory: boolean): readonly Message[];
  /** See `Outbox`: what had arrived before a load began is in its result, or older. */
  beginHistoryLoad(chatId: string): () => void;
  /** The history shows these messages of the user. */
  observeAccepted(chatId: string, messages: readonly Message[]): Promise<void>;
  retry(id: string): Promise<void>;
  discard(chatId: string, id: string): Promise<CancelOutcome>;
}

export interface ConversationServices {
  readonly user: { readonly id: string; readonly displayName: string; readonly avatarUrl?: string | null };
  readonly baseUrl: string;
  readonly chatsApi: Pick<
    ChatsClient,
    | 'getPinnedMessages'
    | 'addReaction'
    | 'removeReaction'
    | 'getReactions'
    | 'deleteMessage'
    | 'pinMessage'
    | 'unpinMessage'
    | 'forwardMessage'
  >;
  readonly messagesApi: Pick<MessagesClient, 'getMessages' | 'getCalls'>;
  readonly protectedChats: Pick<
    ProtectedChats,
    | 'resumeEnrollment'
    | 'history'
    | 'incrementalHistory'
    | 'localHistory'
    | 'recentHistory'
    | 'action'
    | 'forward'
    | 'sendCopy'
    | 'pendingStatus'
  >;
  readonly list: Pick<
    AccountChatList,
    | 'state'
    | 'find'
    | 'partnerOf'
    | 'cryptoMode'
    | 'readCryptoMode'
    | 'setLocalHistory'
    | 'noteCall'
    | 'refresh'
  >;
  /** The chats of communities, which are in no list. */
  readonly channels: {
    find(chatId: string): { readonly unreadCount: number } | undefined;
    /** Returns whether it could be read. */
    refresh(chatId: string): Promise<boolean>;
  };
  /**
   * Fails if somebody has closed their chat to the user. Asked before corrections, reactions and pins, which the service may take
   * all the same.
   */
  readonly assertMayWrite?: ((chatId: string) => Promise<void>) | undefined;
  readonly legacyHistory: { readonly purged: boolean };
  readonly readByOthers: Pick<ReadByOthers, 'get'>;
  readonly unsent: UnsentMessages;
  readonly begunChanges: Pick<BegunChanges, 'begin' | 'copyIdOf' | 'takeBack' | 'isChanging'>;
  /**
   * Lets the others know what the user has seen last; with `isAll`, that everything in the chat is read. With `isRestUnread`
   * the chat keeps its badge. Returns whether the service has it.
   */
  markRead(chatId: string, id: string, isAll: boolean, isRestUnread?: boolean): Promise<boolean>;
  /** Whether events of the service arrive without a break. */
  isConnected(): boolean;
  /** Asks the service for the chat's events, which it may send only to those who have asked. */
  joinChat(chatId: string): Promise<unknown>;
  isOnline(): boolean;
  /** The user reads a protected chat that is up to date. */
  noteRead?: ((chat: Chat) => void) | undefined;
  /** Brings another chat of the account up to date, if it is shown or remembered. */
  refreshChat(chatId: string): void;
}
