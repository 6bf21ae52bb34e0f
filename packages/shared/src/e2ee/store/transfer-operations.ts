/*
 * Moves an account's history from one device to another through operations that change the given
 * record in place. The new device keeps a request with a private key in `transferPending`; a
 * device with the history approves the request's binding text and seals a package for it. The new
 * device then opens and merges the package, and a last call clears the request. A request made
 * from an invitation also needs its offer verified before opening. The binding must be the same
 * text at each of these steps, as approval, key derivation and signature depend on it.
 */
import { ownEntry } from '../../values';
import type { CryptoRecord, TransferPending } from '../crypto-record';
import { verify25519 } from '../curve25519-compat';
import { b64, randomBytes, sha, unb64, utf8 } from '../encoding';
import { isLooseId } from '../identifiers';
import { ephemeral, type RecoveryKeys } from '../recovery-crypto';
import { parseRecoveryInvitation, qrRequestNonce, verifyQrAuthorizer } from '../recovery-qr';
import type { DeviceRoster } from '../roster-trust';
import {
  openTransfer,
  sealTransfer,
  TRANSFER_REQUEST_LABEL,
  transferOfferText,
  transferText,
} from '../transfer-package';
import type { HandoffCall, HandoffFamily } from './handoff-operation';
import { merge, packageOf } from './record-merge';
import { adoptedRecovery, publicRecoveryKeys } from './recovery-snapshot';
import { dropForeignUploads } from './set-aside';
import type { StoreResult } from './store-operations';

/** Half a minute less than the service allows, because clocks differ. */
const REQUEST_LIFETIME_MS = 570_000;
const NONCE_BYTES = 32;
/**
 * Must equal the number of lines that `transferText` joins: the label, the user id and six fields
 * of the request.
 */
const BINDING_LINES = 8;

/** The page knows the service's time, and the computer's own clock may be hours off. */
export const timeOf = ({ now }: { now?: unknown }): number => (typeof now === 'number' ? now : Date.now());

/**
 * Answers with a request go through this, so the private key stays in the record.
 */
const withoutPrivateKey = ({ privateKey: _, ...request }: TransferPending) => request;

/** On the new device: creates one request, which stays until it is discarded or completed. */
async function createTransfer({
  userId,
  record,
  input,
}: HandoffCall<'transfer_create'>): Promise<StoreResult<'transfer_create'>> {
  const now = timeOf(input);
  const invitation = input.qrInvitation
    ? parseRecoveryInvitation(input.qrInvitation, userId, now)
    : undefined;
  // A repeated call gets the request that is already there, so its key pair still fits an offer on
  // its way. An invitation must match the stored one exactly; if the pending request was made
  // without one, nothing matches and the call is refused.
  if (record.transferPending) {
    if (invitation && JSON.stringify(invitation) !== JSON.stringify(record.transferQr?.invitation)) {
      throw new Error('SECURITY_QR_TRANSFER_PENDING');
    }
    return { pending: withoutPrivateKey(record.transferPending) };
  }

  dropForeignUploads(record);
  const pair = await ephemeral();
  // Callers can shorten the lifetime but not extend it: 60,000 stays as it is, while 900,000
  // becomes 570,000.
  const lifetime = Math.min(Number(input.lifetimeMs ?? REQUEST_LIFETIME_MS), REQUEST_LIFETIME_MS);
  const expiry = now + lifetime;
  const pending: TransferPending = {
    id: crypto.randomUUID(),
    nonce: b64(randomBytes(NONCE_BYTES)),
    ephemeralPublicKey: pair.publicKey,
    privateKey: pair.privateKey,
    expiresAt: new Date(expiry).toISOString(),
  };
  // A leftover `transferQr` would make `openOffer` demand a verified QR offer for a request that
  // was made without an invitation.
  delete record.transferQr;
  if (invitation) {
    const identity = { deviceId: String(input.deviceId), publicKey: String(input.publicKey) };
    // The order matters: the nonce is derived from the request with its final expiry, and the
    // binding contains both. A request never outlives its invitation, so with two minutes left on
    // the invitation it ends in two minutes.
    pending.expiresAt = new Date(Math.min(expiry, Date.parse(invitation.expiresAt))).toISOString();
    pending.nonce = await qrRequestNonce(invitation, { ...pending, ...identity });
    record.transferQr = { invitation, requestBinding: transferText(userId, { ...pending, ...identity }) };
  }
  // Set only after everything above has succeeded, so a failed nonce derivation leaves no pending
  // request behind.
  record.transferPending = pending;
  return { pending: withoutPrivateKey(pending) };
}

