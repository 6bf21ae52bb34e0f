/*
 * Lets members create and revoke links to a community, and lets others preview and accept them.
 * Two routes write the invite rows; the source registered with the general invites service reads
 * them by token. Each use of a token first checks that it is neither revoked nor expired. Joining
 * goes through the directory's `change`, so the other members are notified and the rights are read
 * again.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import type { InviteSource } from '../chats/invites';
import { Fields } from '../core/fields';
import { forbidden, HttpError, notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import { DAY, isoTime } from '../core/time';
import type { Service } from '../service';
import { type CommunityDirectory, visibleChannel } from './community-directory';
import { communityAvatarUrl } from './community-views';

const INVITE_LIFETIME = 7 * DAY;

/**
 * `revokedAt` stays null until someone revokes the invite; the row itself is kept.
 */
interface InviteRow {
  communityId: string;
  targetChannelId: string | null;
  createdBy: string;
  expiresAt: number;
  revokedAt: number | null;
}

export function registerCommunityInvites(service: Service, directory: CommunityDirectory): void {
  const { http, database, clock, settings, invites } = service;
  invites.add(communityInvites(service, directory));

  http.post('/communities/:communityId/invites', async (request) => {
    const member = directory.requireMember(request);
    const { userId, community, rights } = member;
    const targetChannelId = new Fields(request.body).optionalUuid('targetChannelId') ?? null;
    rights.require(userId, 'CREATE_INVITES');
    // The right is needed in the community and again in the target channel, whose own rules may
    // take it away. A channel the member can't see is reported as not found before its permissions
    // are checked.
    if (targetChannelId) {
      rights.require(userId, 'CREATE_INVITES', visibleChannel(member, targetChannelId));
    }
    const id = randomUUID();
    // 32 random bytes give 43 characters that fit into a URL. Whoever has the token can use the
    // invite, while the separate id serves to revoke it.
    const token = randomBytes(32).toString('base64url');
    const expiresAt = clock() + INVITE_LIFETIME;
    database.run(
      `INSERT INTO communityInvites
         (token, id, communityId, targetChannelId, createdBy, createdAt, expiresAt)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      token,
      id,
      community.id,
      targetChannelId,
      userId,
      clock(),
      expiresAt,
    );
    const url = `${settings.webOrigin}/invite/${token}`;
    return { invite: { id, token, url, expiresAt: isoTime(expiresAt) } };
  });

  http.delete('/communities/:communityId/invites/:inviteId', async (request) => {
    const { userId, community, rights } = directory.requireMember(request);
    const id = pathPart(request, 'inviteId');
    const invite = database.get<InviteRow>(
      'SELECT * FROM communityInvites WHERE id = ? AND communityId = ?',
      id,
      community.id,
    );
    if (!invite) throw notFound('Community invite not found');
    // Members may revoke their own invites without a further right; those of others need this
    // permission.
    if (invite.createdBy !== userId) rights.require(userId, 'MANAGE_COMMUNITY');
    // Revoking again succeeds but keeps the first time.
    database.run('UPDATE communityInvites SET revokedAt = coalesce(revokedAt, ?) WHERE id = ?', clock(), id);
    return {};
  });
}

function communityInvites({ database, clock }: Service, directory: CommunityDirectory): InviteSource {
  // An unknown token gives null, which `preview` passes on and `require` turns into a 404. A
  // revoked or expired one throws 410 for both. An invite is already expired at the very moment of
  // `expiresAt`.
  const find = (token: string) => {
    const invite = database.get<InviteRow>('SELECT * FROM communityInvites WHERE token = ?', token);
    if (!invite) return null;
    if (invite.revokedAt !== null) throw new HttpError(410, 'Community invite was revoked');
    if (invite.expiresAt <= clock()) throw new HttpError(410, 'Community invite expired');
    const community = directory.require(invite.communityId);
    return { invite, community, rights: directory.rights(community) };
  };
  const require = (token: string) => {
    const found = find(token);
    if (!found) throw notFound('Community invite not found');
    return found;
  };

  return {
    preview(token) {
      const found = find(token);
      if (!found) return null;
      const { invite, community, rights } = found;
      const channel = rights.channels.get(invite.targetChannelId ?? '');
      return {
        kind: 'community',
        name: community.name,
        description: community.description,
        avatar: communityAvatarUrl(community.avatarName),
        memberCount: rights.memberIds.length,
        // The link may reach anyone, so it must not reveal the name of a private channel.
        ...(channel && rights.isOpen(channel) ? { targetChannel: { name: channel.name } } : {}),
      };
    },
    isJoined: (token, userId) => require(token).rights.isMember(userId),
    accept(token, userId) {
      const { invite, community, rights } = require(token);
      const communityId = community.id;
      // A member who opens the link again skips the ban check and the insert, and just gets the
      // destination.
      if (!rights.isMember(userId)) {
        // A ban without an end holds for good; one whose end has passed no longer counts, even
        // though its row remains.
        const ban = database.get(
          `SELECT 1 FROM communityBans WHERE communityId = ? AND userId = ?
           AND (expiresAt IS NULL OR expiresAt > ?)`,
          communityId,
          userId,
          clock(),
        );
        if (ban) throw forbidden('Unable to join this community');
        directory.change(communityId, () => directory.addMember(communityId, userId));
      }
      // Read anew, because the rights above date from before the join. In those the newcomer is
      // not a member and could view no channel.
      const now = directory.rights(directory.require(communityId));
      const channel = now.channels.get(invite.targetChannelId ?? '');
      const isShown = channel && now.mayView(userId, channel);
      // A target that was deleted or is hidden from this member is left out, and the join still
      // succeeds.
      return { kind: 'community', communityId, ...(isShown ? { targetChannelId: channel.id } : {}) };
    },
  };
}
