import { ApiClient } from './api-client';
import type {
  ChannelNotificationOverride,
  Community,
  CommunityBan,
  CommunityCategory,
  CommunityChannel,
  CommunityCurrentMember,
  CommunityMember,
  CommunityNotificationSettings,
  CommunityPermission,
  CommunityRole,
  CommunityRolePolicy,
  CommunitySummary,
  EffectivePermissionDetail,
  InviteDetails,
  PermissionOverride,
  PermissionRule,
  VoiceAccess,
} from './community-records';
import { id, listOf, type Reader, required } from './reading';
import {
  community,
  communityBan,
  communityMember,
  communitySummary,
  inviteDetails,
  permissionOverride,
  rolePolicy,
} from './record-readers';
import { type Connection, fileForm, type HeaderMap, segment, sendForm } from './request';
import { parseResponse } from './response';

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
  categoryIds: string[];
  channelGroups: { categoryId: string | null; channelIds: string[] }[];
}

export type RoleFields = Pick<CommunityRole, 'name' | 'color' | 'permissions' | 'mentionable'>;

interface PinnedChannels {
  channelIds: string[];
}

interface AvatarAnswer {
  avatar: string;
}

export class CommunitiesClient extends ApiClient {
  private async getPart<T>(path: string, name: string, read: Reader<T>): Promise<T> {
    return required(read, (await this.get<Record<string, unknown> | null>(path))?.[name]);
  }

  createCommunity(fields: { name: string; description: string | null }): Promise<{ community: Community }> {
    return this.post('/communities', { ...fields, cryptoMode: 'e2ee_enrolling' });
  }

  async getCommunities(): Promise<{ communities: CommunitySummary[] }> {
    return { communities: await this.getPart('/communities', 'communities', listOf(communitySummary)) };
  }

  async getCommunity(communityId: string): Promise<{ community: Community }> {
    return { community: await this.getPart(communityPath(communityId), 'community', community) };
  }

  getNotificationSettings(communityId: string): Promise<{ settings: CommunityNotificationSettings }> {
    return this.get(`${communityPath(communityId)}/notification-settings`);
  }

