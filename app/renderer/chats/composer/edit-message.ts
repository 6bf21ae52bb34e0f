import type { ChatsClient, ContentFormat } from '@nadri/api-client';
import { time } from '@nadri/api-client/reading';
import type { Message } from '../../content/message';
import { readMentions } from '../../content/peer-records';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { isOnItsWay } from '../../e2ee/transport-errors';
import type { ComposedText } from './composed-text';
import type { ChatModes } from './drafts';

export interface EditableMessages {
  /** Shows the change at once; the returned function takes it back. */
  change(messageId: string, fields: Partial<Message>): () => void;
  /** Takes the change of an interrupted edit back unless it still arrives. */
  followEdit(message: Message, undo: () => void, error: unknown, isCancelled: () => boolean): Promise<void>;
  /** Returns a function that says whether the user has taken back what was on its way since then. */
  watchCancellation(): () => boolean;
}

export interface EditServices {
  readonly chatsApi: Pick<ChatsClient, 'editMessage'>;
  readonly protectedChats: Pick<ProtectedChats, 'action'>;
  readonly modes: ChatModes;
  messages(chatId: string): EditableMessages;
  refreshChat(chatId: string): void;
}

/**
 * Shows the new text at once, and the old one again if the service refuses it. The service gets it after the earlier
 * edit. Returns the message with the new text.
 */
export async function editMessage(
  services: EditServices,
  chatId: string,
  message: Message,
  { text, mentions, linkPreviewDisabled }: ComposedText,
  contentFormat: ContentFormat,
  earlier: Promise<unknown>,
): Promise<Message> {
  const id = message.serverId ?? message.id;
  const shown = services.messages(chatId);
  const named = mentions.map((mention) => ({
    ...mention,
    displayText: text.slice(mention.start, mention.start + mention.length),
  }));
  const fields = { text, contentFormat, linkPreviewDisabled, isEdited: true, mentions: named };
  const isCancelled = shown.watchCancellation();
  const takeBack = shown.change(id, fields);
  await earlier;
  // If that one was refused, the change which was made on top of it is gone as well.
  takeBack();
  if (isCancelled()) return message;
  const undo = shown.change(id, fields);
  try {
    if ((await services.modes.cryptoMode(chatId)) === 'legacy_plain') {
      const answer = await services.chatsApi.editMessage(
        chatId,
        id,
        text,
        mentions,
        contentFormat,
        linkPreviewDisabled,
      );
      shown.change(id, {
        editedAt: time(answer.editedAt),
        mentions: answer.mentions ? readMentions(answer.mentions) : named,
      });
    } else {
      await services.protectedChats.action(chatId, 'edit', id, {
        textSource: text,
        contentFormat,
        linkPreviewDisabled,
      });
      services.refreshChat(chatId);
    }
  } catch (error) {
    if (!isOnItsWay(error) && !isCancelled()) {
      undo();
      throw error;
    }
    void shown.followEdit(message, undo, error, isCancelled);
  }
  return { ...message, ...fields };
}
