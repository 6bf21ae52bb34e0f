/*
 * Runs recovery against a started service over HTTP: encrypted backups, emergency codes, restoring
 * an account with the recovery key, rebuilding groups and resetting the account. The service is
 * shared by the tests, while the account, its first device and the recovery keys are made anew
 * before each one. prepareBackup seals and signs a package, uploadChunks sends its archive, and
 * backUp does both and then stores the record that makes it the current backup. prepareRestore
 * signs the roster changes that a restore needs. Several tests drop an answer and send the same
 * request again, since a client that lost the answer can't know whether the change was made.
 */
import { randomUUID } from 'node:crypto';
import { type ChunkedRecoveryPackage, sealChunkedRecovery } from '@nadri/shared/e2ee/chunked-recovery';
import { type RecoveryChallenge, recoveryProofText } from '@nadri/shared/e2ee/device-trust-texts';
import { createEmergencyCodes } from '@nadri/shared/e2ee/emergency-codes';
import { encodeJson, sha, unb64 } from '@nadri/shared/e2ee/encoding';
import {
  generateRecovery,
  recoveryRootText,
  recoverySign,
  recoverySnapshotText,
  verifyRecoverySnapshot,
} from '@nadri/shared/e2ee/recovery-crypto';
import { signText } from '@nadri/shared/e2ee/roster-fixture';
import {
  recoveryBindingText,
  rosterEventHash,
  rosterEventText,
  verifyRoster,
} from '@nadri/shared/e2ee/roster-trust';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import type { LocalService } from '../index';
import { startTestService, TestClient } from '../testing/client';
import { CryptoDevice, GroupDevice, opaque, protectDirectChat } from '../testing/crypto-device';

type Recovery = Awaited<ReturnType<typeof generateRecovery>>;

let service: LocalService;
let device: CryptoDevice;
/**
 * The helpers read this variable instead of taking the keys as a parameter, so a test that gives
 * the account new recovery keys must assign it before the next backup.
 */
let recovery: Recovery;

beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.close());
// A new account for each test lets backup versions start from 0 and roster versions from 1, which
// the expected numbers below rely on.
beforeEach(async () => {
  device = await CryptoDevice.first(await TestClient.register(service.origin));
  recovery = await generateRecovery(device.client.id);
});

/** A real backup of some history, with its chunks still to be uploaded. */
async function prepareBackup(author: CryptoDevice, baseVersion: number, content: unknown) {
  const userId = author.client.id;
  const roster = await author.roster();
  const { keys } = recovery;
  const { identityFingerprint } = await verifyRoster(roster);
  const mutationId = randomUUID();
  // Chunks are kept in the order in which sealing hands them over, because uploadChunks uses the
  // position in this array as the chunk's index.
  const chunks: string[] = [];
  const sealed = await sealChunkedRecovery(
    keys,
    userId,
    baseVersion + 1,
    mutationId,
    content,
    {},
    {
      put: async (_id, _descriptor, bytes) => {
        chunks.push(Buffer.from(bytes).toString('base64'));
      },
    },
  );
  const ciphertext = encodeJson(sealed);
  // The digest covers the decoded bytes, not their base64 text.
  const digest = await sha(unb64(ciphertext));
  // The first backup also binds the recovery key, and that adds an event to the roster. The
  // snapshot must therefore name the version that will exist afterwards: with the roster at 1, the
  // first backup names 2. Later backups add no event and name the present version.
  const recipientRosterVersion = roster.version + (baseVersion === 0 ? 1 : 0);
  const publicKeys = {
    verifier: keys.verifier,
    encryptionPublicKey: keys.encryptionPublicKey,
    salt: keys.salt,
    identityFingerprint,
  };
  // The device signs the version, the roster version, its own id and the digest together, so none
  // of them can be changed in the record without spoiling snapshotSignature.
  const text = recoverySnapshotText(userId, baseVersion + 1, recipientRosterVersion, author.id, digest, 3);
  const binding = recoveryBindingText({
    recoveryVerifier: keys.verifier,
    recoveryEncryptionPublicKey: keys.encryptionPublicKey,
    recoverySalt: keys.salt,
  });
  // Two keys vouch for the record: the recovery key signs the public keys in rootCertificate, and
  // the device signs the snapshot. With baseVersion 0 the device signs the binding, too; otherwise
  // the spread of false adds no field.
  const record = {
    formatVersion: 3,
    baseVersion,
    recipientRosterVersion,
    mutationId,
    ...publicKeys,
    rootCertificate: await recoverySign(keys, recoveryRootText(userId, publicKeys)),
    digest,
    ciphertext,
    authorizerDeviceId: author.id,
    snapshotSignature: signText(author.key, text),
    ...(baseVersion === 0 && {
      bindSignature: (await author.sign('recovery_bind', author.id, binding)).signature,
    }),
  };
  return { record, sealed, chunks };
}

