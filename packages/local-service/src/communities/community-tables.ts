/*
 * Defines the SQLite tables for communities, and the row types with which other modules read them.
 * The schema is an ordered list of SQL steps, in which later entries change tables that earlier
 * ones have created. Most tables hang on a community through cascading foreign keys, so deleting
 * the community row takes its members, roles, channels, rules, bans and invites along. Flags are
 * stored as the integers 0 and 1 and become booleans only where they are read, as in isMuted.
 */
import type { PermissionMask } from './permissions';

/**
 * Shared by communityMembers and channelSettings, so that rows of both fit MuteRow and isMuted.
 */
const MUTE_COLUMNS = 'mutedUntil INTEGER, muteIndefinitely INTEGER NOT NULL DEFAULT 0';

/**
 * The order of the entries matters. The last one copies keptFrom, which the entry before it adds.
 * It builds a new table because SQLite can't alter a UNIQUE constraint, and creates
 * rulesOfCommunity again because dropping the old table drops its index too. Copied rules get
 * depth 0 by default. SQLite treats nulls in a UNIQUE constraint as different, so a rule with a
 * null categoryId is limited only by the constraint on its channel, and the other way round.
 */
export const communitySchema = [
  `CREATE TABLE communities (
    id TEXT PRIMARY KEY, name TEXT NOT NULL, description TEXT, avatarName TEXT,
    ownerId TEXT NOT NULL REFERENCES users (id), createdAt INTEGER NOT NULL, updatedAt INTEGER NOT NULL,
    stamp TEXT NOT NULL
  ) WITHOUT ROWID;
  CREATE TABLE communityMembers (
    communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users (id), joinedAt INTEGER NOT NULL,
    nameMode TEXT NOT NULL DEFAULT 'inherit', nickname TEXT, bio TEXT, avatarName TEXT,
    mode TEXT NOT NULL DEFAULT 'all', suppressMassMentions INTEGER NOT NULL DEFAULT 0,
    suppressRoleMentions INTEGER NOT NULL DEFAULT 0, ${MUTE_COLUMNS},
    PRIMARY KEY (communityId, userId)
  ) WITHOUT ROWID;
  CREATE INDEX communitiesOfMember ON communityMembers (userId, joinedAt);
  CREATE TABLE communityRoles (
    id TEXT PRIMARY KEY, communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    name TEXT NOT NULL, color TEXT, position INTEGER NOT NULL, permissions INTEGER NOT NULL,
    mentionable INTEGER NOT NULL DEFAULT 0, isEveryone INTEGER NOT NULL DEFAULT 0,
    managed INTEGER NOT NULL DEFAULT 0, createdAt INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX rolesOfCommunity ON communityRoles (communityId, position);
  CREATE TABLE communityRoleHolders (
    communityId TEXT NOT NULL, userId TEXT NOT NULL,
    roleId TEXT NOT NULL REFERENCES communityRoles (id) ON DELETE CASCADE,
    PRIMARY KEY (communityId, userId, roleId),
    FOREIGN KEY (communityId, userId) REFERENCES communityMembers (communityId, userId) ON DELETE CASCADE
  ) WITHOUT ROWID;
  CREATE INDEX holdersOfRole ON communityRoleHolders (roleId);
  CREATE TABLE communityCategories (
    id TEXT PRIMARY KEY, communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    name TEXT NOT NULL, position INTEGER NOT NULL
  ) WITHOUT ROWID;
  CREATE INDEX categoriesOfCommunity ON communityCategories (communityId, position);
  CREATE TABLE communityChannels (
    id TEXT PRIMARY KEY, communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    categoryId TEXT REFERENCES communityCategories (id), name TEXT NOT NULL, type TEXT NOT NULL,
    position INTEGER NOT NULL, chatId TEXT NOT NULL UNIQUE REFERENCES chats (id), creationRequest TEXT UNIQUE
  ) WITHOUT ROWID;
  CREATE INDEX channelsOfCommunity ON communityChannels (communityId);
  CREATE INDEX channelsOfCategory ON communityChannels (categoryId);
  CREATE TABLE permissionRules (
    id TEXT PRIMARY KEY, communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    categoryId TEXT REFERENCES communityCategories (id) ON DELETE CASCADE,
    channelId TEXT REFERENCES communityChannels (id) ON DELETE CASCADE,
    targetType TEXT NOT NULL, targetId TEXT NOT NULL, allow INTEGER NOT NULL, deny INTEGER NOT NULL,
    UNIQUE (categoryId, targetType, targetId), UNIQUE (channelId, targetType, targetId)
  ) WITHOUT ROWID;
  CREATE INDEX rulesOfCommunity ON permissionRules (communityId);
  CREATE TABLE communityBans (
    communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users (id), reason TEXT, createdAt INTEGER NOT NULL, expiresAt INTEGER,
    createdBy TEXT NOT NULL REFERENCES users (id), PRIMARY KEY (communityId, userId)
  ) WITHOUT ROWID;
  CREATE TABLE communityInvites (
    token TEXT PRIMARY KEY, id TEXT NOT NULL UNIQUE,
    communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    targetChannelId TEXT REFERENCES communityChannels (id) ON DELETE SET NULL, createdBy TEXT NOT NULL,
    createdAt INTEGER NOT NULL, expiresAt INTEGER NOT NULL, revokedAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX invitesOfCommunity ON communityInvites (communityId);
  CREATE INDEX invitesToChannel ON communityInvites (targetChannelId);
  CREATE TABLE channelSettings (
    communityId TEXT NOT NULL, userId TEXT NOT NULL,
    channelId TEXT NOT NULL REFERENCES communityChannels (id) ON DELETE CASCADE,
    mode TEXT NOT NULL DEFAULT 'inherit', ${MUTE_COLUMNS}, pinPosition INTEGER,
    PRIMARY KEY (communityId, userId, channelId),
    FOREIGN KEY (communityId, userId) REFERENCES communityMembers (communityId, userId) ON DELETE CASCADE
  ) WITHOUT ROWID;
  CREATE INDEX settingsOfChannel ON channelSettings (channelId)`,
  // Leaving the community doesn't end a mute.
  `CREATE TABLE voiceMutes (
    communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    userId TEXT NOT NULL REFERENCES users (id), PRIMARY KEY (communityId, userId)
  ) WITHOUT ROWID`,
  // The category that a channel has left with this rule; null for one that somebody has set.
  'ALTER TABLE permissionRules ADD COLUMN keptFrom TEXT',
  // What a channel takes along when it leaves a category lies one deeper than its other rules, which apply after it.
  `CREATE TABLE rulesByDepth (
    id TEXT PRIMARY KEY, communityId TEXT NOT NULL REFERENCES communities (id) ON DELETE CASCADE,
    categoryId TEXT REFERENCES communityCategories (id) ON DELETE CASCADE,
    channelId TEXT REFERENCES communityChannels (id) ON DELETE CASCADE, depth INTEGER NOT NULL DEFAULT 0,
    targetType TEXT NOT NULL, targetId TEXT NOT NULL, allow INTEGER NOT NULL, deny INTEGER NOT NULL, keptFrom TEXT,
    UNIQUE (categoryId, targetType, targetId), UNIQUE (channelId, depth, targetType, targetId)
  ) WITHOUT ROWID;
  INSERT INTO rulesByDepth (id, communityId, categoryId, channelId, targetType, targetId, allow, deny, keptFrom)
    SELECT id, communityId, categoryId, channelId, targetType, targetId, allow, deny, keptFrom FROM permissionRules;
  DROP TABLE permissionRules;
  ALTER TABLE rulesByDepth RENAME TO permissionRules;
  CREATE INDEX rulesOfCommunity ON permissionRules (communityId)`,
];

