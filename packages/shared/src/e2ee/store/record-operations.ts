import type { ArchiveStorage } from '../archive-storage';
import type { CryptoRecord } from '../crypto-record';
import { passedCoreOps, passToCore } from './core-operations';
import { credentialOperations } from './credential-operations';
import { reenroll } from './device-reenrollment';
import { handleHandoff, handoffOps, handoffReadOps } from './handoff-state';
import { proveDevice, resetIdentityOperations } from './identity-operations';
import { leftGroupOperations } from './left-groups';
import { localOperations } from './local-operations';
import { pendingCommitOperations } from './pending-commits';
import { pendingSendOperations } from './pending-sends';
import { receiveBatch } from './receive-batch';
import { contactFields } from './record-copy';
import { setAsideOperations } from './set-aside';
import type { StoreCall, StoreOperation, StoreOutcome } from './store-operation';
import type { StoreResult } from './store-operations';
import { assertTransferReady } from './transfer-gate';

/** Allowed while other changes are pending. */
const urgentOperations = new Map<string, StoreOperation>(
  Object.entries({ ...resetIdentityOperations, prepare_reenrollment: reenroll }),
);

const gatedOperations = new Map<string, StoreOperation>([
  ['device_proof', proveDevice],
  ...Object.entries({
    ...credentialOperations,
    ...leftGroupOperations,
    ...localOperations,
    ...pendingCommitOperations,
    ...pendingSendOperations,
    ...setAsideOperations,
  }),
  ...passedCoreOps.map((op): [string, StoreOperation] => [op, (call) => passToCore(op, call)]),
]);

const HANDOFF_OPS: ReadonlySet<string> = new Set(handoffOps.filter((op) => !urgentOperations.has(op)));
const HANDOFF_READ_OPS: ReadonlySet<string> = new Set(handoffReadOps);

/** Until the service knows the new credential, nothing may be created that others would check against it. */
const WAITING_FOR_ROTATION: ReadonlySet<string> = new Set([
  'prepare_send',
  'prepare_deferred_send',
  'prepare_commit',
  'recovery_prepare',
]);

/** All operations that `runRecordOperation` handles. */
export const recordOps: ReadonlySet<string> = new Set([
  ...urgentOperations.keys(),
  ...gatedOperations.keys(),
  ...HANDOFF_OPS,
  'receive_batch',
]);

export interface RecordCall extends StoreCall {
  /** A copy of the record that may be changed; see `HandoffCall`. */
  openRecord(): CryptoRecord | Promise<CryptoRecord>;
  readonly storage: ArchiveStorage;
}

/**
 * Runs one operation on an account's record. If it returns a new record, the caller must store that before returning
 * the result.
 */
export async function runRecordOperation(op: string, call: RecordCall): Promise<StoreOutcome> {
  const urgent = urgentOperations.get(op);
  if (urgent) return urgent(call);
  if (op === 'receive_batch') {
    return receiveBatch(call, (step) => runRecordOperation('receive', { ...call, ...step }));
  }
  const { record, input } = call;
  if (record.credentialRotation?.phase === 'prepared' && WAITING_FOR_ROTATION.has(op)) {
    throw new Error('Credential transition pending');
  }
  assertTransferReady(record, op, input);
  const operation = gatedOperations.get(op);
  return operation ? operation(call) : handOff(op, call);
}

async function handOff(op: string, call: RecordCall): Promise<StoreOutcome> {
  const { userId, record, input, storage } = call;
  if (op === 'recovery_device_key' && input.deviceId !== record.id)
    throw new Error('SECURITY_RECOVERY_DEVICE');
  const isReading = HANDOFF_READ_OPS.has(op);
  const isObserving = op === 'contact_observe' || op === 'contact_observe_all';
  // These are asked for all the time and change nothing in place: a copy would cost more with each contact that is known.
  const next = isReading || isObserving ? { ...record } : await call.openRecord();
  const result = await handleHandoff(userId, next, op, input, storage);
  if (op === 'account_reset_ack') {
    const { identity } = result as StoreResult<'account_reset_ack'>;
    Object.assign(next, identity);
  }
  const isUnchanged =
    isReading ||
    op === 'attachment_upload_get' ||
    (isObserving && hasSameContacts(record, next)) ||
    (op === 'transfer_cleanup' && !(result as StoreResult<'transfer_cleanup'>).removed.length);
  return isUnchanged ? { result } : { result, next };
}

function hasSameContacts(before: CryptoRecord, after: CryptoRecord): boolean {
  const known = contactFields(before);
  return contactFields(after).every((field, index) => field === known[index]);
}