/**
 * Opens the archive and then sends the chunks, comparing each answer with the manifest's entry for
 * that index. The returned body is the answer to the opening, from before this call sent its
 * chunks, so on a repeat it shows what was stored earlier.
 */
async function uploadChunks(
  author: CryptoDevice,
  {
    record,
    sealed,
    chunks,
  }: { record: { ciphertext: string; digest: string }; sealed: ChunkedRecoveryPackage; chunks: string[] },
) {
  const { ciphertext, digest } = record;
  const opened = await author.post('/crypto/archives', { purpose: 'recovery', ciphertext, digest });
  expect(opened.body).toMatchObject({ archiveId: sealed.manifest.archiveId, digest });
  for (const [index, chunk] of chunks.entries()) {
    const path = `/crypto/archives/${sealed.manifest.archiveId}/chunks/${index}`;
    expect((await author.put(path, { ciphertext: chunk })).body).toEqual(sealed.manifest.chunks[index]);
  }
  return opened.body;
}

/**
 * The chunks go first, because the service refuses a record whose archive is not complete. The
 * answer's body is the assertion's message, so that a refusal shows its reason.
 */
async function backUp(author: CryptoDevice, baseVersion: number, content: unknown = { text: 'История' }) {
  const prepared = await prepareBackup(author, baseVersion, content);
  await uploadChunks(author, prepared);
  const answer = await author.put('/crypto/recovery', prepared.record);
  expect(answer.status, JSON.stringify(answer.body)).toBe(200);
  return { ...prepared, answer };
}

describe('backups', () => {
  it('begin with the binding of the recovery key and hold only what has arrived whole', async () => {
    expect((await device.client.get('/crypto/recovery')).status).toBe(404);
    // The letter takes two bytes in UTF-8, so the text has 400,000 bytes. More than one chunk is
    // needed because the test later sends chunk 1 in the place of chunk 0.
    const prepared = await prepareBackup(device, 0, { text: 'ё'.repeat(200_000) });
    expect(prepared.chunks.length).toBeGreaterThan(1);
    // The record itself is valid and is accepted further down; here it fails because nothing of
    // its archive has been uploaded.
    expect((await device.put('/crypto/recovery', prepared.record)).status).toBe(400);
    const path = `/crypto/archives/${prepared.sealed.manifest.archiveId}/chunks/0`;
    // A chunk has nowhere to go until its archive has been opened.
    expect((await device.put(path, { ciphertext: prepared.chunks[0] })).status).toBe(404);
    await uploadChunks(device, prepared);
    // The slot is already filled, and a chunk that doesn't match the manifest's entry for index 0
    // is still refused.
    expect((await device.put(path, { ciphertext: prepared.chunks[1] })).status).toBe(400);
    // An interrupted upload may start over: opening the same archive again lists the chunks that
    // are already there.
    expect((await uploadChunks(device, prepared)).chunks).toEqual(prepared.sealed.manifest.chunks);

    // The client sees an error although the backup may have been stored. The repeat still names
    // baseVersion 0 and must be answered with version 1, neither as a conflict nor as a second
    // backup.
    service.faults?.add({ method: 'PUT', path: '/crypto/recovery$', dropAnswer: true });
    await expect(device.put('/crypto/recovery', prepared.record)).rejects.toThrow();
    const { mutationId, digest } = prepared.record;
    expect((await device.put('/crypto/recovery', prepared.record)).body).toEqual({
      mutationId,
      digest,
      version: 1,
    });
    const roster = await device.roster();
    // Event 1 added the device and event 2 bound the recovery key. A repeat that bound the key
    // again would give 3.
    expect(roster.version).toBe(2);
    const { body: snapshot } = await device.client.get('/crypto/recovery');
    await verifyRecoverySnapshot(device.client.id, snapshot, roster);
    expect((await device.client.get(path)).body.ciphertext).toBe(prepared.chunks[0]);
    // Another account gets the same answer as for a chunk that doesn't exist.
    const other = await TestClient.register(service.origin);
    expect((await other.get(path)).status).toBe(404);
  });

  it('let only the holder of the newest one go on', async () => {
    await backUp(device, 0);
    // Both this backup and the next one build on version 1. Whichever is stored second has lost
    // its base.
    const late = await prepareBackup(device, 1, { text: 'Позже' });
    await backUp(device, 1);
    // With its chunks in place the late backup can't fail as incomplete, so the 409 comes from its
    // outdated base.
    await uploadChunks(device, late);
    expect((await device.put('/crypto/recovery', late.record)).status).toBe(409);
    // The base is current and the archive complete, which leaves the replaced signature as the
    // reason for the 400.
    const forged = await prepareBackup(device, 2, {});
    await uploadChunks(device, forged);
    const snapshotSignature = opaque(64);
    expect((await device.put('/crypto/recovery', { ...forged.record, snapshotSignature })).status).toBe(400);
    // Neither refused attempt has moved the version.
    expect((await device.client.get('/crypto/recovery')).body.version).toBe(2);
  });
});

