/*
 * Decides which identity of a contact the account trusts, and gives the user what is needed to
 * compare or accept one. Each roster passes through an observation, which updates the record and
 * returns the checkpoint with the contact's view. Accepting and verifying observe the roster once
 * more and then require the payload that the user was shown, so a change in between makes them
 * fail. Verifying returns pins, whereas accepting writes to the record at once. Marks are kept in
 * memory, per account, and let a caller notice that nothing has changed since a batch.
 */
import { ownEntry } from '../../values';
import {
  type ContactPin,
  contactView,
  identitiesBeside,
  observeContact,
  safetyNumber,
} from '../contact-trust';
import type { CryptoRecord, OwnBootstrap } from '../crypto-record';
import { type DeviceRoster, readVerifiedRoster, type VerifiedRoster } from '../roster-trust';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { contactFields, without } from './record-copy';
import type { ContactObservation, StoreResult } from './store-operations';

/** By account. */
const marks = new Map<string, { known: readonly unknown[]; mark: string }>();

/** Rosters of the account and of a contact with that identity. */
function safetyNumberOf({ userId, record }: HandoffCall, targetUserId: string, fingerprint: string) {
  const own = ownEntry(record.trustedRosters, userId);
  return safetyNumber(userId, own?.identityFingerprint ?? '', targetUserId, fingerprint);
}

/** Until the first device's own genesis event is confirmed, no other roster is accepted. */
function assertOwnGenesis(userId: string, bootstrap: OwnBootstrap, roster: DeviceRoster): void {
  // A roster without events or without the bound device fails the comparison below and is refused
  // like a foreign one.
  const first = roster.events[0];
  const device = roster.devices.find(({ id }) => id === bootstrap.deviceId);
  const isOwn =
    roster.userId === userId &&
    first?.eventHash === bootstrap.eventHash &&
    first.targetDeviceId === bootstrap.deviceId &&
    device?.credentialPublicKey === bootstrap.publicKey;
  if (!isOwn) throw new Error('SECURITY_OWN_GENESIS_CHANGED');
}

function acceptsUnverified(record: CryptoRecord, userId: string, targetUserId: string, roster: DeviceRoster) {
  const isContact = roster.userId === targetUserId && targetUserId !== userId;
  // A contact with a pin has been verified before, so a new identity needs another comparison.
  return isContact && !ownEntry(record.contactPins, targetUserId);
}

/**
 * A batch passes in a verification that is already running. Callers without one leave it
 * undefined.
 */
async function observe(
  userId: string,
  record: CryptoRecord,
  roster: DeviceRoster,
  verification?: Promise<VerifiedRoster>,
  isCurrent?: boolean,
): Promise<ContactObservation> {
  if (record.ownBootstrap) assertOwnGenesis(userId, record.ownBootstrap, roster);
  const checkpoint = await observeContact(record, roster, userId, verification, isCurrent);
  return { checkpoint, ...contactView(record, roster.userId) };
}

/** Another one as soon as the account knows anything else of its contacts. */
function markOf(userId: string, record: CryptoRecord): string {
  const known = [record.ownBootstrap, ...contactFields(record)];
  const last = marks.get(userId);
  // The parts are compared by reference, not by content. Operations must therefore replace a field
  // they change, as an object changed in place would keep the old mark.
  if (last && known.every((part, index) => part === last.known[index])) return last.mark;
  const mark = crypto.randomUUID();
  marks.set(userId, { known, mark });
  return mark;
}

async function viewOf(call: HandoffCall, targetUserId: string): Promise<StoreResult<'contact_view'>> {
  const { userId, record } = call;
  const view = contactView(record, targetUserId);
  // If all conditions hold, this is the fingerprint itself, which is passed on below. Otherwise
  // the view goes out without a number.
  const isComparable =
    targetUserId !== userId && ownEntry(record.trustedRosters, userId) && view.currentFingerprint;
  if (!isComparable) return view;
  return { ...view, ...(await safetyNumberOf(call, targetUserId, isComparable)) };
}

