/*
 * Tests how deferred history envelopes are made and opened, with Node's cryptography as the second
 * implementation. An author and a reader account come from the roster fixture, and the reader's
 * device gets a certified X25519 key before anything is encrypted. One envelope is then created
 * for the whole run. The tests open changed copies of it or of its context, so it must not be
 * altered in place.
 */
import {
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomUUID,
  verify,
} from 'node:crypto';
import { beforeAll, expect, test, vi } from 'vitest';
import {
  createDeferredEnvelopes,
  type DeferredContext,
  type DeferredEnvelope,
  deferredAuthorCredentials,
  deferredEventDigest,
  openDeferredEnvelope,
} from './deferred-history';
import { newSigningKey, rawPublicKey, sha256, signText, TestAccount } from './roster-fixture';

const author = new TestAccount();
const authorDeviceId = author.add();
const reader = new TestAccount();
const readerDeviceId = reader.add();
const readerKey = generateKeyPairSync('x25519').privateKey;
const readerPrivateKey = readerKey.export({ format: 'der', type: 'pkcs8' }).toString('base64');
const recipient = { userId: reader.userId, deviceId: readerDeviceId };

/**
 * The signature ties the key to one user and one device, and is made with that device's own
 * signing key.
 */
const certify = (account: TestAccount, deviceId: string, publicKey: string) => ({
  publicKey,
  signature: signText(
    account.keyOf(deviceId),
    `nadri-recovery-device-key-v1\n${account.userId}\n${deviceId}\n${publicKey}`,
  ),
});
// Has to be set before the shared envelope is created: a recipient without such a key is refused.
reader.device(readerDeviceId).deferredHistoryKey = certify(reader, readerDeviceId, rawPublicKey(readerKey));

const context: DeferredContext = {
  chatId: randomUUID(),
  groupId: 'group',
  generation: 2,
  epoch: 3,
  sequence: 41,
  clientEventId: randomUUID(),
  eventDigest: sha256('event'),
  senderUserId: author.userId,
  senderDeviceId: authorDeviceId,
};
const payload = {
  contentVersion: 1,
  kind: 'message',
  clientEventId: context.clientEventId,
  messageId: 'm1',
  textSource: 'Привет',
};
/**
 * `signText` takes text. Decoding the bytes loses nothing, since what is signed is JSON in UTF-8.
 */
const sign = async (bytes: Uint8Array) =>
  signText(author.keyOf(authorDeviceId), Buffer.from(bytes).toString());
const create = (recipients = [recipient], content: object = payload, account = reader) =>
  createDeferredEnvelopes(context, content as typeof payload, recipients, [account.roster], sign);

let envelope: DeferredEnvelope;
beforeAll(async () => {
  [envelope] = (await create()) as [DeferredEnvelope];
});
/**
 * Starts from the valid context, envelope and key, so a refusal can only come from what a test has
 * changed.
 */
const open = (change: Partial<DeferredEnvelope> = {}, changed: Partial<DeferredContext> = {}, key?: string) =>
  openDeferredEnvelope(
    { ...context, ...changed },
    { ...envelope, ...change },
    key ?? readerPrivateKey,
    deferredAuthorCredentials(author.roster, authorDeviceId),
  );

test('an envelope is what another implementation expects', async () => {
  // The exact string counts, including the order and whether a value is a number or a string. It
  // serves three times below: inside the signed text, as the info of the key derivation and as
  // additional data of the cipher.
  const header = JSON.stringify([
    'nadri-group-deferred-history-v1',
    1,
    context.chatId,
    'group',
    2,
    3,
    41,
    context.clientEventId,
    context.eventDigest,
    author.userId,
    authorDeviceId,
    reader.userId,
    readerDeviceId,
    rawPublicKey(readerKey),
    envelope.ephemeralPublicKey,
    envelope.nonce,
  ]);
  const text = JSON.stringify(['nadri-group-deferred-signature-v1', header, envelope.ciphertext]);
  const authorKey = createPublicKey(author.keyOf(authorDeviceId).privateKey);
  expect(verify(null, Buffer.from(text), authorKey, Buffer.from(envelope.signature, 'base64'))).toBe(true);

  // A JWK wants base64url, while the envelope has plain base64.
  const x = Buffer.from(envelope.ephemeralPublicKey, 'base64').toString('base64url');
  const ephemeral = createPublicKey({ key: { kty: 'OKP', crv: 'X25519', x }, format: 'jwk' });
  const shared = diffieHellman({ privateKey: readerKey, publicKey: ephemeral });
  const key = Buffer.from(hkdfSync('sha256', shared, 'nadri-group-deferred-kdf-v1', header, 32));
  const decipher = createDecipheriv('aes-256-gcm', key, Buffer.from(envelope.nonce, 'base64'));
  decipher.setAAD(Buffer.from(header));
  const bytes = Buffer.from(envelope.ciphertext, 'base64');
  // The 16 bytes of the GCM tag stand at the end of the ciphertext. Node wants them separately.
  decipher.setAuthTag(bytes.subarray(-16));
  const plaintext = Buffer.concat([decipher.update(bytes.subarray(0, -16)), decipher.final()]);
  expect(JSON.parse(plaintext.toString())).toEqual(payload);
  expect(await open()).toEqual(payload);
  // The function takes the event as base64 but hashes the decoded bytes, which gives the same
  // digest as `sha256('event')`.
  expect(await deferredEventDigest(Buffer.from('event').toString('base64'))).toBe(context.eventDigest);
});

