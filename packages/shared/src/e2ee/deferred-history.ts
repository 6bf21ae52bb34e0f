/*
 * Seals the payload of one group event into a separate encrypted copy for each device that will
 * join later, and opens such a copy. Sealing checks the recipient's certificate against its
 * roster, agrees on a key between a one-time X25519 pair and the certified key, encrypts with
 * AES-GCM, and has the author device sign the result. Opening goes the other way: strict decoding,
 * signature, then decryption. Both sides rebuild the header text from their own context, so a
 * difference in a single field makes the signature check fail.
 */
import { generateX25519, sharedX25519, verify25519 } from './curve25519-compat';
import { type Bytes, b64, randomBytes, sha, unb64, utf8 } from './encoding';
import type { ApplicationPayload } from './history-types';
import {
  type DeferredHistoryCertificate,
  type DeviceRoster,
  eventCredential,
  listedDevices,
  verifyRoster,
} from './roster-trust';

/** The group event that an envelope belongs to. */
export interface DeferredContext {
  chatId: string;
  groupId: string;
  generation: number;
  epoch: number;
  /** The sequence number that the service will assign to the event. */
  sequence: number;
  clientEventId: string;
  eventDigest: string;
  senderUserId: string;
  senderDeviceId: string;
}

interface EnvelopeHeader {
  formatVersion: 1;
  recipientUserId: string;
  recipientDeviceId: string;
  recipientPublicKey: string;
  ephemeralPublicKey: string;
  nonce: string;
}

/** A payload for one device that will join the group later. */
export interface DeferredEnvelope extends EnvelopeHeader {
  ciphertext: string;
  /** Signed by the author device's credential. */
  signature: string;
}

export interface DeferredRecipient {
  userId: string;
  deviceId: string;
}

const TAG_BYTES = 16;
const MAX_PAYLOAD_BYTES = 1024 * 1024;
export const MAX_DEFERRED_CIPHERTEXT_BYTES = MAX_PAYLOAD_BYTES + TAG_BYTES;
/** With one event. */
export const MOST_DEFERRED_COPIES = 256;
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const SIGNATURE_BYTES = 64;

/** Only the canonical encoding is accepted, because signatures cover the encoded text. */
function strictBytes(value: unknown, maximum: number, minimum = maximum): Bytes {
  // The length is checked before decoding, so that oversized text is never decoded. A 32-byte key
  // may have at most 11 * 4 = 44 characters.
  const bytes = typeof value === 'string' && value.length <= Math.ceil(maximum / 3) * 4 && decode(value);
  // unb64 also takes white space, missing padding and stray trailing bits: "YQ", "YQ==" and "YR=="
  // give the same byte, but only "YQ==" is what b64 writes.
  if (!bytes || bytes.length < minimum || bytes.length > maximum || b64(bytes) !== value) {
    throw new Error('SECURITY_DEFERRED_BYTES');
  }
  return bytes;
}

function decode(text: string): Bytes | undefined {
  try {
    return unb64(text);
  } catch {
    return undefined;
  }
}

/**
 * The digest covers the decoded bytes, so two base64 spellings of the same bytes agree. Malformed
 * base64 throws at once instead of rejecting the promise.
 */
export const deferredEventDigest = (bytes: string): Promise<string> => sha(unb64(bytes));

export function recoveryDeviceCertificateText(userId: string, deviceId: string, publicKey: string): string {
  return ['nadri-recovery-device-key-v1', userId, deviceId, publicKey].join('\n');
}

/**
 * The order and the JSON types of the fields are part of the format: a sequence of 7 and one of
 * "7" give different texts. A change here makes existing envelopes fail both the signature check
 * and decryption.
 */
export function deferredEnvelopeHeader(context: DeferredContext, header: EnvelopeHeader): string {
  return JSON.stringify([
    'nadri-group-deferred-history-v1',
    header.formatVersion,
    context.chatId,
    context.groupId,
    context.generation,
    context.epoch,
    context.sequence,
    context.clientEventId,
    context.eventDigest,
    context.senderUserId,
    context.senderDeviceId,
    header.recipientUserId,
    header.recipientDeviceId,
    header.recipientPublicKey,
    header.ephemeralPublicKey,
    header.nonce,
  ]);
}

export function deferredEnvelopeText(
  context: DeferredContext,
  envelope: Omit<DeferredEnvelope, 'signature'>,
): string {
  const header = deferredEnvelopeHeader(context, envelope);
  return JSON.stringify(['nadri-group-deferred-signature-v1', header, envelope.ciphertext]);
}

