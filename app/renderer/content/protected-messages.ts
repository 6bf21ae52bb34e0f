/*
 * Builds the message rows and the pins of a protected chat from its history. read makes or reuses
 * a message for each row, and pins then pairs the same history with those messages by position. An
 * instance keeps state between calls: the time up to which others have read, the message made for
 * each row object, and the latest messages by id. It therefore belongs to one chat and should live
 * as long as that chat is shown.
 */
import type { Reaction, ReplyQuote } from '@nadri/api-client';
import type { HistoryMessage } from '@nadri/shared/e2ee/history-types';
import { isSameMessage, type Message } from './message';
import { readForward, readMentions, readReplyQuote } from './peer-records';
import type { PinnedMessage } from './plain-messages';
import { readEncryptedAttachment } from './register-encrypted-attachment';

type ReadableMessage = HistoryMessage & { senderUserId: string };

const MAX_RECENT = 200;
const NAMELESS = 'Пользователь';

export interface ProtectedMessagesContext {
  readonly chatId: string;
  readonly baseUrl: string;
  readonly user: { readonly id: string; readonly displayName: string; readonly avatarUrl?: string | null };
}

/**
 * The quoted row is kept beside the message because the message was made from both.
 */
interface MadeMessage {
  quoted: ReadableMessage | undefined;
  message: Message;
}

/**
 * Makes messages of a protected chat's history. An unchanged row returns the same object, so that only changed
 * rows render again; a quote follows the message that it quotes.
 */
export class ProtectedMessages {
  /**
   * Keyed by the row object, so a changed row must arrive as a new object; one edited in place
   * would keep its old message. The weak keys let go of rows that the history has dropped.
   */
  private readonly made = new WeakMap<ReadableMessage, MadeMessage>();
  private lastReadAt = '';
  /** The last messages, read before the rest of a long history, whose rows are then read again. */
  private recent = new Map<string, Message>();

  constructor(private readonly context: ProtectedMessagesContext) {}

  /** Somebody else has read the chat up to this time. */
  readByOther(lastReadAt: string): void {
    // Times are compared as strings, which is right only while they share one format and time
    // zone. An earlier time is ignored, so reports may come in any order.
    if (lastReadAt > this.lastReadAt) this.lastReadAt = lastReadAt;
  }

  private statusOf({ senderUserId, createdAt }: ReadableMessage): 'sent' | 'read' {
    // Messages of other people stay 'sent'. One written exactly at the reported time counts as
    // read.
    return senderUserId === this.context.user.id && createdAt <= this.lastReadAt ? 'read' : 'sent';
  }

  read(history: readonly ReadableMessage[]): Message[] {
    const byId = new Map(history.map((row) => [row.messageId, row]));
    // The service reports reading only once, but a user who writes has read what stands above. Forwarding opens no chat.
    const answer = history.findLast(
      ({ senderUserId, forward }) => senderUserId !== this.context.user.id && !forward,
    );
    // Must happen before the rows are made, since statusOf uses the result. With own messages at
    // 10:00 and 10:05 and an answer at 10:03, the first becomes read and the second stays sent.
    // The history has to be in order of time for findLast to find the latest answer.
    if (answer) this.readByOther(answer.createdAt);
    const messages = history.map((row) => {
      const quoted = row.reply ? byId.get(row.reply.messageId) : undefined;
      const known = this.made.get(row);
      // The status and the quoted row can change while the row itself does not. For a new row
      // without a quote the first comparison is undefined with undefined, so it is the missing
      // status that leads on to make.
      if (known?.quoted === quoted && known?.message.status === this.statusOf(row)) return known.message;
      const made = this.make(row, quoted);
      const shown = this.recent.get(row.messageId);
      // The earlier object is stored under the new row, so the next call finds it without making
      // the message again.
      const message = shown && isSameMessage(shown, made) ? shown : made;
      this.made.set(row, { quoted, message });
      return message;
    });
    // Replaced on every call, so it holds no more than this result's last messages.
    this.recent = new Map(messages.slice(-MAX_RECENT).map((message) => [message.id, message]));
    return messages;
  }

