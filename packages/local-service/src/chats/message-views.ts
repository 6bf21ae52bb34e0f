/*
 * Turns stored rows into the objects that clients receive, computed for one viewer, since names,
 * own reactions and the client's message id depend on who is looking. Names and avatars go through
 * one lookup that also covers unknown users. Quotes, reactions, files and the delivery status are
 * queried at the time of the call and not stored with the message, so presenting a message costs
 * several queries but shows the current state.
 */
import { sharedCategoryOf } from '@nadri/shared/chat/message-content';
import { avatarUrlOf, NAMELESS_USER, type People } from '../accounts/people';
import type { AttachmentStore } from '../attachments/attachment-store';
import { type CallRow, presentCall } from '../calls/call-store';
import type { Database } from '../core/database';
import { isoTime } from '../core/time';
import type { Mention, MessageRow, MessageStore } from './message-store';

/** Messages as one particular user sees them. */
export class MessageViews {
  constructor(
    private readonly database: Database,
    private readonly people: People,
    private readonly messages: MessageStore,
    private readonly attachments: AttachmentStore,
  ) {}

  present(viewerId: string, message: MessageRow) {
    // The client's own id goes back only to the sender, who can match the stored message with the
    // one it sent.
    const isOwn = message.senderId === viewerId;
    const { forwardedFromId } = message;
    return {
      id: message.id,
      ...(isOwn && message.clientMessageId ? { clientMessageId: message.clientMessageId } : {}),
      ...this.sender(viewerId, message.senderId),
      text: message.text,
      contentFormat: message.contentFormat,
      linkPreviewDisabled: message.linkPreviewDisabled === 1,
      createdAt: isoTime(message.createdAt),
      editedAt: isoTime(message.editedAt),
      deliveryStatus: this.#deliveryStatus(message),
      isDeleted: message.isDeleted === 1,
      forwardedFrom: forwardedFromId && {
        senderId: forwardedFromId,
        senderDisplayName: this.nameOf(viewerId, forwardedFromId),
      },
      replyQuote: this.replyQuote(viewerId, message),
      reactions: this.reactions(viewerId, message.id),
      attachments: this.attachments.ofMessage(message.id).map((row) => this.attachments.present(row)),
      mentions: JSON.parse(message.mentions) as Mention[],
    };
  }

  /** An ended call as a row among the messages. */
  presentCall(viewerId: string, call: CallRow) {
    // Has the fields that a message always has, with fixed values where a call has nothing to
    // offer, so a client can handle both kinds of row in one list. The event type and the call
    // itself tell them apart.
    return {
      id: call.id,
      eventType: 'call',
      call: presentCall(call),
      ...this.sender(viewerId, call.callerId),
      text: null,
      contentFormat: 'plain',
      linkPreviewDisabled: false,
      createdAt: isoTime(call.startedAt),
      editedAt: null,
      deliveryStatus: 'delivered',
      isDeleted: false,
      forwardedFrom: null,
      replyQuote: null,
      reactions: [],
      attachments: [],
      mentions: [],
    };
  }

  sender(viewerId: string, senderId: string) {
    // The sender may no longer be found; the row is then shown with a placeholder name and no
    // avatar instead of failing.
    const user = this.people.find(senderId);
    return {
      senderId,
      senderDisplayName: user ? this.people.nameFor(viewerId, user) : NAMELESS_USER,
      senderAvatarUrl: user ? avatarUrlOf(user) : null,
    };
  }

  nameOf(viewerId: string, userId: string): string {
    // Goes through the sender lookup so that the fallback name is the same everywhere.
    return this.sender(viewerId, userId).senderDisplayName;
  }

  /** Built from the quoted message as it is now. */
  replyQuote(viewerId: string, { replyToId }: MessageRow) {
    // Gives null both for a message that is no reply and for a quoted row that no longer exists. A
    // quoted message that was deleted still has its row, so it is returned with a null text and
    // marked as deleted.
    const quoted = replyToId && this.messages.find(replyToId);
    if (!quoted) return null;
    // A quote shows one file at most. If there is none, the attachment field is left out
    // altogether, not set to null.
    const [first] = this.attachments.ofMessage(quoted.id);
    const shown = first && this.attachments.present(first);
    return {
      id: quoted.id,
      senderId: quoted.senderId,
      senderDisplayName: this.nameOf(viewerId, quoted.senderId),
      text: quoted.text,
      isDeleted: quoted.isDeleted === 1,
      ...(shown
        ? {
            attachment: {
              id: shown.id,
              originalName: shown.originalName,
              mimeType: shown.mimeType,
              type: shown.type,
              url: shown.url,
              missingAt: shown.missingAt ?? null,
            },
          }
        : {}),
    };
  }

  reactions(viewerId: string, messageId: string) {
    // The order matters: a Map keeps the order of insertion, so emoji appear by first use and
    // users by the time they reacted. The user id settles equal times.
    const rows = this.database.all<{ emoji: string; userId: string }>(
      'SELECT emoji, userId FROM reactions WHERE messageId = ? ORDER BY createdAt, userId',
      messageId,
    );
    // If Anna adds 👍, Boris ❤ and then Vera 👍, the result is 👍 with count 2 for Anna and Vera,
    // followed by ❤ with count 1.
    const userIdsByEmoji = new Map<string, string[]>();
    for (const { emoji, userId } of rows) {
      userIdsByEmoji.set(emoji, [...(userIdsByEmoji.get(emoji) ?? []), userId]);
    }
    return [...userIdsByEmoji].map(([emoji, userIds]) => ({
      emoji,
      count: userIds.length,
      me: userIds.includes(viewerId),
      users: userIds.map((id) => {
        const { senderDisplayName, senderAvatarUrl } = this.sender(viewerId, id);
        return { id, displayName: senderDisplayName, avatarUrl: senderAvatarUrl };
      }),
    }));
  }

  /** The file entries that a message adds to the chat's materials. */
  sharedFiles(viewerId: string, message: MessageRow, category: string) {
    // The origin is spread last, so its fields win over attachment fields of the same name; the
    // creation time is that of the message.
    return this.attachments
      .ofMessage(message.id)
      .map((row) => this.attachments.present(row))
      .filter((attachment) => sharedCategoryOf(attachment) === category)
      .map((attachment) => ({ ...attachment, ...this.sharedOrigin(viewerId, message) }));
  }

  /**
   * Kept separate from the files, so anything else taken from a message can carry the same origin
   * fields.
   */
  sharedOrigin(viewerId: string, message: MessageRow) {
    return {
      messageId: message.id,
      authorId: message.senderId,
      authorDisplayName: this.nameOf(viewerId, message.senderId),
      createdAt: isoTime(message.createdAt),
    };
  }

  #deliveryStatus({ chatId, senderId, createdAt, deliveredAt }: MessageRow): 'sent' | 'delivered' | 'read' {
    // Read is derived from the read times of the other users and not stored in the message. One of
    // them is enough, also in a group. For a message created at 1000, a read time of 1000 counts
    // and 999 does not.
    const isRead = this.database.get(
      'SELECT 1 FROM chatStates WHERE chatId = ? AND userId <> ? AND readAt >= ?',
      chatId,
      senderId,
      createdAt,
    );
    // Comes before the delivery check, so a message that was read counts as read even if its
    // delivery was never recorded.
    if (isRead) return 'read';
    return deliveredAt === null ? 'sent' : 'delivered';
  }
}
