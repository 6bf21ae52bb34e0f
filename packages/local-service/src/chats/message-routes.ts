/*
 * Registers the HTTP routes for sending, editing, deleting, reacting to, pinning and forwarding
 * messages of plain chats. Routes for an existing message first resolve caller, chat and message
 * id through one of two shared guards, then look the message up with the chat's id, so an id from
 * another chat is not found. Sending, editing and forwarding are handed to the sender, while
 * deletions, reactions and pins are written here. Those writes announce a change only when a row
 * really changed, so a repeated request gets its normal answer without a second event.
 */
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, forbidden, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import { requirePlain } from './chat-directory';
import { type MessageSender, readDraft } from './message-sender';
import type { MessageRow, MessageStore } from './message-store';
import type { MessageViews } from './message-views';

/**
 * Counted in UTF-8 bytes, not characters, because one visible emoji can be a sequence of code
 * points. A family of four takes 4 × 4 bytes for the people and 3 × 3 for the joiners, 25 in all.
 */
const LONGEST_REACTION_BYTES = 64;

interface PinRow {
  messageId: string;
  userId: string;
  pinnedAt: number;
}

/** Writing, changing, reacting, pinning and forwarding. */
export function registerMessageRoutes(
  service: Service,
  messages: MessageStore,
  views: MessageViews,
  sender: MessageSender,
): void {
  const { http, database, chats, clock } = service;

  /** The message that a path names, when the caller may see it. */
  const target = (request: FastifyRequest) => {
    const { userId } = callerOf(request);
    const chat = chats.requireReader(userId, pathPart(request, 'chatId'));
    requirePlain(chat);
    // The message id is passed on unchecked. The handlers look it up themselves, since some accept
    // a deleted message and others do not.
    return { userId, chat, messageId: pathPart(request, 'messageId') };
  };

  /** The same for what reaches the other person of a direct chat: not everybody may write to them. */
  const changeable = (request: FastifyRequest) => {
    const found = target(request);
    // In groups and channels the right to read is enough at this point; routes that need more,
    // such as pinning in a channel, add their own check.
    if (found.chat.type === 'direct') chats.requireWriter(found.userId, found.chat.id);
    return found;
  };

  http.post('/chats/:chatId/messages', async (request) => {
    const { userId } = callerOf(request);
    // The body is parsed before the write begins. Access to the chat is left to the sender, which
    // has to recognise a repeated send before it asks for the right to write.
    const message = sender.send(userId, pathPart(request, 'chatId'), readDraft(new Fields(request.body)));
    return { messageId: message.id, ...views.present(userId, message) };
  });

  http.patch('/chats/:chatId/messages/:messageId', async (request) => {
    const { userId, chat, messageId } = changeable(request);
    // A deleted message has lost its text and files, so it counts as not found here and an edit
    // cannot revive it.
    const message = messages.requireLive(chat.id, messageId);
    if (message.senderId !== userId) throw forbidden('Only the sender can edit a message');
    return views.present(userId, sender.edit(message, chat, request.body));
  });

  http.delete('/chats/:chatId/messages/:messageId', async (request) => {
    // Uses the weaker guard on purpose of the check: a message in a direct chat can still be
    // deleted by someone who may no longer write to the other person.
    const { userId, chat, messageId } = target(request);
    database.write(() => {
      const message = messages.require(chat.id, messageId);
      // Checked before the early return below, so the moderator check also applies when the
      // message is already deleted.
      if (message.senderId !== userId) chats.requireModerator(userId, chat);
      // A second deletion answers like the first but leaves the row alone and sends no event.
      if (message.isDeleted) return;
      messages.clear(message);
      chats.announce(chat.id, 'message:deleted', { chatId: chat.id, messageId });
    });
    return {};
  });

  http.get('/chats/:chatId/messages/:messageId/reactions', async (request) => {
    const { userId, chat, messageId } = target(request);
    // A deleted message is accepted and gives an empty list, because clearing it removed its
    // reactions.
    return { reactions: views.reactions(userId, messages.require(chat.id, messageId).id) };
  });
  http.post('/chats/:chatId/messages/:messageId/reactions', async (request) => {
    const { userId, chat, messageId } = changeable(request);
    const emoji = readEmoji(request);
    return database.write(() => {
      messages.requireLive(chat.id, messageId);
      // The primary key is message, user and emoji, so one user may add several different emoji
      // but each of them once. A repeat is ignored and returns 0 rows, which suppresses the event
      // below.
      const added = database.run(
        'INSERT OR IGNORE INTO reactions (messageId, userId, emoji, createdAt) VALUES (?, ?, ?, ?)',
        messageId,
        userId,
        emoji,
        clock(),
      );
      if (added > 0) chats.announce(chat.id, 'reaction:added', { chatId: chat.id, messageId });
      return { reactions: views.reactions(userId, messageId) };
    });
  });
  http.delete('/chats/:chatId/messages/:messageId/reactions', async (request) => {
    const { userId, chat, messageId } = target(request);
    const emoji = readEmoji(request);
    return database.write(() => {
      // Unlike adding, removing tolerates a deleted message: there is no reaction left to delete,
      // so the reply is just the current list.
      messages.require(chat.id, messageId);
      const removed = database.run(
        'DELETE FROM reactions WHERE messageId = ? AND userId = ? AND emoji = ?',
        messageId,
        userId,
        emoji,
      );
      if (removed > 0) chats.announce(chat.id, 'reaction:removed', { chatId: chat.id, messageId });
      return { reactions: views.reactions(userId, messageId) };
    });
  });

  const presentPin = (viewerId: string, pin: PinRow) => {
    // Clearing a message deletes its pin but keeps its row, so a pin found in the table is
    // expected to have a message behind it. The cast relies on that.
    const message = views.present(viewerId, messages.find(pin.messageId) as MessageRow);
    const { createdAt, text, senderId, senderDisplayName, attachments, replyQuote } = message;
    // The creation time is already formatted by the view, whereas the pin's own time is still a
    // raw number and is converted here.
    return {
      messageId: pin.messageId,
      pinnedByUserId: pin.userId,
      pinnedAt: isoTime(pin.pinnedAt),
      createdAt,
      text,
      senderId,
      senderDisplayName,
      attachments,
      replyQuote,
    };
  };
  const findPin = (messageId: string) =>
    database.get<PinRow>('SELECT messageId, userId, pinnedAt FROM pins WHERE messageId = ?', messageId);

  http.get('/chats/:chatId/pinned-messages', async (request) => {
    const { userId } = callerOf(request);
    const chat = chats.requireReader(userId, pathPart(request, 'chatId'));
    // The most recently pinned comes first, whatever the age of the messages themselves.
    const pins = database.all<PinRow>(
      'SELECT messageId, userId, pinnedAt FROM pins WHERE chatId = ? ORDER BY pinnedAt DESC',
      chat.id,
    );
    return { pinnedMessages: pins.map((pin) => presentPin(userId, pin)) };
  });
  http.post('/chats/:chatId/messages/:messageId/pin', async (request) => {
    const { userId, chat, messageId } = changeable(request);
    if (chat.type === 'channel') chats.requireModerator(userId, chat);
    return database.write(() => {
      messages.requireLive(chat.id, messageId);
      // A message has at most one pin, shared by the whole chat. If one user pinned it and another
      // pins it again, the insert is ignored, and the first user and time stay.
      const added = database.run(
        'INSERT OR IGNORE INTO pins (messageId, chatId, userId, pinnedAt) VALUES (?, ?, ?, ?)',
        messageId,
        chat.id,
        userId,
        clock(),
      );
      if (added > 0) chats.announce(chat.id, 'message:pinned', { chatId: chat.id, messageId });
      // Read back instead of built from this request, so that a repeated pin reports who pinned
      // the message first and when.
      return { pinnedMessage: presentPin(userId, findPin(messageId) as PinRow) };
    });
  });
  http.delete('/chats/:chatId/messages/:messageId/pin', async (request) => {
    const { userId, chat, messageId } = target(request);
    if (chat.type === 'channel') chats.requireModerator(userId, chat);
    database.write(() => {
      // The chat id in the condition replaces a lookup of the message: an id from another chat, or
      // one that is not pinned, removes nothing and still gets an empty success.
      const removed = database.run('DELETE FROM pins WHERE messageId = ? AND chatId = ?', messageId, chat.id);
      if (removed > 0) chats.announce(chat.id, 'message:unpinned', { chatId: chat.id, messageId });
    });
    return {};
  });

  http.post('/chats/:chatId/messages/:messageId/forward', async (request) => {
    // Reading the source chat is enough to forward from it. The right to write is checked by the
    // sender against the target chat.
    const { userId, chat, messageId } = target(request);
    const body = new Fields(request.body);
    const source = messages.require(chat.id, messageId);
    // Required here, although an ordinary send may omit it. The minimum of 1 matters because an
    // empty id would make the search for an earlier result find nothing.
    const clientMessageId = body.text('clientMessageId', { min: 1, max: 128 });
    const targetChatId = body.uuid('targetChatId');
    // A repeat must find its first result even if the source message has been deleted meanwhile.
    if (source.isDeleted && !messages.findSent(userId, targetChatId, clientMessageId)) {
      throw notFound('Message not found');
    }
    const message = sender.forward(userId, source, targetChatId, clientMessageId);
    return { messageId: message.id };
  });
}

function readEmoji(request: FastifyRequest): string {
  const emoji = new Fields(request.body).text('emoji', { min: 1 });
  // The length is measured after the text check, which has already refused an empty emoji.
  if (Buffer.byteLength(emoji) > LONGEST_REACTION_BYTES) throw badRequest('emoji is too long');
  return emoji;
}
