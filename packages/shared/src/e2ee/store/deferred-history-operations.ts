/*
 * Imports copies of earlier messages that authors encrypted for a device outside the group at the
 * time, and tracks for each chat how far they were imported and acknowledged. `importCopy` sends a
 * copy through checks of context, rosters, policy, devices and period before it decrypts anything,
 * then files the message and moves the chat's cursor. On the sending side, copies are bound to the
 * pending send so that a retry posts the same ones. These handlers change the record in place and
 * return only a result, so a check must come before the change it guards.
 */
import { ownEntry } from '../../values';
import { attachmentObjectIds, validateAttachments } from '../attachment-envelope';
import type { CryptoRecord, DeferredHistoryCursor, RecoveryDeviceKey } from '../crypto-record';
import {
  type DeferredEnvelope,
  deferredAuthorCredentials,
  deferredEventDigest,
  openDeferredEnvelope,
  verifyDeferredRecipientCertificate,
} from '../deferred-history';
import {
  DEFERRED_HISTORY_POLICY,
  type MembershipPolicyProof,
  type PinnedGroupPolicy,
  verifyMembershipPolicy,
} from '../group-membership-policy';
import { isVersion } from '../identifiers';
import { type ApplicationPayload, assertApplicationBinding } from '../message-actions';
import { type DeviceRoster, verifyRoster } from '../roster-trust';
import { withApplication } from './application-record';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { heldBy } from './set-aside';
import type { DeferredImport, StoreResult } from './store-operations';
import { withhold } from './withheld-messages';

/**
 * Admits 0, for generations and epochs; sequences go through `isVersion` instead.
 */
const isPosition = (value: unknown) => Number.isSafeInteger(value) && Number(value) >= 0;

/** All parts must refer to the same event, group and recipient. */
async function requireContext({
  userId,
  record,
  input,
}: HandoffCall<'deferred_import'>): Promise<DeferredImport> {
  // The input is unchecked, so each part may be absent until `fits` has been computed.
  const { chatId, context, envelope, event, state, rosters } = input as Partial<DeferredImport>;
  const device = record.recoveryDevice;
  // The comparisons stop at the first mismatch, so the digest, the only costly step, is computed
  // last. It ties the event's bytes to the context. The group state may be newer than the event
  // but not older: with a state at sequence 40, an event 41 is refused.
  const fits =
    context &&
    envelope &&
    event &&
    state &&
    Array.isArray(rosters) &&
    context.chatId === chatId &&
    context.groupId === state.groupId &&
    context.generation === state.generation &&
    isPosition(context.generation) &&
    isVersion(context.sequence) &&
    isPosition(context.epoch) &&
    context.epoch <= state.epoch &&
    context.sequence <= state.sequence &&
    event.kind === 'application' &&
    event.sequence === context.sequence &&
    event.epoch === context.epoch &&
    event.clientEventId === context.clientEventId &&
    event.senderDeviceId === context.senderDeviceId &&
    envelope.recipientUserId === userId &&
    envelope.recipientDeviceId === device?.deviceId &&
    envelope.recipientPublicKey === device?.publicKey &&
    (await deferredEventDigest(event.bytes)) === context.eventDigest;
  if (!fits) throw new Error('SECURITY_DEFERRED_CONTEXT');
  return { chatId: context.chatId, context, envelope, event, state, rosters };
}

async function requireTrusted(record: CryptoRecord, rosters: DeferredImport['rosters']): Promise<void> {
  // Later steps look up a roster by user and take the first match, so a second one for the same
  // user would go unnoticed.
  if (new Set(rosters.map(({ userId }) => userId)).size !== rosters.length) {
    throw new Error('SECURITY_DEFERRED_TRUST');
  }
  for (const roster of rosters) {
    const { userId } = roster;
    // A candidate identity takes precedence over the trusted roster. A user with neither is
    // refused: an import never introduces anybody.
    const known = ownEntry(record.identityCandidates, userId) ?? ownEntry(record.trustedRosters, userId);
    if (!known) throw new Error('SECURITY_DEFERRED_TRUST');
    // The result isn't used; a roster that doesn't fit has to make this throw.
    await verifyRoster(roster, known);
  }
}

