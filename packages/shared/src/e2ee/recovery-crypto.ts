/*
 * Derives X25519 and Ed25519 recovery keys from a typed code, seals backups for several
 * recipients, and checks a backup against the account's device roster. Sealing makes a fresh
 * content key, encrypts the content once, and wraps that key for each recipient through an
 * ephemeral X25519 agreement; opening goes the same way back. Secrets pass through `derive`, and
 * ciphertexts through `seal` and `open`, which must agree on context, user and version. Opening
 * and verifying are separate steps, and neither calls the other. Keys and ciphertexts cross
 * function borders as base64 text, and no state is kept between calls.
 */
import {
  generateX25519,
  private25519,
  public25519,
  sharedX25519,
  sign25519,
  verify25519,
} from './curve25519-compat';
import { type Bytes, b64, hex, randomBytes, sha, unb64, unhex, utf8 } from './encoding';
import { type DeviceRoster, eventCredential, listedDevices, verifyRoster } from './roster-trust';

export { b64, sha, unb64 } from './encoding';

/** "NADRI1-", 64 digits of the secret and 8 of its checksum, in groups of eight. */
export type RecoveryCode = string;

/**
 * The public half of what `recoveryKeys` derives. `verifier` is the Ed25519 public key, and `salt`
 * is needed besides the code to derive the same keys again.
 */
export interface RecoveryPublicKeys {
  encryptionPublicKey: string;
  verifier: string;
  salt: string;
}

export interface RecoveryKeys extends RecoveryPublicKeys {
  /** The private keys are removed from the account's record once the user has confirmed the code. */
  encryptionKey?: string;
  signingKey?: string;
  rootCertificate?: string;
  identityFingerprint?: string;
}

export type DerivedRecoveryKeys = RecoveryPublicKeys & { encryptionKey: string; signingKey: string };

export interface RecoveryEnvelope {
  formatVersion: 1;
  userId: string;
  version: number;
  iv: string;
  ciphertext: string;
}

/**
 * One version number stands in the package, in its encrypted content and in each wrapped key.
 * `unwrapSnapshotKey` refuses the package unless the three it looks at are equal.
 */
export interface RecoveryPackage {
  formatVersion: 2;
  userId: string;
  version: number;
  ephemeralPublicKey: string;
  encryptedPackage: RecoveryEnvelope;
  /** By recipient: "recovery" or a device id. */
  wrappedKeys: Record<string, RecoveryEnvelope>;
}

export interface RecoveryRoot extends RecoveryPublicKeys {
  identityFingerprint: string;
}

/** A backup as returned by the service. */
export interface RecoverySnapshot extends RecoveryRoot {
  formatVersion: 2 | 3;
  version: number;
  /** The backup was made for the devices that were active at this version of the roster. */
  recipientRosterVersion: number;
  rootCertificate: string;
  ciphertext: string;
  digest: string;
  authorizerDeviceId: string;
  snapshotSignature: string;
}

export interface KeyPair {
  privateKey: string;
  publicKey: string;
}

export const RECOVERY_RECIPIENT = 'recovery';

const ENVELOPE_CONTEXT = 'nadri-recovery-envelope-v1';
const KEY_BYTES = 32;
const IV_BYTES = 12;

/**
 * The text that the root certificate signs. Field order and the newline separator are part of the
 * signature, so a change to either makes existing certificates fail in `verifyRecoverySnapshot`.
 */
export function recoveryRootText(
  userId: string,
  { verifier, encryptionPublicKey, salt, identityFingerprint }: RecoveryRoot,
): string {
  return ['nadri-recovery-root-v2', userId, verifier, encryptionPublicKey, salt, identityFingerprint].join(
    '\n',
  );
}

export function recoverySnapshotText(
  userId: string,
  version: number,
  recipientRosterVersion: number,
  deviceId: string,
  digest: string,
  formatVersion = 2,
): string {
  // The format number is inside the signed label, so a signature made for format 2 doesn't verify
  // when the snapshot claims format 3.
  const label = `nadri-recovery-snapshot-v${formatVersion}`;
  return [label, userId, version, recipientRosterVersion, deviceId, digest].join('\n');
}

