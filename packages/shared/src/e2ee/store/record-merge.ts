/*
 * Builds the package of readable history, drafts and trust data that a record hands on, and folds
 * such a package back into another record. The merge checks the outer shape first, then runs one
 * step per kind of data, and these steps write straight into the record that was passed in. Later
 * steps read what earlier ones wrote, so their order matters: partners depend on the merged
 * histories, identity candidates on the merged pins, and checkpoints on the merged group policies.
 * A step gathers its changes in a list and assigns them at its end, while a contradiction that
 * can't be settled is thrown as an error with a SECURITY_RECOVERY code.
 */
import { isPlainRecord, ownEntry } from '../../values';
import { applicationFingerprint } from '../application-fingerprint';
import { validateAttachments } from '../attachment-envelope';
import {
  type ContactPin,
  type ContactSecurityEvent,
  mergeContactIdentityCheckpoints,
  mergeContactPins,
} from '../contact-trust';
import type { ByChat, ChatPartner, CryptoRecord, RecoveryChatCheckpoint } from '../crypto-record';
import { mergeMemberCheckpoint } from '../group-member-checkpoint';
import type { PinnedGroupPolicy } from '../group-membership-policy';
import { isLooseId } from '../identifiers';
import { type ApplicationEvent, deriveHistory, type HistoryMessage } from '../message-actions';
import type { RosterCheckpoint } from '../roster-trust';
import { mergeWithheld } from './withheld-messages';

/**
 * Group policies share the `trustedRosters` map with roster checkpoints. This prefix alone decides
 * which merge rule an entry gets, and the chat's id follows it.
 */
const GROUP_POLICY_KEY = 'group-policy:';
/**
 * Entries of `trustedRosters` under this prefix stay on this device: `packageOf` filters them out.
 */
export const RESET_ADMISSION_KEY = 'reset-admission:';

/** The part of a record that another device or a backup gets: readable content and trust, never this device's keys. */
export interface ProtectedPackage {
  /**
   * New packages are written as 2, but a merge accepts both. The fields marked optional may be
   * absent and then count as empty.
   */
  formatVersion: 1 | 2;
  userId: string;
  contactPins?: Record<string, ContactPin>;
  contactIdentityCheckpoints?: Record<string, Record<string, RosterCheckpoint>>;
  identityCandidates?: Record<string, RosterCheckpoint>;
  contactSecurityEvents?: ContactSecurityEvent[];
  historyByChat: ByChat<HistoryMessage[]>;
  draftPayloads: NonNullable<CryptoRecord['draftPayloads']>;
  trustedRosters: Record<string, RosterCheckpoint | PinnedGroupPolicy>;
  /**
   * Goes into the record under another name, `recoveryCheckpoints`.
   */
  chatCheckpoints?: ByChat<RecoveryChatCheckpoint>;
  applicationEventsByChat?: ByChat<ApplicationEvent[]>;
  historyBaseByChat?: ByChat<HistoryMessage[]>;
  withheldMessages?: ByChat<ApplicationEvent[]>;
  partners?: ByChat<ChatPartner>;
}

/**
 * The maps are passed on by reference, except for those that are filtered, so the result shares
 * its content with the record and must not be changed in place.
 */
export function packageOf(userId: string, record: CryptoRecord): ProtectedPackage {
  const trusted = Object.entries(record.trustedRosters ?? {});
  return {
    formatVersion: 2,
    userId,
    contactPins: record.contactPins ?? {},
    contactIdentityCheckpoints: believedIdentities(record),
    identityCandidates: record.identityCandidates ?? {},
    contactSecurityEvents: record.contactSecurityEvents ?? [],
    historyByChat: record.historyByChat ?? {},
    draftPayloads: record.draftPayloads ?? {},
    trustedRosters: Object.fromEntries(trusted.filter(([key]) => !key.startsWith(RESET_ADMISSION_KEY))),
    chatCheckpoints: record.recoveryCheckpoints ?? {},
    applicationEventsByChat: record.applicationEventsByChat ?? {},
    historyBaseByChat: record.historyBaseByChat ?? {},
    withheldMessages: record.withheldMessages,
    partners: record.partners,
  };
}

