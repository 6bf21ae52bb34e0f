/*
 * Brings an account's backup into a device record in stages, so that the service can accept the
 * restore between opening and applying it. Decryption checks the code and puts keys and content
 * into `restorePending`. restore_set_pending adds the operation id, without which completion is
 * refused. Completion merges the content and sets the phase to imported, which draft planning and
 * finishing both require; finishing then removes the staged keys.
 */
import { ownEntry } from '../../values';
import type { CryptoRecord, RestorePending } from '../crypto-record';
import { RECOVERY_RECIPIENT, recoveryKeys, recoverySign, verifyRecoverySnapshot } from '../recovery-crypto';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { workingCopy } from './record-copy';
import { merge } from './record-merge';
import { adoptedRecovery, believed, openSnapshot, readSnapshot } from './recovery-snapshot';
import { dropForeignUploads } from './set-aside';
import type { ListedDraft, SnapshotInput, StoreResult } from './store-operations';

/** Opens the backup and sets it aside until the service has accepted the restore. */
export async function stageRestore({
  userId,
  record,
  input,
  storage,
}: HandoffCall<'recovery_decrypt'>): Promise<StoreResult<'recovery_decrypt'>> {
  const snapshot = input as unknown as SnapshotInput;
  const keys = await recoveryKeys(String(input.code), snapshot.salt, userId);
  // The keys are derived from the code and the snapshot's salt. A mistyped code gives other public
  // values and is reported as such before anything is verified or decrypted.
  if (keys.verifier !== snapshot.verifier || keys.encryptionPublicKey !== snapshot.encryptionPublicKey) {
    throw new Error('RECOVERY_CODE_INVALID');
  }
  await verifyRecoverySnapshot(userId, snapshot, snapshot.roster);
  const { rootCertificate, identityFingerprint, version } = snapshot;
  const sealed = readSnapshot(snapshot);
  const opened = await openSnapshot(keys.encryptionKey, RECOVERY_RECIPIENT, userId, sealed, storage);
  const content = await believed(userId, record, snapshot, opened);
  // On a copy first: what doesn't fit must fail before the service has revoked all other devices.
  merge(userId, workingCopy({ ...record, restorePending: undefined }), content);
  // Replaces an earlier staged restore together with its operationId and phase, so
  // restore_set_pending has to be called again after this.
  record.restorePending = { keys: { ...keys, rootCertificate, identityFingerprint }, content, version };
  return { decrypted: true };
}

function requireRestore({ restorePending }: CryptoRecord, operationId: unknown): RestorePending {
  // A missing id is refused separately. Otherwise a restore that has not begun and a call without
  // an id would match, both being undefined.
  if (!restorePending?.operationId || restorePending.operationId !== operationId) {
    throw new Error('SECURITY_RECOVERY_OPERATION');
  }
  return restorePending;
}

function completeRestore({
  userId,
  record,
  input,
}: HandoffCall<'restore_complete'>): StoreResult<'restore_complete'> {
  const restore = requireRestore(record, input.operationId);
  // A repeated call must not merge again, because the content has already been deleted. It answers
  // without chatIds.
  if (restore.phase === 'imported') return { restored: true };
  merge(userId, record, restore.content);
  delete record.ownBootstrap;
  delete record.transferPending;
  delete record.restoredTransfer;
  // Takes over only the public keys. The private ones stay in `restorePending`, where
  // recovery_sign still finds them until restore_finish.
  record.recovery = adoptedRecovery(restore.keys, restore.version);
  delete restore.content;
  restore.phase = 'imported';
  return { restored: true, chatIds: Object.keys(record.historyByChat ?? {}) };
}

/** Planned once, so that repeated writes of a draft become one write to the service. */
function planDrafts({ record, input }: HandoffCall<'restore_draft_plan'>): StoreResult<'restore_draft_plan'> {
  const restore = record.restorePending;
  if (restore?.phase !== 'imported') throw new Error('SECURITY_RECOVERY_OPERATION');
  // Only chats with a draft both on the service and in the record are planned; a row whose value
  // was cleared is left out. The stored mutationIds stay the same on later calls, even if those
  // bring other rows.
  restore.draftPlan ??= (input.rows as ListedDraft[])
    .filter(({ chatId, value }) => value && ownEntry(record.draftPayloads, chatId)?.payload.value)
    .map(({ chatId, revision }) => ({ chatId, revision, mutationId: crypto.randomUUID() }));
  return { plan: restore.draftPlan };
}

/** Restores access for a user who has a recovery code but no trusted device. */
export const restoreOperations: HandoffFamily = {
  recovery_decrypt: stageRestore,

  async recovery_sign({ record, input }) {
    // A staged restore takes precedence. Confirmed and adopted recoveries hold no signing key, so
    // without a restore this works only before confirmation.
    const { signingKey } = record.restorePending?.keys ?? record.recovery?.keys ?? {};
    if (!signingKey || typeof input.message !== 'string') throw new Error('Recovery missing');
    return { signature: await recoverySign({ signingKey }, input.message) };
  },

  restore_pending({ record }) {
    const { restorePending, lostGroupsOperation } = record;
    const lostGroups = lostGroupsOperation && { lostGroupsOperation };
    if (!restorePending) return { pending: null, ...lostGroups };
    // Private keys and the opened history are left out of the reply.
    const { keys: _, content: __, ...pending } = restorePending;
    return { pending, ...lostGroups };
  },

  restore_set_pending({ record, input }) {
    const { operationId, body } = input;
    if (!record.restorePending || typeof operationId !== 'string' || !body) {
      throw new Error('Recovery missing');
    }
    // Whoever writes from now on has the account's code.
    dropForeignUploads(record);
    Object.assign(record.restorePending, { operationId, body });
    return { saved: true };
  },

  restore_complete: completeRestore,
  restore_draft_plan: planDrafts,

  restore_finish({ record, input }) {
    const { phase, operationId } = requireRestore(record, input.operationId);
    if (phase !== 'imported') throw new Error('SECURITY_RECOVERY_OPERATION');
    delete record.restorePending;
    // Outlives `restorePending`, so restore_pending goes on reporting the lost groups until
    // lost_groups_restored names the same operation.
    if (input.hasLostGroups) record.lostGroupsOperation = operationId;
    return { completed: true };
  },

  lost_groups_restored({ record, input }) {
    // Another operation's id leaves the marker in place, and a repeated call does no harm.
    if (record.lostGroupsOperation === input.operationId) delete record.lostGroupsOperation;
    return { completed: true };
  },
};