/** The group's signed policy allows deferred history, and this device must have accepted that policy before. */
async function requirePolicy(
  record: CryptoRecord,
  { chatId, context, state, rosters }: DeferredImport,
): Promise<MembershipPolicyProof> {
  const proof = await verifyMembershipPolicy(chatId, state, rosters);
  if (proof.policy !== DEFERRED_HISTORY_POLICY) throw new Error('SECURITY_DEFERRED_POLICY');
  // Policies share the map with the rosters of users, and the prefix keeps them apart. Hence the
  // cast.
  const pinned = ownEntry(record.trustedRosters, `group-policy:${chatId}`) as unknown as
    | PinnedGroupPolicy
    | undefined;
  // Comparing signatures means that even a valid policy is refused here if it isn't the very one
  // pinned.
  const isPinned =
    pinned?.groupId === context.groupId &&
    pinned.generation === context.generation &&
    pinned.signature === proof.signature;
  if (!isPinned) throw new Error('SECURITY_DEFERRED_GROUP');
  return proof;
}

/**
 * The version from which on the account's devices are really its own. Those from before a reset count if this device knew
 * the account by then. A contact whom it has never known otherwise is believed as a whole.
 */
function knownSince(
  userId: string,
  record: CryptoRecord,
  { userId: authorId, events }: DeviceRoster,
): number {
  const identities = Object.values(ownEntry(record.contactIdentityCheckpoints, authorId) ?? {});
  // The shortcut is for contacts only. The account's own roster always goes through the resets
  // below.
  const isFirstContact = identities.length <= 1 && !ownEntry(record.contactPins, authorId);
  if (authorId !== userId && isFirstContact) return 1;
  // The earliest event of the roster that this device has a checkpoint for.
  const first = events.find(({ eventHash }) => identities.some((known) => known.eventHash === eventHash));
  const resets = events.filter(({ action }) => action === 'account_reset');
  // With resets at versions 3 and 8 and a first known event at 5, the result is 3. If no event is
  // known, only what follows the latest reset counts, so 8. Without a suitable reset it is 1.
  // `findLast` and `at` rely on events in ascending order.
  return (first ? resets.findLast(({ version }) => version <= first.version) : resets.at(-1))?.version ?? 1;
}

/** The keys of the author and of this device, after checking that both are members' devices. */
async function requireDevices(
  userId: string,
  record: CryptoRecord,
  { context, envelope, rosters }: DeferredImport,
): Promise<{ authorKeys: string[]; recipient: RecoveryDeviceKey }> {
  const { recoveryDevice } = record;
  const author = rosters.find((roster) => roster.userId === context.senderUserId);
  const own = rosters.find((roster) => roster.userId === userId);
  const deviceId = envelope.recipientDeviceId;
  // The author's device may have any status, since it may have been removed after writing. The
  // receiving device must be active now, in an account that can read.
  const areMembers =
    author?.devices.some(({ id }) => id === context.senderDeviceId) &&
    own?.canRead === true &&
    own.devices.some(({ id, status }) => id === deviceId && status === 'active');
  if (!author || !areMembers || !recoveryDevice) throw new Error('SECURITY_DEFERRED_AUTHOR');
  const { publicKey } = await verifyDeferredRecipientCertificate({ userId, deviceId }, rosters);
  // `requireContext` has compared the envelope's key with the local recovery key, so after this
  // the certificate, the envelope and the private key used for opening belong together.
  if (publicKey !== envelope.recipientPublicKey) throw new Error('SECURITY_DEFERRED_CERTIFICATE');
  return {
    authorKeys: deferredAuthorCredentials(author, context.senderDeviceId, knownSince(userId, record, author)),
    recipient: recoveryDevice,
  };
}