/** `binding` is the account id, or for transfers the whole request text. */
export async function derive(
  material: Uint8Array,
  salt: Uint8Array,
  binding: string,
  purpose: string,
): Promise<Bytes> {
  const key = await crypto.subtle.importKey('raw', material as Bytes, 'HKDF', false, ['deriveBits']);
  // Binding and purpose go into the HKDF info, so the same material yields unrelated keys for
  // another account or another use.
  const info = utf8(['nadri-recovery-v1', binding, purpose].join('\n'));
  const parameters = { name: 'HKDF', hash: 'SHA-256', salt: salt as Bytes, info };
  return new Uint8Array(await crypto.subtle.deriveBits(parameters, key, KEY_BYTES * 8));
}

/** Users type codes with any letter case, spacing and dashes, or paste the whole text of the saved file. */
export const canonicalCode = (code: string) =>
  code
    .toUpperCase()
    .replace(/[\s-]/g, '')
    .replace(/^NADRIRECOVERYV1/, '');

/**
 * The 72 digits of a code become nine groups. A rest of fewer than eight characters would be
 * dropped, and fewer than eight in all would match nothing, so callers must pass a multiple of
 * eight.
 */
export const groupsOfEight = (digits: string) => digits.match(/.{8}/g)!.join('-');

/**
 * The first 8 hex digits are 32 bits of the digest, so a random mistake in a code passes about
 * once in four billion. They are upper case because the comparison is made with the canonical
 * code.
 */
const codeChecksum = async (secret: Uint8Array) => (await sha(secret)).slice(0, 8).toUpperCase();

export async function generateRecovery(
  userId: string,
): Promise<{ code: RecoveryCode; keys: DerivedRecoveryKeys }> {
  const secret = randomBytes(KEY_BYTES);
  try {
    const digits = hex(secret).toUpperCase() + (await codeChecksum(secret));
    const code = `NADRI1-${groupsOfEight(digits)}`;
    // The keys are derived by parsing the finished code again, the same way as when a user types
    // it later. The salt is not part of the code and has to be kept with the public keys.
    return { code, keys: await recoveryKeys(code, b64(randomBytes(KEY_BYTES)), userId) };
  } finally {
    secret.fill(0);
  }
}

/**
 * Deterministic: the same code, salt and user id give the same keys. Another salt or user id
 * raises no error but gives different keys.
 */
export async function recoveryKeys(
  code: RecoveryCode,
  salt: string,
  userId: string,
): Promise<DerivedRecoveryKeys> {
  // Dashes are already gone here, so "nadri1-0123abcd-…" is matched as NADRI1 followed by 72 hex
  // digits. The anchors refuse a code that is too short or too long.
  const digits = /^NADRI1([0-9A-F]{64})([0-9A-F]{8})$/.exec(canonicalCode(code));
  if (!digits) throw new Error('RECOVERY_CODE_INVALID');
  const secret = unhex(digits[1]!);
  const seeds: Bytes[] = [];
  // Each seed is recorded before it is used, so that the `finally` block can wipe it even if
  // making the key fails.
  const keyFor = async (purpose: string, curve: 'X25519' | 'Ed25519') => {
    const seed = await derive(secret, unb64(salt), userId, purpose);
    seeds.push(seed);
    const key = private25519(seed, curve);
    return { privateKey: b64(key), publicKey: b64(await public25519(key, curve)) };
  };
  try {
    // A mistyped digit must fail here: without the checksum it would yield well-formed keys that
    // open nothing. The check is inside the `try` so that the secret is wiped on refusal too.
    if ((await codeChecksum(secret)) !== digits[2]) throw new Error('RECOVERY_CODE_INVALID');
    const encryption = await keyFor('backup-x25519', 'X25519');
    const signing = await keyFor('proof-ed25519', 'Ed25519');
    return {
      encryptionKey: encryption.privateKey,
      encryptionPublicKey: encryption.publicKey,
      signingKey: signing.privateKey,
      verifier: signing.publicKey,
      salt,
    };
  } finally {
    for (const bytes of [secret, ...seeds]) bytes.fill(0);
  }
}

export async function recoverySign(keys: { signingKey: string }, message: string): Promise<string> {
  return b64(await sign25519(unb64(keys.signingKey), utf8(message)));
}

const gcmKey = (key: string, use: 'encrypt' | 'decrypt') =>
  crypto.subtle.importKey('raw', unb64(key), 'AES-GCM', false, [use]);

/**
 * Context, user and version are authenticated but not encrypted. `seal` and `open` must build the
 * same bytes: an envelope sealed as version 3 and relabelled as 4 fails to decrypt.
 */
