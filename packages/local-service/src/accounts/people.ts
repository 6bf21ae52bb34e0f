/*
 * Stores users, their decisions about contacts and their privacy settings, and answers what one
 * user may see of another or do to them. Most permissions come down to the audience that the
 * target chose for a setting and the target's own contact row about the viewer; messages also
 * depend on blocks and on who wrote first. Changes to contacts or privacy are written first and
 * then passed to the registered listeners.
 */
import type { Database } from '../core/database';
import { notFound } from '../core/http-error';
import { DAY, isoTime } from '../core/time';

export const DISPLAY_NAME_MODES = ['username', 'firstName', 'lastName', 'fullName'] as const;
export type DisplayNameMode = (typeof DISPLAY_NAME_MODES)[number];

const AUDIENCES = ['everyone', 'contacts', 'nobody'] as const;
export type Audience = (typeof AUDIENCES)[number];

/** The privacy settings of a user who has not changed them. */
export const DEFAULT_PRIVACY = {
  contactVisibility: 'contacts',
  nameVisibility: 'everyone',
  lastSeenVisibility: 'everyone',
  messagePermission: 'everyone',
  groupInvitePermission: 'everyone',
  communityInvitePermission: 'everyone',
  voiceChannelInvitePermission: 'everyone',
  voiceProfileVisibility: 'everyone',
  callPermission: 'everyone',
} as const satisfies Record<string, Audience>;

export type PrivacySetting = keyof typeof DEFAULT_PRIVACY;
export type PrivacySettings = Record<PrivacySetting, Audience>;

/** A user without any possible senders could not be reached, so this choice does not exist. */
export function audiencesOf(setting: PrivacySetting): readonly Audience[] {
  return setting === 'messagePermission' ? ['everyone', 'contacts'] : AUDIENCES;
}

const RECENTLY = 7 * DAY;

/** Of the registration and of both parts in the profile. */
export const LONGEST_NAME = 100;
export const NAMELESS_USER = 'Пользователь';

export interface UserRow {
  id: string;
  email: string;
  name: string;
  username: string | null;
  firstName: string | null;
  lastName: string | null;
  phone: string | null;
  phoneNormalized: string | null;
  displayNameMode: DisplayNameMode;
  avatarName: string | null;
  emailVerifiedAt: number | null;
  lastSeenAt: number | null;
  /** JSON of the settings that differ from the defaults. */
  privacy: string;
}

/**
 * The id is qualified so that the list also works in a join with another table that has an id. The
 * password hash is left out, so a UserRow never carries it.
 */
export const USER_COLUMNS = `users.id, email, name, username, firstName, lastName, phone, phoneNormalized,
  displayNameMode, avatarName, emailVerifiedAt, lastSeenAt, privacy`;

export type ContactStatus = 'active' | 'declined' | 'blocked';

/**
 * The order matters, as the UPDATE needs the table from the first entry. A contacts row holds one
 * direction only: what ownerId decided about userId. Several users can lack a username, because
 * UNIQUE in SQLite permits more than one NULL.
 */
export const peopleSchema = [
  `CREATE TABLE users (
    id TEXT PRIMARY KEY, email TEXT NOT NULL, emailKey TEXT NOT NULL UNIQUE, passwordHash TEXT NOT NULL,
    name TEXT NOT NULL, username TEXT, usernameKey TEXT UNIQUE, firstName TEXT, lastName TEXT, phone TEXT,
    phoneNormalized TEXT, displayNameMode TEXT NOT NULL DEFAULT 'fullName', avatarName TEXT,
    emailVerifiedAt INTEGER, lastSeenAt INTEGER, privacy TEXT NOT NULL DEFAULT '{}', createdAt INTEGER NOT NULL,
    registrationRequestId TEXT
  ) WITHOUT ROWID;
  CREATE TABLE contacts (
    ownerId TEXT NOT NULL REFERENCES users (id), userId TEXT NOT NULL REFERENCES users (id),
    status TEXT NOT NULL, changedAt INTEGER NOT NULL, PRIMARY KEY (ownerId, userId)
  ) WITHOUT ROWID;
  CREATE INDEX contactsOfOthers ON contacts (userId, ownerId);
  CREATE TABLE conversationRequests (
    id TEXT PRIMARY KEY, senderId TEXT NOT NULL REFERENCES users (id),
    recipientId TEXT NOT NULL REFERENCES users (id), chatId TEXT NOT NULL, status TEXT NOT NULL, reason TEXT,
    createdAt INTEGER NOT NULL, resolvedAt INTEGER
  ) WITHOUT ROWID;
  CREATE INDEX conversationRequestsBySender ON conversationRequests (senderId, createdAt);
  CREATE INDEX conversationRequestsByRecipient ON conversationRequests (recipientId, createdAt)`,
  // Registration used to leave the first name empty, so a username took the place of the whole name.
  'UPDATE users SET firstName = name WHERE firstName IS NULL AND lastName IS NULL',
];

