import type { ArchiveStorage } from '../archive-storage';
import { type ChunkedRecoveryPackage, openChunkedRecovery } from '../chunked-recovery';
import type { CryptoRecord, RecoveryState } from '../crypto-record';
import { decodeJson } from '../encoding';
import {
  openRecovery,
  type RecoveryKeys,
  type RecoveryPackage,
  type RecoverySnapshot,
} from '../recovery-crypto';
import { verifyRoster } from '../roster-trust';
import type { SnapshotInput } from './store-operations';

export type SealedSnapshot = RecoveryPackage | ChunkedRecoveryPackage;

export function readSnapshot(snapshot: RecoverySnapshot): SealedSnapshot {
  const sealed = decodeJson(snapshot.ciphertext) as SealedSnapshot | null | undefined;
  if (!sealed || sealed.version !== snapshot.version) throw new Error('SECURITY_RECOVERY_VERSION');
  return sealed;
}

export async function openSnapshot(
  privateKey: string,
  recipient: string,
  userId: string,
  sealed: SealedSnapshot,
  storage?: ArchiveStorage,
): Promise<unknown> {
  const { version } = sealed;
  if (sealed.formatVersion !== 3) return openRecovery(privateKey, recipient, userId, version, sealed);
  if (!storage) throw new Error('SECURITY_ARCHIVE_STORAGE');
  return openChunkedRecovery(privateKey, recipient, userId, version, sealed, storage);
}

/**
 * The backup's content as far as it may be believed. A device that was revoked since may be in other hands, with which it
 * would verify anybody, and give them the chats of others. What the service gives must not be older than the list of devices
 * that is known here.
 */
export async function believed(
  userId: string,
  record: CryptoRecord,
  { roster, authorizerDeviceId }: SnapshotInput,
  content: unknown,
): Promise<unknown> {
  await verifyRoster(roster, record.trustedRosters?.[userId]);
  const author = roster.devices.find(({ id }) => id === authorizerDeviceId);
  return author?.status === 'active' ? content : { ...(content as object), contactPins: {}, partners: {} };
}

/** The part of the recovery keys that every trusted device may store. */
export const publicRecoveryKeys = (keys: RecoveryKeys): RecoveryKeys => ({
  verifier: keys.verifier,
  salt: keys.salt,
  encryptionPublicKey: keys.encryptionPublicKey,
  rootCertificate: keys.rootCertificate,
  identityFingerprint: keys.identityFingerprint,
});

/** The state of a device that got the account's keys from another one and has made no backup itself. */
export const adoptedRecovery = (keys: RecoveryKeys, version: number): RecoveryState => ({
  keys: publicRecoveryKeys(keys),
  version,
  displayed: true,
  confirmed: true,
  dirty: true,
});