const gcmParameters = (iv: Bytes, context: string, userId: string, version: number) => ({
  name: 'AES-GCM',
  iv,
  additionalData: utf8([context, userId, version].join('\n')),
  tagLength: 128,
});

export async function seal(
  key: string,
  userId: string,
  version: number,
  content: unknown,
  context = ENVELOPE_CONTEXT,
): Promise<RecoveryEnvelope> {
  const iv = randomBytes(IV_BYTES);
  const ciphertext = await crypto.subtle.encrypt(
    gcmParameters(iv, context, userId, version),
    await gcmKey(key, 'encrypt'),
    utf8(JSON.stringify(content)),
  );
  return { formatVersion: 1, userId, version, iv: b64(iv), ciphertext: b64(new Uint8Array(ciphertext)) };
}

const isVersionFrom = (version: unknown, minimum: number) =>
  Number.isSafeInteger(version) && (version as number) >= minimum;

/**
 * `minimumVersion` is a floor, not an exact match: with 3, an envelope of version 5 opens and one
 * of version 2 is refused. The result is parsed JSON whose shape isn't checked against `T`.
 */
export async function open<T = unknown>(
  key: string,
  userId: string,
  minimumVersion: number,
  envelope: RecoveryEnvelope,
  context = ENVELOPE_CONTEXT,
): Promise<T> {
  const fits =
    envelope?.formatVersion === 1 &&
    envelope.userId === userId &&
    isVersionFrom(envelope.version, minimumVersion);
  // `iv` is false when the header doesn't fit, so the next line refuses a wrong header and a wrong
  // IV length with the same error.
  const iv = fits && unb64(envelope.iv);
  if (!iv || iv.length !== IV_BYTES) throw new Error('SECURITY_RECOVERY_ENVELOPE');
  const ciphertext = unb64(envelope.ciphertext);
  const cipherKey = await gcmKey(key, 'decrypt');
  try {
    const parameters = gcmParameters(iv, context, userId, envelope.version);
    return JSON.parse(
      new TextDecoder().decode(await crypto.subtle.decrypt(parameters, cipherKey, ciphertext)),
    );
  } catch {
    // A wrong key, altered bytes and content that isn't JSON are indistinguishable to the caller.
    throw new Error('SECURITY_RECOVERY_DECRYPT');
  }
}

const P256 = { name: 'ECDH', namedCurve: 'P-256' };

export async function ephemeral(): Promise<KeyPair> {
  // Extractable, because both halves leave as text: the private key as PKCS#8 and the public key
  // as the raw curve point, the forms that `transferKey` imports.
  const { privateKey, publicKey } = await crypto.subtle.generateKey(P256, true, ['deriveBits']);
  return {
    privateKey: b64(new Uint8Array(await crypto.subtle.exportKey('pkcs8', privateKey))),
    publicKey: b64(new Uint8Array(await crypto.subtle.exportKey('raw', publicKey))),
  };
}

/** Both devices build the same binding text, which is used twice in the key derivation. */
export async function transferKey(
  privateKey: string,
  peerPublicKey: string,
  binding: string,
): Promise<string> {
  // Each side combines its own private key with the other's public key and gets the same secret.
  // Binding texts that differ in one character lead to different keys.
  const own = await crypto.subtle.importKey('pkcs8', unb64(privateKey), P256, false, ['deriveBits']);
  const peer = await crypto.subtle.importKey('raw', unb64(peerPublicKey), P256, false, []);
  const shared = new Uint8Array(await crypto.subtle.deriveBits({ name: 'ECDH', public: peer }, own, 256));
  try {
    return b64(await derive(shared, utf8(binding), binding, 'd2d-aes-256-gcm'));
  } finally {
    shared.fill(0);
  }
}

export async function recoveryDeviceKey(): Promise<KeyPair> {
  const { privateKey, publicKey } = await generateX25519();
  try {
    return { privateKey: b64(privateKey), publicKey: b64(publicKey) };
  } finally {
    // The base64 text has been built by the time `finally` runs, so wiping the bytes doesn't
    // affect the result.
    privateKey.fill(0);
  }
}

/**
 * Gives the key that encrypts a wrapped key; it wraps nothing itself. The sender calls it with the
 * ephemeral private key and the recipient's public key, the recipient with its own private key and
 * the ephemeral public key, and both get the same result. User, version and recipient enter the
 * derivation, so one ephemeral pair can serve all recipients of a backup.
 */