  updateNotificationSettings(
    communityId: string,
    changes: Partial<Omit<CommunityNotificationSettings, 'muted'>>,
  ): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/notification-settings`, changes);
  }

  getChannelNotificationSettings(
    communityId: string,
    channelId: string,
  ): Promise<{ override: ChannelNotificationOverride }> {
    return this.get(`${channelPath(communityId, channelId)}/notification-settings`);
  }

  updateChannelNotificationSettings(
    communityId: string,
    channelId: string,
    changes: Partial<Omit<ChannelNotificationOverride, 'muted'>>,
  ): Promise<unknown> {
    return this.patch(`${channelPath(communityId, channelId)}/notification-settings`, changes);
  }

  updateCommunity(
    communityId: string,
    changes: { name?: string; description?: string | null },
  ): Promise<unknown> {
    return this.patch(communityPath(communityId), changes);
  }

  async uploadCommunityAvatar(communityId: string, file: Blob): Promise<AvatarAnswer> {
    return parseResponse(await sendForm(this, `${communityPath(communityId)}/avatar`, fileForm(file)));
  }

  removeCommunityAvatar(communityId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/avatar`);
  }

  updateNickname(communityId: string, nickname: string | null): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/members/me`, { nickname });
  }

  updateProfile(
    communityId: string,
    changes: Partial<Pick<CommunityCurrentMember, 'nameMode' | 'nickname' | 'bio'>>,
  ): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/members/me/profile`, changes);
  }

  async uploadMemberAvatar(communityId: string, file: Blob): Promise<AvatarAnswer> {
    const path = `${communityPath(communityId)}/members/me/avatar`;
    return parseResponse(await sendForm(this, path, fileForm(file)));
  }

  removeMemberAvatar(communityId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/members/me/avatar`);
  }

  async getPinnedChannels(communityId: string): Promise<PinnedChannels> {
    const path = `${communityPath(communityId)}/pinned-channels`;
    return { channelIds: await this.getPart(path, 'channelIds', listOf(id)) };
  }

  pinChannel(communityId: string, channelId: string): Promise<PinnedChannels> {
    return this.put(`${channelPath(communityId, channelId)}/pin`);
  }

  unpinChannel(communityId: string, channelId: string): Promise<PinnedChannels> {
    return this.delete(`${channelPath(communityId, channelId)}/pin`);
  }

  reorderPinnedChannels(communityId: string, channelIds: string[]): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/pinned-channels/reorder`, { channelIds });
  }

  createCategory(communityId: string, fields: { name: string }): Promise<{ category: CommunityCategory }> {
    return this.post(`${communityPath(communityId)}/categories`, fields);
  }

  updateCategory(
    communityId: string,
    categoryId: string,
    changes: { name: string },
  ): Promise<{ category: CommunityCategory }> {
    return this.patch(categoryPath(communityId, categoryId), changes);
  }

  deleteCategory(communityId: string, categoryId: string): Promise<unknown> {
    return this.delete(categoryPath(communityId, categoryId));
  }

  async getCategoryPermissionOverrides(
    communityId: string,
    categoryId: string,
  ): Promise<{ overrides: PermissionOverride[] }> {
    const path = `${categoryPath(communityId, categoryId)}/permission-overrides`;
    return { overrides: await this.getPart(path, 'overrides', listOf(permissionOverride)) };
  }

  updateCategoryPermissionOverride(
    communityId: string,
    categoryId: string,
    override: PermissionRule,
  ): Promise<unknown> {
    return this.put(`${categoryPath(communityId, categoryId)}/permission-overrides`, override);
  }

  createChannel(communityId: string, fields: ChannelCreation): Promise<{ channel: CommunityChannel }> {
    const protection = fields.type === 'text' ? { cryptoMode: 'e2ee_enrolling' } : {};
    return this.post(`${communityPath(communityId)}/channels`, { ...fields, ...protection });
  }

  updateChannel(
    communityId: string,
    channelId: string,
    changes: Partial<Pick<CommunityChannel, 'name' | 'categoryId' | 'position'>>,
  ): Promise<{ channel: CommunityChannel }> {
    return this.patch(channelPath(communityId, channelId), changes);
  }

  /** The community's only text channel goes only with `confirmLastTextChannel`. */
  deleteChannel(communityId: string, channelId: string, confirmLastTextChannel = false): Promise<unknown> {
    return this.delete(channelPath(communityId, channelId), { confirmLastTextChannel });
  }

  getChannelPermissionOverrides(
    communityId: string,
    channelId: string,
  ): Promise<{ overrides: PermissionOverride[]; syncState: 'synced' | 'custom' }> {
    return this.get(`${channelPath(communityId, channelId)}/permission-overrides`);
  }

  updateChannelPermissionOverride(
    communityId: string,
    channelId: string,
    override: PermissionRule,
  ): Promise<unknown> {
    return this.put(`${channelPath(communityId, channelId)}/permission-overrides`, override);
  }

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
    return this.get(`${channelPath(communityId, channelId)}/effective-permissions`);
  }

  reorderStructure(
    communityId: string,
    { expectedCommunityUpdatedAt, ...layout }: CommunityLayout,
  ): Promise<{ communityUpdatedAt?: string } | null> {
    const condition = expectedCommunityUpdatedAt
      ? `?expectedCommunityUpdatedAt=${encodeURIComponent(expectedCommunityUpdatedAt)}`
      : '';
    return this.patch(`${communityPath(communityId)}/channels/reorder${condition}`, layout);
  }

  createInvite(
    communityId: string,
    options: { targetChannelId?: string | null } = {},
  ): Promise<{ invite: { id: string; token: string; url: string } }> {
    return this.post(`${communityPath(communityId)}/invites`, options);
  }

  async getInvitePreview(token: string): Promise<{ invite: InviteDetails }> {
    return { invite: await this.getPart(`/invites/${segment(token)}`, 'invite', inviteDetails) };
  }

  acceptInvite(token: string): Promise<unknown> {
    return this.post(`/invites/${segment(token)}/accept`);
  }

  revokeInvite(communityId: string, inviteId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/invites/${segment(inviteId)}`);
  }

  leaveCommunity(communityId: string): Promise<unknown> {
    return this.post(`${communityPath(communityId)}/leave`);
  }

  async getRoles(communityId: string): Promise<CommunityRolePolicy> {
    return required(rolePolicy, await this.get(`${communityPath(communityId)}/roles`));
  }

  createRole(communityId: string, fields: RoleFields): Promise<{ role: CommunityRole }> {
    return this.post(`${communityPath(communityId)}/roles`, fields);
  }

  updateRole(communityId: string, roleId: string, changes: Partial<RoleFields>): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/roles/${segment(roleId)}`, changes);
  }

  deleteRole(communityId: string, roleId: string): Promise<unknown> {
    return this.delete(`${communityPath(communityId)}/roles/${segment(roleId)}`);
  }

  reorderRoles(communityId: string, roleIds: string[]): Promise<unknown> {
    return this.patch(`${communityPath(communityId)}/roles/reorder`, { roleIds });
  }

  async getMembers(communityId: string): Promise<{ members: CommunityMember[] }> {
    const path = `${communityPath(communityId)}/members`;
    return { members: await this.getPart(path, 'members', listOf(communityMember)) };
  }

  async getChannelMembers(communityId: string, channelId: string): Promise<{ members: CommunityMember[] }> {
    const path = `${channelPath(communityId, channelId)}/members`;
    return { members: await this.getPart(path, 'members', listOf(communityMember)) };
  }

  kickMember(communityId: string, userId: string, reason?: string | null): Promise<unknown> {
    return this.post(`${memberPath(communityId, userId)}/kick`, { reason: reason || null });
  }

  banMember(
    communityId: string,
    userId: string,
    details: { reason?: string | null; expiresAt?: string | null } = {},
  ): Promise<unknown> {
    return this.put(`${communityPath(communityId)}/bans/${segment(userId)}`, details);
  }

  async getBans(communityId: string): Promise<{ bans: CommunityBan[] }> {
    return { bans: await this.getPart(`${communityPath(communityId)}/bans`, 'bans', listOf(communityBan)) };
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

  assignRole(communityId: string, userId: string, roleId: string): Promise<{ success?: boolean } | null> {
    return this.put(`${memberPath(communityId, userId)}/roles/${segment(roleId)}`);
  }

  removeRole(communityId: string, userId: string, roleId: string): Promise<{ success?: boolean } | null> {
    return this.delete(`${memberPath(communityId, userId)}/roles/${segment(roleId)}`);
  }

  getVoiceAccess(channelId: string, options: { voiceSessionId?: string } = {}): Promise<VoiceAccess> {
    const { voiceSessionId } = options;
    return this.post(
      `${VOICE_CHANNELS}/${segment(channelId)}/voice/access`,
      voiceSessionId ? { voiceSessionId } : undefined,
    );
  }

  setVoiceServerMute(userId: string, muted: boolean): Promise<unknown> {
    return this.post(`${voiceParticipantPath(userId)}/server-mute`, { muted });
  }

  moveVoiceParticipant(userId: string, channelId: string): Promise<unknown> {
    return this.post(`${voiceParticipantPath(userId)}/move`, { channelId });
  }

  getVoiceMoveDestinations(userId: string): Promise<{ channels: { id: string; name: string }[] }> {
    return this.get(`${voiceParticipantPath(userId)}/move-destinations`);
  }

  disconnectVoiceParticipant(userId: string): Promise<unknown> {
    return this.delete(voiceParticipantPath(userId));
  }
}

const VOICE_CHANNELS = '/community-voice/channels';

function communityPath(communityId: string): string {
  return `/communities/${segment(communityId)}`;
}

function channelPath(communityId: string, channelId: string): string {
  return `${communityPath(communityId)}/channels/${segment(channelId)}`;
}

function categoryPath(communityId: string, categoryId: string): string {
  return `${communityPath(communityId)}/categories/${segment(categoryId)}`;
}

function memberPath(communityId: string, userId: string): string {
  return `${communityPath(communityId)}/members/${segment(userId)}`;
}

function voiceParticipantPath(userId: string): string {
  return `${VOICE_CHANNELS}/participants/${segment(userId)}`;
}

export function createCommunitiesClient(
  baseUrl: string,
  defaultHeaders?: HeaderMap,
  connection?: Connection,
): CommunitiesClient {
  return new CommunitiesClient(baseUrl, defaultHeaders, connection);
}