/**
 * Without a reset the floor is 1. The version of the reset itself is included, because an
 * account_reset event can carry a key too.
 */
const lastResetVersion = ({ events }: DeviceRoster) =>
  events.findLast(({ action }) => action === 'account_reset')?.version ?? 1;

/** Keys of the device since the account's last reset, or since an earlier version. */
export function deferredAuthorCredentials(
  roster: DeviceRoster,
  deviceId: string,
  floor = lastResetVersion(roster),
): string[] {
  const listed = listedDevices(roster);
  // With a reset at version 7, a key added at version 3 is left out, while those of versions 7 and
  // 9 stay, in the order of the events.
  const keys = roster.events
    .filter(
      ({ version, targetDeviceId, action }) =>
        version >= floor &&
        targetDeviceId === deviceId &&
        (action === 'add' || action === 'rotate' || action === 'account_reset'),
    )
    .map((event) => eventCredential(event, listed))
    .filter((key) => !!key) as string[];
  return [...new Set(keys)];
}

export async function verifyDeferredRecipientCertificate(
  recipient: DeferredRecipient,
  rosters: readonly DeviceRoster[],
): Promise<DeferredHistoryCertificate> {
  const { userId, deviceId } = recipient;
  const roster = rosters.find((candidate) => candidate.userId === userId);
  const device = roster?.devices.find(({ id, status }) => id === deviceId && status === 'active');
  const certificate = device?.deferredHistoryKey;
  if (!roster || !device || !certificate) throw new Error('SECURITY_DEFERRED_RECIPIENT');
  // The credential that checks the certificate below comes from this roster, so the roster has to
  // be verified first.
  await verifyRoster(roster);
  // The result isn't needed. The call is there to throw if the key has the wrong length or isn't
  // in canonical base64.
  strictBytes(certificate.publicKey, KEY_BYTES);
  const credential = strictBytes(device.credentialPublicKey, KEY_BYTES);
  const signature = strictBytes(certificate.signature, SIGNATURE_BYTES);
  const text = recoveryDeviceCertificateText(userId, deviceId, certificate.publicKey);
  if (!(await verify25519(credential, signature, utf8(text)))) {
    throw new Error('SECURITY_DEFERRED_CERTIFICATE');
  }
  return certificate;
}

/** The header is part of the key derivation and of the additional data. */
async function envelopeCipher(privateKey: Bytes, publicKey: string, header: Bytes, nonce: Bytes) {
  const shared = await sharedX25519(privateKey, strictBytes(publicKey, KEY_BYTES));
  try {
    const material = await crypto.subtle.importKey('raw', shared, 'HKDF', false, ['deriveKey']);
    const key = await crypto.subtle.deriveKey(
      { name: 'HKDF', hash: 'SHA-256', salt: utf8('nadri-group-deferred-kdf-v1'), info: header },
      material,
      { name: 'AES-GCM', length: KEY_BYTES * 8 },
      false,
      ['encrypt', 'decrypt'],
    );
    const parameters = { name: 'AES-GCM', iv: nonce, additionalData: header, tagLength: TAG_BYTES * 8 };
    return { key, parameters };
  } finally {
    // The raw shared secret is wiped even if the derivation throws. The derived key can't be
    // exported.
    shared.fill(0);
  }
}

/** `sign` signs with the author device's credential and returns base64. */
export async function createDeferredEnvelopes(
  context: DeferredContext,
  payload: ApplicationPayload,
  recipients: readonly DeferredRecipient[],
  rosters: readonly DeviceRoster[],
  sign: (bytes: Bytes) => Promise<string>,
): Promise<DeferredEnvelope[]> {
  const plaintext = utf8(JSON.stringify(payload));
  // Device ids must differ even between users: two recipients with one device id give a set of
  // size 1 and are refused. An empty list passes and gives no envelopes.
  const deviceIds = new Set(recipients.map(({ deviceId }) => deviceId));
  if (recipients.length > MOST_DEFERRED_COPIES || deviceIds.size !== recipients.length) {
    throw new Error('SECURITY_DEFERRED_RECIPIENTS');
  }
  // The limit counts UTF-8 bytes of the JSON text, not characters, and matches what the opening
  // side accepts once the tag is added.
  if (plaintext.length > MAX_PAYLOAD_BYTES) throw new Error('SECURITY_DEFERRED_SIZE');

  // All are awaited, so that no signing or encryption continues after this call has failed.
  const results = await Promise.allSettled(
    recipients.map(async (recipient) => {
      const { publicKey } = await verifyDeferredRecipientCertificate(recipient, rosters);
      return createEnvelope(context, plaintext, recipient, publicKey, sign);
    }),
  );
  // Envelopes come back in the order of the recipients. One failed recipient fails the whole call,
  // with the reason of the first in that order.
  return results.map((result) => {
    if (result.status === 'rejected') throw result.reason;
    return result.value;
  });
}

