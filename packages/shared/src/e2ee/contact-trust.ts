import { ownEntry } from '../values';
import { sha } from './encoding';
import { isCanonicalUuid, isDigest, isVersion } from './identifiers';
import {
  assertContinues,
  type DeviceRoster,
  type KnownRoster,
  type RosterCheckpoint,
  readVerifiedRoster,
  type VerifiedRoster,
} from './roster-trust';

/** A contact whose safety number the user has compared. */
export interface ContactPin {
  version: 1;
  fingerprint: string;
  revision: number;
  mutationId: string;
  verifiedAt: string;
  checkpoint: RosterCheckpoint;
  /** Fingerprints of others that were seen before and are not the contact's. Absent in pins of earlier versions. */
  refused?: string[];
}

export interface ContactSecurityEvent {
  targetUserId: string;
  previousFingerprint: string;
  currentFingerprint: string;
  observedAt: string;
}

type ByUser<T> = Record<string, T>;

/** The part of an account's protected record about the identities of others. */
export interface ContactRecord {
  trustedRosters?: ByUser<RosterCheckpoint>;
  /** Observed identities that differ from the trusted one and have not been accepted yet. */
  identityCandidates?: ByUser<RosterCheckpoint>;
  /** Every identity ever observed or pinned, by its fingerprint, at its highest version. */
  contactIdentityCheckpoints?: ByUser<Record<string, RosterCheckpoint>>;
  /** Fingerprints of identities that were seen once, and in whose place the user believes another one. */
  refusedIdentities?: ByUser<string[]>;
  contactPins?: ByUser<ContactPin>;
  contactSecurityEvents?: ContactSecurityEvent[];
  contactPublished?: { groupId: string; epoch: number; pins: string };
}

export interface ContactView {
  targetUserId: string;
  status: 'changed' | 'verified' | 'unverified';
  currentFingerprint: string | null;
  previousFingerprint: string | null;
  revision: number;
  verifiedAt: string | null;
}

export interface SafetyNumber {
  version: 1;
  payload: string;
  number: string;
}

const PUBLISHED_PINS = 10_000;
/** Those of everybody in a large channel are on its screen, and are read again all the time. */
const REMEMBERED_NUMBERS = 4096;

/**
 * Replaces the maps of the record in which something changes; the caller discards the record if this throws. All
 * participants of a chat are observed before each message: copying what is known of everybody would take the most time.
 *
 * A reset needs no old key, so the service can make one up and take it back. `isCurrent` says that it stays with this roster:
 * then the identity counts as changed until the user has decided, also when it is the one that was trusted before.
 */