/** Without those that the user has refused: each new computer would ask about them again. */
function believedIdentities({
  contactIdentityCheckpoints: known = {},
  refusedIdentities = {},
}: CryptoRecord): NonNullable<ProtectedPackage['contactIdentityCheckpoints']> {
  // If A and B are known for a user and B is refused, the package lists just A. A user without
  // known identities gets an empty map here.
  const changed = Object.entries(refusedIdentities).map(([userId, refused]) => {
    const left = Object.entries(ownEntry(known, userId) ?? {}).filter(([one]) => !refused.includes(one));
    return [userId, Object.fromEntries(left)] as const;
  });
  // Users who have no refusals keep their entry as it is; the filtered entries replace the others
  // because they are spread last.
  return { ...known, ...Object.fromEntries(changed) };
}

/**
 * Adds the package's content to the record. Where others can make two devices of an account see different things, the
 * record's own data stays. Every other contradiction throws, and the record must then be discarded.
 */
export function merge(userId: string, record: CryptoRecord, content: unknown): void {
  // Must come first, since the steps below rely on the type it asserts. Three orders below matter:
  // `mergePartners` needs the final histories to see who has written, `adoptCandidates` compares
  // with pins that are already merged, and `mergeCheckpoints` looks up the group policies that
  // `mergeTrustedRosters` has just stored.
  requirePackage(userId, content);
  mergeEvents(record, content);
  mergePlainHistory(record, content);
  mergeWithheld(userId, record, content.withheldMessages ?? {});
  mergePartners(userId, record, content.partners ?? {});
  mergeDrafts(userId, record, content.draftPayloads);
  mergeContactIdentityCheckpoints(record, content.contactIdentityCheckpoints ?? {});
  mergeContactPins(record, content.contactPins ?? {}, userId);
  adoptCandidates(record, content);
  mergeSecurityEvents(record, content.contactSecurityEvents ?? []);
  mergeTrustedRosters(userId, record, content.trustedRosters);
  mergeCheckpoints(record, content.chatCheckpoints ?? {});
}

/**
 * Looks at the outer shape alone: the right account, a known format and the three required maps,
 * which may be empty. A package with `state` or `signingKey` is refused outright, because a
 * device's own keys don't belong in it. The entries within the maps are left to the steps that
 * merge them.
 */
function requirePackage(userId: string, content: unknown): asserts content is ProtectedPackage {
  const valid =
    isPlainRecord(content) &&
    (content.formatVersion === 1 || content.formatVersion === 2) &&
    content.userId === userId &&
    content.historyByChat &&
    content.draftPayloads &&
    content.trustedRosters &&
    content.state === undefined &&
    content.signingKey === undefined;
  if (!valid) throw new Error('SECURITY_RECOVERY_PACKAGE');
}

/**
 * Handles the chats for which the package has events; a base without an events entry is not looked
 * at. Events, base and derived rows are assigned together after the loop, so that a chat that
 * throws leaves all three fields as they were.
 */
function mergeEvents(record: CryptoRecord, content: ProtectedPackage): void {
  const events: [string, ApplicationEvent[]][] = [];
  const bases: [string, HistoryMessage[]][] = [];
  const histories: [string, HistoryMessage[]][] = [];
  for (const [chatId, incoming] of Object.entries(content.applicationEventsByChat ?? {})) {
    const incomingBase = ownEntry(content.historyBaseByChat, chatId) ?? [];
    // Both sides must be reduced to one base before the events are applied, since the rows are
    // derived from base and events together.
    const mergedBase = mergeBase(localBase(record, chatId, incoming, incomingBase), incomingBase);
    const known = ownEntry(record.applicationEventsByChat, chatId) ?? [];
    const merged = joinEvents(chatId, mergedBase, known, incoming);
    events.push([chatId, merged.events]);
    bases.push([chatId, mergedBase]);
    histories.push([chatId, merged.rows]);
  }
  record.applicationEventsByChat = withEntries(record.applicationEventsByChat, events);
  record.historyBaseByChat = withEntries(record.historyBaseByChat, bases);
  record.historyByChat = withEntries(record.historyByChat, histories);
}

