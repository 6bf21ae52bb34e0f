/*
 * Drives a freshly built native program through the ways a device gains, restores or gives up an
 * account's history: transfer, QR code, shared backup, recovery codes, account reset and deferred
 * copies for a group. The hook before the tests sets up one trusted device with two messages, a
 * draft and a first backup. The tests then share that device, the account's roster and the backup,
 * and they run in order: the roster grows as devices join, and the backup test replaces the
 * snapshot that the restore tests read. Flows that need a roster or identity of their own use a
 * fresh random user.
 */
import { randomUUID } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  createDeferredEnvelopes,
  deferredEventDigest,
  recoveryDeviceCertificateText,
} from '@nadri/shared/e2ee/deferred-history';
import { b64 } from '@nadri/shared/e2ee/encoding';
import { membershipPolicyText } from '@nadri/shared/e2ee/group-membership-policy';
import { recoverySnapshotText } from '@nadri/shared/e2ee/recovery-crypto';
import { transferOfferText, transferText } from '@nadri/shared/e2ee/transfer-package';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { buildCore } from '../../../packages/e2ee-crypto/build.mjs';
import { AccountRoster, carryArchive, type Fields, StoreDevice } from './testing/store-device';

const userId = randomUUID();
/**
 * The chat that holds the two messages every history check looks for. The reset test uses the same
 * id under another user.
 */
const chatId = randomUUID();
/**
 * Grows with each device that joins, so its version and `current` must be read when they are
 * needed and not kept from an earlier step.
 */
const account = new AccountRoster(userId);

let root: string;
let program: string;
/** The account's first device. */
let trusted: StoreDevice;
/**
 * Set once before the tests. Both ways of restoring start from it: directly, or as what the
 * trusted device needs to prepare emergency codes.
 */
let recoveryCode: string;
/** The account's backup as the service keeps it. */
let snapshot: Fields;

/**
 * Each device made here is listed so that the cleanup can close it, even when its test fails
 * halfway.
 */
const opened: StoreDevice[] = [];
async function newDevice(owner: string = userId): Promise<StoreDevice> {
  const device = await StoreDevice.create(root, program, owner);
  opened.push(device);
  return device;
}

