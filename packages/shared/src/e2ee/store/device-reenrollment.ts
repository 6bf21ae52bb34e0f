import { extendsByReset } from '../contact-trust';
import type { CryptoRecord, DeviceFields, DeviceIdentity } from '../crypto-record';
import { sha, unb64 } from '../encoding';
import { accountResetElsewhere } from '../enrollment-error';
import { type DeviceRoster, type RosterCheckpoint, verifyRoster } from '../roster-trust';
import { createIdentity } from './identity-operations';
import { adoptedRecovery } from './recovery-snapshot';
import type { StoreCall, StoreOutcome } from './store-operation';

type Input = Record<string, unknown>;

/** What only works with the identity under which it was made: its keys and everything pending. */
const DEVICE_FIELD_NAMES: Record<keyof DeviceFields, true> = {
  deferredHistoryCursors: true,
  pendingSend: true,
  pendingCommit: true,
  deferredSend: true,
  attachmentUpload: true,
  setAside: true,
  pendingKeyPackage: true,
  credentialRotation: true,
  recoveryDevice: true,
  recovery: true,
  restorePending: true,
  lostGroupsOperation: true,
  transferPending: true,
  restoredTransfer: true,
  completedTransfer: true,
  transferOutgoing: true,
  transferApproved: true,
  ownBootstrap: true,
};
export const DEVICE_FIELDS = Object.keys(DEVICE_FIELD_NAMES) as (keyof DeviceFields)[];

/** Gives a revoked device a new identity, with which it can request to be admitted again. */
export async function reenroll(call: StoreCall): Promise<StoreOutcome> {
  const { userId, record, input, callCore } = call;
  if (reenrollmentRetry(record, record, input)) return { result: identityOf(record) };
  const roster = input.roster as DeviceRoster | undefined;
  const trusted = record.trustedRosters?.[userId];
  if (roster && trusted && extendsByReset(roster, trusted)) return startAnew(call, roster);
  const checkpoint = await verifyReenrollment(userId, record, record, input);
  const next = prepareReenrollment(userId, record, record, await createIdentity(callCore), checkpoint);
  return { result: identityOf(next), next };
}

/**
 * Another device has given the account a new identity. This one joins it like a new computer: nothing that it has stored
 * goes with it, not even whom it has verified. The service could make such a reset up, so the user has to agree first.
 */
async function startAnew(
  { userId, record, input, callCore }: StoreCall,
  roster: DeviceRoster,
): Promise<StoreOutcome> {
  requireIdentity(userId, record, input);
  await verifyRoster(roster);
  if (roster.devices.some(({ id, status }) => id === record.id && status === 'active')) {
    throw new Error('SECURITY_REENROLLMENT_NOT_REVOKED');
  }
  if (input.confirmHistoryLoss !== true) throw new Error(accountResetElsewhere);
  const next: CryptoRecord = {
    ...(await createIdentity(callCore)),
    retiredIdentities: [{ ...identityOf(record), secret: {} }],
    enrollmentFromDeviceId: record.id,
  };
  return { result: identityOf(next), next };
}

const identityOf = ({ id, publicKey }: DeviceIdentity) => ({ id, publicKey });

/** Whether this request has already been carried out and only its response was lost. */
export function reenrollmentRetry(identity: DeviceIdentity, record: CryptoRecord, input: Input): boolean {
  const retired = record.retiredIdentities?.at(-1);
  return (
    retired !== undefined &&
    record.enrollmentFromDeviceId === input.expectedId &&
    retired.id === input.expectedId &&
    retired.publicKey === input.expectedPublicKey &&
    identity.id !== input.expectedId
  );
}

/** The request must be for this very device. Returns the roster of its account. */
function requireIdentity(userId: string, identity: DeviceIdentity, input: Input): DeviceRoster {
  if (input.expectedId !== identity.id || input.expectedPublicKey !== identity.publicKey) {
    throw new Error('SECURITY_REENROLLMENT_IDENTITY');
  }
  const roster = input.roster as DeviceRoster | undefined;
  if (roster?.userId !== userId) throw new Error('SECURITY_REENROLLMENT_ACCOUNT');
  return roster;
}

/** Reads the revocation from the account's signed roster, since the page can't be trusted here. */
export async function verifyReenrollment(
  userId: string,
  identity: DeviceIdentity,
  record: CryptoRecord,
  input: Input,
): Promise<RosterCheckpoint> {
  const roster = requireIdentity(userId, identity, input);
  const trusted = record.trustedRosters?.[userId];
  const checkpoint = await verifyRoster(roster, trusted);
  const anchor =
    record.recovery?.keys.identityFingerprint ??
    trusted?.identityFingerprint ??
    (roster.events[0]?.targetDeviceId === identity.id ? await sha(unb64(identity.publicKey)) : undefined);
  if (checkpoint.identityFingerprint !== anchor) throw new Error('SECURITY_REENROLLMENT_ACCOUNT');

  const device = roster.devices.find(({ id }) => id === identity.id);
  if (device?.status !== 'revoked' || device.credentialPublicKey !== identity.publicKey) {
    throw new Error('SECURITY_REENROLLMENT_NOT_REVOKED');
  }
  return checkpoint;
}

/** The record under its new identity. History, drafts and trust stay; data of the old identity is set aside. */
export function prepareReenrollment(
  userId: string,
  identity: DeviceIdentity,
  record: CryptoRecord,
  created: Pick<CryptoRecord, 'id' | 'publicKey' | 'state'>,
  checkpoint: RosterCheckpoint,
): CryptoRecord {
  const present = DEVICE_FIELDS.filter((field) => record[field] !== undefined);
  const secret = Object.fromEntries(present.map((field) => [field, record[field]]));
  const { state } = record;
  const emptied = Object.fromEntries(present.map((field) => [field, undefined]));
  return {
    ...record,
    ...emptied,
    ...created,
    recovery: record.recovery && adoptedRecovery(record.recovery.keys, record.recovery.version),
    trustedRosters: { ...record.trustedRosters, [userId]: checkpoint },
    retiredIdentities: [
      ...(record.retiredIdentities ?? []),
      { ...identityOf(identity), secret: { state, ...secret } },
    ],
    enrollmentFromDeviceId: identity.id,
  };
}