export async function wrapKey(
  privateKey: string,
  publicKey: string,
  userId: string,
  version: number,
  recipient: string,
): Promise<string> {
  const shared = await sharedX25519(unb64(privateKey), unb64(publicKey));
  try {
    const salt = utf8(['nadri-recovery-kem-v2', userId, version].join('\n'));
    return b64(await derive(shared, salt, userId, `key-wrap\n${recipient}`));
  } finally {
    shared.fill(0);
  }
}

/**
 * Differs from the default envelope context and names the recipient, so a wrapped key can't be
 * opened as backup content or under another recipient's name.
 */
const wrapContext = (recipient: string) => `nadri-recovery-key-wrap-v2\n${recipient}`;

export interface WrappedSnapshotKey {
  snapshotKey: string;
  ephemeralPublicKey: string;
  wrappedKeys: Record<string, RecoveryEnvelope>;
}

/** A new key for one backup, wrapped for the recovery key and then for each device (X25519 public key by id). */
export async function wrapSnapshotKey(
  keys: Pick<RecoveryKeys, 'encryptionPublicKey'>,
  userId: string,
  version: number,
  devices: Record<string, string>,
): Promise<WrappedSnapshotKey> {
  // A new pair for each backup. Its private half isn't returned; recipients need only the public
  // half and their own private key.
  const pair = await recoveryDeviceKey();
  const snapshotKey = b64(randomBytes(KEY_BYTES));
  const wrapped: [string, RecoveryEnvelope][] = [];
  const wrapFor = async (recipient: string, publicKey: string) => {
    const key = await wrapKey(pair.privateKey, publicKey, userId, version, recipient);
    wrapped.push([recipient, await seal(key, userId, version, { snapshotKey }, wrapContext(recipient))]);
  };
  await wrapFor(RECOVERY_RECIPIENT, keys.encryptionPublicKey);
  // Entries with the same name overwrite each other in the final record, so no device id may equal
  // `RECOVERY_RECIPIENT`. Without devices, only the recovery key can open the backup.
  for (const [deviceId, publicKey] of Object.entries(devices)) await wrapFor(deviceId, publicKey);
  return { snapshotKey, ephemeralPublicKey: pair.publicKey, wrappedKeys: Object.fromEntries(wrapped) };
}

/** The fields that backup packages of all content forms share. */
interface WrappedPackage {
  formatVersion: number;
  userId: string;
  version: number;
  ephemeralPublicKey: string;
  wrappedKeys: Record<string, RecoveryEnvelope>;
}

/** `contentVersion` is the one in the package's content; it must equal the package's own. */
export async function unwrapSnapshotKey(
  privateKey: string,
  recipient: string,
  userId: string,
  minimumVersion: number,
  wrapped: WrappedPackage,
  formatVersion: number,
  contentVersion: unknown,
): Promise<string> {
  const keys = wrapped?.wrappedKeys;
  // Only own members count, so a recipient called "constructor" doesn't find something inherited.
  // A null package ends up without an envelope and is refused below.
  const envelope = keys && Object.hasOwn(keys, recipient) ? keys[recipient] : undefined;
  // The missing envelope is tested first because the other terms read `wrapped`. Requiring equal
  // versions stops old content from being presented under a newer number: a package of version 7
  // around content of version 6 is refused.
  if (
    !envelope ||
    wrapped.formatVersion !== formatVersion ||
    wrapped.userId !== userId ||
    !isVersionFrom(wrapped.version, minimumVersion) ||
    contentVersion !== wrapped.version ||
    envelope.version !== wrapped.version
  ) {
    throw new Error('SECURITY_RECOVERY_ENVELOPE');
  }
  const { version, ephemeralPublicKey } = wrapped;
  const key = await wrapKey(privateKey, ephemeralPublicKey, userId, version, recipient);
  const content = await open<{ snapshotKey: string }>(key, userId, version, envelope, wrapContext(recipient));
  return content.snapshotKey;
}

export async function sealRecovery(
  keys: Pick<RecoveryKeys, 'encryptionPublicKey'>,
  userId: string,
  version: number,
  content: unknown,
  devices: Record<string, string>,
): Promise<RecoveryPackage> {
  const { snapshotKey, ephemeralPublicKey, wrappedKeys } = await wrapSnapshotKey(
    keys,
    userId,
    version,
    devices,
  );
  const encryptedPackage = await seal(snapshotKey, userId, version, content);
  return { formatVersion: 2, userId, version, ephemeralPublicKey, encryptedPackage, wrappedKeys };
}