/** Makes a backup for the given devices and gives it to the service. */
async function backUp(device: StoreDevice, recipients = [device]): Promise<Fields> {
  // The fingerprint that `recovery_certify` takes below comes from observing the current roster,
  // so this has to run first.
  const { identityFingerprint } = (await device.run('contact_observe', { roster: account.current }))
    .checkpoint;
  // Each recipient makes its own key, and the backup is prepared for exactly the devices in this
  // map. A device left out can't merge the result.
  const deviceKeys: Fields = {};
  for (const recipient of recipients) {
    const { publicKey } = await recipient.repeat('recovery_device_key', { deviceId: recipient.id });
    deviceKeys[recipient.id] = publicKey;
  }
  await device.repeat('recovery_certify', { identityFingerprint });
  // Must be asked before the backup is prepared and acknowledged, because the answer decides both
  // the roster version and whether a bind event follows.
  const isFirst = (await device.run('recovery_status')).version === 0;
  // The first backup adds a `recovery_bind` event to the roster further down, so it has to name
  // the version the roster will have by then. With the roster at 1, a first backup names 2, while
  // a later one names 1.
  const recipientRosterVersion = account.roster.version + (isFirst ? 1 : 0);
  const prepared = await device.repeat('recovery_prepare', { deviceKeys, recipientRosterVersion });
  const { mutationId, digest, baseVersion, formatVersion } = prepared.pending;
  // Versions count up from the one the backup builds on: base 0 gives 1, which the transfer test
  // then sees in `recovery_status`.
  const version = baseVersion + 1;
  // The signed text ties the digest to the user, both versions, the device and the format. The
  // same values must go to the service, or the signature no longer fits.
  const text = recoverySnapshotText(
    userId,
    version,
    recipientRosterVersion,
    device.id,
    digest,
    formatVersion,
  );
  const attested = await device.repeat('recovery_attest', {
    mutationId,
    authorizerDeviceId: device.id,
    snapshotSignature: await device.sign(text),
  });
  // Only the first backup is bound in the roster. This is the event that the extra roster version
  // above allowed for.
  if (isFirst) await account.append('recovery_bind', device, device.id, device.sign, attested.pending);
  // Digest and version go along with the id, so that the acknowledgement names exactly the backup
  // that was attested.
  await device.repeat('recovery_ack', { mutationId, digest, version }, new Error('SECURITY_RECOVERY_ACK'));
  // The pending record only knows its base version, so the new version is added for the callers
  // that pass the snapshot on.
  return { ...attested.pending, version };
}

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'nadri-handoff-'));
  // The program has to exist before the first device is created, as each device is given its path.
  await buildCore(join(root, 'core'));
  program = join(root, 'core/debug/nadri-mls-native');
  trusted = await newDevice();

  await account.add(trusted);
  const { eventHash } = account.roster.events[0]!;
  const { id: deviceId, publicKey } = trusted;
  // The bootstrap has two halves. Between bind and confirm the device already has its first roster
  // event but may not start recovery, which the refusal below checks. The roster is observed
  // before the confirmation.
  await trusted.repeat('bootstrap_bind', { deviceId, publicKey, eventHash });
  await expect(trusted.run('recovery_init')).rejects.toThrow('SECURITY_BOOTSTRAP_PENDING');
  await trusted.repeat('contact_observe', { roster: account.current });
  await trusted.repeat('bootstrap_confirm', { eventHash });

  await trusted.send(chatId, 1, { textSource: 'Привет' });
  await trusted.send(chatId, 2, { textSource: 'Как дела?' });
  // The draft goes into the user's own `self:` chat, with a numbering of its own. Its base
  // revision 3 returns in the draft plan after a restore.
  const draft = { kind: 'draft', chatId, userId, baseRevision: 3, value: { text: 'Черновик' } };
  await trusted.send(`self:${userId}`, 1, draft);

  const initialized = await trusted.run('recovery_init');
  recoveryCode = initialized.code;
  // Asking again before the confirmation must give the same code. A new one would make the code
  // the user has already noted useless.
  expect(await trusted.run('recovery_init')).toEqual({ created: true, code: recoveryCode });
  snapshot = await backUp(trusted);
  await trusted.repeat('recovery_confirm');
});

afterAll(async () => {
  // The devices work inside the temporary folder, so they are closed before it is removed.
  for (const device of opened) device.close();
  await rm(root, { recursive: true, force: true });
});

/** What the new device posts to the service. */
const requestOf = ({ id: deviceId, publicKey }: StoreDevice, pending: Fields) =>
  ({ ...pending, deviceId, publicKey }) as Fields & Parameters<typeof transferText>[1];

test('a new device gets the history by transfer', async () => {
  const device = await newDevice();
  const { pending } = await device.repeat('transfer_create');
  // The pending request is what gets posted to the service, so the private key must not be part of
  // it.
  expect(pending).not.toHaveProperty('privateKey');
  // From the request until the transfer is completed the device refuses to show history, instead
  // of showing an empty one.
  await expect(device.run('get_history', { chatId })).rejects.toThrow(
    'SECURITY_TRANSFER_CONFIRMATION_REQUIRED',
  );

  const request = requestOf(device, pending);
  // Made from the user and the request alone. Approval, sealing and opening all use this same
  // text, so a package can't be opened for a different request.
  const binding = transferText(userId, request);
  const approval = { ...request, binding };
  // Sealing needs a stored approval. The same arguments that fail here succeed after
  // `transfer_approve`.
  await expect(trusted.run('transfer_seal', approval)).rejects.toThrow('SECURITY_TRANSFER_APPROVAL_MISSING');
  await trusted.repeat('transfer_approve', approval);
  await trusted.repeat('transfer_check', approval);
  const { ciphertext } = await trusted.repeat('transfer_seal', approval);
  await account.add(device, trusted);

  // The archive has to be on the new device before `transfer_open` is given the ciphertext that
  // refers to it.
  await carryArchive(trusted, device, ciphertext);
  const { id } = pending;
  await device.repeat('transfer_open', { id, ciphertext, binding });
  // Once the package is open the transfer can only go forward: discarding is refused and
  // completing is what remains.
  await expect(device.run('transfer_discard', { id })).rejects.toThrow('SECURITY_TRANSFER_OPERATION');
  await device.repeat('transfer_complete', { id });
  expect(await device.texts(chatId)).toEqual(['Привет', 'Как дела?']);
  expect(await device.run('recovery_status')).toMatchObject({ confirmed: true, dirty: true, version: 1 });

  // A second window that still completes the old transfer must not take the next request away.
  const next = await device.run('transfer_create');
  await device.run('transfer_complete', { id });
  expect(await device.run('transfer_pending')).toMatchObject(next);

  // With no active ids, the approval from above is no longer kept, so the check that passed
  // earlier now fails.
  await trusted.repeat('transfer_cleanup', { activeIds: [] }, { removed: [] });
  await expect(trusted.run('transfer_check', approval)).rejects.toThrow('APPROVAL_MISSING');
});

