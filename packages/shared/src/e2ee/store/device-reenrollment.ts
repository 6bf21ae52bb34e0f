import { extendsByReset } from '../contact-trust';
import type { CryptoRecord, DeviceFields, DeviceIdentity } from '../crypto-record';
import { sha, unb64 } from '../encoding';
import { type DeviceRoster, type RosterCheckpoint, verifyRoster } from '../roster-trust';
import { OLD_IDENTITY_FIELDS } from './account-reset-operations';
import { createIdentity } from './identity-operations';
import { adoptedRecovery } from './recovery-snapshot';
import type { StoreCall, StoreOutcome } from './store-operation';

type Input = Record<string, unknown>;

/** Data that only works with the old identity: its keys and everything pending. */
const DEVICE_FIELDS = [
  'deferredHistoryCursors',
  'state',
  'pendingSend',
  'pendingCommit',
  'deferredSend',
  'attachmentUpload',
  'setAside',
  'pendingKeyPackage',
  'credentialRotation',
  'recoveryDevice',
  'recovery',
  'restorePending',
  'transferPending',
  'restoredTransfer',
  'completedTransfer',
  'transferOutgoing',
  'transferApproved',
  'ownBootstrap',
] as const satisfies readonly (keyof DeviceFields | 'state')[];

/** Gives a revoked device a new identity, with which it can request to be admitted again. */
export async function reenroll({ userId, record, input, callCore }: StoreCall): Promise<StoreOutcome> {
  if (reenrollmentRetry(record, record, input)) return { result: identityOf(record) };
  const known = await sinceLastReset(userId, record, input.roster as DeviceRoster | undefined);
  const checkpoint = await verifyReenrollment(userId, record, known, input);
  const next = prepareReenrollment(userId, record, known, await createIdentity(callCore), checkpoint);
  return { result: identityOf(next), next };
}

/** When another device has given the account a new identity, nothing of the old one goes over to it. */
async function sinceLastReset(
  userId: string,
  record: CryptoRecord,
  roster: DeviceRoster | undefined,
): Promise<CryptoRecord> {
  const trusted = record.trustedRosters?.[userId];
  if (!roster || !trusted || !extendsByReset(roster, trusted)) return record;
  const next = { ...record };
  for (const field of OLD_IDENTITY_FIELDS) delete next[field];
  const { [userId]: _, ...identities } = record.contactIdentityCheckpoints ?? {};
  next.contactIdentityCheckpoints = identities;
  next.trustedRosters = { ...record.trustedRosters, [userId]: await verifyRoster(roster) };
  return next;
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

/** Reads the revocation from the account's signed roster, since the page can't be trusted here. */
export async function verifyReenrollment(
  userId: string,
  identity: DeviceIdentity,
  record: CryptoRecord,
  input: Input,
): Promise<RosterCheckpoint> {
  if (input.expectedId !== identity.id || input.expectedPublicKey !== identity.publicKey) {
    throw new Error('SECURITY_REENROLLMENT_IDENTITY');
  }
  const roster = input.roster as DeviceRoster | undefined;
  if (roster?.userId !== userId) throw new Error('SECURITY_REENROLLMENT_ACCOUNT');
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
  const emptied = Object.fromEntries(present.map((field) => [field, undefined]));
  return {
    ...record,
    ...emptied,
    ...created,
    recovery: record.recovery && adoptedRecovery(record.recovery.keys, record.recovery.version),
    trustedRosters: { ...record.trustedRosters, [userId]: checkpoint },
    retiredIdentities: [...(record.retiredIdentities ?? []), { ...identityOf(identity), secret }],
    enrollmentFromDeviceId: identity.id,
  };
}