/** Copies are for the time before the device's own admission; after it the device reads the group itself. */
function requireMembershipPeriod(
  { context, envelope, state }: DeferredImport,
  proof: MembershipPolicyProof,
): void {
  // No admission means that the group's state doesn't list the device yet, so there is no upper
  // limit.
  const admission = ownEntry(state.admissionSequences, envelope.recipientDeviceId);
  const isBeforeAdmission =
    admission === undefined || (Number.isSafeInteger(admission) && Number(admission) > context.sequence);
  // Both ends are excluded. With the policy at sequence 3 and the admission at 20, copies of 4 to
  // 19 are accepted.
  if (context.sequence <= proof.sequence || !isBeforeAdmission) {
    throw new Error('SECURITY_DEFERRED_MEMBERSHIP_PERIOD');
  }
}

function requirePayload({ chatId, context, event }: DeferredImport, payload: ApplicationPayload): void {
  // The payload was encrypted by the author, so what it says about itself must be compared with
  // the context checked before.
  const fits =
    payload?.chatId === context.chatId &&
    payload.senderUserId === context.senderUserId &&
    payload.clientEventId === context.clientEventId;
  if (!fits) throw new Error('SECURITY_DEFERRED_PAYLOAD');
  assertApplicationBinding(payload, event);
  const objectIds = attachmentObjectIds(validateAttachments(chatId, payload.attachments));
  const postedIds = event.attachmentObjectIds ?? [];
  // The order of attachments doesn't matter here, unlike in `checkAnnounced` for received
  // messages. The posted IDs are copied before sorting, which leaves the event as it was. Other
  // kinds than 'message' skip this comparison.
  if (payload.kind === 'message' && String(objectIds.sort()) !== String([...postedIds].sort())) {
    throw new Error('SECURITY_DEFERRED_ATTACHMENTS');
  }
}

/** Adds one copy to the local history, as if the device had been in the group then. */
async function importCopy(call: HandoffCall<'deferred_import'>): Promise<StoreResult<'deferred_import'>> {
  const { userId, record, input } = call;
  // These checks stand outside the `try` below, so `skipInvalid` doesn't apply to them: a failure
  // throws and leaves both history and cursor alone.
  const copy = await requireContext(call);
  const { chatId, context, envelope, event } = copy;
  await requireTrusted(record, copy.rosters);
  const proof = await requirePolicy(record, copy);
  const { authorKeys, recipient } = await requireDevices(userId, record, copy);
  requireMembershipPeriod(copy, proof);

  const { groupId, generation, sequence, senderDeviceId, senderUserId } = context;
  const known = ownEntry(record.deferredHistoryCursors, chatId);
  // A cursor at generation 2 refuses a copy from 1, and one from 2 if it names another group.
  // Generation 3 is accepted and starts a new cursor.
  const isOlderGroup =
    known &&
    (known.generation > generation || (known.generation === generation && known.groupId !== groupId));
  if (isOlderGroup) throw new Error('SECURITY_DEFERRED_GENERATION');
  try {
    const payload = await openDeferredEnvelope(context, envelope, recipient.privateKey, authorKeys);
    requirePayload(copy, payload);
    const message = { payload, senderDeviceId, senderUserId, sequence, createdAt: event.createdAt };
    // While the sender is undecided, the message is withheld instead of entering the history.
    const next =
      input.isSenderUndecided === true
        ? withhold(userId, record, chatId, [message])
        : withApplication(userId, record, { chatId, ...message });
    // The caller holds this record, so the new values are copied into it. That happens only after
    // every step succeeded, so an invalid copy leaves no trace in the history.
    Object.assign(record, next);
  } catch (error) {
    // The author has signed it, so an invalid copy stays invalid. Like `receive`, the import must skip it. So does one of a
    // device that an account reset has taken its keys from.
    const isFinal = (error as Error).message !== 'SECURITY_DEFERRED_SIGNATURE' || !authorKeys.length;
    // A signature that fits none of the known keys is thrown even with `skipInvalid`. The cursor
    // then stays where it is, and the copy can be imported later. With no keys at all, or after
    // another error, the copy is skipped and the cursor moves past it.
    if (input.skipInvalid !== true || !isFinal) throw error;
  }
  // A cursor of an earlier generation is dropped along with its acknowledgement, because sequences
  // of another group can't be compared.
  const current = known?.generation === generation ? known : undefined;
  // Importing 9 after 12 leaves the cursor at 12, so copies may arrive out of order or twice.
  const cursor: DeferredHistoryCursor = {
    groupId,
    generation,
    sequence: Math.max(current?.sequence ?? 0, sequence),
    acknowledgedSequence: current?.acknowledgedSequence,
  };
  record.deferredHistoryCursors = { ...record.deferredHistoryCursors, [chatId]: cursor };
  // Applies to a skipped copy too, since the cursor has changed either way.
  if (record.recovery) record.recovery.dirty = true;
  return { sequence };
}

