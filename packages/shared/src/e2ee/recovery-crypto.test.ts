/*
 * Checks the recovery code, envelopes, backups, device transfer and signed snapshots. Where it
 * can, it derives the same keys or opens the same envelopes with Node's own crypto functions, so
 * that a change of format shows even if both directions of the module change together. The
 * snapshot tests build signed backups for a test account and verify them against its roster, which
 * changes as devices join, leave or the account is reset.
 */
import {
  createDecipheriv,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  hkdfSync,
  type KeyObject,
  randomBytes,
  randomUUID,
} from 'node:crypto';
import { describe, expect, test } from 'vitest';
import {
  ephemeral,
  generateRecovery,
  open,
  openRecovery,
  type RecoveryEnvelope,
  type RecoverySnapshot,
  recoveryDeviceKey,
  recoveryKeys,
  recoverySnapshotText,
  seal,
  sealRecovery,
  transferKey,
  verifyRecoverySnapshot,
} from './recovery-crypto';
import { rawPublicKey, sha256, signText, TestAccount, type TestKey } from './roster-fixture';

const userId = '6f0c5c0e-64f1-4c0e-9d0b-3a1f2b4c5d6e';
/**
 * The 32 bytes serve both as AES-256 keys and as the seeds of private keys.
 */
const hkdf = (material: Buffer, salt: string | Buffer, info: string) =>
  Buffer.from(hkdfSync('sha256', material, salt, info, 32));

/**
 * Node reads no bare seed, so the fixed DER header of a PKCS#8 key is put before it. Only one byte
 * of the header depends on the curve. The header also states the lengths, so the seed must have
 * exactly 32 bytes.
 */
const pkcs8 = (curve: 'ed25519' | 'x25519', seed: Buffer) =>
  createPrivateKey({
    key: Buffer.concat([
      Buffer.from(`302e020100300506032b65${curve === 'ed25519' ? '70' : '6e'}04220420`, 'hex'),
      seed,
    ]),
    format: 'der',
    type: 'pkcs8',
  });
const fromBase64 = (key: string) =>
  createPrivateKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'pkcs8' });
/**
 * Public keys are exchanged as raw bytes in base64, while a JWK needs base64url.
 */
const x25519Public = (key: string) =>
  createPublicKey({
    key: { kty: 'OKP', crv: 'X25519', x: Buffer.from(key, 'base64').toString('base64url') },
    format: 'jwk',
  });

/** Opens an envelope by the documented format only. */
function openWithNode(key: Buffer, context: string, envelope: RecoveryEnvelope) {
  // The last 16 bytes are the GCM tag, which Web Crypto appends to the ciphertext and Node wants
  // separately.
  const bytes = Buffer.from(envelope.ciphertext, 'base64');
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(envelope.iv, 'base64'));
  // Context, account and version are authenticated but not encrypted. If one of them differs from
  // what was sealed, final() throws.
  decipher.setAAD(Buffer.from(`${context}\n${envelope.userId}\n${envelope.version}`));
  decipher.setAuthTag(bytes.subarray(-16));
  return JSON.parse(`${decipher.update(bytes.subarray(0, -16))}${decipher.final()}`);
}

test('the keys of a code are those that another implementation derives', async () => {
  const { code, keys } = await generateRecovery(userId);
  expect(code).toMatch(/^NADRI1(-[0-9A-F]{8}){9}$/);
  // Without hyphens, the code is the 6 characters of NADRI1 and 9 × 8 = 72 digits: 64 for the
  // secret of 32 bytes and 8 for its checksum.
  const digits = code.replaceAll('-', '').slice(6);
  const secret = Buffer.from(digits.slice(0, 64), 'hex');
  expect(digits.slice(64)).toBe(sha256(secret).slice(0, 8).toUpperCase());

  const salt = Buffer.from(keys.salt, 'base64');
  // The purpose is part of the derivation, so one secret gives unrelated keys for encryption and
  // signing. The account is part of it too.
  const keyFor = (purpose: string) => hkdf(secret, salt, `nadri-recovery-v1\n${userId}\n${purpose}`);
  const encryption = pkcs8('x25519', keyFor('backup-x25519'));
  const signing = pkcs8('ed25519', keyFor('proof-ed25519'));
  const exported = (key: KeyObject) => key.export({ format: 'der', type: 'pkcs8' }).toString('base64');
  expect(keys).toEqual({
    encryptionKey: exported(encryption),
    encryptionPublicKey: rawPublicKey(encryption),
    signingKey: exported(signing),
    verifier: rawPublicKey(signing),
    salt: salt.toString('base64'),
  });

  // Lower case, spaces for hyphens and surrounding white space must not matter when a person types
  // the code.
  const typed = `  ${code.toLowerCase().replaceAll('-', ' ')}\n`;
  expect(await recoveryKeys(typed, keys.salt, userId)).toEqual(keys);
});

