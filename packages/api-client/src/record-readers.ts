/*
 * Holds readers for people, legal documents, chats and communities, each of which turns an unknown
 * answer into a typed record or refuses it. A refusal travels outward until something catches it:
 * `optional` removes the member, `or` puts in a fallback, and a list leaves out the entry. Where
 * nothing catches it, the whole answer is refused. Members shared by a short and a full form, such
 * as `listedChat`, are plain objects spread into both, so the two forms are checked alike.
 */
import type { LegalDocumentStatus, LegalStatus, User } from './auth-client';
import type {
  Chat,
  ChatCryptoMode,
  ChatDetails,
  ChatParticipant,
  ConversationRelationship,
  ConversationRequest,
  LastSeen,
  LinkPreview,
  MessageSearchPage,
  Reaction,
} from './chat-records';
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
  VoiceAccess,
} from './community-records';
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
  type Reader,
  record,
  string,
  text,
  textOrNull,
  time,
  timeOrNull,
  USELESS,
} from './reading';
import type { ContactStatus, PrivacySettings, PublicProfile } from './users-client';

/* What the service answers, as the pages may show it. */

// People

const person = { id, displayName: text, avatarUrl: textOrNull };

/**
 * An unknown kind reads as 'unavailable'. A missing `at` stays missing, while an unreadable one
 * becomes null.
 */
const lastSeen = record<LastSeen>({
  kind: or(oneOf('recent', 'long_ago', 'exact'), 'unavailable'),
  at: optional(timeOrNull),
});

/**
 * Null stands both for no status and for one that is not known here.
 */
export const contactStatus: Reader<ContactStatus> = or(oneOf('active', 'declined', 'blocked'), null);

/**
 * `optional(textOrNull)` keeps two cases apart: an absent member stays absent, and null stays
 * null.
 */
export const publicProfile = record<PublicProfile>({
  ...person,
  username: textOrNull,
  firstName: optional(textOrNull),
  lastName: optional(textOrNull),
  email: optional(textOrNull),
  phone: optional(textOrNull),
  isSelf: flag,
  contactStatus,
  canMessage: optional(flag),
  canAddToGroup: optional(flag),
});

/**
 * Stricter than `publicProfile`: without a non-empty `email` the account is refused. Absent names
 * become null instead of staying absent.
 */
export const user = record<User>({
  ...person,
  email: id,
  name: text,
  username: textOrNull,
  firstName: textOrNull,
  lastName: textOrNull,
  displayNameMode: or(oneOf('username', 'firstName', 'lastName'), 'fullName'),
  phone: textOrNull,
  phoneNormalized: textOrNull,
  avatarAttachmentId: textOrNull,
  emailVerifiedAt: timeOrNull,
});

/**
 * An unknown audience is removed rather than replaced, so no setting is shown that the service did
 * not give.
 */
const visibility = optional(oneOf('everyone', 'contacts', 'nobody'));

/**
 * With every member optional, even an empty object is accepted.
 */
export const privacySettings = record<Partial<PrivacySettings>>({
  contactVisibility: visibility,
  nameVisibility: visibility,
  lastSeenVisibility: visibility,
  messagePermission: visibility,
  groupInvitePermission: visibility,
  communityInvitePermission: visibility,
  voiceChannelInvitePermission: visibility,
  voiceProfileVisibility: visibility,
  callPermission: visibility,
});

/**
 * `code` is the one member without a fallback. Lists find repeats by `id` or `userId`, not by
 * `code`, so two documents with the same code can both stay.
 */
const legalDocument = {
  code: id,
  title: text,
  currentVersion: text,
  effectiveAt: text,
  contentHash: text,
  requiredForRegistration: flag,
  scenario: or(oneOf('registration'), 'reference'),
  requiresReacceptance: flag,
  currentUrl: text,
  versionedUrl: text,
} as const;

/**
 * A catalogue without an array of documents is refused, whereas `legalStatus` reads the same fault
 * as an empty list.
 */
export const legalCatalog = record({ documents: listOf(record(legalDocument)) });

/**
 * `canUseAuthenticatedRuntime` has no fallback on purpose of the check: when it is no boolean the
 * whole status is refused, and neither answer is assumed.
 */
