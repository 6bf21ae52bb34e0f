/*
 * Stores new, forwarded and edited messages and tells connected users and the push service about
 * them. A send or forward first looks for the result of an earlier attempt, then checks the right
 * to write, stores the row, adds its files and announces it last, because the views read files
 * back from the store. An edit replaces the content and sends one event to the chat. Delivery is
 * recorded once per message, either during the announcement or later, when a user's device
 * connects and the waiting messages are gone through.
 */
import type { AttachmentStore } from '../attachments/attachment-store';
import { Fields } from '../core/fields';
import { badRequest } from '../core/http-error';
import type { Connection } from '../core/realtime';
import type { Service } from '../service';
import { type ChatRow, requirePlain } from './chat-directory';
import type { DraftVersion } from './drafts';
import { audienceOf, readMentions } from './mentions';
import { CONTENT_FORMATS, type MessageContent, type MessageRow, type MessageStore } from './message-store';
import type { MessageViews } from './message-views';

/**
 * Applies to sending and to editing alike, so an edit cannot grow a text beyond what a send
 * allows.
 */
const LONGEST_TEXT = 100_000;
const MOST_ATTACHMENTS = 100;
const LONGEST_CLIENT_ID = 128;

/**
 * The mentions stay unknown until the send, because they can be checked only against the text, the
 * sender and the chat.
 */
export interface Draft {
  text: string;
  clientMessageId?: string;
  contentFormat?: MessageRow['contentFormat'];
  linkPreviewDisabled?: boolean;
  mentions?: unknown;
  replyToId?: string;
  attachmentIds?: readonly string[];
  draftVersion?: DraftVersion;
}

/** Stores plain messages and notifies the users they concern. */
export class MessageSender {
  constructor(
    private readonly service: Service,
    private readonly messages: MessageStore,
    private readonly views: MessageViews,
    private readonly attachments: AttachmentStore,
  ) {}

  /** When a send is repeated because its response was lost, returns the stored message and announces nothing. */
  send(senderId: string, chatId: string, draft: Draft): MessageRow {
    const { database, chats, drafts } = this.service;
    return database.write(() => {
      // Reading is checked before the search and writing after it. A client that lost the response
      // and then lost the right to write still gets its stored message back, not a refusal.
      chats.requireReader(senderId, chatId);
      const sent = this.messages.findSent(senderId, chatId, draft.clientMessageId);
      if (sent) return sent;

      const chat = chats.requireWriter(senderId, chatId);
      requirePlain(chat);
      const { attachmentIds = [], replyToId } = draft;
      // A text of spaces counts as empty, so it is refused unless there is a file. An accepted
      // text is stored as it was sent, without trimming.
      if (!draft.text.trim() && attachmentIds.length === 0)
        throw badRequest('A message needs a text or a file');
      // The quoted message must belong to the same chat, but it may be deleted; the quote then
      // shows it as deleted.
      if (replyToId) this.messages.require(chatId, replyToId);
      const message = this.messages.add({
        chatId,
        senderId,
        text: draft.text,
        clientMessageId: draft.clientMessageId,
        contentFormat: draft.contentFormat ?? 'plain',
        linkPreviewDisabled: draft.linkPreviewDisabled ?? false,
        mentions: readMentions(draft.mentions, draft.text, senderId, chat, chats),
        replyToId,
      });
      // Needs the id of the stored message, and must come before the announcement, or the event
      // would list no files.
      this.attachments.attach(attachmentIds, message.id, chatId, senderId);
      drafts.clearSent(senderId, chatId, draft.draftVersion);
      return this.#announce(chat, message);
    });
  }

  forward(senderId: string, source: MessageRow, targetChatId: string, clientMessageId: string): MessageRow {
    const { database, chats } = this.service;
    return database.write(() => {
      // The same order as in a send: a repeated forward returns its first result before the right
      // to write is asked for.
      chats.requireReader(senderId, targetChatId);
      const sent = this.messages.findSent(senderId, targetChatId, clientMessageId);
      if (sent) return sent;

      const target = chats.requireWriter(senderId, targetChatId);
      requirePlain(target);
      // A deleted source has no text. The route lets one through only when an earlier result
      // exists, and that was returned above.
      const text = source.text ?? '';
      // Mentions are read again for the target chat, since its members differ from those of the
      // source. The origin is the first author: if Boris forwards a message of Anna and Vera
      // forwards his copy, both copies name Anna.
      const message = this.messages.add({
        chatId: targetChatId,
        senderId,
        text,
        clientMessageId,
        contentFormat: source.contentFormat,
        linkPreviewDisabled: source.linkPreviewDisabled === 1,
        mentions: readMentions(JSON.parse(source.mentions), text, senderId, target, chats),
        forwardedFromId: source.forwardedFromId ?? source.senderId,
      });
      this.attachments.copyToMessage(source.id, message.id, targetChatId, senderId);
      return this.#announce(target, message);
    });
  }

