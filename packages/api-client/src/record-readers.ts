import type {
  Chat,
  ChatDetails,
  ChatParticipant,
  ConversationRelationship,
  ConversationRequest,
  LastSeen,
  Reaction,
} from './chat-records';
import type {
  Community,
  CommunityBan,
  CommunityCategory,
  CommunityChannel,
  CommunityCurrentMember,
  CommunityMember,
  CommunityRole,
  CommunityRolePolicy,
  CommunitySummary,
  InviteDetails,
  PermissionOverride,
} from './community-records';
import {
  amount,
  flag,
  id,
  listOf,
  oneOf,
  orNull,
  type Reader,
  record,
  text,
  textOrNull,
  time,
  timeOrNull,
} from './reading';
import type { PublicProfile } from './users-client';

/* What the service answers, as the pages may show it. */

const permissions = listOf(id) as Reader<Community['currentMember']['effectivePermissions']>;

const lastSeen = record<LastSeen>({
  kind: oneOf('unavailable', 'recent', 'long_ago', 'exact'),
  at: timeOrNull,
});

const listedChat = {
  id,
  type: oneOf('group', 'direct'),
  title: text,
  avatarUrl: textOrNull,
  searchAliases: listOf(id),
  directUserLastSeen: orNull(lastSeen),
  lastMessagePreview: textOrNull,
  lastMessageAt: timeOrNull,
  unreadCount: amount,
  pinnedAt: timeOrNull,
  scrollPinnedAt: timeOrNull,
  mutedUntil: timeOrNull,
} as const;

const partner = { directUserId: id } as const;

export const chat = record<Chat>(listedChat, partner);

const participant = record<ChatParticipant>({
  userId: id,
  username: textOrNull,
  displayName: text,
  avatarUrl: textOrNull,
  role: oneOf('member', 'admin', 'owner'),
});

export const chatDetails = record<ChatDetails>({ ...listedChat, participants: listOf(participant) }, partner);

export const reaction = record<Reaction>({
  emoji: id,
  count: amount,
  users: listOf(record<Reaction['users'][number]>({ id, displayName: text, avatarUrl: textOrNull })),
});

export const conversationRequest = record<ConversationRequest>({ id, reason: textOrNull, createdAt: time });

export const relationship = record<ConversationRelationship>({
  counterpartUserId: id,
  canMessage: flag,
  canSendRequest: flag,
  requests: listOf(conversationRequest),
});

export const communitySummary = record<CommunitySummary>({
  id,
  name: text,
  avatar: textOrNull,
  unreadCount: amount,
});

export const community = record<Community>({
  id,
  name: text,
  avatar: textOrNull,
  unreadCount: amount,
  description: textOrNull,
  categories: listOf(record<CommunityCategory>({ id, name: text, position: amount })),
  channels: listOf(
    record<CommunityChannel>({
      id,
      name: text,
      type: oneOf('text', 'voice'),
      categoryId: textOrNull,
      position: amount,
      chatId: textOrNull as Reader<string>,
      unreadCount: amount,
      effectivePermissions: permissions,
    }),
  ),
  currentMember: record<CommunityCurrentMember>({
    isOwner: flag,
    effectivePermissions: permissions,
    nameMode: oneOf('inherit', 'custom'),
    nickname: textOrNull,
    bio: textOrNull,
    avatar: textOrNull,
  }),
});

const role = record<CommunityRole>({
  id,
  name: text,
  color: textOrNull,
  position: amount,
  permissions,
  mentionable: flag,
  isEveryone: flag,
  managed: flag,
});

export const rolePolicy = record<CommunityRolePolicy>({
  roles: listOf(role),
  effectivePermissions: permissions,
  isOwner: flag,
  maxRolePosition: amount,
});

export const communityMember = record<CommunityMember>({
  userId: id,
  username: textOrNull,
  displayName: text,
  globalDisplayName: text,
  avatarUrl: textOrNull,
  communityAvatarUrl: textOrNull,
  roles: listOf(role),
  online: flag,
  lastSeen: orNull(lastSeen),
  isOwner: flag,
});

export const communityBan = record<CommunityBan>({
  userId: id,
  user: record<CommunityBan['user']>({ id, displayName: text, avatarUrl: textOrNull }),
  reason: textOrNull,
  createdAt: time,
  expiresAt: timeOrNull,
});

export const permissionOverride = record<PermissionOverride>({
  targetType: oneOf('role', 'member'),
  targetId: id,
  allow: permissions,
  deny: permissions,
});

export const inviteDetails = record<InviteDetails>(
  {
    kind: oneOf('group', 'community'),
    name: text,
    description: textOrNull,
    avatar: textOrNull,
    memberCount: amount,
  },
  { targetChannel: record<{ name: string }>({ name: text }) },
);

export const publicProfile = record<PublicProfile>({
  id,
  displayName: text,
  username: textOrNull,
  avatarUrl: textOrNull,
  isSelf: flag,
});