describe('emergency codes', () => {
  it('are replaced only by who knows the present ones', async () => {
    const { code, keys } = recovery;
    // Two sets for the same account and the same recovery code, told apart by their ids.
    const [first, second] = await Promise.all(
      [1, 2].map(async () => (await createEmergencyCodes(code, device.client.id, keys)).set),
    );
    const path = '/crypto/recovery/emergency-set';
    expect((await device.client.get(path)).body).toEqual({ set: null });
    expect((await device.put(path, { set: first })).body).toEqual({ id: first!.id });
    // Sending the stored set again succeeds without previousId, so a client may repeat a request
    // whose answer it lost.
    expect((await device.put(path, { set: first })).status).toBe(200);
    expect(await device.put(path, { set: second })).toMatchObject({
      status: 409,
      body: { message: 'Emergency set changed' },
    });
    // The same set that was just refused is accepted once the request names the id of the set it
    // replaces.
    expect((await device.put(path, { set: second, previousId: first!.id })).status).toBe(200);
    expect((await device.client.get(path)).body).toEqual({ set: second });
  });
});

/** The signed request that takes the account over with the recovery code. */
async function prepareRestore(fresh: CryptoDevice) {
  // The roster is read before the challenge is requested, and the events are signed for that
  // roster. If it changes before the request is sent, the signatures no longer fit and the
  // preparation must be done again.
  const { client } = fresh;
  const { keys } = recovery;
  const roster = await fresh.roster();
  const identity = { deviceId: fresh.id, publicKey: fresh.key.publicKey };
  const { body: challenge } = await client.post('/crypto/recovery/challenge', identity);
  const text = recoveryProofText(challenge as RecoveryChallenge);
  // The service sorts the active devices by id and matches signatures to them by position, so the
  // events must be signed in that same order.
  const active = roster.devices
    .filter(({ status }) => status === 'active')
    .sort((one, other) => (one.id < other.id ? -1 : 1));
  // The old devices are revoked first and the new one is added last. Two active devices make three
  // changes.
  const changes = [
    ...active.map(({ id, credentialPublicKey }) => ['revoke', id, credentialPublicKey] as const),
    ['add', fresh.id, fresh.key.publicKey] as const,
  ];
  const rosterEvents: { signature: string }[] = [];
  // The events form a chain: each text holds the hash of the event before it, and that hash covers
  // the signature, too. They must therefore be signed one after another. With the roster at
  // version 3 and two active devices, the revocations become events 4 and 5 and the addition event
  // 6.
  let previousHash = roster.events.at(-1)!.eventHash;
  for (const [index, [action, id, key]] of changes.entries()) {
    const event = rosterEventText(client.id, roster.version + 1 + index, action, id, key, previousHash);
    const signature = await recoverySign(keys, event);
    // Just the signature is sent, as the service can build the event's text itself.
    rosterEvents.push({ signature });
    previousHash = await rosterEventHash(event, signature);
  }
  // The recovery key and the new device's key sign the same challenge text: one shows the right to
  // the account, the other that the device holds its private key.
  return {
    challengeId: challenge.id as string,
    proof: await recoverySign(keys, text),
    deviceProof: signText(fresh.key, text),
    rosterEvents,
  };
}

