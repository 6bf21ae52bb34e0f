/*
 * Lets group admins create and revoke invite links, and lets others look at them and join.
 * Creating and revoking work directly on the groupInvites table. Looking and accepting go through
 * the shared registry, which finds the source that knows the token, so those routes also serve
 * other kinds of invitation. The group source is added to that registry during registration.
 */
import { randomBytes } from 'node:crypto';
import type { Database } from '../core/database';
import { HttpError, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import { type Clock, DAY, isoTime } from '../core/time';
import type { Service } from '../service';
import type { InviteSource } from './invites';

/**
 * Revoking sets revokedAt and keeps the row, so a revoked link can be told apart from an unknown
 * one.
 */
export const inviteSchema = [
  `CREATE TABLE groupInvites (
    token TEXT PRIMARY KEY, chatId TEXT NOT NULL REFERENCES chats (id) ON DELETE CASCADE,
    createdAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL, revokedAt INTEGER
  ) WITHOUT ROWID`,
];

const INVITE_LIFETIME = 7 * DAY;
const REVOKED = 'The invite was revoked';

interface InviteRow {
  chatId: string;
  createdAt: number;
  expiresAt: number;
  revokedAt: number | null;
}

export function registerInviteRoutes(service: Service): void {
  const { http, database, chats, clock, settings, invites } = service;
  // Makes group tokens known to the general invite routes below; without it they would not find
  // any group invite.
  invites.add(groupInvites(service));

  http.post('/chats/:chatId/invites', async (request) => {
    const { userId } = callerOf(request);
    const chat = chats.requireReader(userId, pathPart(request, 'chatId'));
    chats.requireAdmin(userId, chat);
    const token = randomBytes(32).toString('base64url');
    const expiresAt = clock() + INVITE_LIFETIME;
    database.run(
      'INSERT INTO groupInvites (token, chatId, createdAt, expiresAt) VALUES (?, ?, ?, ?)',
      token,
      chat.id,
      clock(),
      expiresAt,
    );
    const url = `${settings.webOrigin}/invite/${token}`;
    return { invite: { url, token, expiresAt: isoTime(expiresAt) } };
  });
  http.delete('/chats/:chatId/invites/:token', async (request) => {
    const { userId } = callerOf(request);
    const chat = chats.requireReader(userId, pathPart(request, 'chatId'));
    chats.requireAdmin(userId, chat);
    // The first revocation time is kept when the request is repeated. Matching the chat as well
    // stops an admin of one group from revoking the invite of another. An unknown token changes
    // nothing and still succeeds.
    database.run(
      'UPDATE groupInvites SET revokedAt = coalesce(revokedAt, ?) WHERE token = ? AND chatId = ?',
      clock(),
      pathPart(request, 'token'),
      chat.id,
    );
    return {};
  });

  http.get('/invites/:token', async (request) => {
    const token = pathPart(request, 'token');
    const { source, preview } = invites.find(token);
    return { invite: { ...preview, joined: source.isJoined(token, callerOf(request).userId) } };
  });
  http.post('/invites/:token/accept', async (request) => {
    const token = pathPart(request, 'token');
    // Lookup, checks and joining share one transaction, so the invite can't be revoked between the
    // check and the new membership.
    return database.write(() => invites.find(token).source.accept(token, callerOf(request).userId));
  });
  http.get('/public/invites/:token', { config: { public: true } }, async (request) => {
    const { preview } = invites.find(pathPart(request, 'token'));
    // Fields are picked one by one, so anything else a source puts in its preview, such as
    // targetChannel, doesn't reach callers who are not signed in.
    const { kind, name, description, memberCount, avatar } = preview;
    return { status: 'active', invite: { kind, name, description, memberCount, avatar } };
  });
}

function groupInvites({ database, chats, clock, timeline }: Service): InviteSource {
  // Gives a null or undefined result for a token that is not a group's, but throws for a revoked
  // or expired one.
  const chatOf = (token: string) => {
    const invite = findInvite(database, clock, token);
    return invite && chats.find(invite.chatId);
  };
  return {
    preview(token) {
      const chat = chatOf(token);
      if (!chat) return null;
      return {
        kind: 'group',
        name: chat.title,
        description: null,
        avatar: chat.avatarName && `/group-avatars/${chat.avatarName}`,
        memberCount: chats.readers(chat.id).length,
      };
    },
    isJoined(token, userId) {
      const chat = chatOf(token);
      return chat !== undefined && chat !== null && chats.mayRead(userId, chat.id);
    },
    accept(token, userId) {
      const invite = findInvite(database, clock, token);
      const chat = invite && chats.find(invite.chatId);
      if (!chat) throw notFound('Invite not found');
      // Somebody who can already read the group gets the same answer without being added again or
      // announced.
      if (!chats.mayRead(userId, chat.id)) {
        // The removal time is weighed against the invite's creation. Someone removed at 500 is
        // refused with an invite from 400 or 500, but may join with one made at 600.
        const removal = database.get<{ removedAt: number }>(
          'SELECT removedAt FROM groupRemovals WHERE chatId = ? AND userId = ?',
          chat.id,
          userId,
        );
        // Who was removed must not come back by a link that they know already.
        if (removal && removal.removedAt >= invite.createdAt) throw new HttpError(410, REVOKED);
        chats.addMember(chat.id, userId, 'member');
        timeline.startReading(chat.id, userId);
        chats.announce(chat.id, 'chat:updated', { chatId: chat.id });
      }
      return { kind: 'group', chatId: chat.id };
    },
  };
}

/**
 * Null means that the token is unknown here, so the registry goes on to the next source. An
 * exception ends that search, and the client learns why the link no longer works.
 */
function findInvite(database: Database, clock: Clock, token: string): InviteRow | null {
  const invite = database.get<InviteRow>(
    'SELECT chatId, createdAt, expiresAt, revokedAt FROM groupInvites WHERE token = ?',
    token,
  );
  if (!invite) return null;
  if (invite.revokedAt !== null) throw new HttpError(410, REVOKED);
  // The expiry moment itself is already too late: an invite that expires at 1000 works at 999 and
  // not at 1000.
  if (invite.expiresAt <= clock()) throw new HttpError(410, 'The invite has expired');
  return invite;
}