test('changed envelopes and other readers', async () => {
  const other = generateKeyPairSync('x25519').privateKey.export({ format: 'der', type: 'pkcs8' });
  // The signature doesn't depend on the reader's private key, so it still holds and the refusal
  // comes from the decryption.
  await expect(open({}, {}, other.toString('base64'))).rejects.toThrow('SECURITY_DEFERRED_DECRYPT');
  // The sequence is part of the signed header: with 42 for 41 the signature no longer fits.
  await expect(open({}, { sequence: 42 })).rejects.toThrow('SECURITY_DEFERRED_SIGNATURE');
  const signatureFaults = [{ recipientDeviceId: randomUUID() }, { formatVersion: 2 as 1 }];
  for (const change of signatureFaults) {
    await expect(open(change)).rejects.toThrow('SECURITY_DEFERRED_SIGNATURE');
  }
  // Malformed encodings and sizes have an error of their own. `AAAA` is 3 bytes, less than a tag,
  // and 1,400,000 characters are 1,050,000 bytes, more than the largest ciphertext of 1,048,592.
  const byteFaults = [
    { nonce: `${envelope.nonce} ` },
    { recipientPublicKey: envelope.recipientPublicKey.slice(0, -1) },
    { signature: null as never },
    { ciphertext: 'AAAA' },
    { ciphertext: 'A'.repeat(1_400_000) },
  ];
  for (const change of byteFaults) await expect(open(change)).rejects.toThrow('SECURITY_DEFERRED_BYTES');
  await expect(openDeferredEnvelope(context, envelope, readerPrivateKey, [])).rejects.toThrow(
    'SECURITY_DEFERRED_SIGNATURE',
  );
});

test("an author's earlier keys count until the account is reset", () => {
  const account = new TestAccount();
  const deviceId = account.add();
  const first = account.keyOf(deviceId).publicKey;
  const second = account.rotate(deviceId).publicKey;
  // Oldest first: envelopes signed before the rotation must remain readable.
  expect(deferredAuthorCredentials(account.roster, deviceId)).toEqual([first, second]);
  const next = account.reset();
  expect(deferredAuthorCredentials(account.roster, deviceId)).toEqual([]);
  expect(deferredAuthorCredentials(account.roster, next)).toEqual([account.keyOf(next).publicKey]);
});

test('recipients need a key that their own device has certified', async () => {
  // Has the reader's user id but a roster of its own, in which the device has no history key yet.
  const account = new TestAccount(reader.userId);
  const deviceId = account.add();
  const target = [{ userId: account.userId, deviceId }];
  await expect(create(target, payload, account)).rejects.toThrow('SECURITY_DEFERRED_RECIPIENT');
  // The signature is genuine but was made for another key. Putting the reader's key beside it
  // makes the certificate wrong.
  const forged = certify(account, deviceId, newSigningKey().publicKey);
  account.device(deviceId).deferredHistoryKey = { ...forged, publicKey: rawPublicKey(readerKey) };
  await expect(create(target, payload, account)).rejects.toThrow('SECURITY_DEFERRED_CERTIFICATE');
  await expect(create([{ ...recipient, deviceId: randomUUID() }])).rejects.toThrow(
    'SECURITY_DEFERRED_RECIPIENT',
  );
});

test('limits', async () => {
  const generated = vi.spyOn(crypto.subtle, 'generateKey');
  const many = Array.from({ length: 257 }, () => ({ ...recipient, deviceId: randomUUID() }));
  await expect(create(many)).rejects.toThrow('SECURITY_DEFERRED_RECIPIENTS');
  // The same device id under two users is refused as well.
  await expect(create([recipient, { ...recipient, userId: author.userId }])).rejects.toThrow(
    'SECURITY_DEFERRED_RECIPIENTS',
  );
  // Both lists are refused before an ephemeral key is generated.
  expect(generated).not.toHaveBeenCalled();
  generated.mockRestore();

  // The empty frame `{"text":""}` takes 11 bytes, which leaves 1,048,565 for the text. Each `x` is
  // one byte in UTF-8, so the JSON is exactly 1,048,576 bytes long, and the tag makes the
  // ciphertext 16 longer.
  const frame = JSON.stringify({ text: '' }).length;
  const text = 'x'.repeat(1_048_576 - frame);
  const [largest] = await create([recipient], { text });
  expect(Buffer.from(largest!.ciphertext, 'base64')).toHaveLength(1_048_592);
  expect(
    await openDeferredEnvelope(
      context,
      largest!,
      readerPrivateKey,
      deferredAuthorCredentials(author.roster, authorDeviceId),
    ),
  ).toEqual({ text });
  // One more byte, 1,048,577, is over the limit.
  await expect(create([recipient], { text: `${text}x` })).rejects.toThrow('SECURITY_DEFERRED_SIZE');
});