/** Users as others see them, and what they permit each other. */
export class People {
  readonly #privacyChanged: ((before: UserRow, viewerId?: string) => void)[] = [];

  constructor(private readonly database: Database) {}

  /** The listener gets the user as they were before, and the only other user whom the change concerns, if it is one. */
  onPrivacyChanged(listener: (before: UserRow, viewerId?: string) => void): void {
    this.#privacyChanged.push(listener);
  }

  setPrivacy(user: UserRow, privacy: PrivacySettings): void {
    this.database.run('UPDATE users SET privacy = ? WHERE id = ?', JSON.stringify(privacy), user.id);
    // Only the database row has changed, so this object still holds the old privacy text. A
    // listener that needs the new settings must read the user again.
    for (const listener of this.#privacyChanged) listener(user);
  }

  find(userId: string): UserRow | undefined {
    return this.database.get(`SELECT ${USER_COLUMNS} FROM users WHERE id = ?`, userId);
  }

  require(userId: string): UserRow {
    const user = this.find(userId);
    if (!user) throw notFound('User not found');
    return user;
  }

  /** The owner's decision about the other user. */
  contactStatus(ownerId: string, userId: string): ContactStatus | null {
    const row = this.database.get<{ status: ContactStatus }>(
      'SELECT status FROM contacts WHERE ownerId = ? AND userId = ?',
      ownerId,
      userId,
    );
    return row?.status ?? null;
  }

  /** A blocked user stays blocked. */
  setContact(ownerId: string, userId: string, status: ContactStatus, now: number): void {
    // The status in the WHERE is the stored one, so a blocked row keeps both its status and its
    // changedAt. Only removeContact gets rid of it.
    this.database.run(
      `INSERT INTO contacts (ownerId, userId, status, changedAt) VALUES (?, ?, ?, ?)
       ON CONFLICT (ownerId, userId) DO UPDATE SET status = excluded.status, changedAt = excluded.changedAt
       WHERE status <> 'blocked'`,
      ownerId,
      userId,
      status,
      now,
    );
    // The listeners run even if a blocked row was left as it was.
    this.#contactChanged(ownerId, userId);
  }

  removeContact(ownerId: string, userId: string): void {
    this.database.run('DELETE FROM contacts WHERE ownerId = ? AND userId = ?', ownerId, userId);
    this.#contactChanged(ownerId, userId);
  }

  /** Contacts may know and see what others may not. */
  #contactChanged(ownerId: string, userId: string): void {
    // The owner is the one reported, because the owner's row decides what the other user may see
    // of the owner, not the reverse.
    const owner = this.require(ownerId);
    for (const listener of this.#privacyChanged) listener(owner, userId);
  }

  isBlockedBetween(userId: string, otherId: string): boolean {
    // A block by either side counts for both.
    return [this.contactStatus(userId, otherId), this.contactStatus(otherId, userId)].includes('blocked');
  }

  /** Whether the target's setting lets the viewer do this. */
  allows(target: UserRow, setting: PrivacySetting, viewerId: string): boolean {
    // Users see all of their own data, even where the audience is 'nobody'.
    if (target.id === viewerId) return true;
    // It is the target's decision that counts. If Anna has Boris as a contact but he has no row
    // about her, his 'contacts' settings stay closed to her.
    const audience = privacyOf(target)[setting];
    return (
      audience === 'everyone' ||
      (audience === 'contacts' && this.contactStatus(target.id, viewerId) === 'active')
    );
  }

  canMessage(senderId: string, target: UserRow): boolean {
    // The target may have opened the way by writing first: someone who takes messages from
    // contacts only and writes to a stranger can get an answer from that stranger. A block on
    // either side overrides both reasons.
    const isAllowed =
      this.allows(target, 'messagePermission', senderId) || this.#wroteFirst(target.id, senderId);
    return isAllowed && !this.isBlockedBetween(senderId, target.id);
  }

  /** Whoever writes first to somebody has thereby allowed the answer. */
  #wroteFirst(userId: string, otherId: string): boolean {
    const chat = this.database.get<{ firstWriterId: string | null }>(
      'SELECT firstWriterId FROM chats WHERE directPair = ?',
      directPair(userId, otherId),
    );
    // Without a chat, or with a null firstWriterId, this is false.
    return chat?.firstWriterId === userId;
  }

