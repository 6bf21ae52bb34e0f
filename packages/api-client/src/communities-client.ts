/*
 * Turns calls about communities, their channels, roles, members, invitations and voice rooms into
 * HTTP requests. A method builds its path with the helpers at the end, sends the request through
 * what it inherits from `ApiClient`, and, where callers need the data, passes the pending answer
 * to `readAnswer` with a reader that says what must be there. Most changes skip that last step and
 * return the answer as `unknown`, so callers can't rely on its contents. The class adds no state
 * of its own, and no method here depends on an earlier call.
 */
import type { CommunityPermission } from '@nadri/shared/communities/permissions';
import { ApiClient } from './api-client';
import {
  type ChannelNotificationOverride,
  type Community,
  type CommunityBan,
  type CommunityChannel,
  type CommunityCurrentMember,
  type CommunityMember,
  type CommunityNotificationSettings,
  type CommunityRole,
  type CommunityRolePolicy,
  type CommunitySummary,
  channelNotifications,
  community,
  communityBan,
  communityMember,
  communitySummary,
  type EffectivePermissionDetail,
  type InviteDetails,
  inviteDetails,
  notificationSettings,
  type PermissionOverride,
  type PermissionRule,
  permissionDetail,
  permissionOverride,
  permissions,
  rolePolicy,
  type VoiceAccess,
  voiceAccess,
} from './community-records';
import { id, listIn, listOf, optional, or, type Read, readAnswer, record, string, text } from './reading';
import { type Connection, fileForm, type HeaderMap, segment, sendForm } from './request';
import { parseResponse } from './response';

/**
 * Sent as the request body just as it is. `cryptoMode` is not among the fields because
 * `createChannel` derives it from `type`.
 */
export interface ChannelCreation {
  name: string;
  type: 'text' | 'voice';
  categoryId: string | null;
  creationRequestId?: string;
}

/** The whole order of a community; the uncategorised group comes first. */
export interface CommunityLayout {
  /** The community's `updatedAt` on which the order is based: another change meanwhile refuses it. */
  expectedCommunityUpdatedAt?: string;
  /**
   * Categories in the wanted order; the channels within each are ordered separately, by
   * `channelGroups`.
   */
  categoryIds: string[];
  /**
   * A `categoryId` of null stands for the channels outside any category. `{ categoryId: 'g',
   * channelIds: ['h2', 'h1'] }` puts `h2` before `h1` within `g`.
   */
  channelGroups: { categoryId: string | null; channelIds: string[] }[];
}

/**
 * `createRole` wants all four, `updateRole` any part of them.
 */
export type RoleFields = Pick<CommunityRole, 'name' | 'color' | 'permissions' | 'mentionable'>;

/** Where the invitation has led: into a group, or into a community. */
const acceptedInvite = record({
  chatId: optional(id),
  communityId: optional(id),
  targetChannelId: optional(or(id, null)),
});
/**
 * Derived from the reader, so that the type can't drift from what is really checked. Every field
 * may be missing, and callers have to look which of them came.
 */
export type AcceptedInvite = Read<typeof acceptedInvite>;

/** Whether a channel follows its category: one without rules of its own needn't say so. */
const syncState = (value: unknown) => (value === undefined || value === 'synced' ? 'synced' : 'custom');

/**
 * Reading, pinning and unpinning share this shape: the latter two also answer with a list of ids,
 * so a caller needn't ask for it again.
 */
const pinnedChannels = record({ channelIds: listOf(id) });
type PinnedChannels = Read<typeof pinnedChannels>;

/** What was just created. Refused for a missing detail, it would be created a second time. */
const created = record({ id, name: text });
type Created = Read<typeof created>;

/**
 * One reader for the members of a community and for those of a single channel.
 */
const members = record({ members: listOf(communityMember) });

/**
 * Methods hand the unawaited request to `readAnswer` and return its promise, so most need no
 * `async`. The uploads are the exception, because they have to await a response before they can
 * parse it.
 */
export class CommunitiesClient extends ApiClient {
  createCommunity(fields: { name: string; description: string | null }): Promise<{ community: Created }> {
    // `cryptoMode` comes after the spread, so nothing in `fields` can replace it.
    const request = this.post('/communities', { ...fields, cryptoMode: 'e2ee_enrolling' });
    // An answer as short as `{ community: { id: 'k' } }` is enough. For the full record, ask
    // `getCommunity`.
    return readAnswer(record({ community: created }), request);
  }

