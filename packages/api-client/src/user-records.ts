import {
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
  timeOrNull,
} from './reading';

/* What the service says of people, as the pages may show it. */

export const person = { id, displayName: text, avatarUrl: textOrNull };

/** The signed-in user's own decision about another user. */
export const contactStatus = or(oneOf('active', 'declined', 'blocked'), null);
export type ContactStatus = Read<typeof contactStatus>;

export const publicProfile = record({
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
export interface PublicProfile extends Read<typeof publicProfile> {}

/** The signed-in account. */
export const user = record({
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
export interface User extends Read<typeof user> {}

/** The rest of the account may be missing, and must not be blanked where it is known. */
export const ownProfile = record({
  id,
  username: textOrNull,
  firstName: textOrNull,
  lastName: textOrNull,
  phone: textOrNull,
  displayNameMode: or(oneOf('username', 'firstName', 'lastName'), 'fullName'),
  avatarUrl: textOrNull,
  email: optional(id),
  name: optional(text),
  displayName: optional(text),
  phoneNormalized: optional(textOrNull),
  avatarAttachmentId: optional(textOrNull),
  emailVerifiedAt: optional(timeOrNull),
});
/** The signed-in user as the profile's requests answer it. */
export interface OwnProfile extends Read<typeof ownProfile> {}
export type DisplayNameMode = User['displayNameMode'];

export type Visibility = 'everyone' | 'contacts' | 'nobody';
/** One that only a newer service knows goes back to it as it is: another would open to everybody what is closed. */
const visibility = id as Reader<Visibility>;

export const privacySettings = record({
  contactVisibility: optional(visibility),
  nameVisibility: optional(visibility),
  lastSeenVisibility: optional(visibility),
  messagePermission: optional(visibility),
  groupInvitePermission: optional(visibility),
  communityInvitePermission: optional(visibility),
  voiceChannelInvitePermission: optional(visibility),
  voiceProfileVisibility: optional(visibility),
  callPermission: optional(visibility),
});
export type PrivacySettings = Required<Read<typeof privacySettings>>;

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
};

export const legalCatalog = record({ documents: listOf(record(legalDocument)) });

const legalDocumentStatus = record({
  ...legalDocument,
  status: or(oneOf('accepted', 'reacceptance_required'), 'not_accepted'),
  acceptedVersion: textOrNull,
  acceptedAt: timeOrNull,
});
export interface LegalDocumentStatus extends Read<typeof legalDocumentStatus> {}

export const legalStatus = record({
  /** False keeps the user at the acceptance screen. */
  canUseAuthenticatedRuntime: boolean,
  documents: listIn(legalDocumentStatus),
  missingRequiredCodes: listIn(id),
});
export interface LegalStatus extends Read<typeof legalStatus> {}
