/*
 * Seals one snapshot for a recovery key and a device, then opens it with either private key from
 * one in-memory storage. The other checks open copies with a field replaced, or ask for a newer
 * version or another recipient, and expect a refusal.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  type ChunkedRecoveryPackage,
  type ChunkStorage,
  openChunkedRecovery,
  sealChunkedRecovery,
} from './chunked-recovery';
import { generateRecovery, recoveryDeviceKey } from './recovery-crypto';

const userId = randomUUID();

/**
 * Chunks are keyed by archive id and index. Each seal below draws a new archive id, so several
 * snapshots share the map without overwriting each other.
 */
function memoryStorage(): ChunkStorage {
  const chunks = new Map<string, Uint8Array>();
  return {
    put: async (archiveId, { index }, bytes) => void chunks.set(`${archiveId}/${index}`, bytes),
    get: async (archiveId, { index }) => chunks.get(`${archiveId}/${index}`)!,
  };
}

test('the recovery key and each device open a snapshot, and nobody opens an exchanged one', async () => {
  const { keys } = await generateRecovery(userId);
  const [deviceId, device] = [randomUUID(), await recoveryDeviceKey()];
  const storage = memoryStorage();
  // Each letter takes two bytes in UTF-8, so the text is 400,000 bytes, enough for the two chunks
  // expected below.
  const content = { history: ['я'.repeat(200_000)] };
  const seal = (version: number) =>
    sealChunkedRecovery(
      keys,
      userId,
      version,
      randomUUID(),
      content,
      { [deviceId]: device.publicKey },
      storage,
    );
  const snapshot = await seal(4);
  expect(Object.keys(snapshot)).toEqual([
    'formatVersion',
    'userId',
    'version',
    'ephemeralPublicKey',
    'manifest',
    'wrappedKeys',
  ]);
  expect(snapshot.manifest.chunks).toHaveLength(2);

  const open = (change: Partial<ChunkedRecoveryPackage> = {}, minimum = 4, recipient = deviceId) =>
    openChunkedRecovery(
      device.privateKey,
      recipient,
      userId,
      minimum,
      { ...snapshot, ...change } as ChunkedRecoveryPackage,
      storage,
    );
  expect(await open()).toEqual(content);
  expect(await openChunkedRecovery(keys.encryptionKey, 'recovery', userId, 1, snapshot, storage)).toEqual(
    content,
  );
  const { manifest } = snapshot;
  const exchanged = (await seal(5)).manifest;
  await expect(open({}, 5)).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  await expect(open({}, 4, randomUUID())).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  // The exchanged manifest says version 5 inside a package of version 4; the transfer and missing
  // manifests yield no content version.
  for (const change of [
    { manifest: exchanged },
    { manifest: { ...manifest, purpose: 'transfer' as const } },
    { manifest: undefined },
    { formatVersion: 2 as never },
  ]) {
    await expect(open(change)).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  }
  // Version and purpose agree here, so only decrypting the content shows that the manifest belongs
  // to another seal.
  await expect(open({ manifest: (await seal(4)).manifest })).rejects.toThrow('SECURITY_ARCHIVE_DECRYPT');
});
