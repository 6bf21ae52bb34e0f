import type { CommunityPermission } from '@nadri/shared/communities/permissions';
import type { LastSeen } from './chat-records';

export { COMMUNITY_PERMISSIONS, type CommunityPermission } from '@nadri/shared/communities/permissions';

export interface CommunityCategory {
  id: string;
  name: string;
  position: number;
}

export interface CommunityChannel {
  id: string;
  communityId: string;
  name: string;
  type: 'text' | 'voice';
  categoryId: string | null;
  /** Counted from 0 within its category. */
  position: number;
  /** The chat that carries the channel's messages. */
  chatId: string;
  unreadCount: number;
  effectivePermissions: CommunityPermission[];
}

export interface CommunityCurrentMember {
  isOwner: boolean;
  effectivePermissions: CommunityPermission[];
  displayName?: string;
  nameMode: 'inherit' | 'custom';
  nickname: string | null;
  bio: string | null;
  avatar: string | null;
}

/** What the list of communities shows. */
export interface CommunitySummary {
  id: string;
  name: string;
  avatar: string | null;
  unreadCount: number;
}

export interface Community extends CommunitySummary {
  description: string | null;
  ownerId: string;
  updatedAt: string;
  categories: CommunityCategory[];
  channels: CommunityChannel[];
  currentMember: CommunityCurrentMember;
}

export interface MuteFields {
  muted: boolean;
  mutedUntil: string | null;
  muteIndefinitely: boolean;
}

export interface CommunityNotificationSettings extends MuteFields {
  mode: 'all' | 'mentions' | 'nothing';
  suppressMassMentions: boolean;
  suppressRoleMentions: boolean;
}

export interface ChannelNotificationOverride extends MuteFields {
  mode: CommunityNotificationSettings['mode'] | 'inherit';
}

export interface CommunityRole {
  id: string;
  name: string;
  color: string | null;
  /** Higher is more senior. */
  position: number;
  permissions: CommunityPermission[];
  mentionable: boolean;
  isEveryone: boolean;
  managed: boolean;
  createdAt: string;
}

export interface CommunityRolePolicy {
  roles: CommunityRole[];
  effectivePermissions: CommunityPermission[];
  isOwner: boolean;
  maxRolePosition: number;
}

export interface CommunityMember {
  userId: string;
  username: string | null;
  displayName: string;
  globalDisplayName: string;
  avatarUrl: string | null;
  communityAvatarUrl: string | null;
  roles: CommunityRole[];
  online: boolean;
  lastSeen: LastSeen | null;
  isOwner: boolean;
  /** While the member is in a voice channel. */
  voice?: { channelId: string; serverMuted: boolean; reconnecting: boolean };
}

export interface CommunityBan {
  userId: string;
  user: { id: string; displayName: string; avatarUrl: string | null };
  reason: string | null;
  createdAt: string;
  /** Null for a permanent ban. */
  expiresAt: string | null;
  createdBy?: { displayName: string };
}

export interface PermissionRule {
  targetType: 'role' | 'member';
  targetId: string;
  allow: CommunityPermission[];
  deny: CommunityPermission[];
}

export interface PermissionOverride extends PermissionRule {
  id?: string;
}

export interface EffectivePermissionDetail {
  permission: CommunityPermission;
  allowed: boolean;
  overriddenBy: string;
  inheritedFrom: string[];
}

export interface VoiceAccess {
  serverUrl: string;
  participantToken: string;
  /** False means listening only. */
  canPublish: boolean;
  canPublishCamera: boolean;
  canPublishScreenShare: boolean;
  activeScreenShareUserIds?: string[];
}

export interface InviteDetails {
  kind: 'group' | 'community';
  name: string;
  description: string | null;
  avatar: string | null;
  memberCount: number;
  targetChannel?: { name: string };
  joined?: boolean;
}