async function createEnvelope(
  context: DeferredContext,
  plaintext: Bytes,
  recipient: DeferredRecipient,
  recipientPublicKey: string,
  sign: (bytes: Bytes) => Promise<string>,
): Promise<DeferredEnvelope> {
  // Each copy has its own key pair and nonce, so no two copies share an encryption key.
  const pair = await generateX25519();
  try {
    const nonce = randomBytes(NONCE_BYTES);
    const header: EnvelopeHeader = {
      formatVersion: 1,
      recipientUserId: recipient.userId,
      recipientDeviceId: recipient.deviceId,
      recipientPublicKey,
      ephemeralPublicKey: b64(pair.publicKey),
      nonce: b64(nonce),
    };
    const headerBytes = utf8(deferredEnvelopeHeader(context, header));
    // The public key is a parameter so that the fallback can replace it, while the header goes on
    // naming the recipient's published key.
    const cipherFor = (publicKey: string) => envelopeCipher(pair.privateKey, publicKey, headerBytes, nonce);
    // Anybody can publish a key for which nothing can be sealed. Others write all the same: nobody can open that copy.
    const { key, parameters } = await cipherFor(recipientPublicKey).catch(async () => {
      const { privateKey, publicKey } = await generateX25519();
      // With this private key gone, nobody can derive the key of the copy, yet it looks like the
      // others and is signed like them.
      privateKey.fill(0);
      return cipherFor(b64(publicKey));
    });
    // Web Crypto appends the tag to the ciphertext, so 100 bytes of payload become 116.
    const encrypted = await crypto.subtle.encrypt(parameters, key, plaintext);
    const envelope = { ...header, ciphertext: b64(new Uint8Array(encrypted)) };
    return { ...envelope, signature: await sign(utf8(deferredEnvelopeText(context, envelope))) };
  } finally {
    pair.privateKey.fill(0);
  }
}

/** The caller checks whether the payload agrees with the context and the service's routing fields. */
export async function openDeferredEnvelope(
  context: DeferredContext,
  envelope: DeferredEnvelope,
  privateKey: string,
  authorPublicKey: string | readonly string[],
): Promise<ApplicationPayload> {
  // A missing envelope fails here with the same error as a malformed field, so the lines below can
  // read its fields directly.
  const nonce = strictBytes(envelope?.nonce, NONCE_BYTES);
  // The minimum is the tag alone, which is the ciphertext of an empty plaintext.
  const ciphertext = strictBytes(envelope.ciphertext, MAX_DEFERRED_CIPHERTEXT_BYTES, TAG_BYTES);
  strictBytes(envelope.recipientPublicKey, KEY_BYTES);
  const signature = strictBytes(envelope.signature, SIGNATURE_BYTES);
  // One key or several are accepted, as a device may have rotated its credential. A single
  // malformed key rejects the call, and an empty list fails the signature check.
  const authorKeys = [authorPublicKey].flat().map((key) => strictBytes(key, KEY_BYTES));
  const text = utf8(deferredEnvelopeText(context, envelope));
  // The signature is checked before the private key is decoded or used.
  if (envelope.formatVersion !== 1 || !(await anyVerifies(authorKeys, signature, text))) {
    throw new Error('SECURITY_DEFERRED_SIGNATURE');
  }

  let ownKey: Bytes | undefined;
  try {
    ownKey = unb64(privateKey);
    const header = utf8(deferredEnvelopeHeader(context, envelope));
    const { key, parameters } = await envelopeCipher(ownKey, envelope.ephemeralPublicKey, header, nonce);
    const plaintext = await crypto.subtle.decrypt(parameters, key, ciphertext);
    // The fatal decoder throws on invalid UTF-8 instead of putting in replacement characters. Like
    // a wrong key or bad JSON, that ends in the one error below.
    return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(plaintext));
  } catch {
    throw new Error('SECURITY_DEFERRED_DECRYPT');
  } finally {
    ownKey?.fill(0);
  }
}

async function anyVerifies(keys: readonly Bytes[], signature: Bytes, text: Bytes): Promise<boolean> {
  for (const key of keys) if (await verify25519(key, signature, text)) return true;
  return false;
}