export async function observeContact(
  record: ContactRecord,
  roster: DeviceRoster,
  ownerId: string,
  verification?: Promise<VerifiedRoster>,
  isCurrent = false,
): Promise<RosterCheckpoint> {
  const { userId } = roster;
  const trusted = record.trustedRosters?.[userId];
  const candidate = record.identityCandidates?.[userId];
  const identities = record.contactIdentityCheckpoints?.[userId] ?? {};
  const verified = await (verification ?? readVerifiedRoster(roster));
  const fresh = { ...verified.checkpoint };
  const isSame = (known: RosterCheckpoint) => known.identityFingerprint === fresh.identityFingerprint;
  const known = [trusted, candidate, ...Object.values(identities)].filter((one) => one !== undefined);
  const refused = ownEntry(record.refusedIdentities, userId) ?? [];
  const others = known.filter((one) => !isSame(one) && !refused.includes(one.identityFingerprint));
  const isAskedAbout = !!candidate && isSame(candidate);
  const isForUser = userId !== ownerId && (isCurrent || isAskedAbout);
  assertNotOlder(fresh, known.filter(isSame));
  if (!isForUser) assertNotOlder(fresh, others);

  const sameIdentity = identities[fresh.identityFingerprint];
  if (sameIdentity) assertContinues(verified, sameIdentity);

  if (trusted && !isSame(trusted)) {
    const pin = record.contactPins?.[userId];
    const isKnownAccount = isForUser && trusted.genesisHash === fresh.genesisHash;
    const isPossible = pin || isKnownAccount || extendsByReset(roster, trusted);
    if (userId === ownerId || !isPossible) throw new Error('SECURITY_IDENTITY_CHANGED_OR_ROLLBACK');
    if (isAskedAbout) {
      assertContinues(verified, candidate);
    } else {
      record.contactSecurityEvents = [
        ...(record.contactSecurityEvents ?? []),
        {
          targetUserId: userId,
          previousFingerprint: pin?.fingerprint ?? trusted.identityFingerprint,
          currentFingerprint: fresh.identityFingerprint,
          observedAt: new Date().toISOString(),
        },
      ];
    }
    record.identityCandidates = withCheckpoint(record.identityCandidates, userId, fresh);
    // It may be true after all: again, only the user can take it back.
    if (!isAskedAbout && refused.includes(fresh.identityFingerprint)) {
      const left = refused.filter((fingerprint) => fingerprint !== fresh.identityFingerprint);
      record.refusedIdentities = { ...record.refusedIdentities, [userId]: left };
    }
    mergeContactIdentityCheckpoints(record, { [userId]: byFingerprint(trusted, fresh) });
    return fresh;
  }

  if (trusted) assertContinues(verified, trusted);
  // Also when the user has accepted a later reset on another device, which this one then hears first.
  const isPast = ({ eventHash }: RosterCheckpoint) => verified.eventHashes.includes(eventHash);
  const isTakenBack =
    isAskedAbout ||
    (!!candidate && others.includes(candidate) && !isPast(candidate)) ||
    (isForUser && others.some((other) => contradicts(fresh, other)));
  if (isTakenBack) {
    record.identityCandidates = withCheckpoint(record.identityCandidates, userId, fresh);
    return fresh;
  }
  record.trustedRosters = withCheckpoint(record.trustedRosters, userId, fresh);
  mergeContactIdentityCheckpoints(record, { [userId]: byFingerprint(fresh) });
  if (candidate) {
    const { [userId]: _, ...rest } = record.identityCandidates!;
    record.identityCandidates = rest;
  }
  return fresh;
}

/**
 * Fingerprints of the identities that don't count any more once the user believes that of this roster; undefined as long as the
 * account has never had others.
 */
export function identitiesBeside(
  record: ContactRecord,
  { userId, events }: DeviceRoster,
): string[] | undefined {
  const hashes = new Set(events.map(({ eventHash }) => eventHash));
  const beside = Object.values(record.contactIdentityCheckpoints?.[userId] ?? {})
    .filter(({ eventHash }) => !hashes.has(eventHash))
    .map(({ identityFingerprint }) => identityFingerprint);
  return beside.length || ownEntry(record.refusedIdentities, userId) ? beside : undefined;
}

function withCheckpoint(
  known: ByUser<RosterCheckpoint> | undefined,
  userId: string,
  checkpoint: RosterCheckpoint,
): ByUser<RosterCheckpoint> {
  const before = known?.[userId];
  const isKnown =
    before &&
    before.version === checkpoint.version &&
    before.eventHash === checkpoint.eventHash &&
    before.identityFingerprint === checkpoint.identityFingerprint &&
    before.genesisHash === checkpoint.genesisHash;
  return isKnown ? known : { ...known, [userId]: checkpoint };
}

function assertNotOlder(fresh: RosterCheckpoint, known: readonly RosterCheckpoint[]): void {
  const contradicting = known.filter((one) => contradicts(fresh, one));
  if (contradicting.some(({ version }) => version > fresh.version)) {
    throw new Error('SECURITY_ROSTER_ROLLBACK');
  }
  if (contradicting.length) throw new Error('SECURITY_ROSTER_FORK');
}

const contradicts = (fresh: RosterCheckpoint, known: RosterCheckpoint) =>
  known.genesisHash === fresh.genesisHash &&
  (known.version > fresh.version || (known.version === fresh.version && known.eventHash !== fresh.eventHash));

/** The new identity comes from an account reset that continues the trusted chain. */
export function extendsByReset(roster: DeviceRoster, trusted: KnownRoster): boolean {
  const reset = roster.events.findLast((event) => event.action === 'account_reset');
  const known = roster.events.find((event) => event.version === trusted.version);
  return !!reset && reset.version > trusted.version && known?.eventHash === trusted.eventHash;
}

