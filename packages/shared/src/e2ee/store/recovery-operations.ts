/*
 * Keeps the account's recovery keys and backup progress in the device record. A prepared upload is
 * stored as `recovery.pending`, may gain signatures, and ends either with an acknowledgement that
 * names the same mutation, digest and next version, or with the merge of a snapshot from the
 * service. While it is pending, preparing again normally returns the same upload instead of
 * sealing a new one. The handlers change the record in place, and `recovery.version` moves on only
 * when an upload is acknowledged or a snapshot is merged.
 */
import { ownEntry } from '../../values';
import { applicationFingerprint } from '../application-fingerprint';
import type { ArchiveStorage } from '../archive-storage';
import { type ArchiveManifest, archiveContentDigest } from '../chunked-archive';
import { sealChunkedRecovery } from '../chunked-recovery';
import type { CryptoRecord, RecoverySnapshotUpload, RecoveryState } from '../crypto-record';
import { decodeJson, encodeJson, sha, unb64 } from '../encoding';
import type { HistoryMessage } from '../history-types';
import {
  generateRecovery,
  RECOVERY_RECIPIENT,
  type RecoveryKeys,
  recoveryDeviceKey,
  recoveryRootText,
  recoverySign,
  sealRecovery,
  verifyRecoverySnapshot,
} from '../recovery-crypto';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { merge, mergeCheckpoints, packageOf } from './record-merge';
import {
  adoptedRecovery,
  believed,
  openSnapshot,
  readSnapshot,
  type SealedSnapshot,
} from './recovery-snapshot';
import type { ListedDraft, SnapshotInput, StoreResult } from './store-operations';

type PendingUpload = NonNullable<RecoveryState['pending']>;

function requireRecovery({ recovery }: CryptoRecord): RecoveryState {
  if (!recovery) throw new Error('Recovery missing');
  return recovery;
}

const withoutHash = ({ contentHash: _, ...upload }: PendingUpload): RecoverySnapshotUpload => upload;

async function initialize({
  userId,
  record,
}: HandoffCall<'recovery_init'>): Promise<StoreResult<'recovery_init'>> {
  const { recovery } = record;
  // A confirmed recovery yields no code, and an unconfirmed one repeats the stored code. Keys are
  // generated only when there is no recovery at all, so a second call cannot replace the keys that
  // an already shown code belongs to.
  if (recovery?.confirmed) return { created: false };
  if (recovery) return { created: true, code: recovery.onboardingCode };
  const { code, keys } = await generateRecovery(userId);
  // Version 0 means that no backup has been accepted yet: the first upload gets baseVersion 0 and
  // is sealed as version 1.
  record.recovery = {
    keys,
    version: 0,
    displayed: true,
    confirmed: false,
    dirty: true,
    onboardingCode: code,
  };
  return { created: true, code, verifier: keys.verifier, salt: keys.salt };
}