test('a mistyped code is told apart', async () => {
  const { code, keys } = await generateRecovery(userId);
  // The last digit belongs to the checksum. It is replaced by one that surely differs, so the
  // secret stays right and only the checksum can tell.
  const lastDigit = code.endsWith('0') ? '1' : '0';
  const wrong = [
    code.slice(0, -1) + lastDigit,
    code.slice(0, -1),
    `${code}0`,
    code.replace('NADRI1', 'NADRI2'),
    '',
  ];
  for (const typed of wrong) {
    await expect(recoveryKeys(typed, keys.salt, userId)).rejects.toThrow('RECOVERY_CODE_INVALID');
  }
});

test('envelopes open only for their account, context and version', async () => {
  const key = randomBytes(32);
  const envelope = await seal(key.toString('base64'), userId, 3, { text: 'история' });
  expect(openWithNode(key, 'nadri-recovery-envelope-v1', envelope)).toEqual({ text: 'история' });
  const opening = (change: Partial<RecoveryEnvelope>, minimum = 1, context?: string) =>
    open(key.toString('base64'), userId, minimum, { ...envelope, ...change }, context);
  // The minimum is inclusive: version 3 opens with a minimum of 3, but not of 4.
  expect(await opening({}, 3)).toEqual({ text: 'история' });
  await expect(opening({}, 4)).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  await expect(opening({ userId: randomUUID() })).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  await expect(opening({ iv: 'AAAA' })).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  // Version 4 passes the minimum, so this is only noticed in decryption, as the envelope was
  // sealed with version 3. The cases above are refused before that, hence the other error.
  await expect(opening({ version: 4 })).rejects.toThrow('SECURITY_RECOVERY_DECRYPT');
  await expect(opening({}, 1, 'other')).rejects.toThrow('SECURITY_RECOVERY_DECRYPT');
});

test('a backup opens with the recovery key and on each device, also without this code', async () => {
  const { keys } = await generateRecovery(userId);
  const device = await recoveryDeviceKey();
  const deviceId = randomUUID();
  const sealed = await sealRecovery(keys, userId, 7, { chats: [1] }, { [deviceId]: device.publicKey });
  expect(Object.keys(sealed.wrappedKeys)).toEqual(['recovery', deviceId]);

  // The device gets the shared secret from its private key and the backup's ephemeral public key,
  // without the recovery key.
  const shared = diffieHellman({
    privateKey: fromBase64(device.privateKey),
    publicKey: x25519Public(sealed.ephemeralPublicKey),
  });
  // The salt contains the backup's version and the info its recipient, so a wrapping key fits one
  // device and one version.
  const wrapKey = hkdf(
    shared,
    `nadri-recovery-kem-v2\n${userId}\n7`,
    `nadri-recovery-v1\n${userId}\nkey-wrap\n${deviceId}`,
  );
  const context = `nadri-recovery-key-wrap-v2\n${deviceId}`;
  // There are two layers: the recipient's envelope contains only the snapshot key, and that key
  // opens the package which all recipients share.
  const { snapshotKey } = openWithNode(wrapKey, context, sealed.wrappedKeys[deviceId]!);
  const content = Buffer.from(snapshotKey, 'base64');
  expect(openWithNode(content, 'nadri-recovery-envelope-v1', sealed.encryptedPackage)).toEqual({
    chats: [1],
  });

  const opening = (key: string, recipient: string, minimum = 1) =>
    openRecovery(key, recipient, userId, minimum, sealed);
  expect(await opening(keys.encryptionKey, 'recovery')).toEqual({ chats: [1] });
  expect(await opening(device.privateKey, deviceId, 7)).toEqual({ chats: [1] });
  await expect(opening(device.privateKey, deviceId, 8)).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  // The last two names exist on every plain object. A lookup that followed the prototype would
  // find something there instead of refusing.
  for (const stranger of [randomUUID(), '__proto__', 'toString']) {
    await expect(opening(device.privateKey, stranger)).rejects.toThrow('SECURITY_RECOVERY_ENVELOPE');
  }
  // The entry exists, but the recovery key belongs to another recipient, so the refusal comes from
  // decryption.
  await expect(opening(keys.encryptionKey, deviceId)).rejects.toThrow('SECURITY_RECOVERY_DECRYPT');
});

test('both sides of a transfer derive one key from the binding', async () => {
  const [own, peer] = [await ephemeral(), await ephemeral()];
  const binding = `nadri-transfer-request-v1\n${userId}`;
  const shared = diffieHellman({
    privateKey: fromBase64(own.privateKey),
    publicKey: createPublicKey(fromBase64(peer.privateKey)),
  });
  // The binding is used as the salt and again within the info. Both sides must therefore have the
  // same text to the letter; one more space gives another key.
  const expected = hkdf(shared, binding, `nadri-recovery-v1\n${binding}\nd2d-aes-256-gcm`).toString('base64');
  expect(await transferKey(own.privateKey, peer.publicKey, binding)).toBe(expected);
  expect(await transferKey(peer.privateKey, own.publicKey, binding)).toBe(expected);
  expect(await transferKey(peer.privateKey, own.publicKey, `${binding} `)).not.toBe(expected);
});

