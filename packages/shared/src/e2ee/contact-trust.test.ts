/*
 * Follows what an account remembers about the identities of its contacts. Test accounts produce
 * rosters, observing one updates a plain record in place and returns its checkpoint, and pins made
 * from such checkpoints are merged into the same record. The view derived from the record then
 * shows whether a contact is unverified, verified or changed. Each test builds its own record, and
 * the order of observations and merges within a test decides the result. The last tests cover
 * published pins and the safety number.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type ContactPin,
  type ContactRecord,
  contactPinSnapshot,
  contactView,
  mergeContactIdentityCheckpoints,
  mergeContactPins,
  observeContact,
  recordContactApplication,
  safetyNumber,
} from './contact-trust';
import { sha256, TestAccount } from './roster-fixture';
import type { DeviceRoster, RosterCheckpoint } from './roster-trust';

const ownerId = randomUUID();
const observe = (record: ContactRecord, roster: DeviceRoster) => observeContact(record, roster, ownerId);

/**
 * Fingerprint and checkpoint name the same identity, as validatePin demands. The mutation id is
 * random, so two calls with the same checkpoint and revision give pins that conflict.
 */
function pinOf(checkpoint: RosterCheckpoint, revision = 1): ContactPin {
  return {
    version: 1,
    fingerprint: checkpoint.identityFingerprint,
    revision,
    mutationId: randomUUID(),
    verifiedAt: '2026-01-02T03:04:05.678Z',
    checkpoint,
  };
}

test('the first identity seen is trusted, and its roster may only grow', async () => {
  const account = new TestAccount();
  const first = account.add();
  // Kept from before the second device is added, to be shown again later as an outdated roster.
  const old = account.roster;
  const record: ContactRecord = {};
  const trusted = await observe(record, old);
  expect(await observe(record, old)).toEqual(trusted);
  expect(contactView(record, account.userId)).toEqual({
    targetUserId: account.userId,
    status: 'unverified',
    currentFingerprint: trusted.identityFingerprint,
    previousFingerprint: null,
    revision: 0,
    verifiedAt: null,
  });

  // Shares the first event and the first device's key with the account, then adds a device of its
  // own. Both rosters end up at the same version and genesis with different last events, which
  // makes a fork and not a rollback.
  const fork = new TestAccount(account.userId);
  fork.events.push(account.events[0]!);
  fork.devices.push({ ...account.devices[0]! });
  fork.keys.set(first, account.keyOf(first));
  account.add(first);
  fork.add(first);
  await observe(record, account.roster);
  await expect(observe(record, old)).rejects.toThrow('SECURITY_ROSTER_ROLLBACK');
  await expect(observe(record, fork.roster)).rejects.toThrow('SECURITY_ROSTER_FORK');
  // Both refusals happen before the record is touched, so no security event is left behind.
  expect(record.contactSecurityEvents).toBeUndefined();
});

test('an account reset waits as a candidate until a pin accepts it', async () => {
  const account = new TestAccount();
  account.add();
  const record: ContactRecord = {};
  const before = await observe(record, account.roster);
  account.reset();
  const after = await observe(record, account.roster);
  // The second look finds the identity already waiting as a candidate, so it adds no further
  // event; the array match below requires exactly one.
  await observe(record, account.roster);
  expect(record.trustedRosters).toEqual({ [account.userId]: before });
  expect(record.contactSecurityEvents).toMatchObject([
    { previousFingerprint: before.identityFingerprint, currentFingerprint: after.identityFingerprint },
  ]);
  expect(contactView(record, account.userId)).toMatchObject({
    status: 'changed',
    currentFingerprint: after.identityFingerprint,
    previousFingerprint: before.identityFingerprint,
  });

  // The pin's fingerprint equals the candidate's, so the candidate becomes the trusted roster and
  // leaves the list of candidates.
  mergeContactPins(record, { [account.userId]: pinOf(after, 2) }, ownerId);
  expect(record.trustedRosters).toEqual({ [account.userId]: after });
  expect(record.identityCandidates).toEqual({});
  expect(contactView(record, account.userId)).toMatchObject({ status: 'verified', revision: 2 });
});