const byFingerprint = (...checkpoints: RosterCheckpoint[]) =>
  Object.fromEntries(checkpoints.map((checkpoint) => [checkpoint.identityFingerprint, checkpoint]));

export function contactView(record: ContactRecord, targetUserId: string): ContactView {
  const candidate = ownEntry(record.identityCandidates, targetUserId);
  const trusted = ownEntry(record.trustedRosters, targetUserId);
  const pin = ownEntry(record.contactPins, targetUserId);
  const currentFingerprint = (candidate ?? trusted)?.identityFingerprint ?? null;
  const changed = candidate || (pin && pin.fingerprint !== currentFingerprint);
  return {
    targetUserId,
    status: changed ? 'changed' : pin ? 'verified' : 'unverified',
    currentFingerprint,
    previousFingerprint: pin?.fingerprint ?? (candidate && trusted?.identityFingerprint) ?? null,
    revision: pin?.revision ?? 0,
    verifiedAt: pin?.verifiedAt ?? null,
  };
}

export function mergeContactIdentityCheckpoints(
  record: ContactRecord,
  incoming: ByUser<Record<string, RosterCheckpoint>>,
): void {
  const known = record.contactIdentityCheckpoints;
  const merged = Object.entries(incoming).map(
    ([userId, checkpoints]) => [userId, mergeIdentities(userId, known?.[userId], checkpoints)] as const,
  );
  const changed = merged.filter(([userId, identities]) => identities !== known?.[userId]);
  if (!known || changed.length) {
    record.contactIdentityCheckpoints = { ...known, ...Object.fromEntries(changed) };
  }
}

/**
 * What is known already if nothing of the other is newer. Another event in the same place changes nothing: a contact can show each
 * computer another device, and neither backups nor verified contacts may end with that.
 */
function mergeIdentities(
  userId: string,
  known: Record<string, RosterCheckpoint> | undefined,
  incoming: Record<string, RosterCheckpoint>,
): Record<string, RosterCheckpoint> {
  if (!isCanonicalUuid(userId)) throw new Error('SECURITY_CONTACT_ACCOUNT');
  const newer = Object.entries(incoming).filter(([fingerprint, checkpoint]) => {
    if (!isDigest(fingerprint) || !isCheckpointOf(fingerprint, checkpoint)) {
      throw new Error('SECURITY_CONTACT_CHECKPOINT');
    }
    const stored = known?.[fingerprint];
    return !stored || stored.version < checkpoint.version;
  });
  return known && !newer.length ? known : { ...known, ...Object.fromEntries(newer) };
}

const isCheckpointOf = (fingerprint: string, checkpoint: RosterCheckpoint | null | undefined) =>
  checkpoint?.identityFingerprint === fingerprint &&
  isDigest(checkpoint.eventHash) &&
  isVersion(checkpoint.version);

export function validatePin(pin: ContactPin | null | undefined): asserts pin is ContactPin {
  const valid =
    pin?.version === 1 &&
    (pin.refused === undefined || (Array.isArray(pin.refused) && pin.refused.every(isDigest))) &&
    isDigest(pin.fingerprint) &&
    isVersion(pin.revision) &&
    isCanonicalUuid(pin.mutationId) &&
    typeof pin.verifiedAt === 'string' &&
    !Number.isNaN(Date.parse(pin.verifiedAt)) &&
    isCheckpointOf(pin.fingerprint, pin.checkpoint);
  if (!valid) throw new Error('SECURITY_CONTACT_PIN');
}