/** A record of the older form only has rows. They stay, unless the package contains the same messages. */
function localBase(
  record: CryptoRecord,
  chatId: string,
  incoming: readonly ApplicationEvent[],
  incomingBase: readonly HistoryMessage[],
): readonly HistoryMessage[] {
  const base = ownEntry(record.historyBaseByChat, chatId);
  // With a base or events of its own, the record already has the newer form. Its rows in
  // `historyByChat` are then derived ones and must not be used as a base.
  if (base || ownEntry(record.applicationEventsByChat, chatId)?.length) return base ?? [];
  // Example: the record has rows m1, m2 and m3, and the package has m1 in its base and a message
  // event for m3. Just m2 stays as local base; otherwise m3 would be in the base and among the
  // events at once.
  const brought = new Set([
    ...incomingBase.map(({ messageId }) => messageId),
    ...incoming.filter(({ payload }) => payload.kind === 'message').map(({ payload }) => payload.messageId),
  ]);
  return (ownEntry(record.historyByChat, chatId) ?? []).filter(({ messageId }) => !brought.has(messageId));
}

/**
 * Joins two bases by message id. Copies with equal fingerprints count as one message, and the
 * incoming row takes its place; different fingerprints throw, as there are no events by which to
 * settle it.
 */
function mergeBase(known: readonly HistoryMessage[], incoming: readonly HistoryMessage[]): HistoryMessage[] {
  const merged = new Map(known.map((row) => [row.messageId, row]));
  for (const row of incoming) {
    const same = merged.get(row.messageId);
    if (same && applicationFingerprint(same) !== applicationFingerprint(row)) {
      throw new Error('SECURITY_RECOVERY_BASE_FORK');
    }
    merged.set(row.messageId, row);
  }
  return [...merged.values()].sort(bySequence);
}

/**
 * The author of a message makes the copies for devices that join later, and may send different texts. Such
 * contradictions must not make the account's backups fail: what the record contains of an event or message stays.
 */
function joinEvents(
  chatId: string,
  base: readonly HistoryMessage[],
  known: readonly ApplicationEvent[],
  incoming: readonly ApplicationEvent[],
): { events: ApplicationEvent[]; rows: HistoryMessage[] } {
  // An event is recognised by its `clientEventId` alone. If the package has another content under
  // a known id, it is dropped here without an error.
  const ids = new Set(known.map(({ payload }) => payload.clientEventId));
  const news = incoming.filter(({ payload }) => !ids.has(payload.clientEventId));
  // Sorting is stable, so with equal sequences the record's events come before the added ones.
  const derive = (added: readonly ApplicationEvent[]) => {
    const events = [...known, ...added].sort(bySequence);
    return { events, rows: deriveHistory(chatId, base, events) };
  };
  try {
    return derive(news);
  } catch (error) {
    // Without known events there is nothing of the record's own to prefer, so the package itself
    // is at fault and the merge fails.
    if (!known.length) throw error;
    // The second attempt isn't caught: if the history still can't be derived, the error reaches
    // the caller of `merge`.
    return derive(withoutContradictions(chatId, base, known, news));
  }
}

/** Events of different messages never contradict each other, so only those of single messages are left out. */
function withoutContradictions(
  chatId: string,
  base: readonly HistoryMessage[],
  known: readonly ApplicationEvent[],
  news: readonly ApplicationEvent[],
): ApplicationEvent[] {
  // Tries the new events message by message, each time with the message's base row and the events
  // already held for it. If those for m1 contradict and those for m2 don't, m1 gets none of its
  // new events and m2 gets all of them.
  const rowOf = new Map(base.map((row) => [row.messageId, row]));
  const knownOf = bySubject(known);
  return [...bySubject(news)].flatMap(([subject, added]) => {
    const held = knownOf.get(subject);
    // Nothing is held for this message, so there is nothing to contradict. The events pass
    // untried; an error in them shows up when the caller derives the whole history again.
    if (!held) return added;
    const row = rowOf.get(subject);
    try {
      deriveHistory(chatId, row ? [row] : [], [...held, ...added]);
      return added;
    } catch {
      // The new events of a message are dropped as a group, including those that would have fitted
      // by themselves.
      return [];
    }
  });
}