  getCommunities(): Promise<{ communities: CommunitySummary[] }> {
    // An answer without the list fails the call instead of passing for a user who has no
    // communities.
    return readAnswer(record({ communities: listOf(communitySummary) }), this.get('/communities'));
  }

  getCommunity(communityId: string): Promise<{ community: Community }> {
    // `community` is the imported reader here, and the shorthand makes it the name of the expected
    // field as well.
    return readAnswer(record({ community }), this.get(communityPath(communityId)));
  }

  getNotificationSettings(communityId: string): Promise<{ settings: CommunityNotificationSettings }> {
    const path = `${communityPath(communityId)}/notification-settings`;
    return readAnswer(record({ settings: notificationSettings }), this.get(path));
  }

  /**
   * `muted` can be read but, by this type, not set. Only the given fields are sent, and since the
   * answer isn't read, the resulting settings have to come from `getNotificationSettings`.
   */
  updateNotificationSettings(
    communityId: string,
    changes: Partial<Omit<CommunityNotificationSettings, 'muted'>>,
  ): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/notification-settings`, changes);
  }

  /**
   * The channel's counterpart of `getNotificationSettings`; its answer comes under `override`, not
   * `settings`.
   */
  getChannelNotificationSettings(
    communityId: string,
    channelId: string,
  ): Promise<{ override: ChannelNotificationOverride }> {
    const path = `${channelPath(communityId, channelId)}/notification-settings`;
    return readAnswer(record({ override: channelNotifications }), this.get(path));
  }

  updateChannelNotificationSettings(
    communityId: string,
    channelId: string,
    changes: Partial<Omit<ChannelNotificationOverride, 'muted'>>,
  ): Promise<unknown> {
    return this.patch(`${channelPath(communityId, channelId)}/notification-settings`, changes);
  }

  /**
   * A null description is sent as a value, while one that is left out isn't mentioned to the
   * service at all.
   */
  updateCommunity(
    communityId: string,
    changes: { name?: string; description?: string | null },
  ): Promise<unknown> {
    return this.patch(communityPath(communityId), changes);
  }

  /**
   * A file travels as a form, not as JSON, so this goes through `sendForm` with the client itself
   * as first argument. What comes back is still a bare response, which `parseResponse` has to turn
   * into a result.
   */
  async uploadCommunityAvatar(communityId: string, file: Blob): Promise<unknown> {
    return parseResponse(await sendForm(this, `${communityPath(communityId)}/avatar`, fileForm(file)));
  }

  removeCommunityAvatar(communityId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/avatar`);
  }

  /**
   * `me` is a fixed word in the path, not an id: this and the other `members/me` calls concern the
   * signed-in member only.
   */
  updateNickname(communityId: string, nickname: string | null): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/members/me`, { nickname });
  }

  /**
   * May carry the nickname too, but along with the other profile fields and to a path of its own.
   */
  updateProfile(
    communityId: string,
    changes: Partial<Pick<CommunityCurrentMember, 'nameMode' | 'nickname' | 'bio'>>,
  ): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/members/me/profile`, changes);
  }

  async uploadMemberAvatar(communityId: string, file: Blob): Promise<unknown> {
    const path = `${communityPath(communityId)}/members/me/avatar`;
    return parseResponse(await sendForm(this, path, fileForm(file)));
  }

  removeMemberAvatar(communityId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/members/me/avatar`);
  }

  getPinnedChannels(communityId: string): Promise<PinnedChannels> {
    return readAnswer(pinnedChannels, this.get(`${communityPath(communityId)}/pinned-channels`));
  }

  pinChannel(communityId: string, channelId: string): Promise<PinnedChannels> {
    return readAnswer(pinnedChannels, this.put(`${channelPath(communityId, channelId)}/pin`));
  }

  unpinChannel(communityId: string, channelId: string): Promise<PinnedChannels> {
    return readAnswer(pinnedChannels, this.delete(`${channelPath(communityId, channelId)}/pin`));
  }

  /**
   * Takes the ids in the wanted order. Unlike pinning, it doesn't read the list back.
   */
  reorderPinnedChannels(communityId: string, channelIds: string[]): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/pinned-channels/reorder`, { channelIds });
  }

  createCategory(communityId: string, fields: { name: string }): Promise<{ category: Created }> {
    return readAnswer(
      record({ category: created }),
      this.post(`${communityPath(communityId)}/categories`, fields),
    );
  }

  updateCategory(communityId: string, categoryId: string, changes: { name: string }): Promise<unknown> {
    return this.patch(categoryPath(communityId, categoryId), changes);
  }

  deleteCategory(communityId: string, categoryId: string): Promise<unknown> {
    return this.delete(categoryPath(communityId, categoryId));
  }

  getCategoryPermissionOverrides(
    communityId: string,
    categoryId: string,
  ): Promise<{ overrides: PermissionOverride[] }> {
    const path = `${categoryPath(communityId, categoryId)}/permission-overrides`;
    return readAnswer(record({ overrides: listOf(permissionOverride) }), this.get(path));
  }

  /**
   * The path names the category but no particular override, so whom the rule is for has to come
   * from `override` itself.
   */
  updateCategoryPermissionOverride(
    communityId: string,
    categoryId: string,
    override: PermissionRule,
  ): Promise<unknown> {
    return this.put(`${categoryPath(communityId, categoryId)}/permission-overrides`, override);
  }

  createChannel(communityId: string, fields: ChannelCreation): Promise<{ channel: Created }> {
    // Only text channels ask for this mode; for a voice channel the spread of `{}` adds nothing.
    // `{ name: 'a', type: 'text', categoryId: null }` thus goes out with four fields, and the same
    // with `voice` with three.
    const protection = fields.type === 'text' ? { cryptoMode: 'e2ee_enrolling' } : {};
    const path = `${communityPath(communityId)}/channels`;
    return readAnswer(record({ channel: created }), this.post(path, { ...fields, ...protection }));
  }

  /**
   * Moves or renames one channel without any condition. `reorderStructure` is the call that can
   * notice a change made meanwhile.
   */
  updateChannel(
    communityId: string,
    channelId: string,
    changes: Partial<Pick<CommunityChannel, 'name' | 'categoryId' | 'position'>>,
  ): Promise<unknown> {
    return this.patch(channelPath(communityId, channelId), changes);
  }

  /** The community's only text channel goes only with `confirmLastTextChannel`. */
  deleteChannel(communityId: string, channelId: string, confirmLastTextChannel = false): Promise<unknown> {
    // The flag is sent even when false, in the body of the DELETE.
    return this.delete(channelPath(communityId, channelId), { confirmLastTextChannel });
  }

  getChannelPermissionOverrides(
    communityId: string,
    channelId: string,
  ): Promise<{ overrides: PermissionOverride[]; syncState: 'synced' | 'custom' }> {
    // An absent `syncState` reads as `synced`, and any value other than that word, null included,
    // as `custom`. So `{ overrides: [] }` gives `{ overrides: [], syncState: 'synced' }`.
    const rules = record({ overrides: listOf(permissionOverride), syncState });
    return readAnswer(rules, this.get(`${channelPath(communityId, channelId)}/permission-overrides`));
  }

  updateChannelPermissionOverride(
    communityId: string,
    channelId: string,
    override: PermissionRule,
  ): Promise<unknown> {
    return this.put(`${channelPath(communityId, channelId)}/permission-overrides`, override);
  }

  /**
   * Needs neither channel nor category: the override's own id, within the community, is enough to
   * find it.
   */
  deletePermissionOverride(communityId: string, overrideId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/permission-overrides/${segment(overrideId)}`);
  }

  /** Lets the channel follow its category again. */
  syncChannelPermissions(communityId: string, channelId: string): Promise<unknown> {
    return this.post(`${channelPath(communityId, channelId)}/permission-overrides/sync`);
  }

  getEffectiveChannelPermissions(
    communityId: string,
    channelId: string,
  ): Promise<{ permissions: CommunityPermission[]; details: EffectivePermissionDetail[] }> {
    const effective = record({ permissions, details: listIn(permissionDetail) });
    return readAnswer(effective, this.get(`${channelPath(communityId, channelId)}/effective-permissions`));
  }

  /**
   * The destructuring parts the condition from the layout: the timestamp goes into the query, and
   * the body holds just `categoryIds` and `channelGroups`.
   */
  reorderStructure(
    communityId: string,
    { expectedCommunityUpdatedAt, ...layout }: CommunityLayout,
  ): Promise<{ communityUpdatedAt?: string } | null> {
    // Escaped because a plus sign in a query means a space: `a+b` has to go out as `a%2Bb`.
    // Without a timestamp there is no query, and the new order is sent unconditionally.
    const condition = expectedCommunityUpdatedAt
      ? `?expectedCommunityUpdatedAt=${encodeURIComponent(expectedCommunityUpdatedAt)}`
      : '';
    const path = `${communityPath(communityId)}/channels/reorder${condition}`;
    // A null answer and one without the timestamp are both accepted. If `communityUpdatedAt` does
    // come, it can serve as the expected value of the next reordering.
    return readAnswer(or(record({ communityUpdatedAt: optional(string) }), null), this.patch(path, layout));
  }

  createInvite(
    communityId: string,
    options: { targetChannelId?: string | null } = {},
  ): Promise<{ invite: { url: string } }> {
    const request = this.post(`${communityPath(communityId)}/invites`, options);
    // The address is read as strictly as an id, since an invitation without it would be of no use
    // to the caller.
    return readAnswer(record({ invite: record({ url: id }) }), request);
  }

  /**
   * Only looks at the invitation; joining takes `acceptInvite`. A kind that the reader doesn't
   * know is read as `community`, so a newer service doesn't break the preview.
   */
  getInvitePreview(token: string): Promise<{ invite: InviteDetails }> {
    return readAnswer(record({ invite: inviteDetails }), this.get(`/invites/${segment(token)}`));
  }

  acceptInvite(token: string): Promise<AcceptedInvite> {
    return readAnswer(acceptedInvite, this.post(`/invites/${segment(token)}/accept`));
  }

  /**
   * Goes by the invitation's id within its community, whereas previewing and accepting go by the
   * token.
   */
  revokeInvite(communityId: string, inviteId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/invites/${segment(inviteId)}`);
  }

  leaveCommunity(communityId: string): Promise<unknown> {
    return this.post(`${communityPath(communityId)}/leave`);
  }

  getRoles(communityId: string): Promise<CommunityRolePolicy> {
    return readAnswer(rolePolicy, this.get(`${communityPath(communityId)}/roles`));
  }

  createRole(communityId: string, fields: RoleFields): Promise<{ role: Created }> {
    return readAnswer(record({ role: created }), this.post(`${communityPath(communityId)}/roles`, fields));
  }

  updateRole(communityId: string, roleId: string, changes: Partial<RoleFields>): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/roles/${segment(roleId)}`, changes);
  }

  deleteRole(communityId: string, roleId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/roles/${segment(roleId)}`);
  }

  /**
   * Expects the ids in their new order, as a list and not as positions.
   */
  reorderRoles(communityId: string, roleIds: string[]): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/roles/reorder`, { roleIds });
  }

  getMembers(communityId: string): Promise<{ members: CommunityMember[] }> {
    return readAnswer(members, this.get(`${communityPath(communityId)}/members`));
  }

  getChannelMembers(communityId: string, channelId: string): Promise<{ members: CommunityMember[] }> {
    return readAnswer(members, this.get(`${channelPath(communityId, channelId)}/members`));
  }

  kickMember(communityId: string, userId: string, reason?: string | null): Promise<unknown> {
    // `||` rather than `??`, so that a reason left blank becomes null like a missing one. The
    // field itself is always sent.
    return this.post(`${memberPath(communityId, userId)}/kick`, { reason: reason || null });
  }

  /**
   * Bans have their own path beside the members, keyed by user id, and `unbanMember` deletes the
   * same path. Unlike a kick, the details go out as given: a missing reason stays missing.
   */
  banMember(
    communityId: string,
    userId: string,
    details: { reason?: string | null; expiresAt?: string | null } = {},
  ): Promise<unknown> {
    return this.put(`${communityPath(communityId)}/bans/${segment(userId)}`, details);
  }

  getBans(communityId: string): Promise<{ bans: CommunityBan[] }> {
    return readAnswer(record({ bans: listOf(communityBan) }), this.get(`${communityPath(communityId)}/bans`));
  }

  unbanMember(communityId: string, userId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/bans/${segment(userId)}`);
  }

  /** `communityName` is what the owner typed as confirmation. */
  transferOwnership(communityId: string, newOwnerUserId: string, communityName: string): Promise<unknown> {
    return this.post(`${communityPath(communityId)}/transfer-ownership`, { newOwnerUserId, communityName });
  }

  /** `communityName` is what the owner typed as confirmation. */
  deleteCommunity(communityId: string, communityName: string): Promise<unknown> {
    return this.delete(communityPath(communityId), { communityName });
  }

  /**
   * The answer isn't run through a reader, so the type is only a declaration. Callers have to
   * allow for null and for a missing `success`; the same goes for `removeRole`.
   */
  assignRole(communityId: string, userId: string, roleId: string): Promise<{ success?: boolean } | null> {
    return this.put(`${memberPath(communityId, userId)}/roles/${segment(roleId)}`);
  }

  removeRole(communityId: string, userId: string, roleId: string): Promise<{ success?: boolean } | null> {
    return this.delete(`${memberPath(communityId, userId)}/roles/${segment(roleId)}`);
  }

  /**
   * Asks by channel id alone, as voice paths lie outside `/communities`. Permissions that the
   * answer leaves out are filled in by the reader: speaking is allowed, camera and screen sharing
   * are not.
   */
  getVoiceAccess(channelId: string, options: { voiceSessionId?: string } = {}): Promise<VoiceAccess> {
    const { voiceSessionId } = options;
    const path = `${VOICE_CHANNELS}/${segment(channelId)}/voice/access`;
    // Without a session id the request has no body at all, not an empty object.
    return readAnswer(voiceAccess, this.post(path, voiceSessionId ? { voiceSessionId } : undefined));
  }

  setVoiceServerMute(userId: string, muted: boolean): Promise<unknown> {
    return this.post(`${voiceParticipantPath(userId)}/server-mute`, { muted });
  }

  /**
   * `channelId` is the destination; `getVoiceMoveDestinations` lists the possible ones for this
   * user. The channel being left isn't named.
   */
  moveVoiceParticipant(userId: string, channelId: string): Promise<unknown> {
    return this.post(`${voiceParticipantPath(userId)}/move`, { channelId });
  }

  getVoiceMoveDestinations(userId: string): Promise<{ channels: { id: string; name: string }[] }> {
    const destinations = record({ channels: listOf(record({ id, name: text })) });
    return readAnswer(destinations, this.get(`${voiceParticipantPath(userId)}/move-destinations`));
  }

  disconnectVoiceParticipant(userId: string): Promise<unknown> {
    return this.delete(voiceParticipantPath(userId));
  }
}