export function mergeContactPins(record: ContactRecord, incoming: ByUser<ContactPin>, ownerId: string): void {
  // It would replace the account's own identity.
  if (Object.hasOwn(incoming, ownerId)) throw new Error('SECURITY_CONTACT_OWNER');
  // Copied once instead of for each pin, because a publication may contain thousands.
  const pins = { ...record.contactPins };
  const trustedRosters = { ...record.trustedRosters };
  const candidates = { ...record.identityCandidates };
  const identities = { ...record.contactIdentityCheckpoints };
  const refused = { ...record.refusedIdentities };
  for (const [userId, pin] of Object.entries(incoming)) {
    if (!isCanonicalUuid(userId)) throw new Error('SECURITY_CONTACT_ACCOUNT');
    validatePin(pin);
    const stored = pins[userId];
    if (stored?.revision === pin.revision && pinText(userId, stored) !== pinText(userId, pin)) {
      throw new Error('SECURITY_CONTACT_CONFLICT');
    }
    if (stored && stored.revision >= pin.revision) continue;

    const trusted = trustedRosters[userId];
    const known = trusted ? [trusted, pin.checkpoint] : [pin.checkpoint];
    identities[userId] = mergeIdentities(userId, identities[userId], byFingerprint(...known));
    pins[userId] = pin;
    if (pin.refused) refused[userId] = pin.refused;
    if (trusted?.identityFingerprint !== pin.fingerprint) trustedRosters[userId] = pin.checkpoint;
    const candidate = candidates[userId];
    if (candidate?.identityFingerprint === pin.fingerprint) {
      trustedRosters[userId] = candidate;
      delete candidates[userId];
    }
  }
  record.contactPins = pins;
  if (Object.keys(refused).length) record.refusedIdentities = refused;
  record.trustedRosters = trustedRosters;
  record.identityCandidates = candidates;
  record.contactIdentityCheckpoints = identities;
}

const pinText = (userId: string, pin: ContactPin) =>
  JSON.stringify([
    userId,
    pin.fingerprint,
    pin.version,
    pin.verifiedAt,
    pin.revision,
    pin.mutationId,
    pin.checkpoint.identityFingerprint,
    pin.checkpoint.version,
    pin.checkpoint.eventHash,
  ]);

/** Whether two sets of pins are equal, ignoring the order of their members. */
export function contactPinSnapshot(pins: ByUser<ContactPin>): string {
  const userIds = Object.keys(pins).sort();
  return `[${userIds.map((userId) => pinText(userId, pins[userId]!)).join(',')}]`;
}

export interface ContactTrustApplication {
  kind: string;
  contentVersion?: number;
  userId?: string;
  selfGroupId?: unknown;
  epoch?: unknown;
  pins?: ByUser<ContactPin>;
  [field: string]: unknown;
}

/** Adopts the pins that another device of the owner has published; other messages are left unchanged. */
export function recordContactApplication(
  record: ContactRecord,
  ownerId: string,
  chatId: string,
  payload: ContactTrustApplication,
): void {
  if (payload?.kind !== 'contact-trust') return;
  const { userId, contentVersion, selfGroupId, epoch, pins } = payload;
  if (
    chatId !== `self:${ownerId}` ||
    userId !== ownerId ||
    contentVersion !== 1 ||
    typeof pins !== 'object' ||
    pins === null ||
    Object.keys(pins).length > PUBLISHED_PINS
  ) {
    throw new Error('SECURITY_CONTACT_OWNER');
  }
  mergeContactPins(record, pins, ownerId);
  record.contactPublished = {
    groupId: String(selfGroupId),
    epoch: Number(epoch),
    pins: contactPinSnapshot(pins),
  };
}

const publicSafetyCodes = new Map<string, string>();

export async function safetyNumber(
  firstUserId: string,
  firstFingerprint: string,
  secondUserId: string,
  secondFingerprint: string,
): Promise<SafetyNumber> {
  const valid =
    [firstUserId, secondUserId].every(isCanonicalUuid) &&
    firstUserId !== secondUserId &&
    [firstFingerprint, secondFingerprint].every(isDigest);
  if (!valid) throw new Error('SECURITY_SAFETY_BINDING');
  const first = [firstUserId, firstFingerprint];
  const second = [secondUserId, secondFingerprint];
  const accounts = firstUserId < secondUserId ? [first, second] : [second, first];
  const payload = JSON.stringify(['nadri.account-verification', 1, ...accounts]);

  let number = publicSafetyCodes.get(payload);
  if (!number) {
    const digest = (await sha(payload)).toUpperCase();
    number = digest.match(/.{4}/g)!.join(' ');
    publicSafetyCodes.set(payload, number);
    if (publicSafetyCodes.size > REMEMBERED_NUMBERS) {
      publicSafetyCodes.delete(publicSafetyCodes.keys().next().value!);
    }
  }
  return { version: 1, payload, number };
}