/** By the message that the events add or change. */
function bySubject(events: readonly ApplicationEvent[]): Map<string, ApplicationEvent[]> {
  const groups = new Map<string, ApplicationEvent[]>();
  for (const event of events) {
    const { kind, messageId, targetMessageId } = event.payload;
    // A message event is about its own id, every other kind about the message it targets. Both
    // therefore land in one group, for example a message m1 and a later change to m1.
    const subject = String(kind === 'message' ? messageId : targetMessageId);
    const group = groups.get(subject);
    if (group) group.push(event);
    else groups.set(subject, [event]);
  }
  return groups;
}

const bySequence = (first: { sequence: number }, second: { sequence: number }) =>
  first.sequence - second.sequence;

/** The others who have written in the chat. */
export function speakers(userId: string, { historyByChat }: CryptoRecord, chatId: string): string[] {
  // The set removes repeated senders; rows without a sender and the user's own are filtered out
  // below.
  const ids = new Set((ownEntry(historyByChat, chatId) ?? []).map(({ senderUserId }) => senderUserId));
  return [...ids].filter((id): id is string => !!id && id !== userId);
}

/**
 * Whom the user has written to is known better than whom the service has named, and who has written there best of all: the service
 * can give a chat that another device doesn't know yet to whomever the user writes to there.
 */
function mergePartners(userId: string, record: CryptoRecord, incoming: ByChat<ChatPartner>): void {
  const better = Object.entries(incoming).filter(([chatId, partner]) => {
    const heard = speakers(userId, record, chatId);
    // True for anyone while nobody else has written. If B has written, just B is possible; if B
    // and C both have, no partner is, and the record's entry stays.
    const isPossible = (one: ChatPartner) => heard.every((id) => id === one.userId);
    const known = ownEntry(record.partners, chatId);
    if (!isPossible(partner)) return false;
    // The package wins if the record has no partner, has one that the history rules out, or has
    // one that wasn't chosen while the incoming one was. In a tie the record's partner stays.
    return !known || !isPossible(known) || (partner.isChosen && !known.isChosen);
  });
  record.partners = withEntries(record.partners, better);
}

function mergePlainHistory(record: CryptoRecord, content: ProtectedPackage): void {
  const histories: [string, HistoryMessage[]][] = [];
  for (const [chatId, incoming] of Object.entries(content.historyByChat)) {
    // Events on either side make the rows a derived result that `mergeEvents` has already dealt
    // with. Merging rows by hand would put them at odds with the events.
    const isDerived = [content, record].some(
      ({ applicationEventsByChat }) => ownEntry(applicationEventsByChat, chatId)?.length,
    );
    if (isDerived) continue;
    if (!isLooseId(chatId) || !Array.isArray(incoming)) throw new Error('SECURITY_RECOVERY_CHAT');
    const rows = new Map(
      (ownEntry(record.historyByChat, chatId) ?? []).map((message) => [message.messageId, message]),
    );
    for (const message of incoming) {
      requireMessage(chatId, message);
      const known = rows.get(message.messageId);
      // The same message must have the same content on both sides. If so, the incoming row
      // replaces the known one, including fields that `plainText` doesn't compare.
      if (known && plainText(known) !== plainText(message)) {
        throw new Error('SECURITY_RECOVERY_HISTORY_FORK');
      }
      rows.set(message.messageId, message);
    }
    histories.push([chatId, [...rows.values()].sort(bySequence)]);
  }
  record.historyByChat = withEntries(record.historyByChat, histories);
}

/**
 * Accepts null, which fails the check like any other wrong value. The sequence must be a safe
 * integer because the rows are sorted by subtraction.
 */
function requireMessage(chatId: string, message: Partial<HistoryMessage> | null): void {
  const valid =
    typeof message?.messageId === 'string' &&
    typeof message.textSource === 'string' &&
    Number.isSafeInteger(message.sequence) &&
    (message.contentFormat === 'plain' || message.contentFormat === 'markdown');
  if (!valid) throw new Error('SECURITY_RECOVERY_HISTORY');
  validateAttachments(chatId, message.attachments);
}

/**
 * Text for comparing two rows. Missing attachments equal an empty list, but the order of
 * attachments and of their properties counts.
 */
const plainText = ({ textSource, contentFormat, senderDeviceId, sequence, attachments }: HistoryMessage) =>
  JSON.stringify([textSource, contentFormat, senderDeviceId, sequence, attachments ?? []]);

