/*
 * Lets a user ask another for a conversation, and lets the recipient accept or reject.
 * `relationship` derives from the stored rows what two users may do at this moment, and `present`
 * adds those rights to a row as one of the two sees it. Asking already creates or reuses the
 * direct chat, which the request refers to; accepting makes the two contacts of each other. Checks
 * and changes share one `database.write`, so an answer reflects the state just written.
 */
import { randomUUID } from 'node:crypto';
import { Fields } from '../core/fields';
import { badRequest, conflict, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { DAY, isoTime } from '../core/time';
import type { Service } from '../service';

/**
 * `resolvedAt` is null as long as the request is pending.
 */
interface RequestRow {
  id: string;
  senderId: string;
  recipientId: string;
  chatId: string;
  status: 'pending' | 'accepted' | 'rejected';
  reason: string | null;
  createdAt: number;
  resolvedAt: number | null;
}

/** How long after a refusal the same person may ask again. */
const REFUSAL_LASTS = DAY;

/** Asking somebody who accepts messages from contacts only. */
export function registerConversationRequests(service: Service): void {
  const { http, database, people, chats, clock } = service;

  // Covers both directions, newest first. `?1` occurs twice but is bound once.
  const requestsOf = (userId: string) =>
    database.all<RequestRow>(
      'SELECT * FROM conversationRequests WHERE senderId = ?1 OR recipientId = ?1 ORDER BY createdAt DESC',
      userId,
    );

  // Rights are seen from `userId`, so swapping the arguments can change the result. A pending
  // request in either direction makes both rights false: it has to be answered first.
  const relationship = (userId: string, otherId: string) => {
    const between = requestsOf(userId).filter((one) => [one.senderId, one.recipientId].includes(otherId));
    const isPending = between.some(({ status }) => status === 'pending');
    // Only refusals of the user's own requests count, so whoever refused may ask in turn at once.
    // After a refusal on Monday at 10:00 this is true until Tuesday at 10:00, and false from that
    // moment on.
    const wasRefused = between.some(
      ({ senderId, status, resolvedAt }) =>
        senderId === userId && status === 'rejected' && (resolvedAt ?? 0) + REFUSAL_LASTS > clock(),
    );
    const canMessage = !isPending && people.canMessage(userId, people.require(otherId));
    const canSendRequest =
      !canMessage && !isPending && !wasRefused && !people.isBlockedBetween(userId, otherId);
    return { canMessage, canSendRequest, between };
  };

  // The rights describe the present state, not that of the row: a request rejected two days ago
  // may well come with `canSendRequest` true. Only the recipient of a pending request can answer
  // it.
  const present = (userId: string, row: RequestRow) => {
    const isIncoming = row.recipientId === userId;
    const isOpen = isIncoming && row.status === 'pending';
    const { canMessage, canSendRequest } = relationship(userId, isIncoming ? row.senderId : row.recipientId);
    return {
      id: row.id,
      direction: isIncoming ? 'incoming' : 'outgoing',
      status: row.status,
      reason: row.reason,
      createdAt: isoTime(row.createdAt),
      resolvedAt: isoTime(row.resolvedAt),
      senderUserId: row.senderId,
      recipientUserId: row.recipientId,
      chatId: row.chatId,
      canAccept: isOpen,
      canReject: isOpen,
      canMessage,
      canSendRequest,
    };
  };

  http.get('/conversation-requests', async (request) => {
    const { userId } = callerOf(request);
    return { requests: requestsOf(userId).map((row) => present(userId, row)) };
  });

  http.get('/conversation-requests/with/:userId', async (request) => {
    const { userId } = callerOf(request);
    const counterpartUserId = people.require(pathPart(request, 'userId')).id;
    const { canMessage, canSendRequest, between } = relationship(userId, counterpartUserId);
    return {
      counterpartUserId,
      canMessage,
      canSendRequest,
      requests: between.map((row) => present(userId, row)),
    };
  });

  http.post('/conversation-requests', async (request) => {
    const { userId } = callerOf(request);
    const body = new Fields(request.body);
    const recipientId = people.require(body.uuid('recipientUserId')).id;
    // A reason of nothing but spaces is trimmed to an empty string, which `||` turns into null.
    const reason = body.optionalText('reason', { max: 2000 })?.trim() || null;
    if (recipientId === userId) throw badRequest('You cannot write to yourself');
    // The callback runs without awaiting, so no other request handled by this process gets between
    // the check and the insert and adds a second pending row.
    return database.write(() => {
      const { canMessage, canSendRequest, between } = relationship(userId, recipientId);
      const pending = between.find(({ status }) => status === 'pending');
      // Repeating a request returns the open one. If the other person asked first, the caller gets
      // that incoming request and can accept it. This has to come before the checks below, since a
      // pending request makes both rights false and would be reported as declined.
      if (pending) return present(userId, pending);
      if (canMessage) throw conflict('You can already write to this user');
      // A block between the two ends here as well, with the same answer as a recent refusal.
      if (!canSendRequest) throw conflict('This user has declined your request');

      // The chat may exist already, for example from an earlier request that was refused.
      const chat =
        chats.findDirect(userId, recipientId) ??
        chats.create('direct', 'e2ee_enrolling', [
          { userId, role: 'member' },
          { userId: recipientId, role: 'member' },
        ]);
      const row: RequestRow = {
        id: randomUUID(),
        senderId: userId,
        recipientId,
        chatId: chat.id,
        status: 'pending',
        reason,
        createdAt: clock(),
        resolvedAt: null,
      };
      database.run(
        `INSERT INTO conversationRequests (id, senderId, recipientId, chatId, status, reason, createdAt)
         VALUES (?, ?, ?, ?, ?, ?, ?)`,
        row.id,
        row.senderId,
        row.recipientId,
        row.chatId,
        row.status,
        row.reason,
        row.createdAt,
      );
      chats.announce(chat.id, 'chat:updated', { chatId: chat.id });
      return present(userId, row);
    });
  });

  const resolve = (userId: string, requestId: string, status: 'accepted' | 'rejected') =>
    database.write(() => {
      // Searching by recipient too gives the sender and strangers the same answer as an unknown
      // id.
      const row = database.get<RequestRow>(
        'SELECT * FROM conversationRequests WHERE id = ? AND recipientId = ?',
        requestId,
        userId,
      );
      if (!row) throw notFound('Request not found');
      // Repeating the same answer succeeds without a new time or announcement. The opposite answer
      // fails below, because a decision is final.
      if (row.status === status) return present(userId, row);
      if (row.status !== 'pending') throw conflict('The request has been answered already');
      const resolvedAt = clock();
      database.run(
        'UPDATE conversationRequests SET status = ?, resolvedAt = ? WHERE id = ?',
        status,
        resolvedAt,
        requestId,
      );
      if (status === 'accepted') {
        // A contact belongs to one owner, so each side needs its own entry.
        people.setContact(userId, row.senderId, 'active', resolvedAt);
        people.setContact(row.senderId, userId, 'active', resolvedAt);
      }
      chats.announce(row.chatId, 'chat:updated', { chatId: row.chatId });
      // `row` was read before the update, so the new values are laid over it. The rights are
      // computed from the updated table.
      return present(userId, { ...row, status, resolvedAt });
    });
  http.post('/conversation-requests/:id/accept', async (request) =>
    resolve(callerOf(request).userId, pathPart(request, 'id'), 'accepted'),
  );
  http.post('/conversation-requests/:id/reject', async (request) =>
    resolve(callerOf(request).userId, pathPart(request, 'id'), 'rejected'),
  );
}
