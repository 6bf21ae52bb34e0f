import {
  boolean,
  flag,
  id,
  listIn,
  listOf,
  nullable,
  oneOf,
  optional,
  or,
  partial,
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
const contactDecision = nullable(oneOf('active', 'declined', 'blocked'));
export type ContactStatus = Read<typeof contactDecision>;

/** Absent when this version doesn't know the decision: nobody is asked to decide again. */
export const contact = record({ status: optional(contactDecision) });

export const publicProfile = record({
  ...person,
  username: textOrNull,
  firstName: optional(textOrNull),
  lastName: optional(textOrNull),
  email: optional(textOrNull),
  phone: optional(textOrNull),
  isSelf: flag,
  contactStatus: or(contactDecision, null),
  canMessage: optional(flag),
  /** Only false forbids it. */
  canAddToGroup: optional(boolean),
});
export interface PublicProfile extends Read<typeof publicProfile> {}

/**
 * For choices that are saved together with others. One that only a newer service knows goes back to it as it came: a
 * default in its place would undo what the user has chosen.
 */
const savedChoice = <Choice extends string>() => id as Reader<Choice>;

export type DisplayNameMode = 'username' | 'firstName' | 'lastName' | 'fullName';

const profile = {
  id,
  username: textOrNull,
  firstName: textOrNull,
  lastName: textOrNull,
  phone: textOrNull,
  displayNameMode: or(savedChoice<DisplayNameMode>(), 'fullName'),
  avatarUrl: textOrNull,
};

const restOfAccount = {
  email: id,
  name: text,
  displayName: text,
  phoneNormalized: textOrNull,
  avatarAttachmentId: textOrNull,
  emailVerifiedAt: timeOrNull,
};

/** The signed-in account. */
export const user = record({ ...profile, ...restOfAccount });
export interface User extends Read<typeof user> {}

/** What the service answers when the profile is read or changed: not always the whole account. */
export const ownProfile = record({ ...profile, ...partial(restOfAccount) });
export interface OwnProfile extends Read<typeof ownProfile> {}

export type Visibility = 'everyone' | 'contacts' | 'nobody';
const visibility = savedChoice<Visibility>();

const allPrivacySettings = {
  contactVisibility: visibility,
  nameVisibility: visibility,
  lastSeenVisibility: visibility,
  messagePermission: visibility,
  groupInvitePermission: visibility,
  communityInvitePermission: visibility,
  voiceChannelInvitePermission: visibility,
  voiceProfileVisibility: visibility,
  callPermission: visibility,
};
export const privacySettings = record(partial(allPrivacySettings));
export type PrivacySettings = { [Name in keyof typeof allPrivacySettings]: Visibility };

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
