/*
 * Registers the handlers that list members, remove them and manage bans. The member lists need
 * only access to the community or channel, while the rest goes through moderating, or through
 * moderated when it acts on a particular user. Each of those writes runs inside directory.change,
 * so that a membership, its invites and a ban change together. Expired bans stay in the table and
 * are filtered out when listed.
 */
import type { FastifyRequest } from 'fastify';
import { avatarUrlOf } from '../accounts/people';
import { Fields } from '../core/fields';
import { forbidden, notFound } from '../core/http-error';
import { pathPart } from '../core/http-server';
import { isoTime } from '../core/time';
import type { Service } from '../service';
import type { CommunityDirectory } from './community-directory';
import { readDeadline, readOptional } from './community-input';
import type { CommunityViews } from './community-views';

const LONGEST_REASON = 500;

interface BanRow {
  userId: string;
  reason: string | null;
  createdAt: number;
  expiresAt: number | null;
  createdBy: string;
}

/** Listing, removing and banning members. */
export function registerModerationRoutes(
  { http, database, people, clock }: Service,
  directory: CommunityDirectory,
  views: CommunityViews,
): void {
  http.get('/communities/:communityId/members', async (request) => ({
    members: views.members(directory.requireMember(request)),
  }));
  http.get('/communities/:communityId/channels/:channelId/members', async (request) => {
    const member = directory.requireChannel(request);
    // Passing the channel limits the list to those who may view it.
    return { members: views.members(member, member.channel) };
  });

  // Returns the resolved request, so that handlers don't look up the community and its rights
  // twice.
  const moderating = (request: FastifyRequest) => {
    const member = directory.requireMember(request);
    member.rights.require(member.userId, 'MANAGE_MEMBERS');
    return member;
  };
  const moderated = (request: FastifyRequest) => {
    const member = moderating(request);
    const targetId = pathPart(request, 'userId');
    // Looks for the user and not for a membership, because bans also concern people who aren't in
    // the community. Handlers that need a member check that themselves.
    if (!people.find(targetId)) throw notFound('Community member not found');
    // Applies to lifting a ban as well, since that route also goes through moderated.
    if (!member.rights.outranks(member.userId, targetId)) throw forbidden('This member is out of your reach');
    return { ...member, targetId };
  };

  /** The links of somebody sent away would let them in again under another name, and nobody else can revoke them. */
  const revokeInvites = (communityId: string, userId: string) =>
    database.run(
      'UPDATE communityInvites SET revokedAt = ? WHERE communityId = ? AND createdBy = ? AND revokedAt IS NULL',
      clock(),
      communityId,
      userId,
    );

  http.post('/communities/:communityId/members/:userId/kick', async (request) => {
    const { community, rights, targetId } = moderated(request);
    // A kick stores no reason. It is read only so that an invalid one is refused before anything
    // changes.
    readOptional(new Fields(request.body), 'reason', LONGEST_REASON);
    if (!rights.isMember(targetId)) throw notFound('Community member not found');
    directory.change(community.id, () => {
      directory.removeMember(community.id, targetId);
      // Touches only invites that are still open, so those revoked earlier keep their original
      // time.
      revokeInvites(community.id, targetId);
    });
    return {};
  });

  http.get('/communities/:communityId/bans', async (request) => {
    const { userId, community } = moderating(request);
    // A null expiresAt never runs out. A ban that ends at 5000 is listed at 4999 but no longer at
    // 5000.
    const bans = database.all<BanRow>(
      `SELECT * FROM communityBans WHERE communityId = ? AND (expiresAt IS NULL OR expiresAt > ?)
       ORDER BY createdAt DESC`,
      community.id,
      clock(),
    );
    return {
      bans: bans.map((ban) => {
        const user = people.require(ban.userId);
        const displayName = people.nameFor(userId, user);
        return {
          userId: ban.userId,
          user: { id: user.id, displayName, avatarUrl: avatarUrlOf(user) },
          reason: ban.reason,
          createdAt: isoTime(ban.createdAt),
          expiresAt: isoTime(ban.expiresAt),
          createdBy: { displayName: people.nameFor(userId, people.require(ban.createdBy)) },
        };
      }),
    };
  });

  // A user who has left can be banned as well.
  http.put('/communities/:communityId/bans/:userId', async (request) => {
    const { userId, community, rights, targetId } = moderated(request);
    const body = new Fields(request.body);
    const reason = readOptional(body, 'reason', LONGEST_REASON);
    // Read before the change starts, so a bad deadline is refused while the member is still in
    // place.
    const expiresAt = readDeadline(body, 'expiresAt', clock);
    directory.change(community.id, () => {
      // Somebody who has already left has no membership to remove, but their open invites still
      // have to be revoked.
      if (rights.isMember(targetId)) directory.removeMember(community.id, targetId);
      revokeInvites(community.id, targetId);
      // The key is the community and the user, so a second ban replaces the first with its reason,
      // times and author.
      database.run(
        `INSERT OR REPLACE INTO communityBans (communityId, userId, reason, createdAt, expiresAt, createdBy)
         VALUES (?, ?, ?, ?, ?, ?)`,
        community.id,
        targetId,
        reason,
        clock(),
        expiresAt,
        userId,
      );
    });
    return {};
  });

  http.delete('/communities/:communityId/bans/:userId', async (request) => {
    const { community, targetId } = moderated(request);
    // Only the ban goes: the membership and the revoked invites don't come back. Lifting a ban
    // that doesn't exist succeeds too.
    directory.change(community.id, () =>
      database.run('DELETE FROM communityBans WHERE communityId = ? AND userId = ?', community.id, targetId),
    );
    return {};
  });
}