test('a new device gets the history by a QR code', async () => {
  const identity = { deviceId: trusted.id, publicKey: trusted.publicKey };
  const { invitation } = await trusted.repeat('qr_invitation_create', {
    roster: account.current,
    ...identity,
  });
  expect(await trusted.run('qr_invitation_read')).toEqual({ invitation });

  const device = await newDevice();
  const { id: deviceId, publicKey } = device;
  // Here the request carries the invitation as JSON text together with the device's own id and
  // key, none of which the plain transfer passes.
  const { pending } = await device.repeat('transfer_create', {
    qrInvitation: JSON.stringify(invitation),
    deviceId,
    publicKey,
  });
  const request = requestOf(device, pending);
  const binding = transferText(userId, request);
  await trusted.repeat('qr_request_check', { request });
  await trusted.repeat('qr_request_approve', { request, binding });
  const { id } = pending;
  // Approval uses the invitation up. It can no longer be read, and the progress names the request
  // that took it.
  expect(await trusted.run('qr_invitation_progress')).toEqual({ requestId: id });
  expect(await trusted.run('qr_invitation_read')).toEqual({ invitation: null });
  // Differs from the approved request only in its id, which shows that an invitation serves one
  // request and no second one.
  const other = { request: { ...request, id: randomUUID() } };
  await expect(trusted.run('qr_request_check', other)).rejects.toThrow('SECURITY_QR_INVITATION_USED');

  const { ciphertext, digest } = await trusted.repeat('transfer_seal', { ...request, binding });
  await account.add(device, trusted);
  // Covers the binding and the digest of the sealed package, so the signature holds for this
  // package and this request only.
  const signature = await trusted.sign(transferOfferText(binding, digest));
  await carryArchive(trusted, device, ciphertext);
  const offer = { id, ciphertext, binding };
  // The package, the archive and the binding are all there, yet opening waits until the signed
  // offer has been verified.
  await expect(device.run('transfer_open', offer)).rejects.toThrow('SECURITY_QR_OFFER_REQUIRED');
  const signed = { id, binding, roster: account.current, payload: ciphertext, signature };
  // The signature is genuine but the new device is named as its authorizer. It must be the trusted
  // device from the invitation.
  const forged = { ...signed, authorizerDeviceId: device.id };
  await expect(device.run('qr_offer_verify', forged)).rejects.toThrow('SECURITY_QR_AUTHORIZER');
  await device.repeat('qr_offer_verify', { ...signed, authorizerDeviceId: trusted.id });
  await device.repeat('transfer_open', offer);
  await device.repeat('transfer_complete', { id });
  expect(await device.run('qr_login_status')).toEqual({ completedTransfer: id, confirmed: true });
  expect(await device.texts(chatId)).toEqual(['Привет', 'Как дела?']);
  await trusted.repeat('qr_invitation_cancel');
});

test('a first backup whose files are gone is made again', async () => {
  // A random owner keeps this test away from the shared account and its backup.
  const device = await newDevice(randomUUID());
  await device.run('recovery_init');
  const { publicKey } = await device.run('recovery_device_key', { deviceId: device.id });
  await device.run('recovery_certify', { identityFingerprint: 'a'.repeat(64) });
  // The terms are the same on every call, so a new mutation id can only come from the missing
  // files.
  const prepare = async () => {
    const terms = { deviceKeys: { [device.id]: publicKey }, recipientRosterVersion: 2 };
    return (await device.run('recovery_prepare', terms)).pending;
  };
  const first = await prepare();
  expect(await prepare()).toEqual(first);
  // The mutation id is also the id of the backup's archive, so this removes the files but leaves
  // the pending record behind.
  await device.run('archive_chunk_clear', { archiveId: first.mutationId });
  const second = await prepare();
  // The old record can't be used without its files, so a new backup replaces it, and that one is
  // stable again when asked for twice.
  expect(second.mutationId).not.toBe(first.mutationId);
  expect(await prepare()).toEqual(second);
});

