/*
 * Feeds altered copies of rosters, pins, backups, certificates, invitations and envelopes to the
 * functions that read them. Each test builds a value, runs through its `variants` and hands each
 * one to `accept`, which tells an orderly refusal from a crash. A variant that is taken without an
 * error passes too, so these tests say nothing about which values are valid. The tests share one
 * account with one device, whose roster and keys they build on.
 */
import { randomBytes, randomUUID } from 'node:crypto';
import { afterEach, expect, test } from 'vitest';
import { openChunkedRecovery, sealChunkedRecovery } from './chunked-recovery';
import { type ContactPin, observeContact, recordContactApplication } from './contact-trust';
import {
  createDeferredEnvelopes,
  deferredAuthorCredentials,
  openDeferredEnvelope,
  verifyDeferredRecipientCertificate,
} from './deferred-history';
import { createEmergencyCodes, openEmergencyCode } from './emergency-codes';
import { mergeMemberCheckpoint } from './group-member-checkpoint';
import { verifyMembershipPolicy } from './group-membership-policy';
import { variants } from './odd-values-fixture';
import {
  generateRecovery,
  openRecovery,
  recoveryDeviceKey,
  sealRecovery,
  verifyRecoverySnapshot,
} from './recovery-crypto';
import { parseRecoveryInvitation, verifyQrRequest } from './recovery-qr';
import { signText, TestAccount } from './roster-fixture';
import { verifyRoster } from './roster-trust';

// Thousands of signatures and decryptions, perhaps on a busy machine.
const account = new TestAccount();
const deviceId = account.add();
account.rotate(deviceId);
const userId = account.userId;
const digest = 'a'.repeat(64);

/**
 * A refusal has one of our codes, or the platform's message for invalid base64, an invalid key, or a value that is
 * nested too deeply to write.
 */
async function accept(parse: () => unknown): Promise<void> {
  try {
    await parse();
  } catch (error) {
    const { name, message } = error as Error;
    // A code needs at least two parts joined by an underscore, such as SECURITY_QR_TRANSFER. A
    // TypeError from reading a property of undefined has no such message and fails the test.
    if (
      !/^[A-Z]+(?:_[A-Z0-9]+)+$/.test(message) &&
      !(error instanceof DOMException) &&
      name !== 'RangeError'
    ) {
      // The cause keeps the original stack, which leads to the place that crashed.
      throw new Error(`${name}: ${message}`, { cause: error });
    }
  }
}

/**
 * Has no `userId`, so the variants don't touch it; `received` adds the right one afterwards.
 * Spreading also turns a variant that is null or a number into an object with nothing but the id.
 */
const service = { events: account.roster.events, devices: account.roster.devices, version: 2 };
/** Callers add the account id to the service's response. */
const received = (roster: unknown) => ({ ...(roster as typeof service), userId });

// Every object inherits from `Object.prototype`, so a parser that let a variant write to it would
// show up here on a fresh object.
afterEach(() => expect('polluted' in {}).toBe(false));

test('rosters', async () => {
  for (const roster of variants(service)) {
    await accept(() => verifyRoster(received(roster)));
    // Starts from a record without pins, so the roster is observed as that of a new contact.
    await accept(() => observeContact({}, received(roster), randomUUID()));
  }
});

test('contact pins', async () => {
  const checkpoint = { version: 1, eventHash: digest, identityFingerprint: digest, genesisHash: digest };
  const pin: ContactPin = {
    version: 1,
    fingerprint: digest,
    revision: 1,
    mutationId: randomUUID(),
    verifiedAt: '2026-01-01T00:00:00.000Z',
    checkpoint,
  };
  const payload = { kind: 'contact-trust', contentVersion: 1, userId, selfGroupId: 'g', epoch: 1 };
  // The same pins go into the record and into the message, so a changed pin meets a good one for
  // the same contact instead of an empty record.
  const pins = { [randomUUID()]: pin };
  for (const changed of variants({ ...payload, pins })) {
    await accept(() =>
      recordContactApplication({ contactPins: pins }, userId, `self:${userId}`, changed as never),
    );
  }
});

test('backups', async () => {
  const { keys } = await generateRecovery(userId);
  const device = await recoveryDeviceKey();
  const devices = { [deviceId]: device.publicKey };
  // The device's public key is among the recipients, so its private key fits and the unchanged
  // backup gives a correct starting point.
  const backup = await sealRecovery(keys, userId, 1, {}, devices);
  for (const changed of variants(backup) as Iterable<typeof backup>) {
    await accept(() => openRecovery(device.privateKey, deviceId, userId, 1, changed));
  }

  // Holds the chunks by index. `splice` replaces an existing chunk or appends at the end, so new
  // ones have to arrive in order from 0.
  const stored: Uint8Array[] = [];
  const storage = {
    put: async (_: string, { index }: { index: number }, bytes: Uint8Array) =>
      void stored.splice(index, 1, bytes),
    // Despite the `!`, this gives undefined for an index that was never stored, which a changed
    // backup may ask for.
    get: async (_: string, { index }: { index: number }) => stored[index]!,
  };
  const chunked = await sealChunkedRecovery(keys, userId, 1, randomUUID(), {}, devices, storage);
  // Only the description of the backup varies; the stored chunks stay as they were sealed.
  for (const changed of variants(chunked) as Iterable<typeof chunked>) {
    await accept(() => openChunkedRecovery(device.privateKey, deviceId, userId, 1, changed, storage));
  }
});