function mergeDrafts(
  userId: string,
  record: CryptoRecord,
  incoming: ProtectedPackage['draftPayloads'],
): void {
  // Every incoming draft is checked, even one that would lose. For equal revisions the package
  // wins: with a known revision of 3, an incoming 3 replaces the draft and an incoming 2 doesn't.
  const newer = Object.entries(incoming).filter(([chatId, draft]) => {
    const payload = draft?.payload;
    if (payload?.userId !== userId || payload.chatId !== chatId || payload.kind !== 'draft') {
      throw new Error('SECURITY_RECOVERY_DRAFT');
    }
    const known = ownEntry(record.draftPayloads, chatId);
    return !known || Number(known.payload.baseRevision) <= Number(payload.baseRevision);
  });
  record.draftPayloads = withEntries(record.draftPayloads, newer);
}

/** An identity that the other device has seen but not accepted is new only if the same pin was set. */
function adoptCandidates(record: CryptoRecord, content: ProtectedPackage): void {
  // Runs on the merged pins. With revision 4 on both sides, a candidate with another fingerprint
  // is adopted; if the package's pin has revision 3, it is dropped. A candidate that the record
  // already has for this user is kept.
  const adopted = Object.entries(content.identityCandidates ?? {}).filter(([userId, candidate]) => {
    const pin = ownEntry(record.contactPins, userId);
    return (
      pin &&
      pin.revision === ownEntry(content.contactPins, userId)?.revision &&
      pin.fingerprint !== candidate.identityFingerprint &&
      !ownEntry(record.identityCandidates, userId)
    );
  });
  record.identityCandidates = withEntries(record.identityCandidates, adopted);
}

function mergeSecurityEvents(record: CryptoRecord, incoming: readonly ContactSecurityEvent[]): void {
  const merged = new Map<string, ContactSecurityEvent>();
  for (const event of [...(record.contactSecurityEvents ?? []), ...incoming]) {
    const { targetUserId, previousFingerprint, currentFingerprint, observedAt } = event;
    // Two reports of the same change at the same time count as one. An array as JSON keeps the
    // parts apart, where joined text could make different events look alike. The record's events
    // come first, so its copy is the one that stays.
    const key = JSON.stringify([targetUserId, previousFingerprint, currentFingerprint, observedAt]);
    if (!merged.has(key)) merged.set(key, event);
  }
  record.contactSecurityEvents = [...merged.values()];
}

function mergeTrustedRosters(
  userId: string,
  record: CryptoRecord,
  incoming: ProtectedPackage['trustedRosters'],
): void {
  // Both merge rules return undefined to say that the record's entry stays. The account's own
  // roster is the one stored under its user id, and stricter rules apply to it.
  const changes = Object.entries(incoming).flatMap(([key, entry]) => {
    const known = ownEntry(record.trustedRosters, key);
    const next = key.startsWith(GROUP_POLICY_KEY)
      ? mergeGroupPolicy(known as unknown as PinnedGroupPolicy | undefined, entry as PinnedGroupPolicy)
      : newerRoster(known, entry as RosterCheckpoint, key === userId);
    return next ? [[key, next as RosterCheckpoint] as const] : [];
  });
  record.trustedRosters = withEntries(record.trustedRosters, changes);
}

/**
 * The higher generation wins as a whole: with a known 5, an incoming 6 replaces it and an incoming
 * 4 changes nothing. At 5 and 5 with the same group and signature, the two memberships are merged.
 */
function mergeGroupPolicy(
  known: PinnedGroupPolicy | undefined,
  incoming: PinnedGroupPolicy,
): PinnedGroupPolicy | undefined {
  const valid =
    typeof incoming?.groupId === 'string' &&
    isCount(incoming.generation) &&
    typeof incoming.signature === 'string';
  if (!valid) throw new Error('SECURITY_RECOVERY_GROUP_POLICY');
  const membership = mergeMemberCheckpoint(undefined, incoming.membership);
  if (!known || known.generation < incoming.generation) return incoming;
  if (known.generation > incoming.generation) return undefined;
  // Several members may have signed one, of which the service has shown each device another.
  if (known.groupId !== incoming.groupId || known.signature !== incoming.signature) return undefined;
  return { ...known, membership: mergeMemberCheckpoint(known.membership, membership) };
}

