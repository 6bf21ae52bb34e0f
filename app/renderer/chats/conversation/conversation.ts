import type { ChatCryptoMode, ReplyQuote } from '@nadri/api-client';
import type { StoreApi } from 'zustand/vanilla';
import type { Message } from '../../content/message';
import type { PinnedMessage } from '../../content/plain-messages';

/** Between these two times the service may have messages that are not loaded. */
export interface HistoryGap {
  before: string;
  until: string;
}

/** What did not work, and why if that is known: both in words for the user. */
export interface ActionError {
  readonly title: string;
  readonly reason?: string;
  /** Also when the user has looked at another chat meanwhile. */
  readonly staysUntilClosed?: boolean;
}

export interface ConversationState {
  /** Null until the service or the protected store has reported it; nothing may be sent before. */
  readonly cryptoMode: ChatCryptoMode | null;
  /** Oldest first. Messages that did not change stay the same objects; only the conversation writes this list. */
  readonly messages: readonly Message[];
  /** A load has succeeded, so an empty list means an empty chat. */
  readonly loaded: boolean;
  readonly messagesLoading: boolean;
  /** What came before the chat was put on screen is there, unless that has failed. */
  readonly isCaughtUp: boolean;
  readonly messagesError: string | null;
  /** Of a refresh behind messages that are on screen. */
  readonly backgroundHistoryError: string | null;
  readonly historyCursor: string | null;
  readonly hasMoreHistory: boolean;
  readonly loadingOlderHistory: boolean;
  readonly historyGaps: readonly HistoryGap[];
  /** "locked": this device cannot read the protected history yet. */
  readonly localHistoryState: 'ready' | 'locked' | 'empty' | null;
  readonly pinnedMessages: readonly PinnedMessage[];
  readonly pinBusyMessageId: string | null;
  /** In the order of selecting. */
  readonly selectedMessageIds: readonly string[];
  /** The list scrolls here, then reports `jumped`. */
  readonly jumpTargetMessageId: string | null;
  readonly highlightedMessageId: string | null;
  /** An own message just sent: the list scrolls to its end. */
  readonly scrollToLatestTarget: string | null;
  /** An unfinished protected send that the user may still take back. */
  readonly pendingSendActive: boolean;
  readonly actionError: ActionError | null;
}

/** Before anything has been read. */
export const emptyConversation: ConversationState = {
  cryptoMode: null,
  messages: [],
  loaded: false,
  messagesLoading: false,
  isCaughtUp: false,
  messagesError: null,
  backgroundHistoryError: null,
  historyCursor: null,
  hasMoreHistory: false,
  loadingOlderHistory: false,
  historyGaps: [],
  localHistoryState: null,
  pinnedMessages: [],
  pinBusyMessageId: null,
  selectedMessageIds: [],
  jumpTargetMessageId: null,
  highlightedMessageId: null,
  scrollToLatestTarget: null,
  pendingSendActive: false,
  actionError: null,
};

/**
 * One chat's messages and everything done with them. It always belongs to the same chat, so results that it awaited
 * can't end up in another one. Failures end in `state`, never in a rejected promise, unless a method says so.
 */
export interface Conversation {
  readonly chatId: string;
  readonly state: StoreApi<ConversationState>;

  /** Loads the messages and keeps them up to date until the returned function is called. */
  show(): () => void;
  /** Loads the newest messages. */
  load(): Promise<void>;
  /** Brings what is shown up to date; refreshes asked for meanwhile share the next run. */
  refresh(): Promise<void>;
  loadOlder(): Promise<void>;
  /** Loads a page of the missing messages, beginning at the gap's start or at its end. */
  fillGap(gap: HistoryGap, fromStart: boolean): Promise<void>;
  /** Loads the message when needed and sets it as jump target; false when it is gone, or another jump has begun. */
  jumpTo(messageId: string): Promise<boolean>;
  jumpToQuote(quote: ReplyQuote): Promise<void>;
  /** The list has reached the jump target, or could not find it. */
  jumped(messageId: string, found: boolean): void;
  scrolledToLatest(messageId: string): void;
  /** Sends the receipt for the newest message of somebody else. */
  markRead(): Promise<void>;

  toggleSelection(messageId: string): void;
  clearSelection(): void;
  toggleReaction(messageId: string, emoji: string): Promise<void>;
  togglePin(messageId: string): Promise<void>;
  /** Returns the ids that could not be deleted. */
  deleteMessages(messageIds: readonly string[]): Promise<readonly string[]>;
  /**
   * In the given order; a message that has gone out leaves the selection at once. Rejects at the first failure, but not when the
   * user takes them back. `nameOf` returns the sender's name, which protected messages don't contain.
   */
  forward(
    messageIds: readonly string[],
    targetChatId: string,
    nameOf: (message: Message) => string,
  ): Promise<void>;
  /** Sends a failed message once more, with the id it had. */
  retrySend(message: Message): Promise<void>;
  /** Deletes a message that has not gone out; its text goes back to an empty composer. */
  discardUnsent(message: Message): Promise<void>;
  /** Shows that an action failed until the user closes it, leaves the chat or tries again. */
  showActionError(title: string, error?: unknown): void;
  clearActionError(): void;
}
