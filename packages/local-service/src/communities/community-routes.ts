/*
 * Registers the HTTP handlers for a community as a whole and for the caller's own membership in
 * it. A typical handler identifies the caller, mostly through directory.requireMember, checks
 * rights, reads the body through Fields and only then writes inside directory.change. The
 * responses that show a community are built by CommunityViews from the viewer's side. Deleting,
 * leaving and handing over ownership are written so that a repeated request succeeds instead of
 * failing on the state that the first one left behind.
 */
import type { FastifyRequest } from 'fastify';
import type { SqlValue } from '../core/database';
import { Fields } from '../core/fields';
import { badRequest, conflict, forbidden, notFound } from '../core/http-error';
import { callerOf, pathPart } from '../core/http-server';
import type { Service } from '../service';
import type { CommunityDirectory } from './community-directory';
import { readName, readOptional } from './community-input';
import type { CommunityRow } from './community-tables';
import { type CommunityViews, communityAvatarUrl } from './community-views';

const NAME_MISSING = 'Community name is required';
const LONGEST_DESCRIPTION = 1000;
const LONGEST_NICKNAME = 64;
const LONGEST_BIO = 500;

/** The community itself, and each member's profile in it. */
export function registerCommunityRoutes(
  service: Service,
  directory: CommunityDirectory,
  views: CommunityViews,
): void {
  const { http, database, answered, avatars } = service;

  /** Repeats the name that the owner typed, since what follows can't be undone. */
  const requireConfirmedOwner = (userId: string, community: CommunityRow, body: Fields) => {
    // The owner check comes first, so another member gets the same refusal whether or not the
    // typed name is right.
    if (community.ownerId !== userId) throw forbidden('Only the owner may do this');
    if (body.value('communityName') !== community.name) throw badRequest('The community name does not match');
  };
  // Neither this nor updateMember checks anything. Callers check the rights first and run them
  // inside directory.change.
  const update = (id: string, changes: Record<string, SqlValue>) =>
    database.update('communities', { id }, changes);
  const updateMember = (communityId: string, userId: string, changes: Record<string, SqlValue>) =>
    database.update('communityMembers', { communityId, userId }, changes);

  http.get('/communities', async (request) => ({ communities: views.list(callerOf(request).userId) }));

  http.post('/communities', async (request) => {
    const { userId } = callerOf(request);
    const body = new Fields(request.body);
    // The body is read in the arguments, that is, before create runs, so a refused field leaves no
    // community behind.
    const id = directory.create(
      userId,
      readName(body, NAME_MISSING),
      readOptional(body, 'description', LONGEST_DESCRIPTION),
      readCryptoMode(service, body),
    );
    return { community: views.community(userId, directory.require(id)) };
  });

  http.get('/communities/:communityId', async (request) => {
    const { userId, community } = directory.requireMember(request);
    return { community: views.community(userId, community) };
  });

  http.patch('/communities/:communityId', async (request) => {
    const { userId, community, rights } = directory.requireMember(request);
    rights.require(userId, 'MANAGE_COMMUNITY');
    const body = new Fields(request.body);
    // Only fields present in the body become changes. A body with just a description gives {
    // description }, and the stored name isn't touched.
    const changes = {
      ...(body.has('name') ? { name: readName(body, NAME_MISSING) } : {}),
      ...(body.has('description')
        ? { description: readOptional(body, 'description', LONGEST_DESCRIPTION) }
        : {}),
    };
    directory.change(community.id, () => update(community.id, changes));
    return {};
  });

  http.delete('/communities/:communityId', async (request) => {
    // Only the caller is identified out here. Membership is checked inside the callback, because
    // on a repeat there is no community left to be a member of.
    const { userId } = callerOf(request);
    // A client that lost the response repeats the request after the community is gone.
    return answered.once(`communities/delete:${userId}`, pathPart(request, 'communityId'), () => {
      const { community } = directory.requireMember(request);
      requireConfirmedOwner(userId, community, new Fields(request.body));
      directory.delete(community);
      return {};
    });
  });

  // Serves both upload and removal: a name sets the avatar, null clears it. The community is
  // looked up inside the change, so the old name that gets discarded is the one stored at that
  // moment, not the one from before the upload. Clearing an avatar that isn't set is answered with
  // not found, so a second removal fails.
  const setAvatar = (request: FastifyRequest, name: string | null) =>
    directory.change(pathPart(request, 'communityId'), () => {
      // The right may have been lost during the upload.
      const { userId, community, rights } = directory.requireMember(request);
      rights.require(userId, 'MANAGE_COMMUNITY');
      if (!name && !community.avatarName) throw notFound('Avatar not found');
      // On a first upload there is no old avatar and discard receives null.
      avatars.discard(community.avatarName);
      update(community.id, { avatarName: name });
      return { avatar: communityAvatarUrl(name) };
    });
  http.post('/communities/:communityId/avatar', async (request) => {
    // Checked before the upload is received, so that a caller without the right is refused early.
    // setAvatar checks again once the file is there.
    const { userId, rights } = directory.requireMember(request);
    rights.require(userId, 'MANAGE_COMMUNITY');
    return avatars.receive(request, (name) => setAvatar(request, name));
  });
  http.delete('/communities/:communityId/avatar', async (request) => setAvatar(request, null));

  http.post('/communities/:communityId/leave', async (request) => {
    const { userId } = callerOf(request);
    // Uses find instead of requireMember, so that an unknown community and one the user isn't in
    // both count as already left.
    const community = directory.find(pathPart(request, 'communityId'));
    // A client that lost the response repeats the request after the user has left.
    if (!community || !directory.rights(community).isMember(userId)) return {};
    // An owner has to hand the community over or delete it, since ownerId must always name a user.
    if (community.ownerId === userId) throw conflict('The community owner cannot leave');
    directory.change(community.id, () => directory.removeMember(community.id, userId));
    return {};
  });

  http.post('/communities/:communityId/transfer-ownership', async (request) => {
    const { userId, community, rights } = directory.requireMember(request);
    const body = new Fields(request.body);
    const newOwnerId = body.uuid('newOwnerUserId');
    // When the request is repeated, the caller is no longer the owner.
    if (community.ownerId === newOwnerId) return {};
    requireConfirmedOwner(userId, community, body);
    // Without this check the community could belong to somebody who has no row in
    // communityMembers.
    if (!rights.isMember(newOwnerId)) throw notFound('Community member not found');
    directory.change(community.id, () => {
      // Those of the old owner can only come from an earlier version.
      for (const id of [userId, newOwnerId]) directory.endAllowances(community.id, id);
      // Only the ownerId is written here. The former owner remains a member and can now leave, as
      // the owner check there no longer matches.
      update(community.id, { ownerId: newOwnerId });
    });
    return {};
  });

  http.patch('/communities/:communityId/members/me', async (request) => {
    const { userId, community } = directory.requireMember(request);
    const nickname = readOptional(new Fields(request.body), 'nickname', LONGEST_NICKNAME);
    // The mode follows the nickname: sending 'Max' stores 'custom' with 'Max', and sending none
    // stores 'inherit'. Both columns are written each time, unlike in the profile route below.
    const nameMode = nickname ? 'custom' : 'inherit';
    directory.change(community.id, () => updateMember(community.id, userId, { nickname, nameMode }));
    return {};
  });

  http.patch('/communities/:communityId/members/me/profile', async (request) => {
    const { userId, community } = directory.requireMember(request);
    const body = new Fields(request.body);
    const changes: Record<string, SqlValue> = {};
    if (body.has('nameMode')) changes['nameMode'] = body.choice('nameMode', ['inherit', 'custom']);
    if (body.has('nickname')) changes['nickname'] = readOptional(body, 'nickname', LONGEST_NICKNAME);
    if (body.has('bio')) changes['bio'] = readOptional(body, 'bio', LONGEST_BIO);
    // The check needs the state after the change, so the new values are laid over the stored row.
    // With 'custom' and 'Max' stored, a body that only clears the nickname is refused, while one
    // that also sets the mode to 'inherit' passes.
    const { nameMode, nickname } = { ...directory.member(community.id, userId), ...changes };
    if (nameMode === 'custom' && !nickname) throw badRequest('A custom community name is required');
    directory.change(community.id, () => updateMember(community.id, userId, changes));
    return {};
  });

  const setMemberAvatar = (request: FastifyRequest, name: string | null) =>
    directory.change(pathPart(request, 'communityId'), () => {
      const { userId, community } = directory.requireMember(request);
      // Read inside the change, so that an avatar set while this upload was running is the one
      // that gets discarded.
      const previous = directory.member(community.id, userId).avatarName;
      if (!name && !previous) throw notFound('Avatar not found');
      avatars.discard(previous);
      updateMember(community.id, userId, { avatarName: name });
      return { avatar: communityAvatarUrl(name) };
    });
  http.post('/communities/:communityId/members/me/avatar', async (request) => {
    // Membership is enough here, since members change only their own avatar. It is checked before
    // the upload and once more in setMemberAvatar.
    directory.requireMember(request);
    return avatars.receive(request, (name) => setMemberAvatar(request, name));
  });
  http.delete('/communities/:communityId/members/me/avatar', async (request) =>
    setMemberAvatar(request, null),
  );
}

/** Chats are protected unless the client asks for a plain one and plain chats still exist. */
export function readCryptoMode({ retirement }: Service, body: Fields): 'legacy_plain' | 'e2ee_enrolling' {
  // A missing mode becomes 'e2ee_enrolling'. An explicit 'legacy_plain' after the retirement is
  // refused with a conflict and not silently turned into the other mode, so the client learns that
  // its choice didn't apply.
  const mode = body.optionalChoice('cryptoMode', ['legacy_plain', 'e2ee_enrolling']) ?? 'e2ee_enrolling';
  if (mode === 'legacy_plain' && retirement.isRetired) throw conflict('New chats are encrypted');
  return mode;
}