async function prepareBackup({
  userId,
  record,
  input,
  storage,
}: HandoffCall<'recovery_prepare'>): Promise<StoreResult<'recovery_prepare'>> {
  const recovery = requireRecovery(record);
  const recipientRosterVersion = Number(input.recipientRosterVersion);
  const { pending } = recovery;
  // The first backup is bound to one version of the roster. After the roster has changed, no service accepts it. A later one
  // that is refused gives way to the service's.
  const isUseless =
    pending?.baseVersion === 0 &&
    (pending.recipientRosterVersion !== recipientRosterVersion || (await lacksChunks(pending, storage)));
  if (pending && !isUseless) return { pending: withoutHash(pending) };
  delete recovery.pending;

  // Checkpoints and cleared drafts are applied before packaging, so that both the sealed content
  // and its hash reflect them.
  if (input.checkpoints) mergeCheckpoints(record, input.checkpoints as Record<string, unknown>);
  if (Array.isArray(input.draftRows)) forgetClearedDrafts(record, input.draftRows);
  const content = packageOf(userId, record);
  const deviceKeys = input.deviceKeys as Record<string, string>;
  // The hash covers the device keys as well as the content: adding a device leads to a new backup
  // even if no message has changed. If it equals the hash of the last acknowledged backup, nothing
  // is sealed.
  const contentHash = await sha(`${await archiveContentDigest(content)}\n${JSON.stringify(deviceKeys)}`);
  if (contentHash === recovery.contentHash) return { pending: null };

  const device = record.recoveryDevice;
  // This device must be listed with the very public key it has stored, because readingKey later
  // looks for a wrapped key under its id.
  if (!device || ownEntry(deviceKeys, device.deviceId) !== device.publicKey) {
    throw new Error('SECURITY_RECOVERY_DEVICE_KEY');
  }
  // Also names the stored chunks: it is passed to the chunked sealing, and lacksChunks reads them
  // back under it.
  const mutationId = crypto.randomUUID();
  const { keys, version: baseVersion } = recovery;
  // With baseVersion 4 the package is sealed as version 5, while `recovery.version` stays 4 until
  // recovery_ack.
  const version = baseVersion + 1;
  const sealed: SealedSnapshot = storage
    ? await sealChunkedRecovery(keys, userId, version, mutationId, content, deviceKeys, storage)
    : await sealRecovery(keys, userId, version, content, deviceKeys);
  const ciphertext = encodeJson(sealed);
  // The cast checks nothing at run time. Certificate and fingerprint come from recovery_certify or
  // from adopted keys, so one of these has to come first.
  const { verifier, encryptionPublicKey, salt, rootCertificate, identityFingerprint } =
    keys as Required<RecoveryKeys>;
  const upload: RecoverySnapshotUpload = {
    formatVersion: sealed.formatVersion,
    baseVersion,
    recipientRosterVersion,
    mutationId,
    verifier,
    encryptionPublicKey,
    salt,
    rootCertificate,
    identityFingerprint,
    digest: await sha(unb64(ciphertext)),
    ciphertext,
  };
  // A retry finds the upload here and sends the same ciphertext and mutationId. The content hash
  // waits beside it and counts as the last backup's only once the upload is acknowledged.
  recovery.pending = { ...upload, contentHash };
  recovery.dirty = false;
  return { pending: upload };
}

/** Somebody has cleaned the folder up. */
async function lacksChunks(
  { mutationId, ciphertext }: PendingUpload,
  storage: ArchiveStorage | undefined,
): Promise<boolean> {
  // Only a package with a manifest has chunks to look for. Without a manifest or without storage
  // the loop has nothing to do, and nothing counts as lacking.
  const { manifest } = decodeJson(ciphertext) as { manifest?: ArchiveManifest };
  for (const chunk of (storage && manifest?.chunks) ?? []) {
    // An empty result stands for a missing chunk, and one is enough to give up the whole upload.
    if (!(await storage!.get(mutationId, chunk)).byteLength) return true;
  }
  return false;
}

/** Drafts that were cleared on other devices must not be restored from a backup. */
function forgetClearedDrafts(record: CryptoRecord, rows: readonly ListedDraft[]): void {
  // Only listed rows without a value remove a draft; drafts of chats that are not in the list
  // stay.
  for (const { chatId, value } of rows) if (!value) delete record.draftPayloads?.[chatId];
}

function requirePending(record: CryptoRecord, mutationId: unknown): PendingUpload {
  const pending = record.recovery?.pending;
  // The id has to match so that a late answer to an upload that was replaced cannot sign or settle
  // the present one.
  if (!pending || pending.mutationId !== mutationId) throw new Error('SECURITY_RECOVERY_ACK');
  return pending;
}