test('an account reset that nobody has accepted is over when another device has accepted the next one', async () => {
  const account = new TestAccount();
  account.add();
  const record: ContactRecord = {};
  await observe(record, account.roster);
  account.reset();
  await observe(record, account.roster);
  account.reset();
  // An empty record gives the checkpoint of the second reset without letting the tested record see
  // it first.
  const last = await observe({}, account.roster);
  // The waiting candidate is from the first reset and doesn't match this pin, so the merge alone
  // leaves it in place.
  mergeContactPins(record, { [account.userId]: pinOf(last) }, ownerId);
  // The candidate's event is part of this roster's chain, so it counts as past and is dropped.
  expect(await observe(record, account.roster)).toEqual(last);
  expect(contactView(record, account.userId).status).toBe('verified');
});

test('another genesis is refused for an unpinned contact and shown for a pinned one', async () => {
  const account = new TestAccount();
  account.add();
  // Same user id, but a chain with a genesis of its own, which no account reset connects to the
  // trusted one.
  const replaced = new TestAccount(account.userId);
  replaced.add();
  const record: ContactRecord = {};
  const trusted = await observe(record, account.roster);
  await expect(observe(record, replaced.roster)).rejects.toThrow('SECURITY_IDENTITY_CHANGED_OR_ROLLBACK');

  mergeContactPins(record, { [account.userId]: pinOf(trusted) }, ownerId);
  await observe(record, replaced.roster);
  // Returning to the pinned identity doesn't settle the matter: the replaced one isn't in this
  // chain, so the original becomes the candidate and the status stays changed. No second event is
  // added.
  await observe(record, account.roster);
  expect(contactView(record, account.userId).status).toBe('changed');
  expect(record.contactSecurityEvents).toMatchObject([{ previousFingerprint: trusted.identityFingerprint }]);
});

test('the own identity never changes here', async () => {
  const account = new TestAccount(ownerId);
  account.add();
  const record: ContactRecord = {};
  await observe(record, account.roster);
  account.reset();
  // The reset continues the trusted chain and would make a candidate for a contact, but the
  // owner's id is refused regardless.
  await expect(observe(record, account.roster)).rejects.toThrow('SECURITY_IDENTITY_CHANGED_OR_ROLLBACK');
});

test('pins of one revision must agree, older ones change nothing', () => {
  const userId = randomUUID();
  const checkpoint: RosterCheckpoint = {
    version: 3,
    eventHash: 'a'.repeat(64),
    identityFingerprint: 'b'.repeat(64),
    genesisHash: 'c'.repeat(64),
  };
  const pin = pinOf(checkpoint, 2);
  const record: ContactRecord = {};
  const merge = (pins: Record<string, ContactPin>) => () => mergeContactPins(record, pins, ownerId);
  merge({ [userId]: pin })();
  // A clone shows that equal revisions are compared by their text and not by reference.
  merge({ [userId]: structuredClone(pin) })();
  // Its mutation id differs from the stored pin's, yet only equal revisions can conflict; 1 is
  // below 2, so it is skipped.
  merge({ [userId]: pinOf(checkpoint, 1) })();
  expect(record.contactPins).toEqual({ [userId]: pin });

  expect(merge({ [userId]: { ...pin, verifiedAt: '2027-01-01' } })).toThrow('SECURITY_CONTACT_CONFLICT');
  expect(merge({ [userId.toUpperCase()]: pin })).toThrow('SECURITY_CONTACT_ACCOUNT');
  expect(merge({ [ownerId]: pin })).toThrow('SECURITY_CONTACT_OWNER');
  // JSON.parse creates an own property of this name, which an object literal would treat as the
  // prototype, so the merge really meets it as a user id.
  expect(merge(JSON.parse('{"__proto__":{}}'))).toThrow('SECURITY_CONTACT_ACCOUNT');
  // These pins keep revision 2 and mostly differ from the stored one, but validation comes before
  // the conflict check and decides the error. The fingerprint of d's is well formed and fails only
  // because the checkpoint names another.
  for (const fault of [
    { revision: 0 },
    { mutationId: 'x' },
    { verifiedAt: 'soon' },
    { fingerprint: 'd'.repeat(64) },
    { checkpoint: null as never },
  ]) {
    expect(merge({ [userId]: { ...pin, ...fault } })).toThrow('SECURITY_CONTACT_PIN');
  }
  const identity = (change: Partial<RosterCheckpoint>) => () =>
    mergeContactIdentityCheckpoints(record, {
      [userId]: { [checkpoint.identityFingerprint]: { ...checkpoint, ...change } },
    });
  expect(identity({ version: 0 })).toThrow('SECURITY_CONTACT_CHECKPOINT');
});