test('trusted devices keep one backup', async () => {
  const device = await newDevice();
  await account.add(device, trusted);
  await device.run('contact_observe', { roster: account.current });
  await device.repeat('recovery_public_setup', snapshot);
  await device.run('recovery_device_key', { deviceId: device.id });
  // A function, because `snapshot` is replaced below and the merge must get the new one.
  const received = () => ({ ...snapshot, roster: account.current });
  // The backup so far was made for the trusted device alone, so it holds nothing this device's key
  // could open.
  await expect(device.run('recovery_merge', received())).rejects.toThrow('RECOVERY_DEVICE_KEY_PENDING');

  // Replaces the shared snapshot with one for both devices. The restore tests below use this one.
  snapshot = await backUp(trusted, [trusted, device]);
  await carryArchive(trusted, device, snapshot.ciphertext);
  const merged = await device.repeat('recovery_merge', received(), { merged: true, historyChanged: false });
  // The device had no history before, so the first merge changes it.
  expect(merged).toEqual({ merged: true, historyChanged: true });
  expect(await device.texts(chatId)).toEqual(['Привет', 'Как дела?']);

  const own = { ...snapshot, roster: account.current };
  // The trusted device made this backup itself, so merging it brings nothing new.
  expect(await trusted.run('recovery_merge', own)).toEqual({ merged: true, historyChanged: false });
  const deviceKeys = {
    [trusted.id]: (await trusted.run('recovery_device_key', { deviceId: trusted.id })).publicKey,
    [device.id]: (await device.run('recovery_device_key', { deviceId: device.id })).publicKey,
  };
  // The same keys and roster version as in the last backup, and no new messages since: there is
  // nothing to prepare.
  const again = { deviceKeys, recipientRosterVersion: account.roster.version };
  expect(await trusted.run('recovery_prepare', again)).toEqual({ pending: null });
});

test.each(['recovery code', 'emergency code'])('the account is restored with a %s', async (kind) => {
  const device = await newDevice();
  await device.repeat('recovery_device_key', { deviceId: device.id });
  await carryArchive(trusted, device, snapshot.ciphertext);
  const envelope = { ...snapshot, roster: account.current };
  if (kind === 'recovery code') {
    // Changes the last character only: a 0 becomes 1 and anything else becomes 0, so the result
    // differs from the real code in each case.
    const wrong = recoveryCode.replace(/.$/, (digit) => (digit === '0' ? '1' : '0'));
    await expect(device.run('recovery_decrypt', { ...envelope, code: wrong })).rejects.toThrow(
      'RECOVERY_CODE_INVALID',
    );
    // A wrong code must leave no half-begun restore behind. The real code then works on the same
    // device, even in lower case.
    expect(await device.run('restore_pending')).toEqual({ pending: null });
    await device.repeat('recovery_decrypt', { ...envelope, code: recoveryCode.toLowerCase() });
  } else {
    const { set } = await trusted.repeat('emergency_prepare', { code: recoveryCode });
    // The codes stay hidden until the set is acknowledged, so nobody notes down codes that the
    // service doesn't have.
    expect(await trusted.run('emergency_codes')).toEqual({ codes: null });
    await trusted.repeat('emergency_ack', { id: set.id });
    const { codes } = await trusted.run('emergency_codes');
    // One code of the set is enough, together with the set and the backup envelope.
    await device.repeat('emergency_open', { code: codes[7], set, envelope });
    // A replacement has to name the set it replaces. It gets a new id and is discarded here
    // without being acknowledged.
    const replacement = await trusted.run('emergency_prepare', {
      code: recoveryCode,
      replace: true,
      previousId: set.id,
    });
    const { id } = replacement.set;
    expect(id).not.toBe(set.id);
    await trusted.repeat('emergency_discard', { id }, new Error('SECURITY_EMERGENCY_SET'));
  }
  // Decrypting only stages the backup: its version is pending, while the chat still reads as empty
  // until `restore_complete`.
  expect(await device.run('restore_pending')).toEqual({ pending: { version: snapshot.version } });
  expect(await device.texts(chatId)).toEqual([]);

  const operationId = randomUUID();
  await device.repeat('recovery_sign', { message: 'proof' });
  await device.repeat('restore_set_pending', { operationId, body: { challengeId: operationId } });
  // Finishing is refused while the restore isn't complete, even though the operation id is the
  // right one.
  await expect(device.run('restore_finish', { operationId })).rejects.toThrow('SECURITY_RECOVERY_OPERATION');
  await device.repeat('restore_complete', { operationId }, { restored: true });
  expect(await device.texts(chatId)).toEqual(['Привет', 'Как дела?']);
  // Two drafts as the service would list them. The backup has a draft for the first chat only.
  const rows = [
    { chatId, revision: 3, value: 'sealed' },
    { chatId: randomUUID(), revision: 1, value: 'sealed' },
  ];
  const { plan } = await device.repeat('restore_draft_plan', { rows });
  // Only the chat with a restored draft is planned, at the revision the service has. The unknown
  // chat is left alone.
  expect(plan).toEqual([{ chatId, revision: 3, mutationId: expect.any(String) }]);
  await device.repeat('restore_finish', { operationId }, new Error('SECURITY_RECOVERY_OPERATION'));
  expect(await device.run('recovery_status')).toMatchObject({ confirmed: true, version: snapshot.version });
});