async function mergeBackup({
  userId,
  record,
  input,
  storage,
}: HandoffCall<'recovery_merge'>): Promise<StoreResult<'recovery_merge'>> {
  const snapshot = input as unknown as SnapshotInput;
  const { recovery } = record;
  // Written as a negated `>=` so that a missing version, which compares as false, is refused too.
  // At version 3, a snapshot with 3 or 4 passes and one with 2 throws.
  if (!recovery || !(snapshot.version >= recovery.version)) throw new Error('SECURITY_RECOVERY_ROLLBACK');
  // Has to succeed before the ciphertext is decoded, decrypted or merged.
  await verifyRecoverySnapshot(userId, snapshot, snapshot.roster);
  const sealed = readSnapshot(snapshot);
  const { verifier, salt, encryptionPublicKey } = recovery.keys;
  // All three values must agree. A backup made under other recovery keys is refused here, not
  // adopted.
  const isSameKey =
    snapshot.verifier === verifier &&
    snapshot.salt === salt &&
    snapshot.encryptionPublicKey === encryptionPublicKey;
  if (!isSameKey) throw new Error('SECURITY_RECOVERY_KEY_CHANGED');

  const [privateKey, recipient] = readingKey(record, sealed);
  const content = await openSnapshot(privateKey, recipient, userId, sealed, storage);
  // Only a reference is kept, so the comparison at the end relies on merge leaving this object and
  // its rows as they were.
  const before = record.historyByChat;
  merge(userId, record, await believed(userId, record, snapshot, content));
  recovery.version = snapshot.version;
  // The merged record may hold more than the snapshot did, so it needs a backup of its own. A
  // pending upload is dropped because it was sealed before the merge, on a base that may be
  // outdated: with baseVersion 4 it would claim version 5, which the snapshot may already have.
  recovery.dirty = true;
  delete recovery.pending;
  return { merged: true, historyChanged: !isSameHistory(before, record.historyByChat) };
}

/** This device's own key if the backup was made for it, otherwise the account's while it is still stored. */
function readingKey(record: CryptoRecord, sealed: SealedSnapshot): [privateKey: string, recipient: string] {
  const device = record.recoveryDevice;
  if (!device) throw new Error('SECURITY_RECOVERY_DEVICE_KEY');
  if (ownEntry(sealed.wrappedKeys, device.deviceId)) return [device.privateKey, device.deviceId];
  // The key of a staged restore comes first. recovery_confirm deletes the one in `recovery`, and
  // adopted keys never contain it, so afterwards only a restore can supply it.
  const accountKey = record.restorePending?.keys.encryptionKey ?? record.recovery?.keys.encryptionKey;
  if (!accountKey) throw new Error('RECOVERY_DEVICE_KEY_PENDING');
  return [accountKey, RECOVERY_RECIPIENT];
}

/**
 * Whoever makes backups has the history. What a restore has opened that went no further, or that another identity of this device
 * has begun, is only a second copy, with the account's private keys.
 */
function forgetUnusedRestores(record: CryptoRecord): void {
  // An operationId is set by restore_set_pending. Such a restore is under way and still needs its
  // keys and content, so it stays; those of retired identities go in either case.
  if (!record.restorePending?.operationId) delete record.restorePending;
  for (const { secret } of record.retiredIdentities ?? []) delete secret.restorePending;
}

type Histories = CryptoRecord['historyByChat'];

/** Compared by content, because members read from a backup have another order. */
function isSameHistory(before: Histories = {}, after: Histories = {}): boolean {
  const chatIds = Object.keys(after);
  // Equal counts together with a match for each chat in `after` rule out a chat that only `before`
  // has: two chats before and one after differ at once.
  return (
    chatIds.length === Object.keys(before).length &&
    chatIds.every((chatId) => areSameRows(ownEntry(before, chatId), ownEntry(after, chatId)))
  );
}

function areSameRows(before: HistoryMessage[] | undefined, after: HistoryMessage[] | undefined): boolean {
  if (before === after) return true;
  if (before?.length !== after?.length) return false;
  // Rows are compared position by position, so the same messages in another order count as a
  // change. Identical objects skip the fingerprint.
  return !!before?.every((row, index) => {
    const other = after?.[index];
    return row === other || applicationFingerprint(row) === applicationFingerprint(other);
  });
}

