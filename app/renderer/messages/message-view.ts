import type { Reaction, ReplyQuote } from '@nadri/api-client';
import { createContext, type ReactNode, useContext } from 'react';
import type { ProfileLinkClient } from '../content/linked-profiles';
import type { Message } from '../content/message';

export interface ForwardTarget {
  id: string;
  title: string;
  /** Several chats may have one title. */
  picture?: ReactNode;
}

/** What a row may ask for. The conversation reports failures. */
export interface MessageActions {
  toggleSelection(messageId: string): void;
  reply(message: Message): void;
  edit(message: Message): void;
  copy(text: string): Promise<unknown>;
  togglePin(messageId: string): void;
  toggleReaction(messageId: string, emoji: string): void;
  chooseReaction(messageId: string): void;
  showReactionAuthors(messageId: string, reaction: Reaction): void;
  forward(messageId: string, chatId: string): void;
  askToDelete(messageIds: readonly string[]): void;
  /** Deletes a message that has not gone out. */
  discard(message: Message): void;
  jumpToQuote(quote: ReplyQuote): void;
  retry(message: Message): void;
  openLink(url: string): Promise<unknown>;
  /** Opens the chat with the person of a profile link. */
  writeTo(username: string): Promise<unknown>;
}

/** What the rows of one conversation have in common. */
export interface MessageView {
  readonly currentUser: { id: string; displayName: string; avatarUrl: string | null };
  /** The other person's name in a direct chat, where rows need no avatars; null elsewhere. */
  readonly partnerName: string | null;
  /** Nobody outside the chat may learn what its messages hold. */
  readonly isProtected: boolean;
  readonly canSend: boolean;
  readonly canPin: boolean;
  /** May also delete what others wrote. */
  readonly canModerate: boolean;
  /** Current names by user id. */
  readonly displayNames: ReadonlyMap<string, string>;
  /** Puts the newest name and picture on the author of a reaction or message. */
  readonly currentProfile: (user: Reaction['users'][number]) => Reaction['users'][number];
  readonly profiles: ProfileLinkClient;
  readonly actions: MessageActions;
}

/** What tells the names of people in a conversation. */
export type KnownPeople = Pick<
  MessageView,
  'currentUser' | 'partnerName' | 'displayNames' | 'currentProfile'
>;

export const MessageViewContext = createContext<MessageView | null>(null);

export function useMessageView(): MessageView {
  const view = useContext(MessageViewContext);
  if (!view) throw new Error('Rows belong inside a conversation');
  return view;
}

/** Whether the service has the message and it still has content. */
export function isSettled(message: Message): boolean {
  return (
    !message.outbox &&
    !message.isDeleted &&
    message.eventType !== 'call' &&
    message.status !== 'sending' &&
    message.status !== 'error'
  );
}

export function quoteOf(message: Message, people: KnownPeople): ReplyQuote {
  const [attachment] = message.attachments ?? [];
  const senderDisplayName = senderNameOf(message, people);
  return {
    id: message.id,
    senderId: message.senderId,
    ...(senderDisplayName && { senderDisplayName }),
    text: message.text ?? '',
    isDeleted: false,
    ...(attachment && {
      attachment: {
        id: attachment.id,
        originalName: attachment.originalName,
        mimeType: attachment.mimeType,
        type: attachment.type,
        url: attachment.url,
        missingAt: attachment.missingAt ?? null,
      },
    }),
  };
}

export function senderNameOf(
  { senderId, senderDisplayName }: Pick<Message, 'senderId' | 'senderDisplayName'>,
  { currentUser, partnerName, displayNames, currentProfile }: KnownPeople,
): string {
  if (senderId === currentUser.id) return currentUser.displayName;
  // A protected message contains no names, and whoever has left the chat is no longer among its people.
  const known = partnerName ?? (senderDisplayName || displayNames.get(senderId));
  return known || currentProfile({ id: senderId, displayName: '', avatarUrl: null }).displayName;
}

/** The author of a forwarded message may not be in this chat. */
export function forwardedNameOf(
  { senderId, senderDisplayName }: NonNullable<Message['forwardedFrom']>,
  { currentUser, displayNames }: Pick<MessageView, 'currentUser' | 'displayNames'>,
): string {
  return senderId === currentUser.id
    ? currentUser.displayName
    : displayNames.get(senderId) || senderDisplayName;
}

/** Other members write the quotes, so the name in one is used only when no other is known. */
export function quotedNameOf(
  { senderId, senderDisplayName = '' }: Pick<ReplyQuote, 'senderId' | 'senderDisplayName'>,
  people: KnownPeople,
): string {
  return (senderId && senderNameOf({ senderId }, people)) || senderDisplayName;
}