  edit(message: MessageRow, chat: ChatRow, body: unknown): MessageRow {
    const { database, chats } = this.service;
    return database.write(() => {
      // The author may have lost the permission since writing the message, so it is asked for
      // again at the time of the edit.
      if (chat.type === 'channel') chats.requireChannelPermission(message.senderId, chat, 'SEND_MESSAGES');
      const fields = new Fields(body);
      const text = fields.text('text', { max: LONGEST_TEXT });
      // The files cannot be changed by an edit, so the stored ones decide whether the text may be
      // emptied.
      if (!text.trim() && this.attachments.ofMessage(message.id).length === 0) {
        throw badRequest('A message needs a text or a file');
      }
      // A format or preview setting missing from the body keeps its stored value. Mentions have no
      // such fallback, because their positions belong to the old text.
      const content: MessageContent = {
        text,
        contentFormat: fields.optionalChoice('contentFormat', CONTENT_FORMATS) ?? message.contentFormat,
        linkPreviewDisabled:
          fields.optionalBoolean('linkPreviewDisabled') ?? message.linkPreviewDisabled === 1,
        mentions: readMentions(fields.value('mentions'), text, message.senderId, chat, chats),
      };
      const edited = this.messages.edit(message.id, content);
      // One payload serves the whole chat, as it holds nothing that depends on the viewer. The
      // view is used only to format the time of the edit.
      chats.announce(chat.id, 'message:updated', {
        chatId: chat.id,
        messageId: message.id,
        ...content,
        editedAt: this.views.present(message.senderId, edited).editedAt,
      });
      return edited;
    });
  }

  /** Marks messages as delivered once one of the user's devices has received them. */
  deliverWaiting({ userId }: Connection): void {
    const { database, chats, realtime } = this.service;
    database.write(() => {
      // Starts from the chats that have undelivered messages, which a partial index covers, and
      // then drops those the user may not read.
      const waiting = database.all<{ chatId: string }>(
        'SELECT DISTINCT chatId FROM messages WHERE deliveredAt IS NULL AND isDeleted = 0',
      );
      for (const { chatId } of waiting) {
        if (!chats.mayRead(userId, chatId)) continue;
        // The user's own messages are left out: reaching the author's device does not count as
        // delivery.
        const delivered = database.all<{ id: string; senderId: string }>(
          `SELECT id, senderId FROM messages
           WHERE chatId = ? AND deliveredAt IS NULL AND isDeleted = 0 AND senderId <> ?`,
          chatId,
          userId,
        );
        // Groups the ids so that a sender gets one event per chat. With m1 and m3 from Anna and m2
        // from Boris, Anna is told [m1, m3] and Boris [m2].
        const idsBySender = new Map<string, string[]>();
        for (const { id, senderId } of delivered) {
          // There is a single delivery time per message, so in a group the first recipient to
          // connect marks it for the whole group.
          this.messages.markDelivered(id);
          idsBySender.set(senderId, [...(idsBySender.get(senderId) ?? []), id]);
        }
        for (const [senderId, messageIds] of idsBySender) {
          realtime.toUser(senderId, 'message:delivered', { chatId, messageIds });
        }
      }
    });
  }

  /** Returns the message in its new state: it may have been delivered already. */
  #announce(chat: ChatRow, message: MessageRow): MessageRow {
    const { chats, realtime, pushes } = this.service;
    const { id: messageId, senderId } = message;
    const audience = audienceOf(message, chat, chats);
    // The sender is not filtered out here, so the sender's own devices can receive the new message
    // too.
    const connected = audience.readers.filter((userId) => realtime.isUserConnected(userId));
    const channel = chats.channels.describe(chat.id);
    // Built anew for each recipient, because names depend on the viewer and the client's message
    // id is shown only to the sender. The id is renamed to messageId for the event.
    const eventFor = (userId: string) => {
      const { id, ...content } = this.views.present(userId, message);
      return {
        messageId: id,
        chatId: chat.id,
        ...(channel ? { communityId: channel.communityId } : {}),
        ...content,
      };
    };
    for (const userId of connected) realtime.toUser(userId, 'message:new', eventFor(userId));

    // A second pass, so that by the time a mention event is sent, the message itself has gone out
    // to the connected readers.
    for (const userId of connected) {
      if (userId === senderId || !audience.isMentioned(userId)) continue;
      realtime.toUser(userId, 'mention:new', {
        messageId,
        chatId: chat.id,
        senderId,
        senderDisplayName: this.views.nameOf(userId, senderId),
        ...(channel ? { communityName: channel.communityName, channelName: channel.channelName } : {}),
        text: message.text,
      });
    }

    pushes.message(chat, message, audience, this.views);

    // One connected reader other than the sender is enough. The events above were built from the
    // row before it was marked, so the sender learns of the delivery from this event.
    if (connected.some((userId) => userId !== senderId) && this.messages.markDelivered(messageId)) {
      realtime.toUser(senderId, 'message:delivered', { chatId: chat.id, messageIds: [messageId] });
    }
    // Read again because the row passed in still lacks the delivery time.
    return this.messages.find(messageId) ?? message;
  }
}

/** A message as the clients send it. */
export function readDraft(body: Fields): Draft {
  // The draft version is optional as a whole, but once it is given, both of its fields are read as
  // required ones.
  const version = body.has('draftVersion') ? new Fields(body.value('draftVersion')) : undefined;
  // A missing text becomes an empty one, which the send accepts if there are files. An empty
  // client id becomes undefined and is stored as null, so such messages never collide under the
  // unique key.
  return {
    text: body.optionalText('text', { max: LONGEST_TEXT }) ?? '',
    clientMessageId: body.optionalText('clientMessageId', { max: LONGEST_CLIENT_ID }) || undefined,
    contentFormat: body.optionalChoice('contentFormat', CONTENT_FORMATS),
    linkPreviewDisabled: body.optionalBoolean('linkPreviewDisabled'),
    mentions: body.value('mentions'),
    replyToId: body.optionalUuid('replyToMessageId'),
    attachmentIds: body.has('attachmentIds') ? body.textList('attachmentIds', MOST_ATTACHMENTS) : [],
    draftVersion: version && {
      revision: version.integer('revision'),
      mutationId: version.text('mutationId'),
    },
  };
}