describe('restoring with the recovery code', () => {
  it('makes the new device the only one, once, and rebuilds groups that nobody can serve', async () => {
    const partner = await CryptoDevice.first(await TestClient.register(service.origin));
    const { chatId, own } = await protectDirectChat(device, partner);
    await device.post('/crypto/self/state', { groupId: randomUUID() });
    // A second active device makes the restore revoke more than one.
    await device.admitSibling();
    await backUp(device, 0);
    // A second session of the same account, to see that the restore ends it.
    const elsewhere = new TestClient(service.origin, device.client.email);
    await elsewhere.login();

    const again = { deviceId: device.id, publicKey: device.key.publicKey };
    // A device that the roster already knows can't be the one that takes over.
    expect((await device.client.post('/crypto/recovery/challenge', again)).status).toBe(409);
    // The new device has its own id and key but uses the same HTTP client, so the restore runs in
    // a session that must outlive it.
    const fresh = new CryptoDevice(device.client);
    const body = await prepareRestore(fresh);
    const path = '/crypto/recovery/restore';
    // A wrong proof doesn't use the challenge up: the same body with the right proof is accepted
    // below.
    expect((await fresh.client.post(path, { ...body, proof: opaque(64) })).status).toBe(400);
    service.faults?.add({ method: 'POST', path: '/restore$', dropAnswer: true });
    await expect(fresh.client.post(path, body)).rejects.toThrow();
    // The challenge is already completed, so the repeat succeeds without revoking or adding
    // anything again.
    expect((await fresh.client.post(path, body)).status).toBe(200);

    const roster = await fresh.roster();
    await verifyRoster(roster);
    expect(roster.devices.filter(({ status }) => status === 'active')).toMatchObject([{ id: fresh.id }]);
    expect((await elsewhere.get('/crypto/devices')).status).toBe(401);
    // The state posted before the restore is gone for the new device.
    expect((await fresh.client.get('/crypto/self/state')).status).toBe(204);
    await fresh.settle(2);
    // The backup survives the restore: the next one builds on version 1 instead of starting from
    // 0.
    expect((await backUp(fresh, 1)).answer.body.version).toBe(2);

    const [chat] = (await fresh.get('/crypto/recovery/chats')).body;
    expect(chat).toMatchObject({ chatId, generation: 1, sequence: 1 });
    // The restore's challenge id serves as the operation id, which ties the rebuild to that
    // restore; a random id is refused with 403 below.
    const rebuild = {
      operationId: body.challengeId,
      groupId: randomUUID(),
      previousGroupId: chat.groupId,
      sequence: chat.sequence,
    };
    const reset = `${own.path}/recovery-reset`;
    // The partner's device is still active and could serve the group, so it must not be replaced
    // yet.
    expect((await fresh.post(reset, rebuild)).status).toBe(409);
    // The partner revokes its own and only device, after which nobody is left to serve the group.
    expect((await partner.revoke(partner)).status).toBe(200);
    expect((await fresh.post(reset, { ...rebuild, operationId: randomUUID() })).status).toBe(403);
    expect((await fresh.post(reset, rebuild)).status).toBe(200);
    expect((await fresh.post(reset, rebuild)).status).toBe(200);
    // The new group counts as generation 2 and starts at epoch 0, with the restored device as its
    // one admitted member.
    expect(await new GroupDevice(fresh, own.path).state()).toMatchObject({
      groupId: rebuild.groupId,
      generation: 2,
      epoch: 0,
      sequence: 1,
      admissionSequences: { [fresh.id]: 1 },
    });
  });

  it('lets a member who waits to be let in again rebuild the group once all others wait for that, too', async () => {
    const partner = await CryptoDevice.first(await TestClient.register(service.origin));
    const { own } = await protectDirectChat(device, partner);
    const { groupId: previousGroupId, sequence } = await own.state();
    // The ids are chosen once, outside the function, so that the call after the dropped answer
    // repeats the same operation.
    const ids = { operationId: randomUUID(), groupId: randomUUID() };
    const rebuild = () => device.post(`${own.path}/recovery-reset`, { ...ids, previousGroupId, sequence });
    expect((await partner.post(`${own.path}/rejoin`)).status).toBe(200);
    // The partner waits, but the caller doesn't yet, and a rebuild is open just to a member that
    // has asked to be let in again.
    expect((await rebuild()).status).toBe(403);
    expect((await device.post(`${own.path}/rejoin`)).status).toBe(200);
    service.faults?.add({ method: 'POST', path: '/recovery-reset$', dropAnswer: true });
    await expect(rebuild()).rejects.toThrow();
    expect((await rebuild()).status).toBe(200);
    expect(await own.state()).toMatchObject({ groupId: ids.groupId, generation: 2 });
  });

  it('does not let such a member end a group in which somebody else is', async () => {
    const partner = await CryptoDevice.first(await TestClient.register(service.origin));
    const { own } = await protectDirectChat(device, partner);
    const { groupId: previousGroupId, sequence } = await own.state();
    // Here the caller waits and the partner doesn't. The caller's right is not in doubt, so the
    // answer is 409 instead of 403.
    await device.post(`${own.path}/rejoin`);
    const ids = { operationId: randomUUID(), groupId: randomUUID() };
    const answer = await device.post(`${own.path}/recovery-reset`, { ...ids, previousGroupId, sequence });
    expect(answer.status).toBe(409);
  });

  it('says that the roster has moved, so that the client starts again', async () => {
    await backUp(device, 0);
    const fresh = new CryptoDevice(device.client);
    const body = await prepareRestore(fresh);
    // The body was signed for one active device and holds two signatures. With the sibling there
    // are two active devices and three signatures would be needed.
    const sibling = await device.admitSibling();
    const restore = () => fresh.client.post('/crypto/recovery/restore', body);
    expect(await restore()).toMatchObject({ status: 409, body: { message: 'ROSTER_CHANGED' } });
    // Revoking the sibling makes the count right again, but the roster has gained two events, so
    // the signed versions and hashes no longer match. The answer must be the same.
    await device.revoke(sibling);
    expect(await restore()).toMatchObject({ status: 409, body: { message: 'ROSTER_CHANGED' } });
  });
});