/**
 * The table also has createdAt, which this type doesn't list.
 */
export interface CommunityRow {
  id: string;
  name: string;
  description: string | null;
  avatarName: string | null;
  ownerId: string;
  updatedAt: number;
  /** Changes with every update, so that cached rights are never outdated. */
  stamp: string;
}

/**
 * The numbers mentionable, isEveryone and managed are flags of 0 or 1, which presentRole turns
 * into booleans.
 */
export interface RoleRow {
  id: string;
  name: string;
  color: string | null;
  position: number;
  permissions: PermissionMask;
  mentionable: number;
  isEveryone: number;
  managed: number;
  createdAt: number;
}

/**
 * The foreign key from channels to categories has no delete action. With foreign keys enforced, a
 * category can't be deleted on its own while a channel still points to it, so its channels have to
 * be moved or removed first.
 */
export interface CategoryRow {
  id: string;
  name: string;
  position: number;
}

export interface ChannelRow {
  id: string;
  communityId: string;
  /**
   * Null for a channel outside any category.
   */
  categoryId: string | null;
  name: string;
  type: 'text' | 'voice';
  position: number;
  /**
   * Unique among channels, so a chat belongs to at most one of them. Unread counts are found
   * through it.
   */
  chatId: string;
}

/** What a category or a channel changes for a role or a member. Of these, each place decides a permission only once. */
export interface RuleRow {
  id: string;
  categoryId: string | null;
  channelId: string | null;
  /**
   * Part of the uniqueness for channels, but not for categories. A channel can thus hold two rules
   * for the same role, one at depth 0 and one at depth 1, of which the one at depth 0 applies
   * later.
   */
  depth: number;
  targetType: 'role' | 'member';
  /**
   * Holds a role or a user depending on targetType, so it can't have a foreign key. Deleting a
   * role therefore doesn't remove its rules by cascade.
   */
  targetId: string;
  allow: PermissionMask;
  deny: PermissionMask;
  /** The category that the channel has left with this rule, unless somebody has changed it since. */
  keptFrom: string | null;
}

/**
 * The two fields are independent: a mute with an end and one without can be set at the same time.
 */
export interface MuteRow {
  mutedUntil: number | null;
  muteIndefinitely: number;
}

/**
 * The end itself is no longer muted: with mutedUntil at 5000, the result is true at 4999 and false
 * at 5000. A null end counts as 0, which lies in the past. Expired mutes thus need no cleanup, but
 * muteIndefinitely holds until it is set back to 0.
 */
export function isMuted({ mutedUntil, muteIndefinitely }: MuteRow, now: number): boolean {
  return muteIndefinitely === 1 || (mutedUntil ?? 0) > now;
}

/** One member's settings for one channel. */
export interface ChannelSettingsRow extends MuteRow {
  channelId: string;
  /**
   * Only a channel can have 'inherit'. A member without a row for the channel is treated the same
   * way by the notification routes.
   */
  mode: MemberRow['mode'] | 'inherit';
  /** Null unless the member has pinned the channel. */
  pinPosition: number | null;
}

/**
 * One member within one community. The communityId and joinedAt columns aren't listed here, so a
 * reader has to know from its own query which community the row belongs to.
 */
export interface MemberRow extends MuteRow {
  userId: string;
  nameMode: 'inherit' | 'custom';
  /**
   * May stay filled while nameMode is 'inherit'; it is shown only in 'custom' mode.
   */
  nickname: string | null;
  bio: string | null;
  avatarName: string | null;
  mode: 'all' | 'mentions' | 'nothing';
  suppressMassMentions: number;
  suppressRoleMentions: number;
}