/**
 * `recipient` must match the private key: "recovery" with the derived encryption key, or a device
 * id with that device's X25519 key.
 */
export async function openRecovery<T = unknown>(
  privateKey: string,
  recipient: string,
  userId: string,
  minimumVersion: number,
  sealed: RecoveryPackage,
): Promise<T> {
  const contentVersion = sealed?.encryptedPackage?.version;
  const snapshotKey = await unwrapSnapshotKey(
    privateKey,
    recipient,
    userId,
    minimumVersion,
    sealed,
    2,
    contentVersion,
  );
  return open<T>(snapshotKey, userId, sealed.version, sealed.encryptedPackage);
}

/** Credential keys of the devices that were active at that version of the roster. */
function activeCredentials(roster: DeviceRoster, version: number): Map<string, string> {
  const listed = listedDevices(roster);
  const active = new Map<string, string>();
  for (const event of roster.events.slice(0, version)) {
    if (event.action === 'recovery_bind') continue;
    // After clearing, a reset goes on to the last branch, which enters its target as the only
    // active device.
    if (event.action === 'account_reset') active.clear();
    if (event.action === 'revoke') active.delete(event.targetDeviceId);
    else active.set(event.targetDeviceId, eventCredential(event, listed)!);
  }
  return active;
}

/** Verifies the backup's owner, the device that made it, and its bytes. Decrypts nothing. */
export async function verifyRecoverySnapshot(
  userId: string,
  snapshot: RecoverySnapshot | null | undefined,
  accountRoster: Omit<DeviceRoster, 'userId'>,
): Promise<void> {
  const roster: DeviceRoster = { ...accountRoster, userId };
  if (!snapshot) throw new Error('SECURITY_RECOVERY_CERTIFICATE');
  const { formatVersion, version, recipientRosterVersion, rootCertificate, identityFingerprint } = snapshot;
  // The certificate is checked with the snapshot's own verifier. With a roster at version 5, a
  // backup that claims recipients of version 6 is refused, since those events can't be looked up.
  const certified =
    (formatVersion === 2 || formatVersion === 3) &&
    rootCertificate &&
    identityFingerprint &&
    isVersionFrom(recipientRosterVersion, 1) &&
    recipientRosterVersion <= roster.version &&
    (await verify25519(
      unb64(snapshot.verifier),
      unb64(rootCertificate),
      utf8(recoveryRootText(userId, snapshot)),
    ));
  if (!certified) throw new Error('SECURITY_RECOVERY_CERTIFICATE');

  // Must come before the events are replayed below, because `activeCredentials` checks no
  // signatures.
  const verified = await verifyRoster(roster);
  if (verified.identityFingerprint !== identityFingerprint) {
    throw new Error('SECURITY_RECOVERY_ACCOUNT_IDENTITY');
  }
  // A reset continues whatever the service has given out as the account's devices before.
  const reset = roster.events.findLast(({ action }) => action === 'account_reset');
  // If the last reset is event 4, a backup made at roster version 3 is refused, and one made at
  // version 4 goes on to the next checks.
  if (reset && recipientRosterVersion < reset.version) throw new Error('SECURITY_RECOVERY_SNAPSHOT');

  const { authorizerDeviceId, digest } = snapshot;
  // Looks up the key the device had when the backup was made, so a later rotation or revocation of
  // that device doesn't invalidate the backup.
  const credential = activeCredentials(roster, recipientRosterVersion).get(authorizerDeviceId);
  // The device signs only the digest, so the bytes must be hashed and compared too; otherwise the
  // signature would say nothing about this ciphertext.
  if (!credential || (await sha(unb64(snapshot.ciphertext))) !== digest) {
    throw new Error('SECURITY_RECOVERY_SNAPSHOT');
  }
  const text = recoverySnapshotText(
    userId,
    version,
    recipientRosterVersion,
    authorizerDeviceId,
    digest,
    formatVersion,
  );
  if (!(await verify25519(unb64(credential), unb64(snapshot.snapshotSignature), utf8(text)))) {
    throw new Error('SECURITY_RECOVERY_SNAPSHOT');
  }
}