function newerRoster(
  known: RosterCheckpoint | undefined,
  incoming: RosterCheckpoint,
  isOwn: boolean,
): RosterCheckpoint | undefined {
  // First contact with this roster: it is taken as it is.
  if (!known) return incoming;
  const isOther = known.identityFingerprint !== incoming.identityFingerprint;
  // Same version but a different event hash means two diverging histories. For the user's own
  // roster this throws; for a contact the known one stays, since the versions aren't ascending.
  const isFork = known.version === incoming.version && known.eventHash !== incoming.eventHash;
  if (isOwn && (isOther || isFork)) throw new Error('SECURITY_RECOVERY_ROSTER_FORK');
  // A contact's new identity was accepted on another device: this device still asks its user to decide.
  return !isOther && known.version < incoming.version ? incoming : undefined;
}

/**
 * Raises the minimum versions below which no chat's history may be rolled back; none that is right is ever lowered. The service
 * counts a chat's groups. If it has counted wrongly once, no later group would be accepted after a restore, and no backup made: what
 * members have signed counts.
 */
export function mergeCheckpoints(record: CryptoRecord, incoming: Record<string, unknown>): void {
  const changed = Object.entries(incoming).flatMap(([chatId, value]) => {
    if (!isLooseId(chatId) || !isChatCheckpoint(value)) throw new Error('SECURITY_RECOVERY_CHECKPOINT');
    const policy = ownEntry(record.trustedRosters, GROUP_POLICY_KEY + chatId) as unknown as
      | PinnedGroupPolicy
      | undefined;
    // Replaces a counted generation by the signed one if both are about the same group. With a
    // policy of generation 7, a checkpoint of 9 for that group becomes 7; one for another group
    // stays unchanged.
    const asSigned = (one: RecoveryChatCheckpoint) =>
      policy?.groupId !== one.groupId || policy.generation === one.generation
        ? one
        : { ...one, generation: policy.generation };
    const stored = ownEntry(record.recoveryCheckpoints, chatId);
    // Both sides are corrected before they are compared. Otherwise a wrongly high stored count
    // would win over the right one.
    const highest = higher(stored && asSigned(stored), asSigned(value), policy?.groupId);
    // Compares objects, not values: a stored checkpoint that `asSigned` had to correct is a new
    // object and is therefore written back.
    return highest === stored ? [] : [[chatId, highest] as const];
  });
  record.recoveryCheckpoints = withEntries(record.recoveryCheckpoints, changed);
}

/**
 * Generation comes before sequence: generation 3 with sequence 1 beats generation 2 with sequence
 * 40. Sequences are compared just within one group.
 */
function higher(
  known: RecoveryChatCheckpoint | undefined,
  incoming: RecoveryChatCheckpoint,
  signedGroupId: string | undefined,
): RecoveryChatCheckpoint {
  if (!known || known.generation < incoming.generation) return incoming;
  if (known.generation > incoming.generation) return known;
  if (known.groupId === incoming.groupId) return known.sequence < incoming.sequence ? incoming : known;
  // Two groups claim the same generation. The one with the signed policy wins; if neither has it,
  // there is no ground for a choice and the merge fails.
  const signed = [known, incoming].find(({ groupId }) => groupId === signedGroupId);
  if (!signed) throw new Error('SECURITY_RECOVERY_CHECKPOINT_FORK');
  return signed;
}

const isChatCheckpoint = (value: unknown): value is RecoveryChatCheckpoint =>
  isPlainRecord(value) &&
  typeof value.groupId === 'string' &&
  isCount(value.sequence) &&
  isCount(value.generation);

/**
 * Zero is valid; negative numbers, fractions and numeric strings are not.
 */
const isCount = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;

/** The map with these entries set, for any keys; the same map if there are none. */
function withEntries<T>(
  map: Record<string, T> | undefined,
  entries: readonly (readonly [string, T])[],
): Record<string, T> | undefined {
  // Makes a new map instead of changing the old one, which others may still hold.
  // `Object.fromEntries` and spreading define own properties, so even a key such as `__proto__`
  // becomes an ordinary entry.
  return entries.length ? { ...map, ...Object.fromEntries(entries) } : map;
}