describe('backups fetched from the service', () => {
  // Builds a backup whose signatures cover the changed fields, except that version 4 is fixed in
  // the signed text. Use `change` for a backup that is signed properly but not permitted, and
  // spread over the result for one that was altered after signing.
  async function backup(account: TestAccount, deviceId: string, change: Partial<RecoverySnapshot> = {}) {
    const { keys } = await generateRecovery(account.userId);
    const ciphertext = Buffer.from('{"formatVersion":2}');
    const genesis = Buffer.from(account.events[0]!.credentialPublicKey!, 'base64');
    const root: TestKey = { privateKey: fromBase64(keys.signingKey), publicKey: keys.verifier };
    const fields = {
      formatVersion: 2 as const,
      version: 4,
      recipientRosterVersion: account.events.length,
      identityFingerprint: sha256(genesis),
      ciphertext: ciphertext.toString('base64'),
      digest: sha256(ciphertext),
      authorizerDeviceId: deviceId,
      ...change,
    };
    const { encryptionPublicKey, verifier, salt } = keys;
    // The recovery key certifies the account's identity and the public keys; the device signs the
    // version, roster version and digest. The order of the lines is part of both signed formats.
    const rootLines = [account.userId, verifier, encryptionPublicKey, salt, fields.identityFingerprint];
    const lines = [account.userId, 4, fields.recipientRosterVersion, deviceId, fields.digest];
    return {
      ...fields,
      verifier,
      encryptionPublicKey,
      salt,
      rootCertificate: signText(root, ['nadri-recovery-root-v2', ...rootLines].join('\n')),
      snapshotSignature: signText(
        account.keyOf(deviceId),
        [`nadri-recovery-snapshot-v${fields.formatVersion}`, ...lines].join('\n'),
      ),
    };
  }
  // The roster is read at each call, so the same snapshot can be checked again after the account
  // has changed.
  const check = (account: TestAccount, snapshot: RecoverySnapshot) =>
    verifyRecoverySnapshot(account.userId, snapshot, account.roster);

  test('a backup stays good after its device has left, and not after an account reset', async () => {
    const account = new TestAccount();
    const first = account.add();
    const second = account.add(first);
    const snapshot = await backup(account, second, { formatVersion: 3 });
    await check(account, snapshot);
    account.revoke(second, first);
    await check(account, snapshot);
    const next = account.reset();
    await expect(check(account, snapshot)).rejects.toThrow('SECURITY_RECOVERY_ACCOUNT_IDENTITY');

    // The account's identity now starts with the key of the new device, whereas `backup` would
    // take the first event's key, from before the reset.
    const identityFingerprint = sha256(Buffer.from(account.keyOf(next).publicKey, 'base64'));
    await check(account, await backup(account, next, { identityFingerprint }));
    // A device of the old identity claims the new one and signs correctly. The certificate holds,
    // so the refusal must come from the check of the signing device.
    const renamed = await backup(account, first, { identityFingerprint, recipientRosterVersion: 3 });
    await expect(check(account, renamed)).rejects.toThrow('SECURITY_RECOVERY_SNAPSHOT');
  });

  test('refused', async () => {
    const account = new TestAccount();
    const first = account.add();
    const second = account.add(first);
    const good = await backup(account, first);
    // The code tells which check refuses. A wrong format, roster version or salt fails at the
    // certificate; a changed digest or version fails at the device's snapshot. Format 3 is a known
    // format, but the signed text names format 2. In the last case the signature is right, but the
    // second device had not yet joined at roster version 1.
    const cases: [RecoverySnapshot, string][] = [
      [{ ...good, formatVersion: 4 as 3 }, 'CERTIFICATE'],
      [{ ...good, recipientRosterVersion: 0 }, 'CERTIFICATE'],
      [{ ...good, recipientRosterVersion: 3 }, 'CERTIFICATE'],
      [{ ...good, salt: 'AAAA' }, 'CERTIFICATE'],
      [{ ...good, digest: sha256('') }, 'SNAPSHOT'],
      [{ ...good, version: 5 }, 'SNAPSHOT'],
      [{ ...good, formatVersion: 3 }, 'SNAPSHOT'],
      [await backup(account, second, { recipientRosterVersion: 1 }), 'SNAPSHOT'],
    ];
    for (const [snapshot, code] of cases) {
      await expect(check(account, snapshot)).rejects.toThrow(`SECURITY_RECOVERY_${code}`);
    }
    account.revoke(second, first);
    // This backup names the roster after the removal, in which its device is gone. In the test
    // above, the backup was made before the device left and stays good.
    await expect(check(account, await backup(account, second))).rejects.toThrow('SECURITY_RECOVERY_SNAPSHOT');
  });

  test('the signed text names format 2 unless told', () => {
    // The two numbers differ so that swapping the version and the roster version would show.
    expect(recoverySnapshotText('u', 1, 2, 'd', 'x')).toBe('nadri-recovery-snapshot-v2\nu\n1\n2\nd\nx');
  });
});
