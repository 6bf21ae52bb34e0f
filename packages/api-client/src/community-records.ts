/*
 * Turns untyped service answers about communities into values that pages can show. Each reader
 * takes an unknown value and checks it member by member: wrappers such as `or` and `listIn` put a
 * fallback in place of a wrong member, while a bare `id` or `oneOf` refuses the whole record.
 * Small readers are nested in larger ones, so a refused channel or role only drops out of its
 * list. The interfaces are derived from the readers, so a changed member changes check and type
 * together.
 */
import type { CommunityPermission } from '@nadri/shared/communities/permissions';
import { lastSeen, muteFields } from './chat-records';
import {
  amount,
  boolean,
  flag,
  id,
  listIn,
  listOf,
  oneOf,
  optional,
  or,
  type Read,
  type Reader,
  record,
  text,
  textOrNull,
  time,
  timeOrNull,
} from './reading';
import { person } from './user-records';

/* What the service says of communities, as the pages may show it. */

/** A newer service may have more permissions. */
const permission = id as Reader<CommunityPermission>;
/**
 * The cast is for the compiler only: an unknown permission name passes as it is. Repeated names
 * are dropped, so ['a', 'a'] becomes ['a'].
 */
export const permissions = listIn(permission);

const category = record({ id, name: text, position: amount });
export interface CommunityCategory extends Read<typeof category> {}

/**
 * Neither `type` nor the two ids have a fallback, so a channel of an unknown type is refused, and
 * `community` lists the others without it.
 */
const channel = record({
  id,
  communityId: text,
  name: text,
  type: oneOf('text', 'voice'),
  categoryId: textOrNull,
  /** Counted from 0 within its category. */
  position: amount,
  /** The chat that carries the channel's messages. */
  chatId: id,
  unreadCount: amount,
  effectivePermissions: permissions,
});
export interface CommunityChannel extends Read<typeof channel> {}

const currentMember = record({
  isOwner: flag,
  effectivePermissions: permissions,
  displayName: optional(text),
  nameMode: or(oneOf('custom'), 'inherit'),
  nickname: textOrNull,
  bio: textOrNull,
  avatar: textOrNull,
});
export interface CommunityCurrentMember extends Read<typeof currentMember> {}

/**
 * A plain object rather than a reader, because `community` spreads the same members into its own
 * record.
 */
const summary = { id, name: text, avatar: textOrNull, unreadCount: amount };

/** What the list of communities shows. */
export const communitySummary = record(summary);
export interface CommunitySummary extends Read<typeof communitySummary> {}

export const community = record({
  ...summary,
  description: textOrNull,
  ownerId: text,
  updatedAt: text,
  categories: listIn(category),
  channels: listIn(channel),
  currentMember,
});
export interface Community extends Read<typeof community> {}

/**
 * 'all' comes from the fallback: a missing, an unknown and an honest 'all' mode end alike.
 */
export const notificationSettings = record({
  ...muteFields,
  mode: or(oneOf('mentions', 'nothing'), 'all'),
  suppressMassMentions: flag,
  suppressRoleMentions: flag,
});
export interface CommunityNotificationSettings extends Read<typeof notificationSettings> {}

export const channelNotifications = record({
  ...muteFields,
  mode: or(oneOf('all', 'mentions', 'nothing'), 'inherit'),
});
export interface ChannelNotificationOverride extends Read<typeof channelNotifications> {}

const role = record({
  id,
  name: text,
  color: textOrNull,
  /** Higher is more senior. */
  position: amount,
  permissions,
  mentionable: flag,
  isEveryone: flag,
  managed: flag,
  createdAt: text,
});
export interface CommunityRole extends Read<typeof role> {}

/**
 * `listOf` has no fallback here: a policy whose `roles` is no array is refused, while an empty
 * array is accepted.
 */
export const rolePolicy = record({
  roles: listOf(role),
  effectivePermissions: permissions,
  isOwner: flag,
  maxRolePosition: amount,
});
export interface CommunityRolePolicy extends Read<typeof rolePolicy> {}

/**
 * Without a usable `channelId` only `voice` is removed; the member itself stays in the list.
 */
export const communityMember = record({
  userId: id,
  username: textOrNull,
  displayName: text,
  globalDisplayName: text,
  avatarUrl: textOrNull,
  communityAvatarUrl: textOrNull,
  roles: listIn(role),
  online: flag,
  lastSeen: or(lastSeen, null),
  isOwner: flag,
  /** While the member is in a voice channel. */
  voice: optional(record({ channelId: id, serverMuted: flag, reconnecting: flag })),
});
export interface CommunityMember extends Read<typeof communityMember> {}

export const communityBan = record({
  userId: id,
  user: record(person),
  reason: textOrNull,
  createdAt: time,
  /** Null for a permanent ban. */
  expiresAt: timeOrNull,
  createdBy: optional(record({ displayName: text })),
});
export interface CommunityBan extends Read<typeof communityBan> {}

export const permissionOverride = record({
  id: optional(id),
  targetType: oneOf('role', 'member'),
  targetId: id,
  allow: permissions,
  deny: permissions,
});
export interface PermissionOverride extends Read<typeof permissionOverride> {}
export type PermissionRule = Omit<PermissionOverride, 'id'>;

/**
 * An entry of `inheritedFrom` that is no string becomes '', and repeats are dropped: ['a', 5, 7]
 * gives ['a', ''].
 */
export const permissionDetail = record({
  permission,
  allowed: flag,
  overriddenBy: text,
  inheritedFrom: listIn(text),
});
export interface EffectivePermissionDetail extends Read<typeof permissionDetail> {}

export const inviteDetails = record({
  kind: or(oneOf('group'), 'community'),
  name: text,
  description: textOrNull,
  avatar: textOrNull,
  memberCount: amount,
  targetChannel: optional(record({ name: text })),
  joined: optional(flag),
});
export interface InviteDetails extends Read<typeof inviteDetails> {}

/**
 * Both address and token must be non-empty strings, or the access is refused. A missing
 * `canPublish` becomes true, while the camera and screen share flags become false.
 */
export const voiceAccess = record({
  serverUrl: id,
  participantToken: id,
  /** Only false means listening only. */
  canPublish: or(boolean, true),
  canPublishCamera: flag,
  canPublishScreenShare: flag,
  activeScreenShareUserIds: optional(listOf(id)),
});
export interface VoiceAccess extends Read<typeof voiceAccess> {}