test('a first backup follows the roster until the service has it', async () => {
  const owner = new AccountRoster(randomUUID());
  const device = await newDevice(owner.userId);
  await owner.add(device);
  const { checkpoint } = await device.run('contact_observe', { roster: owner.current });
  await device.run('recovery_init');
  await device.run('recovery_certify', checkpoint);
  const { publicKey } = await device.run('recovery_device_key', { deviceId: device.id });
  // The roster has one event so far, and the first backup's bind event would be the next, hence 2.
  const input = { deviceKeys: { [device.id]: publicKey }, recipientRosterVersion: 2 };
  const first = await device.repeat('recovery_prepare', input);
  const { mutationId } = first.pending;
  await device.run('recovery_attest', { mutationId, snapshotSignature: 's', bindSignature: 'b' });

  // The roster moves on before the first backup is acknowledged. Version 2 is then taken, so the
  // backup has to be made again for 3.
  const moved = await device.repeat('recovery_prepare', { ...input, recipientRosterVersion: 3 });
  expect(moved.pending.mutationId).not.toBe(mutationId);
  // The service has confirmed nothing yet, so the new attempt still builds on version 0.
  expect(moved.pending).toMatchObject({ baseVersion: 0, recipientRosterVersion: 3 });
  // The stored signature belonged to the attempt for version 2 and must not be carried over to the
  // new one.
  expect(moved.pending).not.toHaveProperty('bindSignature');
});