export const legalStatus = record<LegalStatus>({
  canUseAuthenticatedRuntime: boolean,
  documents: listIn(
    record<LegalDocumentStatus>({
      ...legalDocument,
      status: or(oneOf('accepted', 'reacceptance_required'), 'not_accepted'),
      acceptedVersion: textOrNull,
      acceptedAt: timeOrNull,
    }),
  ),
  missingRequiredCodes: listIn(id),
});

// Chats

const muteFields = { muted: flag, mutedUntil: timeOrNull, muteIndefinitely: flag };

/**
 * 'e2ee_enrolling' is reached through the fallback, which takes in every string that is neither of
 * the two listed modes.
 */
const knownMode = or(oneOf<ChatCryptoMode>('legacy_plain', 'e2ee_required'), 'e2ee_enrolling');

/** A newer mode must not count as plain. */
export const chatMode: Reader<ChatCryptoMode> = (value) =>
  typeof value === 'string' ? knownMode(value) : USELESS;

/**
 * `cryptoMode` has three outcomes: 'newer' becomes 'e2ee_enrolling', a number such as 5 is
 * removed, and a missing mode stays missing.
 */
const listedChat = {
  id,
  type: or(oneOf('direct'), 'group'),
  title: text,
  avatarUrl: textOrNull,
  searchAliases: optional(listOf(id)),
  directUserId: optional(id),
  directUserLastSeen: optional(or(lastSeen, null)),
  canAddToGroup: optional(flag),
  cryptoMode: optional(chatMode),
  lastMessagePreview: textOrNull,
  lastMessageAt: timeOrNull,
  unreadCount: amount,
  pinnedAt: timeOrNull,
  scrollPinnedAt: timeOrNull,
  ...muteFields,
} as const;

export const chat = record<Chat>(listedChat);

/** What the service made of a change to a chat's entry; the page knows the rest itself. */
export const changedEntry = or(
  record({
    pinnedAt: optional(timeOrNull),
    scrollPinnedAt: optional(timeOrNull),
    mutedUntil: optional(timeOrNull),
    muteIndefinitely: optional(flag),
    muted: optional(flag),
  }),
  {},
);

/**
 * An unknown role becomes 'member', so it is not shown as owner or admin.
 */
const chatRole = or(oneOf('owner', 'admin'), 'member');

/**
 * Participants without a usable `userId` are left out, as are repeats of one. `communityChannel`
 * needs both of its ids and is otherwise removed, which leaves the chat itself in place.
 */
export const chatDetails = record<ChatDetails>({
  ...listedChat,
  participants: listIn(
    record<ChatParticipant>({
      userId: id,
      username: textOrNull,
      displayName: text,
      avatarUrl: textOrNull,
      role: chatRole,
    }),
  ),
  currentUserRole: chatRole,
  ownerId: textOrNull,
  canInitiateEnrollment: optional(flag),
  communityChannel: optional(record({ communityId: id, id })),
});

/**
 * Reads the whole list, and gives an empty one for anything that is no array. A reaction without a
 * usable emoji is left out.
 */
export const reactions = listIn(
  record<Reaction>({ emoji: id, count: amount, me: flag, users: listIn(record(person)) }),
);

/**
 * The optional texts are removed when they are no strings, while `domain` becomes ''; only an
 * unusable `url` refuses the preview.
 */
export const linkPreview = record<LinkPreview>({
  url: id,
  domain: text,
  title: optional(string),
  description: optional(string),
  siteName: optional(string),
  imageUrl: optional(string),
});

/**
 * Without an array of results the page is refused. A result needs its `messageId` and an author
 * object, but the author's own members may fall back to ''.
 */
export const searchPage = record<MessageSearchPage>({
  results: listOf(
    record<MessageSearchPage['results'][number]>({
      messageId: id,
      fragment: text,
      author: record({ id: text, displayName: text }),
      createdAt: time,
    }),
  ),
  nextCursor: textOrNull,
  hasMore: flag,
});

/**
 * `createdAt` falls back to 1970-01-01T00:00:00.000Z when it cannot be parsed, so code that sorts
 * or formats it still has a valid time.
 */
export const conversationRequest = record<ConversationRequest>({
  id,
  direction: oneOf('incoming', 'outgoing'),
  status: oneOf('pending', 'accepted', 'rejected'),
  reason: textOrNull,
  createdAt: time,
  resolvedAt: timeOrNull,
  senderUserId: id,
  recipientUserId: id,
  chatId: text,
  canAccept: flag,
  canReject: flag,
  canMessage: flag,
  canSendRequest: flag,
});