describe('resetting the account', () => {
  // Starts a reset for a device that isn't in the roster yet. The header announces the protocol
  // feature, and the password has a default so that a test can pass a wrong one.
  const challenge = (fresh: CryptoDevice, operationId: string, password = 'correct horse battery') =>
    fresh.client.post(
      '/crypto/account-reset/challenge',
      { operationId, deviceId: fresh.id, publicKey: fresh.key.publicKey, password },
      { 'X-Nadri-Crypto-Capabilities': 'account-reset-v2' },
    );

  it('takes the password, gives the old identity up and answers repeats with the same receipt', async () => {
    await backUp(device, 0);
    const fresh = new CryptoDevice(device.client);
    const operationId = randomUUID();
    // A wrong password leaves the operation id free for the next call.
    expect((await challenge(fresh, operationId, 'wrong')).status).toBe(403);
    const { body } = await challenge(fresh, operationId);
    // The device signs an event that follows the present roster, and the challenge must name the
    // same version and previous hash, or the signature would belong to another place in the chain.
    const signed = await fresh.sign('account_reset', fresh.id, fresh.key.publicKey);
    expect(body).toEqual({ operationId, rosterVersion: signed.version, previousHash: signed.previousHash });
    const complete = () =>
      fresh.client.post('/crypto/account-reset/complete', {
        operationId,
        confirmHistoryLoss: true,
        signature: signed.signature,
      });
    service.faults?.add({ method: 'POST', path: '/complete$', dropAnswer: true });
    await expect(complete()).rejects.toThrow();
    // The receipt comes from the repeated request, yet it must describe the one event that the
    // reset added.
    const receipt = (await complete()).body;
    const roster = await fresh.roster();
    await verifyRoster(roster);
    expect(receipt).toEqual({
      operationId,
      historyRecovered: false,
      rosterVersion: roster.version,
      deviceId: fresh.id,
      eventHash: roster.events.at(-1)!.eventHash,
    });
    // The old backup goes with the old identity.
    expect((await fresh.client.get('/crypto/recovery')).status).toBe(404);
    expect((await fresh.client.get(`/crypto/account-reset/${operationId}`)).body.status).toBe('completed');
    await fresh.settle(1);
    // The account needs new recovery keys after the reset. The shared variable is replaced because
    // prepareBackup reads it, and versions start again: base 0 gives version 1.
    recovery = await generateRecovery(fresh.client.id);
    expect((await backUp(fresh, 0)).answer.body.version).toBe(1);
  });

  it('lets an overtaken attempt start again', async () => {
    const fresh = new CryptoDevice(device.client);
    const operationId = randomUUID();
    await challenge(fresh, operationId);
    const status = async (id: string) => (await fresh.client.get(`/crypto/account-reset/${id}`)).body.status;
    expect(await status(operationId)).toBe('pending');
    const next = randomUUID();
    // A newer challenge for the account ends the older one.
    await challenge(fresh, next);
    expect(await status(operationId)).toBe('expired');
    // The sibling adds a roster event, so the event that the challenge describes is no longer the
    // next one.
    await device.admitSibling();
    expect(await status(next)).toBe('stale');
    const answer = await fresh.client.post('/crypto/account-reset/complete', {
      operationId: next,
      confirmHistoryLoss: true,
      signature: opaque(64),
    });
    // The signature is made up, but the answer is about the roster: the client should start again,
    // not look for an error in its signing.
    expect(answer).toMatchObject({ status: 409, body: { message: 'ROSTER_CHANGED' } });
  });
});
