/*
 * Type-only contract between a composer and its account, with nothing left at run time. Composers
 * passes one such object to each MessageComposer it creates, and Corrections draws on it to save
 * an edit. The `Pick` lists keep the dependency narrow: a further method has to be listed here
 * before a composer can call it.
 */
import type { ChatsClient } from '@nadri/api-client';
import type { OutboxItem } from '@nadri/shared/chat/outbox-state';
import type { AttachmentUploadQueue } from '../../attachments/uploads/attachment-upload-queue';
import type { CancelOutcome } from '../../e2ee/actions';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import type { AccountConversation } from '../conversation/account-conversation';
import type { ConversationServices } from '../conversation/conversation-services';
import type { ChatModes, Drafts } from './drafts/drafts';
import type { TypingNotifier } from './typing-notifier';
import type { UnconfirmedMessages } from './unconfirmed-messages';

/** What a composer does to the messages that are shown. */
export type ShownMessages = Pick<
  AccountConversation,
  | 'find'
  | 'change'
  | 'inOrder'
  | 'followEdit'
  | 'noteCancellation'
  | 'watchCancellation'
  | 'scrollToLatest'
  | 'readStored'
  | 'showSent'
  | 'showActionError'
>;

/** What composers need of their account. */
export interface ComposerServices {
  readonly userId: string;
  /**
   * An edit goes through `editMessage` only if the chat's mode is 'legacy_plain'; otherwise
   * `protectedChats.action` carries it.
   */
  readonly chatsApi: Pick<ChatsClient, 'editMessage' | 'uploadAttachment' | 'sendMessage'>;
  readonly protectedChats: Pick<
    ProtectedChats,
    'action' | 'sendAttachments' | 'localHistory' | 'cancelPending'
  >;
  readonly modes: ChatModes;
  readonly drafts: Pick<Drafts, 'store' | 'open' | 'follow' | 'show' | 'endCaption' | 'putBack'>;
  readonly unconfirmed: Pick<
    UnconfirmedMessages,
    'begin' | 'failed' | 'end' | 'discard' | 'cancelled' | 'forgetLost'
  >;
  readonly uploads: Pick<AttachmentUploadQueue, 'enqueue' | 'acknowledge'>;
  readonly typing: Pick<TypingNotifier, 'activity' | 'stop'>;
  uploadPart(url: string, part: Blob, signal?: AbortSignal): Promise<string>;
  enqueue(item: OutboxItem): Promise<unknown>;
  /** Cancels the unsent messages of a protected chat. */
  cancelPending(chatId: string): Promise<CancelOutcome>;
  /**
   * Corrections takes this, `refreshChat` and `assertMayWrite` out of the object before calling
   * them, as Composers does with `partnerOf`, so an implementation must not rely on `this`.
   */
  messages(chatId: string): ShownMessages;
  /** The service has something new of the chat. */
  refreshChat(chatId: string): void;
  /** The other person in a direct chat. */
  partnerOf(chatId: string): string | undefined;
  /**
   * Awaited before an edit is sent, so a rejection keeps the text from going out.
   */
  readonly assertMayWrite?: ConversationServices['assertMayWrite'];
}
