/*
 * Encrypts an account's recovery code ten times, each time under a random secret that appears only
 * in its own emergency code, and gets it back from any one of those codes. Creating first checks
 * the recovery code against the pinned public keys, then returns the set of ciphertexts apart from
 * the codes. Opening parses the typed code, finds its slot in the set and decrypts it. The ids of
 * user, set and slot are authenticated with each ciphertext, so a slot can't be moved elsewhere.
 */
import { type Bytes, b64, hex, randomBytes, sha, unb64, unhex, utf8 } from './encoding';
import {
  canonicalCode,
  groupsOfEight,
  type RecoveryCode,
  type RecoveryPublicKeys,
  recoveryKeys,
} from './recovery-crypto';

export interface EmergencySlot {
  id: string;
  iv: string;
  /** The recovery code, encrypted with the secret of the slot's own emergency code. */
  ciphertext: string;
}

export interface EmergencyCodeSet {
  formatVersion: 1;
  id: string;
  userId: string;
  slots: EmergencySlot[];
}

/** "NADRI2-", the ids of set and slot, the secret and a checksum, in groups of eight digits. */
export type EmergencyCode = string;

/**
 * Opening demands exactly this number too, so changing it makes existing sets unreadable.
 */
const SLOTS = 10;
const SECRET_BYTES = 32;
const IV_BYTES = 12;
/** The 78 characters of a recovery code without its dashes, and the tag. */
const CIPHERTEXT_BYTES = 78 + 16;
const RECOVERY_CODE = /^NADRI1[0-9A-F]{72}$/;
const EMERGENCY_CODE = /^NADRI2([0-9A-F]{32})([0-9A-F]{32})([0-9A-F]{64})([0-9A-F]{8})$/;

/** The code must be the one with which the account's verified recovery was set up. */
export async function validateLegacyRecovery(
  code: RecoveryCode,
  userId: string,
  pinned: RecoveryPublicKeys,
): Promise<void> {
  // The keys are derived again with the pinned salt, since another salt would give other keys for
  // the same code.
  const keys = await recoveryKeys(code, pinned.salt, userId);
  if (keys.verifier !== pinned.verifier || keys.encryptionPublicKey !== pinned.encryptionPublicKey) {
    throw new Error('SECURITY_EMERGENCY_RECOVERY_MISMATCH');
  }
}

const checksum = async (body: string) =>
  (await sha(`nadri-emergency-code-v1\n${body}`)).slice(0, 8).toUpperCase();

/**
 * The ids go in as lower-case UUIDs with dashes. Opening has to restore that form from the code's
 * digits, or the tag won't match.
 */
const slotCipher = (iv: Bytes, userId: string, setId: string, slotId: string) => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8(['nadri-emergency-wrap-v1', userId, setId, slotId].join('\n')),
  tagLength: 128,
});

async function displayCode(setId: string, slotId: string, secret: Bytes): Promise<EmergencyCode> {
  // The body has 32 + 32 + 64 = 128 digits. It is put in upper case before the checksum, because
  // parsing computes the checksum over upper-case digits.
  const body = `${setId}${slotId}${hex(secret)}`.replaceAll('-', '').toUpperCase();
  return `NADRI2-${groupsOfEight(body + (await checksum(body)))}`;
}

export async function createEmergencyCodes(
  code: RecoveryCode,
  userId: string,
  pinned: RecoveryPublicKeys,
): Promise<{ set: EmergencyCodeSet; codes: EmergencyCode[] }> {
  await validateLegacyRecovery(code, userId, pinned);
  const plaintext = utf8(canonicalCode(code));
  const set: EmergencyCodeSet = { formatVersion: 1, id: crypto.randomUUID(), userId, slots: [] };
  const codes: EmergencyCode[] = [];
  while (codes.length < SLOTS) {
    const id = crypto.randomUUID();
    const secret = randomBytes(SECRET_BYTES);
    const iv = randomBytes(IV_BYTES);
    try {
      const key = await crypto.subtle.importKey('raw', secret, 'AES-GCM', false, ['encrypt']);
      const ciphertext = await crypto.subtle.encrypt(slotCipher(iv, userId, set.id, id), key, plaintext);
      codes.push(await displayCode(set.id, id, secret));
      // Slots and codes are added in step, so the code at index 3 opens the slot at index 3.
      set.slots.push({ id, iv: b64(iv), ciphertext: b64(new Uint8Array(ciphertext)) });
    } finally {
      secret.fill(0);
    }
  }
  return { set, codes };
}

const toUuid = (digits: string) =>
  digits.toLowerCase().replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, '$1-$2-$3-$4-$5');

export async function parseEmergencyCode(
  code: EmergencyCode,
): Promise<{ setId: string; slotId: string; secret: Bytes }> {
  const parts = EMERGENCY_CODE.exec(canonicalCode(code));
  const [, setId, slotId, secret, check] = parts ?? [];
  // Text that doesn't match the pattern leaves these parts undefined and gets the same error as a
  // wrong checksum.
  if (!setId || !slotId || !secret || (await checksum(setId + slotId + secret)) !== check) {
    throw new Error('EMERGENCY_CODE_INVALID');
  }
  // The caller owns the secret and has to wipe it, as openEmergencyCode does.
  return { setId: toUuid(setId), slotId: toUuid(slotId), secret: unhex(secret) };
}

/** Returns the recovery code without its dashes. */
export async function openEmergencyCode(
  code: EmergencyCode,
  userId: string,
  set: EmergencyCodeSet,
): Promise<RecoveryCode> {
  // Parsing stays outside the try block, so that a typing error keeps its own message and isn't
  // reported as a code that doesn't fit.
  const { setId, slotId, secret } = await parseEmergencyCode(code);
  try {
    const slot = findSlot(set, userId, setId, slotId);
    const iv = unb64(slot.iv);
    const ciphertext = unb64(slot.ciphertext);
    if (iv.length !== IV_BYTES || ciphertext.length !== CIPHERTEXT_BYTES) throw new Error('slot length');
    const key = await crypto.subtle.importKey('raw', secret, 'AES-GCM', false, ['decrypt']);
    const plaintext = await crypto.subtle.decrypt(slotCipher(iv, userId, setId, slotId), key, ciphertext);
    const recoveryCode = new TextDecoder('utf-8', { fatal: true }).decode(plaintext);
    if (!RECOVERY_CODE.test(recoveryCode)) throw new Error('slot content');
    return recoveryCode;
  } catch {
    throw new Error('SECURITY_EMERGENCY_CODE');
  } finally {
    secret.fill(0);
  }
}

function findSlot(set: EmergencyCodeSet, userId: string, setId: string, slotId: string): EmergencySlot {
  // The map merges repeated ids: ten slots with one id used twice give a size of 9 and are
  // refused.
  const slots = new Map(set.slots.map((slot) => [slot.id, slot]));
  const slot = slots.get(slotId);
  const fits =
    set.formatVersion === 1 &&
    set.userId === userId &&
    set.id === setId &&
    set.slots.length === SLOTS &&
    slots.size === SLOTS;
  if (!fits || !slot) throw new Error('another set');
  return slot;
}