/**
 * Can stand below the class because methods read it only when called, after the module has been
 * evaluated. Code that runs while the module loads couldn't use it further up.
 */
const VOICE_CHANNELS = '/community-voice/channels';

/**
 * The base of the other community paths. Each id goes through `segment`, so that a slash or
 * question mark in it can't change which endpoint is reached; a new path should do the same.
 */
function communityPath(communityId: string): string {
  return `/communities/${segment(communityId)}`;
}

function channelPath(communityId: string, channelId: string): string {
  return `${communityPath(communityId)}/channels/${segment(channelId)}`;
}

function categoryPath(communityId: string, categoryId: string): string {
  return `${communityPath(communityId)}/categories/${segment(categoryId)}`;
}

/**
 * For other members, by user id. The `members/me` paths are written out where they are used.
 */
function memberPath(communityId: string, userId: string): string {
  return `${communityPath(communityId)}/members/${segment(userId)}`;
}

/**
 * `participants` stands where other voice paths have the channel id: user `u` gives
 * `/community-voice/channels/participants/u`.
 */
function voiceParticipantPath(userId: string): string {
  return `${VOICE_CHANNELS}/participants/${segment(userId)}`;
}

/**
 * Passing a `connection` lets the caller supply its own `fetch`, for instance to answer without a
 * network.
 */
export function createCommunitiesClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): CommunitiesClient {
  return new CommunitiesClient(baseUrl, defaultHeaders, connection);
}