test('emergency codes', async () => {
  const { code, keys } = await generateRecovery(userId);
  const { set, codes } = await createEmergencyCodes(code, userId, keys);
  // Varies just the first two slots, and tries the first code on each result.
  for (const changed of variants({ ...set, slots: set.slots.slice(0, 2) }) as Iterable<typeof set>) {
    await accept(() => openEmergencyCode(codes[0]!, userId, changed));
  }
});

test('backup certificates', async () => {
  const { keys } = await generateRecovery(userId);
  // `AAAA` is well-formed base64 for three bytes, so decoding these fields doesn't fail by itself.
  const snapshot = {
    formatVersion: 2,
    version: 1,
    recipientRosterVersion: 1,
    verifier: keys.verifier,
    encryptionPublicKey: keys.encryptionPublicKey,
    salt: keys.salt,
    identityFingerprint: digest,
    rootCertificate: 'AAAA',
    ciphertext: 'AAAA',
    digest,
    authorizerDeviceId: deviceId,
    snapshotSignature: 'AAAA',
  };
  for (const changed of variants(snapshot)) {
    await accept(() => verifyRecoverySnapshot(userId, changed as never, account.roster));
  }
});

test('invitations, requests and groups', async () => {
  // Reckoned from the current time, so the unchanged invitation has not expired while the test
  // runs.
  const inFiveMinutes = new Date(Date.now() + 300_000).toISOString();
  const invitation = {
    format: 'nadri-device-qr-v1',
    id: randomUUID(),
    userId,
    secret: randomBytes(32).toString('base64'),
    authorizerDeviceId: deviceId,
    authorizerPublicKey: account.keyOf(deviceId).publicKey,
    checkpoint: { version: 1, eventHash: digest, identityFingerprint: digest },
    expiresAt: inFiveMinutes,
  };
  for (const changed of variants(invitation)) {
    await accept(() => parseRecoveryInvitation(changed, userId));
    // The text form takes another path and can differ from the object, as JSON drops undefined and
    // turns NaN into null. Writing it inside the callback lets `accept` tolerate the RangeError of
    // a value that is nested too deeply.
    await accept(() => parseRecoveryInvitation(JSON.stringify(changed), userId));
  }
  const request = {
    id: randomUUID(),
    deviceId,
    publicKey: 'x',
    ephemeralPublicKey: 'x',
    expiresAt: inFiveMinutes,
    nonce: 'AAAA',
  };
  // The invitation stays correct here, so only the request can be the reason for a refusal.
  for (const changed of variants(request)) {
    await accept(() => verifyQrRequest(invitation as never, changed as never, userId));
  }

  const proof = {
    policy: 'ready_devices_v1',
    chatId: 'c',
    groupId: 'g',
    generation: 1,
    epoch: 0,
    sequence: 0,
    userId,
    deviceId,
    credentialPublicKey: account.keyOf(deviceId).publicKey,
    rosterVersions: { [userId]: 2 },
    signature: 'AAAA',
  };
  for (const membershipPolicyProof of variants(proof)) {
    // Repeats the group, generation, epoch and sequence of the unchanged proof, so a variant of
    // one of these contradicts the state.
    const state = { groupId: 'g', generation: 1, epoch: 0, sequence: 0, membershipPolicyProof };
    await accept(() => verifyMembershipPolicy('c', state as never, [account.roster]));
  }
  // 43 characters and one `=` are the base64 of 32 bytes.
  const member = { userId, publicKey: `${'A'.repeat(43)}=`, identityFingerprint: digest };
  const checkpoint = { sequence: 1, members: { [deviceId]: member } };
  for (const changed of variants(checkpoint)) {
    // Merges into the unchanged checkpoint, so a variant can conflict with a member who is already
    // known.
    await accept(() => mergeMemberCheckpoint(checkpoint, changed as never));
  }
});

test('deferred envelopes and their certificates', async () => {
  const key = await recoveryDeviceKey();
  // The signature covers the user, the device and the key together, so it holds for no other
  // combination of them.
  const text = `nadri-recovery-device-key-v1\n${userId}\n${deviceId}\n${key.publicKey}`;
  const deferredHistoryKey = {
    publicKey: key.publicKey,
    signature: signText(account.keyOf(deviceId), text),
  };
  const roster = account.roster;
  // Written into the roster object itself, and the last loop overwrites it with variants. The
  // envelope therefore has to be created before that loop, while the certificate is still good.
  roster.devices[0]!.deferredHistoryKey = deferredHistoryKey;
  const recipient = { userId, deviceId };
  const context = { chatId: 'c' } as never;
  // `signText` takes text, so the bytes are read back as UTF-8 first.
  const sign = async (bytes: Uint8Array) => signText(account.keyOf(deviceId), Buffer.from(bytes).toString());
  const [envelope] = await createDeferredEnvelopes(context, {} as never, [recipient], [roster], sign);
  const authors = deferredAuthorCredentials(roster, deviceId);
  for (const changed of variants(envelope)) {
    await accept(() => openDeferredEnvelope(context, changed as never, key.privateKey, authors));
  }
  // Here the certificate in the roster varies, while the recipient stays the same.
  for (const changed of variants(deferredHistoryKey)) {
    roster.devices[0]!.deferredHistoryKey = changed as never;
    await accept(() => verifyDeferredRecipientCertificate(recipient, [roster]));
  }
});