test("pins are taken over from the owner's own group alone", () => {
  const checkpoint: RosterCheckpoint = {
    version: 1,
    eventHash: 'a'.repeat(64),
    identityFingerprint: 'b'.repeat(64),
    genesisHash: 'a'.repeat(64),
  };
  const pin = pinOf(checkpoint);
  // Exactly the largest number accepted; the one pin added below makes 10,001. A pin holds no user
  // id, so all entries can share it.
  const pins = Object.fromEntries(Array.from({ length: 10_000 }, () => [randomUUID(), pin]));
  const payload = {
    kind: 'contact-trust',
    contentVersion: 1,
    userId: ownerId,
    selfGroupId: 'group',
    epoch: 4,
    pins,
  };
  const record: ContactRecord = {};
  const receive = (chatId: string, change: object = {}) =>
    recordContactApplication(record, ownerId, chatId, { ...payload, ...change });

  expect(() => receive(`self:${randomUUID()}`)).toThrow('SECURITY_CONTACT_OWNER');
  expect(() => receive(`self:${ownerId}`, { pins: { ...pins, [randomUUID()]: pin } })).toThrow(
    'SECURITY_CONTACT_OWNER',
  );
  receive(`self:${ownerId}`, { kind: 'draft' });
  // Refused and unrelated messages alike leave the record empty, because the checks run before the
  // merge.
  expect(record).toEqual({});

  receive(`self:${ownerId}`);
  expect(Object.keys(record.contactPins!)).toHaveLength(10_000);
  // The snapshot sorts by user id, so the order in which the pins arrive must not matter.
  const reversed = Object.fromEntries(Object.entries(pins).reverse());
  expect(record.contactPublished).toEqual({ groupId: 'group', epoch: 4, pins: contactPinSnapshot(reversed) });

  const userId = Object.keys(pins)[0]!;
  // Fixes the exact text, since snapshots are compared as strings. The genesis hash isn't part of
  // it.
  expect(contactPinSnapshot({ [userId]: pin })).toBe(
    `[["${userId}","${'b'.repeat(64)}",1,"2026-01-02T03:04:05.678Z",1,"${pin.mutationId}","${'b'.repeat(64)}",1,"${'a'.repeat(64)}"]]`,
  );
});

test('both sides see one safety number', async () => {
  const [low, high] = ['1', 'e'].map((digit) => `${digit.repeat(8)}-1111-4111-8111-111111111111`);
  const [a, b] = ['a'.repeat(64), 'b'.repeat(64)];
  // Each fingerprint stays with its user when the sides are swapped; the smaller user id comes
  // first in the payload.
  const seen = await safetyNumber(high!, a!, low!, b!);
  expect(seen).toEqual(await safetyNumber(low!, b!, high!, a!));
  const payload = `["nadri.account-verification",1,["${low}","${b}"],["${high}","${a}"]]`;
  expect(seen.payload).toBe(payload);
  // The 64 hex digits of a SHA-256 digest make 16 groups of four.
  expect(seen.number).toMatch(/^([0-9A-F]{4} ){15}[0-9A-F]{4}$/);
  expect(seen.number.replaceAll(' ', '').toLowerCase()).toBe(sha256(payload));
  await expect(safetyNumber(low!, a!, low!, b!)).rejects.toThrow('SECURITY_SAFETY_BINDING');
  await expect(safetyNumber(low!, a!.toUpperCase(), high!, b!)).rejects.toThrow('SECURITY_SAFETY_BINDING');
});
