import type { ArchiveStorage } from './archive-storage';
import { type ArchiveBinding, type ArchiveManifest, openArchive, sealArchive } from './chunked-archive';
import { decodeJson, encodeJson, sha, unb64 } from './encoding';
import { ephemeral, open, type RecoveryEnvelope, seal, transferKey } from './recovery-crypto';

/** A new device's request to the account's trusted devices. */
export interface TransferRequestFields {
  id: string;
  /** The new device and its credential. */
  deviceId: string;
  publicKey: string;
  ephemeralPublicKey: string;
  nonce: string;
  expiresAt: string;
}

/** The history for a new device; `publicKey` is the sender's key for this transfer. */
export type TransferPackage = { id: string; publicKey: string } & (
  | { formatVersion: 3; manifest: ArchiveManifest }
  | { formatVersion: 1; envelope: RecoveryEnvelope }
);

export interface TransferOffer {
  /** The package, as the base64 of its JSON text. */
  ciphertext: string;
  digest: string;
}

export const TRANSFER_REQUEST_LABEL = 'nadri-transfer-request-v1';
const CONTENT_VERSION = 1;

/** Signed by the new device. Approval, keys and offer of the transfer are bound to this text. */
export function transferText(userId: string, request: TransferRequestFields): string {
  return [
    TRANSFER_REQUEST_LABEL,
    userId,
    request.id,
    request.deviceId,
    request.publicKey,
    request.ephemeralPublicKey,
    request.nonce,
    new Date(request.expiresAt).toISOString(),
  ].join('\n');
}

/** Signed by the authorizing device over the digest of the package. */
export const transferOfferText = (binding: string, digest: string): string =>
  ['nadri-transfer-offer-v1', binding, digest].join('\n');

const archiveBinding = (userId: string, archiveId: string): ArchiveBinding => ({
  formatVersion: 3,
  purpose: 'transfer',
  userId,
  version: CONTENT_VERSION,
  archiveId,
});

/** With a storage the content is stored there in chunks, under the transfer's id. */
export async function sealTransfer(
  userId: string,
  id: string,
  recipientPublicKey: string,
  binding: string,
  content: unknown,
  storage?: Pick<ArchiveStorage, 'put'>,
): Promise<TransferOffer> {
  const pair = await ephemeral();
  const key = await transferKey(pair.privateKey, recipientPublicKey, binding);
  const { publicKey } = pair;
  let sealed: TransferPackage;
  if (storage) {
    const sink = storage.put.bind(storage, id);
    const { manifest } = await sealArchive(key, archiveBinding(userId, id), content, sink);
    sealed = { formatVersion: 3, id, publicKey, manifest };
  } else {
    const envelope = await seal(key, userId, CONTENT_VERSION, content);
    sealed = { formatVersion: 1, id, publicKey, envelope };
  }
  const ciphertext = encodeJson(sealed);
  return { ciphertext, digest: await sha(unb64(ciphertext)) };
}

export async function openTransfer(
  userId: string,
  id: string,
  privateKey: string,
  binding: string,
  ciphertext: string,
  storage?: Pick<ArchiveStorage, 'get'>,
): Promise<unknown> {
  const sealed = decodeJson(ciphertext) as TransferPackage | null | undefined;
  if ((sealed?.formatVersion !== 1 && sealed?.formatVersion !== 3) || sealed.id !== id) {
    throw new Error('SECURITY_TRANSFER_PACKAGE');
  }
  const key = await transferKey(privateKey, sealed.publicKey, binding);
  if (sealed.formatVersion === 1) return open(key, userId, CONTENT_VERSION, sealed.envelope);
  if (!storage) throw new Error('SECURITY_ARCHIVE_STORAGE');
  return openArchive(key, archiveBinding(userId, id), sealed.manifest, storage.get.bind(storage, id));
}