/**
 * Refused requests are left out one by one; only an unusable `counterpartUserId` refuses the
 * relationship.
 */
export const relationship = record<ConversationRelationship>({
  counterpartUserId: id,
  canMessage: flag,
  canSendRequest: flag,
  requests: listIn(conversationRequest),
});

// Communities

/** A newer service may have more permissions. */
export const permissions = listIn(id as Reader<CommunityPermission>);

const summary = { id, name: text, avatar: textOrNull, unreadCount: amount };

export const communitySummary = record<CommunitySummary>(summary);

export const category = record<CommunityCategory>({ id, name: text, position: amount });

/**
 * `chatId` must be usable because the record has no fallback for it, while a missing `categoryId`
 * becomes null.
 */
export const channel = record<CommunityChannel>({
  id,
  communityId: text,
  name: text,
  type: oneOf('text', 'voice'),
  categoryId: textOrNull,
  position: amount,
  chatId: id,
  unreadCount: amount,
  effectivePermissions: permissions,
});

/**
 * `currentMember` must be an object, or the community is refused. Its members all have fallbacks,
 * so an empty object would do: no owner, no permissions, mode 'inherit'.
 */
export const community = record<Community>({
  ...summary,
  description: textOrNull,
  ownerId: text,
  updatedAt: text,
  categories: listIn(category),
  channels: listIn(channel),
  currentMember: record<CommunityCurrentMember>({
    isOwner: flag,
    effectivePermissions: permissions,
    displayName: optional(text),
    nameMode: or(oneOf('custom'), 'inherit'),
    nickname: textOrNull,
    bio: textOrNull,
    avatar: textOrNull,
  }),
});

export const notificationSettings = record<CommunityNotificationSettings>({
  ...muteFields,
  mode: or(oneOf('mentions', 'nothing'), 'all'),
  suppressMassMentions: flag,
  suppressRoleMentions: flag,
});

/**
 * An unknown mode becomes 'inherit', whereas the community's own settings above fall back to
 * 'all'.
 */
export const channelNotifications = record<ChannelNotificationOverride>({
  ...muteFields,
  mode: or(oneOf('all', 'mentions', 'nothing'), 'inherit'),
});

export const role = record<CommunityRole>({
  id,
  name: text,
  color: textOrNull,
  position: amount,
  permissions,
  mentionable: flag,
  isEveryone: flag,
  managed: flag,
  createdAt: text,
});

/**
 * `maxRolePosition` falls back to 0 when it is no finite number.
 */
export const rolePolicy = record<CommunityRolePolicy>({
  roles: listOf(role),
  effectivePermissions: permissions,
  isOwner: flag,
  maxRolePosition: amount,
});

/**
 * A `lastSeen` that is no object becomes null, and an unusable `voice` is removed; a missing
 * `userId` refuses the member.
 */
export const communityMember = record<CommunityMember>({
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
  voice: optional(record({ channelId: id, serverMuted: flag, reconnecting: flag })),
});

/**
 * The banned person must be readable, since `user` has no fallback; an unreadable `createdBy` is
 * merely removed.
 */
export const communityBan = record<CommunityBan>({
  userId: id,
  user: record(person),
  reason: textOrNull,
  createdAt: time,
  expiresAt: timeOrNull,
  createdBy: optional(record({ displayName: text })),
});

/**
 * `id` may be missing, but the target's type and id may not: without them the override could not
 * be assigned to anyone.
 */
export const permissionOverride = record<PermissionOverride>({
  id: optional(id),
  targetType: oneOf('role', 'member'),
  targetId: id,
  allow: permissions,
  deny: permissions,
});

export const permissionDetail = record<EffectivePermissionDetail>({
  permission: id as Reader<CommunityPermission>,
  allowed: flag,
  overriddenBy: text,
  inheritedFrom: listIn(text),
});

export const inviteDetails = record<InviteDetails>({
  kind: oneOf('group', 'community'),
  name: text,
  description: textOrNull,
  avatar: textOrNull,
  memberCount: amount,
  targetChannel: optional(record({ name: text })),
  joined: optional(flag),
});

/**
 * A list of sharing users that is no array is removed, so absent and empty remain different
 * answers.
 */
export const voiceAccess = record<VoiceAccess>({
  serverUrl: id,
  participantToken: id,
  canPublish: flag,
  canPublishCamera: flag,
  canPublishScreenShare: flag,
  activeScreenShareUserIds: optional(listOf(id)),
});