  private make(row: ReadableMessage, quoted: ReadableMessage | undefined): Message {
    const { chatId, baseUrl } = this.context;
    const isDeleted = !!row.deletedAt;
    return {
      id: row.messageId,
      senderId: row.senderUserId,
      text: isDeleted ? null : row.textSource,
      contentFormat: row.contentFormat === 'markdown' ? 'markdown' : 'plain',
      createdAt: row.createdAt,
      editedAt: row.editedAt ?? null,
      status: this.statusOf(row),
      isEdited: !!row.editedAt,
      isDeleted,
      linkPreviewDisabled: !!row.linkPreviewDisabled,
      linkPreview: row.linkPreview,
      nadriLinkPreview: row.nadriLinkPreview,
      forwardedFrom: readForward(row.forward?.attribution),
      replyQuote: this.quoteOf(row, quoted),
      reactions: this.reactionsOf(row),
      attachments: (row.attachments ?? []).map((envelope) =>
        readEncryptedAttachment(chatId, envelope, baseUrl),
      ),
      mentions: readMentions(row.mentions),
    };
  }

  /** What the quoted message contains now. Its sender may have written anything into the quote. */
  private quoteOf({ reply }: ReadableMessage, quoted: ReadableMessage | undefined): ReplyQuote | null {
    const stored = readReplyQuote(reply?.quote);
    // The stored quote is used as it stands only while the quoted row is not in the history. Once
    // it is, read notices the new quoted row and makes the message again.
    if (!stored || !quoted) return stored;
    const { id, senderDisplayName, attachment } = stored;
    const senderId = quoted.senderUserId;
    if (quoted.deletedAt) return { id, senderId, text: null, isDeleted: true };
    const { chatId, baseUrl } = this.context;
    // The stored quote only selects a file among those of the quoted message; an id that matches
    // none leaves the quote without an attachment.
    const envelope = quoted.attachments?.find(({ objectId }) => objectId === attachment?.id);
    return {
      id,
      senderId,
      senderDisplayName,
      text: quoted.textSource,
      isDeleted: false,
      ...(envelope && { attachment: readEncryptedAttachment(chatId, envelope, baseUrl) }),
    };
  }

  private reactionsOf({ reactionUsers = {} }: ReadableMessage): Reaction[] {
    return Object.entries(reactionUsers).flatMap(([emoji, userIds]) => {
      // An emoji may remain with an empty list of users, and a count of zero is not shown.
      if (userIds.length === 0) return [];
      const users = userIds.map((id) => this.person(id));
      return [{ emoji, count: users.length, me: userIds.includes(this.context.user.id), users }];
    });
  }

  private person(id: string): Reaction['users'][number] {
    const { user } = this.context;
    // The context holds the name of the current user alone, so everyone else gets the general one.
    if (id !== user.id) return { id, displayName: NAMELESS, avatarUrl: null };
    return { id, displayName: user.displayName, avatarUrl: user.avatarUrl ?? null };
  }

  /** The latest pin first. */
  pins(history: readonly ReadableMessage[], messages: readonly Message[]): PinnedMessage[] {
    const pins = history.flatMap((row, index): PinnedMessage[] => {
      // Relies on messages being the result of read for this same history, as the two are matched
      // by index.
      const message = messages[index];
      if (!row.pinned || row.deletedAt || !message) return [];
      return [
        {
          messageId: row.messageId,
          pinnedByUserId: row.pinned.userId,
          pinnedAt: row.pinned.createdAt,
          createdAt: row.createdAt,
          text: message.text,
          senderId: message.senderId,
          senderDisplayName: this.person(message.senderId).displayName,
          attachments: message.attachments ?? [],
          replyQuote: message.replyQuote ?? null,
        },
      ];
    });
    // Sorts the new array from flatMap, so the history keeps its order.
    return pins.sort((first, second) => second.pinnedAt.localeCompare(first.pinnedAt));
  }
}
