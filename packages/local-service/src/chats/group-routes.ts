/*
 * Serves the creation of groups and the changes to their title, picture, members and roles. Apart
 * from creating and leaving, the handlers first establish that the caller may read the chat and
 * administers it, then make their change in a database transaction and announce it to the chat.
 * Rights that depend on the target's role are decided inside that transaction. Several requests
 * succeed without effect when their result already holds, so a client can repeat them.
 */
import type { FastifyRequest } from 'fastify';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { Service } from '../service';
import type { ChatRole } from './chat-directory';

const LONGEST_TITLE = 100;
const MOST_MEMBERS = 1000;

/**
 * The length is measured after trimming, so surrounding spaces don't count: 100 characters pass,
 * 101 are refused. Creating and renaming share this rule.
 */
export function readTitle(body: Fields): string {
  const title = body.text('title').trim();
  if (!title) throw badRequest('title must not be empty');
  if (title.length > LONGEST_TITLE) throw badRequest(`title must not exceed ${LONGEST_TITLE} characters`);
  return title;
}

/** Creating and managing groups. */
export function registerGroupRoutes(service: Service, isRetired: () => boolean): void {
  const { http, database, clock, answered, chats, people, avatars, realtime, timeline } = service;

  // Returns the caller's role too, because passing here means admin or owner, and some handlers
  // below grant more to the owner. Throws when the caller may not read or administer the chat.
  const managed = (request: FastifyRequest) => {
    const { userId } = callerOf(request);
    const chat = chats.requireReader(userId, pathPart(request, 'chatId'));
    return { userId, chat, role: chats.requireAdmin(userId, chat) };
  };
  const announceChange = (chatId: string) => chats.announce(chatId, 'chat:updated', { chatId });
  // Changes nothing when the user has no membership row, so callers make sure of the membership
  // first.
  const setRole = (chatId: string, userId: string, role: ChatRole) =>
    database.run('UPDATE chatMembers SET role = ? WHERE chatId = ? AND userId = ?', role, chatId, userId);
  // The invited user's own setting decides, measured against the person who invites.
  const requireInvitable = (callerId: string, userId: string) => {
    if (!people.allows(people.require(userId), 'groupInvitePermission', callerId)) {
      throw forbidden('This user does not accept group invitations');
    }
  };
  // Used both for removing somebody and for leaving. Callers wrap it in a transaction, so the
  // membership and the user's chat state disappear together. When no membership was deleted,
  // nobody is notified. The user who goes is told directly by 'chat:removed'; the chat gets the
  // general update.
  const remove = (chatId: string, userId: string) => {
    const removed = database.run('DELETE FROM chatMembers WHERE chatId = ? AND userId = ?', chatId, userId);
    if (removed === 0) return;
    database.run('DELETE FROM chatStates WHERE chatId = ? AND userId = ?', chatId, userId);
    realtime.toUser(userId, 'chat:removed', { chatId });
    announceChange(chatId);
  };

  http.post('/chats/group', async (request) => {
    const { userId } = callerOf(request);
    const body = new Fields(request.body);
    const title = readTitle(body);
    // The set drops duplicates, and the caller is taken out because they are added below as the
    // owner. When A sends [B, B, A], the members are A as owner and B as member.
    const others = new Set(body.has('participantIds') ? body.textList('participantIds', MOST_MEMBERS) : []);
    others.delete(userId);
    const cryptoMode =
      body.optionalChoice('cryptoMode', ['legacy_plain', 'e2ee_enrolling']) ??
      (isRetired() ? 'e2ee_enrolling' : 'legacy_plain');
    // Leaving the mode out can't fail here, since the default follows the same state. This refuses
    // a client that asks for a plain chat by name after the retirement.
    if (isRetired() && cryptoMode === 'legacy_plain') throw conflict('New chats are encrypted');
    const requestId = body.optionalText('creationRequestId', { max: 128 });
    // The key contains the caller's id, so equal request ids of two users don't collide.
    return answered.once(`chats/group:${userId}`, requestId, () => {
      // All invited people are checked before the chat is created; one refusal means no group at
      // all rather than a partial one.
      for (const id of others) requireInvitable(userId, id);
      const members = [...others].map((id) => ({ userId: id, role: 'member' as const }));
      const chat = chats.create('group', cryptoMode, [{ userId, role: 'owner' }, ...members], title);
      return { chatId: chat.id };
    });
  });

  http.patch('/chats/:chatId', async (request) => {
    const { chat } = managed(request);
    const title = readTitle(new Fields(request.body));
    database.write(() => {
      database.run('UPDATE chats SET title = ? WHERE id = ?', title, chat.id);
      announceChange(chat.id);
    });
    return {};
  });

  // A null name removes the picture. The upload and the deletion both end here.
  const setAvatar = (request: FastifyRequest, name: string | null) =>
    database.write(() => {
      // The right may have been lost during the upload.
      const { chat } = managed(request);
      // The old file name comes from the row read just above, so it has to be used before the
      // update replaces it.
      avatars.discard(chat.avatarName);
      database.run('UPDATE chats SET avatarName = ? WHERE id = ?', name, chat.id);
      announceChange(chat.id);
      return {};
    });
  http.post('/chats/:chatId/avatar', async (request) => {
    // Turns away a caller without the right before any upload is received; setAvatar checks again
    // afterwards.
    managed(request);
    return avatars.receive(request, (name) => setAvatar(request, name));
  });
  http.delete('/chats/:chatId/avatar', async (request) => setAvatar(request, null));

  http.post('/chats/:chatId/participants', async (request) => {
    const { userId, chat, role: callerRole } = managed(request);
    const body = new Fields(request.body);
    const invitedId = body.uuid('participantUserId');
    const role = body.optionalChoice('role', ['admin', 'member']) ?? 'member';
    // Admins may add ordinary members, but another admin can be added by the owner alone.
    if (role === 'admin' && callerRole !== 'owner') throw forbidden('Only the owner may appoint admins');
    database.write(() => {
      // Somebody who is already a member keeps their present role, whatever role was asked for,
      // and nothing is announced.
      if (chats.roleOf(invitedId, chat.id)) return;
      requireInvitable(userId, invitedId);
      chats.addMember(chat.id, invitedId, role);
      timeline.startReading(chat.id, invitedId);
      announceChange(chat.id);
    });
    return {};
  });

  http.patch('/chats/:chatId/participants/:userId', async (request) => {
    const { chat, role: callerRole } = managed(request);
    const memberId = pathPart(request, 'userId');
    const role = new Fields(request.body).choice('role', ['admin', 'member']);
    database.write(() => {
      const current = chats.roleOf(memberId, chat.id);
      if (!current) throw notFound('User not found');
      // The owner's own role can't be changed here either, not even by the owner. That would leave
      // the group without one; ownership moves through the transfer below.
      if (callerRole !== 'owner' || current === 'owner') throw forbidden('Only the owner may change roles');
      setRole(chat.id, memberId, role);
      announceChange(chat.id);
    });
    return {};
  });

  http.delete('/chats/:chatId/participants/:userId', async (request) => {
    const { userId, chat, role: callerRole } = managed(request);
    const memberId = pathPart(request, 'userId');
    // Leaving is a separate route because it records no removal, so whoever left can still return
    // by an older invite link.
    if (memberId === userId) throw badRequest('Leave the group instead');
    database.write(() => {
      const role = chats.roleOf(memberId, chat.id);
      // Repeating a removal succeeds and keeps the first removal time, because this returns before
      // the record is written.
      if (!role) return;
      // An owner can remove admins and members, an admin can remove members, and nobody can remove
      // the owner.
      if (role === 'owner' || (role === 'admin' && callerRole !== 'owner')) {
        throw forbidden('You may not remove this member');
      }
      remove(chat.id, memberId);
      // Accepting an invite compares this time with the invite's creation. Replacing the row makes
      // the latest removal count for somebody who was added again and removed again.
      database.run(
        'INSERT OR REPLACE INTO groupRemovals (chatId, userId, removedAt) VALUES (?, ?, ?)',
        chat.id,
        memberId,
        clock(),
      );
    });
    return {};
  });

  http.post('/chats/:chatId/transfer-ownership', async (request) => {
    const { userId, chat, role } = managed(request);
    const body = new Fields(request.body);
    const newOwnerId = body.uuid('newOwnerUserId');
    // Nothing but the boolean true counts as confirmation.
    if (body.value('confirmed') !== true) throw badRequest('The transfer must be confirmed');
    // When the request is repeated, the caller is no longer the owner.
    if (chats.roleOf(newOwnerId, chat.id) === 'owner') return {};
    // Must come after the check for a repeated request: by then the caller is an admin, still
    // passes managed, and would be refused here.
    if (role !== 'owner') throw forbidden('Only the owner may do this');
    database.write(() => {
      if (!chats.roleOf(newOwnerId, chat.id)) throw notFound('User not found');
      // Both roles change in one transaction, so the group is never stored with two owners or with
      // none.
      setRole(chat.id, userId, 'admin');
      setRole(chat.id, newOwnerId, 'owner');
      announceChange(chat.id);
    });
    return {};
  });

  http.post('/chats/:chatId/leave', async (request) => {
    const { userId } = callerOf(request);
    const chatId = pathPart(request, 'chatId');
    // A client that lost the response repeats the request after the user has left.
    if (!chats.roleOf(userId, chatId)) return {};
    const chat = chats.requireReader(userId, chatId);
    if (chat.type !== 'group') throw badRequest('This chat is not a group');
    // An owner who left would leave nobody able to transfer the group or appoint admins.
    if (chats.roleOf(userId, chat.id) === 'owner') throw conflict('Transfer the group to somebody first');
    database.write(() => remove(chat.id, userId));
    return {};
  });
}