/** The binding of the request in the input, which must belong to exactly this account, id and key. */
function requireBinding({ userId, input }: HandoffCall<'transfer_approve'>): {
  id: string;
  binding: string;
  expiry: number;
} {
  const id = String(input.id);
  const binding = String(input.binding);
  const lines = binding.split('\n');
  // The skipped lines are the device id, its public key and the nonce. They are not compared here,
  // but they stay part of the binding, which is stored and compared as a whole.
  const [label, account, transferId, , , ephemeralPublicKey, , expiresAt] = lines;
  const fits =
    lines.length === BINDING_LINES &&
    label === TRANSFER_REQUEST_LABEL &&
    account === userId &&
    transferId === id &&
    ephemeralPublicKey === input.ephemeralPublicKey;
  if (!fits) throw new Error('SECURITY_TRANSFER_BINDING');
  return { id, binding, expiry: Date.parse(expiresAt ?? '') };
}

/** On the trusted device. An approval stays valid and can be repeated, even after the request has ended. */
export function approveTransfer(call: HandoffCall<'transfer_approve'>): StoreResult<'transfer_approve'> {
  const { record } = call;
  const { id, binding, expiry } = requireBinding(call);
  const approved = ownEntry(record.transferApproved, id);
  // An id that was approved once can't be approved again with another key, nonce or expiry.
  if (approved !== undefined && approved !== binding) throw new Error('SECURITY_TRANSFER_BINDING');
  // Written as a negation so that an unreadable expiry is refused too: `Date.parse` gives NaN, and
  // no comparison with NaN is true. The time matters only for a first approval.
  if (approved === undefined && !(expiry > timeOf(call.input))) throw new Error('SECURITY_TRANSFER_EXPIRED');
  record.transferApproved = { ...record.transferApproved, [id]: binding };
  return { approved: true };
}

function checkTransfer(call: HandoffCall<'transfer_check'>): StoreResult<'transfer_check'> {
  const { record } = call;
  const { id, binding } = requireBinding(call);
  // Compares the whole text, so an approval for the same id with a different device or nonce
  // doesn't count.
  if (ownEntry(record.transferApproved, id) !== binding) {
    throw new Error('SECURITY_TRANSFER_APPROVAL_MISSING');
  }
  return ownEntry(record.transferQrApproved, id) ? { approved: true, qr: true } : { approved: true };
}

/** Encrypted once per request, because the other device may have started the download. */
async function sealForDevice(call: HandoffCall<'transfer_seal'>): Promise<StoreResult<'transfer_seal'>> {
  // Throws before anything is encrypted unless exactly this binding was approved.
  checkTransfer(call);
  const { userId, record, input, storage } = call;
  const id = String(input.id);
  const known = ownEntry(record.transferOutgoing, id);
  if (known) return { ...known };
  const { recovery } = record;
  // Only the public part of the recovery keys goes along. `adoptRecovery` on the receiving side
  // refuses a package that contains a secret one.
  const content = {
    ...packageOf(userId, record),
    recovery: recovery && { keys: publicRecoveryKeys(recovery.keys), version: recovery.version },
  };
  const peerKey = String(input.ephemeralPublicKey);
  const offer = await sealTransfer(userId, id, peerKey, String(input.binding), content, storage);
  record.transferOutgoing = { ...record.transferOutgoing, [id]: offer };
  return { ...offer };
}

/** On a device that has scanned a code: the offer must come from the device that showed it. */
async function verifyQrOffer({
  record,
  input,
}: HandoffCall<'qr_offer_verify'>): Promise<StoreResult<'qr_offer_verify'>> {
  const { transferQr, transferPending } = record;
  if (!transferQr || transferPending?.id !== input.id) throw new Error('SECURITY_QR_TRANSFER');
  // This text was made on this device with the request, so the offer is checked against what was
  // really asked for and not against the input.
  const binding = transferQr.requestBinding;
  if (binding !== input.binding) throw new Error('SECURITY_TRANSFER_BINDING');
  const { invitation } = transferQr;
  await verifyQrAuthorizer(invitation, input.roster as DeviceRoster, String(input.authorizerDeviceId));

  const payloadDigest = await sha(unb64(String(input.payload)));
  // The key comes from the scanned invitation. The signed text joins the binding and the digest,
  // so a signature for another request or another package fails.
  const isSigned = await verify25519(
    unb64(invitation.authorizerPublicKey),
    unb64(String(input.signature)),
    utf8(transferOfferText(binding, payloadDigest)),
  );
  if (!isSigned) throw new Error('SECURITY_TRANSFER_SIGNATURE');
  // Remembers which package was verified: `openOffer` accepts only a ciphertext with this digest.
  record.transferQr = { ...transferQr, binding, payloadDigest };
  return { verified: true };
}