  hasPendingRequest(userId: string, otherId: string): boolean {
    return (
      this.database.get(
        `SELECT 1 FROM conversationRequests WHERE status = 'pending'
         AND ((senderId = ?1 AND recipientId = ?2) OR (senderId = ?2 AND recipientId = ?1))`,
        userId,
        otherId,
      ) !== undefined
    );
  }

  /** The user's name as shown to the viewer. */
  nameFor(viewerId: string, user: UserRow): string {
    // The fallback skips the chosen display mode and the first and last name; the username stays
    // visible whatever nameVisibility says.
    return this.allows(user, 'nameVisibility', viewerId)
      ? displayNameOf(user)
      : (user.username ?? NAMELESS_USER);
  }

  /** When the user was last online, as precisely as the viewer may know. */
  lastSeenFor(viewerId: string, user: UserRow, isOnline: boolean, now: number) {
    // Somebody online counts as seen right now, so a viewer without permission gets 'recent' for
    // them, the same as for a visit days ago.
    const at = isOnline ? now : user.lastSeenAt;
    if (at === null) return { kind: 'unavailable' };
    if (this.allows(user, 'lastSeenVisibility', viewerId)) return { kind: 'exact', at: isoTime(at) };
    // The bound itself is excluded: a visit exactly seven days ago is already 'long_ago'.
    return { kind: at > now - RECENTLY ? 'recent' : 'long_ago' };
  }

  publicProfile(viewerId: string, user: UserRow) {
    // These two settings guard separate fields, and a hidden field becomes null. The username and
    // picture are shown regardless of them.
    const showsName = this.allows(user, 'nameVisibility', viewerId);
    const showsContacts = this.allows(user, 'contactVisibility', viewerId);
    const isSelf = user.id === viewerId;
    // contactStatus here is the viewer's decision about the user, the opposite direction from the
    // one that allows looks at.
    return {
      id: user.id,
      displayName: this.nameFor(viewerId, user),
      username: user.username,
      avatarUrl: avatarUrlOf(user),
      firstName: showsName ? user.firstName : null,
      lastName: showsName ? user.lastName : null,
      email: showsContacts ? user.email : null,
      phone: showsContacts ? user.phone : null,
      isSelf,
      contactStatus: this.contactStatus(viewerId, user.id),
      canMessage: !isSelf && this.canMessage(viewerId, user),
      canAddToGroup: !isSelf && this.allows(user, 'groupInvitePermission', viewerId),
    };
  }
}

/** The same for both sides, so that two people have one chat. */
export function directPair(userId: string, otherId: string): string {
  // Sorting makes ('b', 'a') and ('a', 'b') both give 'a:b'. Stored pairs are looked up by this
  // text, so its form must not change.
  return [userId, otherId].sort().join(':');
}

export function privacyOf(user: Pick<UserRow, 'privacy'>): PrivacySettings {
  // This is the shared object itself, not a copy, so callers must copy it before they change
  // anything.
  if (user.privacy === '{}') return DEFAULT_PRIVACY;
  // Stored choices win over the defaults, and a setting that is absent from the stored text gets
  // its default.
  return { ...DEFAULT_PRIVACY, ...(JSON.parse(user.privacy) as Partial<PrivacySettings>) };
}

/** The name that the user chose; never empty. */
export function displayNameOf(user: UserRow): string {
  // Dropping empty parts first avoids a stray space when only one of the names is set.
  const fullName = [user.firstName, user.lastName].filter(Boolean).join(' ');
  const { username, firstName, lastName } = user;
  const chosen = { username, firstName, lastName, fullName }[user.displayNameMode];
  // Empty texts are passed over like null, hence || and not ??. With the mode 'lastName', no last
  // name and the username 'anna', the result is 'anna'.
  return chosen || username || firstName || lastName || user.name || NAMELESS_USER;
}

export function avatarUrlOf(user: Pick<UserRow, 'avatarName'>): string | null {
  // A null name passes through, so a user without a picture has no address either.
  return user.avatarName && `/user-avatars/${user.avatarName}`;
}

/** The account as its owner sees it. */
export function ownRecord(user: UserRow) {
  return {
    id: user.id,
    email: user.email,
    name: user.name,
    displayName: displayNameOf(user),
    username: user.username,
    firstName: user.firstName,
    lastName: user.lastName,
    phone: user.phone,
    phoneNormalized: user.phoneNormalized,
    displayNameMode: user.displayNameMode,
    avatarUrl: avatarUrlOf(user),
    avatarAttachmentId: user.avatarName,
    emailVerifiedAt: isoTime(user.emailVerifiedAt),
  };
}