export const contactOperations: HandoffFamily = {
  contact_observe: ({ userId, record, input }) =>
    observe(userId, record, input.roster as DeviceRoster, undefined, input.isCurrent === true),

  async contact_observe_all({ userId, record, input }) {
    const observed: (ContactObservation | null)[] = [];
    const rosters = input.rosters as DeviceRoster[];
    // The cryptography of a large channel runs side by side.
    const verifications = rosters.map((roster) => readVerifiedRoster(roster));
    // Waits for all without throwing. A failed verification is thrown only when its own roster is
    // observed below, where it costs just that entry.
    await Promise.allSettled(verifications);
    for (const [index, roster] of rosters.entries()) {
      // Each roster works on a shallow copy that is taken over only on success, so a refused one
      // leaves the record's fields as they were. The loop is sequential because each roster must
      // see what the earlier ones have changed.
      const next = { ...record };
      try {
        observed.push(await observe(userId, next, roster, verifications[index]));
        Object.assign(record, next);
      } catch {
        observed.push(null);
      }
    }
    return { observed, mark: markOf(userId, record) };
  },

  contact_observe_mark: ({ userId, record }) => ({ mark: markOf(userId, record) }),

  contact_view: (call) => viewOf(call, String(call.input.targetUserId)),

  async contact_views(call) {
    const views: StoreResult<'contact_view'>[] = [];
    for (const targetUserId of call.input.targetUserIds as string[])
      views.push(await viewOf(call, String(targetUserId)));
    return { views };
  },

  /** Accepts a changed identity that the user has seen but not verified. */
  async contact_accept_unverified(call) {
    const { userId, record, input } = call;
    const roster = input.roster as DeviceRoster;
    const targetUserId = String(input.targetUserId);
    if (!acceptsUnverified(record, userId, targetUserId, roster)) {
      throw new Error('SECURITY_CONTACT_VERIFICATION_REQUIRED');
    }
    const fresh = await observeContact(record, roster, userId);
    const { payload } = await safetyNumberOf(call, targetUserId, fresh.identityFingerprint);
    // The payload alone is not enough: for an unchanged identity it would match, but without a
    // candidate there is nothing to accept.
    if (payload !== input.payload || !ownEntry(record.identityCandidates, targetUserId)) {
      throw new Error('CONTACT_VERIFICATION_STALE');
    }
    // Has to be read before the next lines replace the trusted roster and remove the candidate.
    const refused = identitiesBeside(record, roster);
    if (refused) record.refusedIdentities = { ...record.refusedIdentities, [targetUserId]: refused };
    record.trustedRosters = { ...record.trustedRosters, [targetUserId]: fresh };
    record.identityCandidates = without(record.identityCandidates, targetUserId);
    return { accepted: true, verified: false };
  },

  /** The pins to publish. They are added to the record when the published message arrives, as on every other device. */
  async contact_payload(call) {
    const { userId, record, input } = call;
    const roster = input.roster as DeviceRoster;
    const targetUserId = String(input.targetUserId);
    if (roster.userId !== targetUserId || targetUserId === userId) {
      throw new Error('SECURITY_CONTACT_ACCOUNT');
    }
    const checkpoint = await observeContact(record, roster, userId);
    const { revision } = contactView(record, targetUserId);
    const { payload } = await safetyNumberOf(call, targetUserId, checkpoint.identityFingerprint);
    // The revision catches a pin that has arrived since the user looked, even if the identity and
    // so the payload are still the same.
    if (revision !== input.revision || payload !== input.payload) {
      throw new Error('CONTACT_VERIFICATION_STALE');
    }
    const refused = identitiesBeside(record, roster);
    // The new pin follows the one that was seen: a contact at revision 0 gets 1, the next
    // comparison makes it 2.
    const pin: ContactPin = {
      fingerprint: checkpoint.identityFingerprint,
      version: 1,
      verifiedAt: new Date().toISOString(),
      revision: revision + 1,
      mutationId: crypto.randomUUID(),
      checkpoint,
      ...(refused && { refused }),
    };
    return { pins: { ...record.contactPins, [targetUserId]: pin } };
  },

  contact_pins: ({ record }) => ({
    pins: record.contactPins ?? {},
    published: record.contactPublished ?? null,
  }),
};
