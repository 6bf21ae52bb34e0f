/*
 * Encrypts a backup into chunks that go to the caller's storage, and returns a package with their
 * manifest and the snapshot key wrapped by recipient. Opening goes the other way: a recipient's
 * private key unwraps the snapshot key, which then decrypts the chunks of the manifest. Both
 * directions build the same binding, so user, version, purpose and archive id have to agree.
 */
import {
  type ArchiveBinding,
  type ArchiveChunkDescriptor,
  type ArchiveManifest,
  openArchive,
  sealArchive,
} from './chunked-archive';
import {
  type RecoveryEnvelope,
  type RecoveryPublicKeys,
  unwrapSnapshotKey,
  wrapSnapshotKey,
} from './recovery-crypto';

/** A backup whose content is in separate chunks. */
export interface ChunkedRecoveryPackage {
  formatVersion: 3;
  userId: string;
  version: number;
  ephemeralPublicKey: string;
  manifest: ArchiveManifest;
  /** By recipient: "recovery" or a device id. */
  wrappedKeys: Record<string, RecoveryEnvelope>;
}

export interface ChunkStorage {
  /** Resolves once the chunk is stored durably. */
  put(archiveId: string, descriptor: ArchiveChunkDescriptor, bytes: Uint8Array): Promise<void>;
  get(archiveId: string, descriptor: ArchiveChunkDescriptor): Promise<Uint8Array>;
}

const recoveryBinding = (userId: string, version: number, archiveId: string): ArchiveBinding => ({
  formatVersion: 3,
  purpose: 'recovery',
  userId,
  version,
  archiveId,
});

/** `devices` are X25519 public keys by device id. */
export async function sealChunkedRecovery(
  keys: Pick<RecoveryPublicKeys, 'encryptionPublicKey'>,
  userId: string,
  version: number,
  archiveId: string,
  content: unknown,
  devices: Record<string, string>,
  storage: Pick<ChunkStorage, 'put'>,
): Promise<ChunkedRecoveryPackage> {
  const { snapshotKey, ephemeralPublicKey, wrappedKeys } = await wrapSnapshotKey(
    keys,
    userId,
    version,
    devices,
  );
  const binding = recoveryBinding(userId, version, archiveId);
  const { manifest } = await sealArchive(snapshotKey, binding, content, (descriptor, bytes) =>
    storage.put(archiveId, descriptor, bytes),
  );
  return { formatVersion: 3, userId, version, ephemeralPublicKey, manifest, wrappedKeys };
}

export async function openChunkedRecovery<T = unknown>(
  privateKey: string,
  recipient: string,
  userId: string,
  minimumVersion: number,
  sealed: ChunkedRecoveryPackage,
  storage: Pick<ChunkStorage, 'get'>,
): Promise<T> {
  // A missing manifest has to reach unwrapSnapshotKey as undefined, to be refused there with the
  // envelope error instead of a TypeError here.
  const manifest = sealed?.manifest;
  // Another purpose leaves this undefined, which is refused like a manifest of version 5 in a
  // package of version 4.
  const contentVersion = manifest?.purpose === 'recovery' ? manifest.version : undefined;
  const snapshotKey = await unwrapSnapshotKey(
    privateKey,
    recipient,
    userId,
    minimumVersion,
    sealed,
    3,
    contentVersion,
  );
  // This has to follow the unwrapping, which refuses a missing manifest. The user id is the
  // caller's, while the version is the package's own and may be above minimumVersion.
  const binding = recoveryBinding(userId, sealed.version, manifest.archiveId);
  return openArchive<T>(snapshotKey, binding, manifest, (descriptor) =>
    storage.get(manifest.archiveId, descriptor),
  );
}