test('an account reset gives the installation a new identity', async () => {
  const owner = new AccountRoster(randomUUID());
  const lost = await newDevice(owner.userId);
  await owner.add(lost);
  const device = await newDevice(owner.userId);
  await owner.add(device, lost);
  await device.run('contact_observe', { roster: owner.current });
  // Trust in an unrelated account is recorded here so that the end of the test can show that it
  // survives the reset.
  await device.run('contact_observe', { roster: account.current });
  await device.send(chatId, 1, { textSource: 'Старое' });

  const fresh = await device.repeat('account_reset_identity');
  const { operationId } = (await device.repeat('account_reset_prepare')).pending;
  const { version, events } = owner.roster;
  // The reset has to be the very next roster event: one version higher, and chained to the hash of
  // the last event.
  const challenge = { operationId, rosterVersion: version + 1, previousHash: events.at(-1)!.eventHash };
  await device.repeat('account_reset_challenge', { challenge });
  // Signs with the new identity through the reset's own command, since the device still goes by
  // its old one until the acknowledgement.
  const sign = async (text: string) =>
    (await device.run('account_reset_sign', { bytes: b64(Buffer.from(text)) })).signature;
  await owner.append('account_reset', fresh as StoreDevice, fresh.id, sign);
  const event = owner.roster.events.at(-1)!;
  // Carries the signature of the event that was just appended, so the confirmation and the roster
  // speak of the same reset.
  const body = { operationId, confirmHistoryLoss: true, signature: event.signature };
  await device.repeat('account_reset_confirm', { body });
  // Between confirmation and acknowledgement nothing may be sent, as the message would belong to
  // an identity on its way out.
  await expect(device.send(chatId, 2, { textSource: 'Новое' })).rejects.toThrow('ACCOUNT_RESET_RESUMING');

  const { eventHash } = event;
  const receipt = {
    operationId,
    historyRecovered: false,
    rosterVersion: version + 1,
    deviceId: fresh.id,
    eventHash,
  };
  const ack = { receipt, roster: owner.current };
  // Names the old device id in place of the new one. It must be refused without touching the old
  // history, which is checked next.
  const forged = { ...ack, receipt: { ...receipt, deviceId: device.id } };
  await expect(device.run('account_reset_ack', forged)).rejects.toThrow('SECURITY_RESET_RECEIPT');
  expect(await device.texts(chatId)).toEqual(['Старое']);
  // This is the point of no return: the old messages go and the new identity takes effect.
  await device.repeat('account_reset_ack', ack, { completed: true });
  // The test's device object still holds the old id and key, so they are read again before the
  // comparison.
  await device.identify();
  expect(device).toMatchObject(fresh);
  expect(await device.texts(chatId)).toEqual([]);
  const trust = await device.run('get_trust', { peerUserId: userId });
  expect(trust.checkpoint.version).toBe(account.roster.version);
  const finish = { operationId };
  await device.repeat('account_reset_finish', finish, new Error('SECURITY_RESET_OPERATION'));
  // Numbering starts again at 1, because the history begins anew. The same chat then holds this
  // message only.
  await device.send(chatId, 1, { textSource: 'Новое' });
  expect(await device.texts(chatId)).toEqual(['Новое']);
});