/** The account's encrypted backup on the service. Every trusted device keeps it up to date. */
export const recoveryOperations: HandoffFamily = {
  recovery_init: initialize,

  recovery_public_setup({ record, input }) {
    // An existing recovery is left as it is. Version 0 lets the first snapshot from the service
    // pass the rollback check in mergeBackup.
    record.recovery ??= adoptedRecovery(input as unknown as RecoveryKeys, 0);
    return { configured: true };
  },

  /** The user has written the code down. From now on only the code can decrypt what is encrypted for it. */
  recovery_confirm({ record }) {
    const recovery = requireRecovery(record);
    recovery.confirmed = true;
    delete recovery.onboardingCode;
    delete recovery.keys.encryptionKey;
    // Without this key recovery_certify can no longer make a certificate, so that has to happen
    // before confirmation. Preparing a backup takes no private account key and goes on working.
    delete recovery.keys.signingKey;
    return { confirmed: true };
  },

  recovery_status({ record }) {
    const { recovery } = record;
    return {
      configured: !!recovery,
      confirmed: recovery?.confirmed ?? false,
      version: recovery?.version ?? 0,
      dirty: recovery?.dirty ?? false,
      pending: recovery?.pending ?? null,
      chatIds: Object.keys(record.historyByChat ?? {}),
      checkpoints: record.recoveryCheckpoints ?? {},
    };
  },

  async recovery_device_key({ record, input }) {
    const deviceId = String(input.deviceId);
    // The key pair is generated once and then kept. A call with another device id throws before
    // the record is changed.
    const device = record.recoveryDevice ?? { ...(await recoveryDeviceKey()), deviceId };
    if (device.deviceId !== deviceId) throw new Error('SECURITY_RECOVERY_DEVICE');
    record.recoveryDevice = device;
    return { publicKey: device.publicKey };
  },

  async recovery_certify({ userId, record, input }) {
    const { keys } = requireRecovery(record);
    // Certifying again changes nothing, and a different fingerprint in the input is then ignored.
    if (keys.rootCertificate) return { certified: true };
    const { signingKey } = keys;
    if (!signingKey) throw new Error('SECURITY_RECOVERY_CERTIFICATE');
    const identityFingerprint = String(input.identityFingerprint);
    keys.identityFingerprint = identityFingerprint;
    // The signed text includes the fingerprint, so the certificate fits only the keys and the
    // identity stored with it.
    const text = recoveryRootText(userId, { ...keys, identityFingerprint });
    keys.rootCertificate = await recoverySign({ signingKey }, text);
    return { certified: true };
  },

  recovery_prepare: prepareBackup,

  /** Signatures are reused, because the upload may have reached the service with them. */
  recovery_attest({ record, input }) {
    const { mutationId, snapshotSignature, authorizerDeviceId, bindSignature } =
      input as Partial<RecoverySnapshotUpload>;
    const pending = requirePending(record, mutationId);
    // Signature and authorizer are taken together from the first call, since they belong to one
    // device. The bind signature may follow in a later call.
    if (!pending.snapshotSignature) Object.assign(pending, { snapshotSignature, authorizerDeviceId });
    if (bindSignature) pending.bindSignature ??= bindSignature;
    return { pending: withoutHash(pending) };
  },

  recovery_ack({ record, input }) {
    const pending = requirePending(record, input.mutationId);
    const recovery = requireRecovery(record);
    // An upload with baseVersion 4 can only be acknowledged as version 5. The checks come before
    // any change, and a second acknowledgement throws because `pending` is gone.
    const version = pending.baseVersion + 1;
    if (pending.digest !== input.digest || version !== input.version) {
      throw new Error('SECURITY_RECOVERY_ACK');
    }
    recovery.version = version;
    // From now on unchanged content prepares no new backup. dropForeignUploads also takes this
    // hash as the sign that the device has made a backup itself.
    recovery.contentHash = pending.contentHash;
    delete recovery.pending;
    forgetUnusedRestores(record);
    return { saved: true };
  },

  recovery_merge: mergeBackup,
};
