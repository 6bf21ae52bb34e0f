/*
 * Serves chats over HTTP, together with each user's own pins, mute settings and drafts. Most
 * routes for a chat id begin with `reading`, which finds the caller and throws unless they may
 * read the chat. Pins and mute settings then go through setState, which writes the user's
 * chatStates row and tells that user's devices. Direct chats are looked up by their pair of users
 * before one is created, so two people share a single chat.
 */
import type { FastifyRequest } from 'fastify';
import type { AttachmentStore } from '../attachments/attachment-store';
import type { SqlValue } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import type { ChatViews, NotificationState } from './chat-views';
import { type DraftChange, isPlainDraft } from './drafts';
import { type MessageSender, readDraft } from './message-sender';

/** The chat list, one chat, direct chats, and what each user sets for themselves. */
export function registerChatRoutes(
  service: Service,
  views: ChatViews,
  sender: MessageSender,
  attachments: AttachmentStore,
  isRetired: () => boolean,
): void {
  const { http, database, answered, chats, people, drafts, realtime, clock } = service;
  // An unknown chat and one the caller may not read both throw the same not-found error.
  const reading = (request: FastifyRequest) => {
    const { userId } = callerOf(request);
    return { userId, chat: chats.requireReader(userId, pathPart(request, 'chatId')) };
  };

  http.get('/chats', async (request) => ({
    chats: views.list(callerOf(request).userId),
    legacyHistoryPurged: isRetired(),
  }));
  http.get('/chats/:chatId', async (request) => {
    const { userId, chat } = reading(request);
    return { chat: views.details(userId, chat.id) };
  });
  http.get('/chats/:chatId/participants', async (request) => {
    const { userId, chat } = reading(request);
    return views.participants(userId, chat.id);
  });

  /** The direct chat of the two users, if the caller may write to the other. */
  const findOrCreateDirect = (userId: string, partnerId: string, mode: 'legacy_plain' | 'e2ee_enrolling') => {
    if (partnerId === userId) throw badRequest('You cannot write to yourself');
    const partner = people.require(partnerId);
    if (!people.canMessage(userId, partner) || people.hasPendingRequest(userId, partnerId)) {
      throw forbidden('This user accepts messages from contacts only');
    }
    // The mode applies to a new chat only. If the two already have a 'legacy_plain' chat,
    // enrolling returns that chat with that mode, which is why the route reports the chat's own
    // cryptoMode.
    return (
      chats.findDirect(userId, partnerId) ??
      chats.create('direct', mode, [
        { userId, role: 'member' },
        { userId: partnerId, role: 'member' },
      ])
    );
  };

  http.post('/chats/direct/enroll', async (request) => {
    const { userId } = callerOf(request);
    const partnerId = new Fields(request.body).uuid('participantUserId');
    const chat = database.write(() => findOrCreateDirect(userId, partnerId, 'e2ee_enrolling'));
    return { chatId: chat.id, cryptoMode: chat.cryptoMode };
  });

  http.post('/chats/direct/messages', async (request) => {
    const { userId } = callerOf(request);
    const body = new Fields(request.body);
    const partnerId = body.uuid('participantUserId');
    // Read before the write begins, so that a body refused here does not leave a new, empty chat
    // behind.
    const draft = readDraft(body);
    return database.write(() => {
      const chat =
        chats.findDirect(userId, partnerId) ?? findOrCreateDirect(userId, partnerId, 'legacy_plain');
      return { chatId: chat.id, messageId: sender.send(userId, chat.id, draft).id };
    });
  });

  http.delete('/chats/:chatId', async (request) => {
    const { userId } = callerOf(request);
    // A client that lost the response repeats the request after the chat is gone.
    return answered.once(`chats/delete:${userId}`, pathPart(request, 'chatId'), () => {
      // Has to stay inside the callback: for a repeated request the chat no longer exists, and
      // this check would throw instead of giving the earlier answer.
      const { chat } = reading(request);
      if (chat.type === 'channel') throw badRequest('Channels are deleted in their community');
      // Either side may delete a direct chat, and it is then gone for both.
      if (chat.type === 'group' && chats.roleOf(userId, chat.id) !== 'owner') {
        throw forbidden('Only the owner may delete the group');
      }
      // Must come before the DELETE: the recipients are read from chatMembers, whose rows
      // disappear together with the chat.
      chats.announce(chat.id, 'chat:removed', { chatId: chat.id });
      closeRequests(userId, chat.id);
      attachments.removeOfChat(chat.id);
      service.avatars.discard(chat.avatarName);
      database.run('DELETE FROM chats WHERE id = ?', chat.id);
      return {};
    });
  });

  /**
   * A pending conversation request in a deleted chat would block both users: the sender's is withdrawn, the recipient's
   * is declined.
   */
  const closeRequests = (userId: string, chatId: string) => {
    // The order matters: the caller's own pending requests go first, so the update below finds
    // just those sent by the other side.
    database.run(
      `DELETE FROM conversationRequests WHERE chatId = ? AND status = 'pending' AND senderId = ?`,
      chatId,
      userId,
    );
    database.run(
      `UPDATE conversationRequests SET status = 'rejected', resolvedAt = ? WHERE chatId = ? AND status = 'pending'`,
      clock(),
      chatId,
    );
  };

  /** Changes one user's own row of a chat and notifies their other devices. */
  const setState = (userId: string, chatId: string, values: Record<string, SqlValue>) =>
    database.write(() => {
      // The row may not exist yet, and an update alone would then change nothing. An existing row
      // is left as it is.
      database.run('INSERT OR IGNORE INTO chatStates (chatId, userId) VALUES (?, ?)', chatId, userId);
      database.update('chatStates', { chatId, userId }, values);
      realtime.toUser(userId, 'chat:updated', { chatId });
    });

  // A column name cannot be bound as an SQL parameter, so it becomes part of the query text; it
  // comes from this fixed list and not from the request.
  for (const [path, column] of [
    ['pin', 'pinnedAt'],
    ['scroll-pin', 'scrollPinnedAt'],
  ] as const) {
    http.post(`/chats/:chatId/${path}`, async (request) => {
      const { userId, chat } = reading(request);
      const state = database.get<Record<string, number | null>>(
        `SELECT ${column} FROM chatStates WHERE chatId = ? AND userId = ?`,
        chat.id,
        userId,
      );
      // Pinning again keeps the first time: pinned at 1000 and again at 5000, the answer is still
      // 1000. Removing the pin stores null, so the next pin gets a new time.
      const pinnedAt = state?.[column] ?? clock();
      setState(userId, chat.id, { [column]: pinnedAt });
      return { [column]: isoTime(pinnedAt) };
    });
    http.delete(`/chats/:chatId/${path}`, async (request) => {
      const { userId, chat } = reading(request);
      setState(userId, chat.id, { [column]: null });
      return { [column]: null };
    });
  }

  // Writes both columns each time, so the two kinds of muting replace each other and leave no mix
  // of old and new.
  const setNotifications = (request: FastifyRequest, state: NotificationState) => {
    const { userId, chat } = reading(request);
    setState(userId, chat.id, { ...state });
    return views.notificationSettings(state);
  };
  http.patch('/chats/:chatId/notification-settings', async (request) => {
    const body = new Fields(request.body);
    // A field that is not sent is reset: a body with just mutedUntil turns indefinite muting off,
    // and one with just muteIndefinitely clears the time.
    return setNotifications(request, {
      mutedUntil: body.optionalTime('mutedUntil') ?? null,
      muteIndefinitely: body.optionalBoolean('muteIndefinitely') ? 1 : 0,
    });
  });
  http.delete('/chats/:chatId/notification-settings', async (request) =>
    setNotifications(request, { mutedUntil: null, muteIndefinitely: 0 }),
  );

  http.get('/chats/:chatId/draft', async (request) => {
    const { userId, chat } = reading(request);
    return drafts.read(userId, chat.id);
  });
  http.put('/chats/:chatId/draft', async (request) => {
    const { userId, chat } = reading(request);
    const body = new Fields(request.body);
    // A missing value is treated as null. Null holds no text to protect or check, so it passes
    // both conditions below and goes to drafts.save in any kind of chat.
    const value = body.value('value') ?? null;
    const change: DraftChange = {
      baseRevision: body.integer('baseRevision'),
      mutationId: body.text('mutationId', { min: 1, max: 128 }),
      value: value as DraftChange['value'],
    };
    if (value !== null && chat.cryptoMode !== 'legacy_plain') {
      // A protected chat's draft never arrives readable.
      if (!drafts.protectedWriter) throw conflict('This chat is encrypted');
      // The writer gets the request as well as the change, and the check for a plain draft is not
      // applied to its value.
      return drafts.protectedWriter(request, chat, change);
    }
    // Reached with a value only in a plain chat, since encrypted ones have returned or thrown
    // above.
    if (value !== null && !isPlainDraft(value)) throw badRequest('value is not a draft');
    return drafts.save(userId, chat.id, change);
  });
}