test('a device gets the messages from before it joined a group', async () => {
  const reader = new AccountRoster(randomUUID());
  const device = await newDevice(reader.userId);
  await reader.add(device);
  const { publicKey } = await device.run('recovery_device_key', { deviceId: device.id });
  // The device signs its own recovery key, so that a sender can check whose key it seals the
  // history to.
  const certificate = recoveryDeviceCertificateText(reader.userId, device.id, publicKey);
  // Put into the roster directly, before `current` is read below, so that both sides see the key.
  reader.roster.devices[0]!.deferredHistoryKey = { publicKey, signature: await device.sign(certificate) };
  const rosters = [account, reader].map(({ current }) => ({ ...current, canRead: true }));
  for (const roster of rosters) await device.run('contact_observe', { roster });

  const group = randomUUID();
  await trusted.run('create_group', { chatId: group, identity: trusted.id });
  const { groupId } = await trusted.run('get_checkpoint', { chatId: group });
  const unsigned = {
    policy: 'deferred_history_v1' as const,
    chatId: group,
    groupId,
    generation: 0,
    epoch: 0,
    sequence: 0,
    userId,
    deviceId: trusted.id,
    credentialPublicKey: trusted.publicKey,
    rosterVersions: { [userId]: account.roster.version },
  };
  const proof = { ...unsigned, signature: await trusted.sign(membershipPolicyText(unsigned)) };
  // The group stands at sequence 2, past the message at 1, while the policy was signed at 0.
  const state = { groupId, generation: 0, epoch: 0, sequence: 2, membershipPolicyProof: proof };
  const { signature } = proof;
  // The reader wasn't in the group when the policy was signed, so it is told beforehand which
  // signature to expect for this group and generation.
  await device.run('set_trust', {
    peerUserId: `group-policy:${group}`,
    checkpoint: { groupId, generation: 0, signature },
  });

  // Shared by film and poster. The ciphertext is 18 bytes for 1 byte of text because secretstream
  // adds 17 to a chunk.
  const envelopeFields = {
    chatId: group,
    algorithm: 'secretstream-xchacha20poly1305',
    formatVersion: 1,
    chunkFormatVersion: 1,
    fileKey: `${'A'.repeat(43)}=`,
    header: 'A'.repeat(32),
    plaintextSize: 1,
    plaintextSha256: 'a'.repeat(64),
    ciphertextSize: 18,
    ciphertextSha256: 'a'.repeat(64),
    originalName: 'Фильм',
    mimeType: 'video/mp4',
    displayMode: 'media',
  };
  const poster = { ...envelopeFields, objectId: randomUUID(), type: 'image' };
  // The poster is nested in the film, so this one attachment stands for two stored objects, and
  // the event has to list both.
  const film = { ...envelopeFields, objectId: randomUUID(), type: 'video', thumbnail: poster };
  const payload = trusted.payload(group, { textSource: 'Смотри', attachments: [film] });
  const { clientEventId, messageId } = payload;
  await trusted.run('prepare_send', { chatId: group, clientEventId, messageId, payload, expectedEpoch: 0 });
  const { bytes } = (await trusted.run('pending_send')).pending;
  // The message is prepared, but no envelopes are bound to it yet.
  expect(await trusted.run('deferred_send_read', { chatId: group, clientEventId })).toEqual({});
  // Fixes the place of the message in the group and the digest of its bytes. The envelope is
  // sealed for this context, and the import compares it with the event.
  const context = {
    chatId: group,
    groupId,
    generation: 0,
    epoch: 0,
    sequence: 1,
    clientEventId,
    eventDigest: await deferredEventDigest(bytes),
    senderUserId: userId,
    senderDeviceId: trusted.id,
  };
  const recipient = { userId: reader.userId, deviceId: device.id };
  // Seals anew at each call, which the late attempt below relies on.
  const seal = () =>
    createDeferredEnvelopes(context, payload as never, [recipient], rosters, (text) =>
      trusted.sign(Buffer.from(text).toString()),
    );
  const bound = await trusted.repeat('deferred_send_bind', {
    chatId: group,
    clientEventId,
    bytes,
    envelopes: await seal(),
  });
  const late = { chatId: group, clientEventId, bytes, envelopes: await seal() };
  // The first envelopes stay. A later attempt gets those back in place of its own, so a retry
  // sends the same ones.
  expect(await trusted.run('deferred_send_bind', late)).toEqual(bound);
  expect(await trusted.run('deferred_send_read', { chatId: group, clientEventId })).toEqual(bound);

  const event = {
    ...context,
    kind: 'application',
    bytes,
    createdAt: '2026-01-01T00:00:00.000Z',
    attachmentObjectIds: [film.objectId, poster.objectId],
  };
  const copy = { chatId: group, context, envelope: bound.envelopes[0], event, state, rosters };
  // Each case changes one field of a copy that is otherwise accepted: a sequence that isn't the
  // event's, a missing sender roster, an admission at the message's own sequence, and an
  // attachment list without the poster.
  const refusals: [Fields, string][] = [
    [{ context: { ...context, sequence: 2 } }, 'SECURITY_DEFERRED_CONTEXT'],
    [{ rosters: [rosters[1]] }, 'SECURITY_GROUP_POLICY_ROSTER'],
    [{ state: { ...state, admissionSequences: { [device.id]: 1 } } }, 'SECURITY_DEFERRED_MEMBERSHIP_PERIOD'],
    [{ event: { ...event, attachmentObjectIds: [film.objectId] } }, 'SECURITY_DEFERRED_ATTACHMENTS'],
  ];
  for (const [change, failure] of refusals) {
    await expect(device.run('deferred_import', { ...copy, ...change })).rejects.toThrow(failure);
  }
  const place = { chatId: group, groupId, generation: 0 };
  // The refused copies have left the cursor where it was.
  expect(await device.run('deferred_cursor', place)).toEqual({ sequence: 0 });
  await device.repeat('deferred_import', copy);
  expect(await device.texts(group)).toEqual(['Смотри']);
  expect(await device.run('deferred_cursor', place)).toEqual({ sequence: 1 });
  // Each generation has its own cursor, so the import in generation 0 doesn't count for generation
  // 1.
  expect(await device.run('deferred_cursor', { ...place, generation: 1 })).toEqual({ sequence: 0 });
  const { pending } = await device.run('deferred_ack_pending', place);
  await device.repeat('deferred_ack', { chatId: group, ...pending });
  expect(await device.run('deferred_ack_pending', place)).toEqual({ pending: null });
  // Only sequence 1 has been imported, so an acknowledgement of 2 would claim a message the device
  // doesn't have.
  await expect(device.run('deferred_ack', { ...place, sequence: 2 })).rejects.toThrow(
    'SECURITY_DEFERRED_ACK',
  );
});