async function openOffer({
  userId,
  record,
  input,
  storage,
}: HandoffCall<'transfer_open'>): Promise<StoreResult<'transfer_open'>> {
  const id = String(input.id);
  // A repeated call after success neither decrypts nor merges again.
  if (record.restoredTransfer === id) return { restored: true };
  const { transferPending, transferQr } = record;
  if (transferPending?.id !== id) throw new Error('SECURITY_TRANSFER_OPERATION');
  const binding = String(input.binding);
  const ciphertext = String(input.ciphertext);
  if (transferQr) {
    const isVerified =
      transferQr.binding === binding && transferQr.payloadDigest === (await sha(unb64(ciphertext)));
    if (!isVerified) throw new Error('SECURITY_QR_OFFER_REQUIRED');
  }
  // Decryption comes before the first change to the record, so a package that can't be opened
  // leaves it as it was.
  const content = await openTransfer(userId, id, transferPending.privateKey, binding, ciphertext, storage);
  merge(userId, record, content);
  delete record.ownBootstrap;
  adoptRecovery(record, (content as { recovery?: { keys: RecoveryKeys; version: number } }).recovery);
  // Set last, as it marks the transfer as opened for `assertTransferReady`. The pending request
  // stays until `completeTransfer` clears it.
  record.restoredTransfer = id;
  return { restored: true };
}

function adoptRecovery(
  record: CryptoRecord,
  received: { keys: RecoveryKeys; version: number } | undefined,
): void {
  if (!received) return;
  if (received.keys.signingKey !== undefined || received.keys.encryptionKey !== undefined) {
    throw new Error('SECURITY_TRANSFER_RECOVERY_SECRET');
  }
  record.recovery = adoptedRecovery(received.keys, received.version);
}

function completeTransfer({
  record,
  input,
}: HandoffCall<'transfer_complete'>): StoreResult<'transfer_complete'> {
  const id = String(input.id);
  // The call can be repeated: the first one moves the id to `completedTransfer`, and later ones
  // find it there. Only the latest completed id is remembered, so an older one is refused.
  if (record.restoredTransfer === id) {
    delete record.transferPending;
    delete record.transferQr;
    delete record.restoredTransfer;
    record.completedTransfer = id;
  } else if (record.completedTransfer !== id) {
    throw new Error('SECURITY_TRANSFER_ACK');
  }
  return { completed: true };
}

/** Removes offers whose requests the service no longer lists. */
function cleanUpTransfers({
  record,
  input,
}: HandoffCall<'transfer_cleanup'>): StoreResult<'transfer_cleanup'> {
  const { activeIds } = input;
  if (!Array.isArray(activeIds) || !activeIds.every(isLooseId)) {
    throw new Error('SECURITY_TRANSFER_OPERATION');
  }
  // Looks only at requests with a sealed offer; an approval that has no offer yet stays. With
  // offers for a and b and only b active, a is removed and returned.
  const removed = Object.keys(record.transferOutgoing ?? {}).filter((id) => !activeIds.includes(id));
  for (const id of removed) {
    delete record.transferOutgoing?.[id];
    delete record.transferApproved?.[id];
    delete record.transferQrApproved?.[id];
  }
  return { removed };
}

/** Transfers the protected history from a trusted device to a new one. */
export const transferOperations: HandoffFamily = {
  transfer_create: createTransfer,

  transfer_pending({ record }) {
    const { transferPending, restoredTransfer, transferQr } = record;
    return {
      pending: transferPending ? withoutPrivateKey(transferPending) : null,
      restored: restoredTransfer ?? null,
      ...(transferQr && { qr: true }),
    };
  },

  transfer_discard({ record, input }) {
    // Once the package is opened, the request can no longer be discarded and has to be completed.
    if (!record.transferPending || record.transferPending.id !== input.id || record.restoredTransfer) {
      throw new Error('SECURITY_TRANSFER_OPERATION');
    }
    delete record.transferPending;
    delete record.transferQr;
    return { discarded: true };
  },

  transfer_approve: approveTransfer,
  transfer_check: checkTransfer,
  transfer_seal: sealForDevice,
  qr_offer_verify: verifyQrOffer,
  transfer_open: openOffer,
  transfer_complete: completeTransfer,
  transfer_cleanup: cleanUpTransfers,
};
