import type { ChatsClient } from '@nadri/api-client';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import type { Message } from '../../content/message';
import type { CancelOutcome } from '../../e2ee/actions';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { ConversationServices } from '../conversation/conversation-services';
import type { AttachmentUploads } from './attachment-batch';
import type { ChatModes, Drafts } from './drafts/drafts';
import type { FilesUnderWay } from './files-under-way';
import type { TypingNotifier } from './typing-notifier';

/** What a composer does to the messages that are shown. */
export interface ShownMessages {
  /** Undefined while the message isn't loaded. */
  find(messageId: string): Message | undefined;
  /** Shows the change at once; the returned function takes it back. */
  change(messageId: string, fields: Partial<Message>): () => void;
  /** Begins with the step when all earlier changes of the message have been answered. */
  inOrder<Result>(messageId: string, step: () => Promise<Result>): Promise<Result>;
  /** Takes the change of an interrupted edit back unless it still arrives. */
  followEdit(message: Message, undo: () => void, error: unknown, isCancelled: () => boolean): Promise<void>;
  /** The user takes back what is on its way, so nothing will have failed. */
  noteCancellation(): void;
  /** Returns a function that says whether the user has taken back what was on its way since then. */
  watchCancellation(): () => boolean;
  /** Scrolls to an own message that was just added. */
  scrollToLatest(messageId: string): void;
  /** Resolves once a protected chat shows what this device has just sent. */
  readStored(): Promise<void>;
  /** Shows a message of a plain chat as the service has returned it. */
  showSent(answer: { messageId: string }): void;
  /** Tells of a failure above the text field. */
  showActionError(title: string, error: unknown): void;
}

/** What composers need of their account. */
export interface ComposerServices {
  readonly userId: string;
  readonly chatsApi: Pick<ChatsClient, 'editMessage' | 'uploadAttachment' | 'sendMessage'>;
  readonly protectedChats: Pick<
    ProtectedChats,
    'action' | 'sendAttachments' | 'localHistory' | 'cancelPending'
  >;
  readonly modes: ChatModes;
  readonly drafts: Pick<Drafts, 'store' | 'open' | 'follow' | 'show' | 'endCaption' | 'putBack'>;
  readonly files: Pick<FilesUnderWay, 'begin' | 'failed' | 'end' | 'discard' | 'cancelled' | 'forgetLost'>;
  readonly uploads: AttachmentUploads;
  readonly typing: Pick<TypingNotifier, 'activity' | 'stop'>;
  uploadPart(url: string, part: Blob, signal?: AbortSignal): Promise<string>;
  enqueue(item: OutboxItem): Promise<unknown>;
  /** Cancels the unsent messages of a protected chat, or the given one if it is among them. */
  cancelPending(chatId: string, messageId?: string): Promise<CancelOutcome>;
  messages(chatId: string): ShownMessages;
  /** The service has something new of the chat. */
  refreshChat(chatId: string): void;
  /** The other person in a direct chat. */
  partnerOf(chatId: string): string | undefined;
  readonly assertMayWrite?: ConversationServices['assertMayWrite'];
}