/** The chat's cursor if it belongs to the group in the input. */
function cursorOf({ record, input }: HandoffCall<'deferred_ack_pending'>): DeferredHistoryCursor | undefined {
  const cursor = ownEntry(record.deferredHistoryCursors, String(input.chatId));
  // Both must match, or an acknowledgement meant for an earlier group would count for the present
  // one.
  return cursor?.groupId === input.groupId && cursor?.generation === input.generation ? cursor : undefined;
}

/** Messages from the time before a device joined a group, each encrypted by its author for that device. */
export const deferredHistoryOperations: HandoffFamily = {
  deferred_cursor({ record, input }) {
    const cursor = ownEntry(record.deferredHistoryCursors, String(input.chatId));
    if (!cursor) return { sequence: 0 };
    // Without a generation the caller gets the cursor as it is, and the group ID isn't compared. A
    // later generation than the cursor's starts from 0, and an earlier one is an error.
    const generation = input.generation == null ? cursor.generation : Number(input.generation);
    if (generation > cursor.generation) return { sequence: 0 };
    const isOlderGroup =
      generation < cursor.generation || (input.generation != null && input.groupId !== cursor.groupId);
    if (isOlderGroup) throw new Error('SECURITY_DEFERRED_GENERATION');
    return { sequence: cursor.sequence };
  },

  deferred_import: importCopy,

  deferred_send_read({ record, input }) {
    const send = heldBy(record, String(input.chatId), 'pendingSend');
    // The result has no envelopes if another message is pending, or if none were bound yet.
    return send && send.clientEventId === input.clientEventId ? { envelopes: send.deferredEnvelopes } : {};
  },

  /** A repeated post must contain the same copies. */
  deferred_send_bind({ record, input }) {
    const send = heldBy(record, String(input.chatId), 'pendingSend');
    const isSame = send?.clientEventId === input.clientEventId && send?.bytes === input.bytes;
    // `send` is tested separately because two missing values would also compare as equal.
    if (!send || !isSame || !Array.isArray(input.envelopes)) throw new Error('SECURITY_DEFERRED_PENDING');
    // The first copies bound win. A repeated call gets those back, whatever envelopes it brings,
    // and must post them instead of its own.
    send.deferredEnvelopes ??= input.envelopes as DeferredEnvelope[];
    return { envelopes: send.deferredEnvelopes };
  },

  deferred_ack_pending(call) {
    const cursor = cursorOf(call);
    // Imported up to 12 and acknowledged up to 9, the result names 12. Acknowledged up to 12,
    // nothing is pending.
    if (!cursor || cursor.sequence < 1 || (cursor.acknowledgedSequence ?? 0) >= cursor.sequence) {
      return { pending: null };
    }
    const { groupId, generation, sequence } = cursor;
    return { pending: { groupId, generation, sequence } };
  },

  deferred_ack(call) {
    const cursor = cursorOf(call);
    const { sequence } = call.input;
    // Nothing can be acknowledged that wasn't imported, or `deferred_ack_pending` would stay
    // silent about later copies.
    if (!cursor || !isVersion(sequence) || sequence > cursor.sequence) {
      throw new Error('SECURITY_DEFERRED_ACK');
    }
    // A late acknowledgement of 5 after 9 leaves 9. The cursor is the record's own object, so the
    // assignment changes the record.
    cursor.acknowledgedSequence = Math.max(cursor.acknowledgedSequence ?? 0, sequence);
    return { acknowledgedSequence: cursor.acknowledgedSequence };
  },
};
