/*
 * Holds the cipher suite and its two sets of primitives to the same behaviour. The first part runs
 * each test once per set: a published HPKE example, refused public keys, altered data. The second
 * part builds Ed25519 signatures by hand that lie at the edge of the rules, and asks both sets for
 * the same verdict on each.
 */
import { createHash } from 'node:crypto';
import { ed25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE, numberToBytesLE } from '@noble/curves/utils.js';
import type { PrivateKey, PublicKey } from 'ts-mls/crypto/hpke.js';
import { describe, expect, it } from 'vitest';
import type { Primitives } from './primitives';
import { nodePrimitives } from './primitives-node';
import { portablePrimitives } from './primitives-portable';
import { createSuite } from './suite';

const bytes = (hex: string) => new Uint8Array(Buffer.from(hex, 'hex'));
const hex = (value: Uint8Array) => Buffer.from(value).toString('hex');

describe.each<[string, Primitives]>([
  ['node', nodePrimitives],
  ['portable', portablePrimitives],
])('the cipher suite over the %s primitives', (_name, primitives) => {
  it('seals and opens as the published example of RFC 9180, A.1.1', async () => {
    const ephemeral = bytes('52c4a758a802cd8b936eceea314432798d5baf2d7e9235dc084ab1b9cfa2f736');
    // Sealing draws its ephemeral private key from randomBytes, so a fixed answer makes the result
    // repeatable and comparable with the example. The recipient's pair comes from deriveKeyPair
    // instead, which checks the derivation as well.
    const { hpke } = createSuite({ ...primitives, randomBytes: () => ephemeral });
    const recipient = await hpke.deriveKeyPair(
      bytes('6db9df30aa07dd42ee5e8181afdb977e538f5e1fec8a06223f33f7013e525037'),
    );
    expect(hex(await hpke.exportPublicKey(recipient.publicKey))).toBe(
      '3948cfe0ad1ddb695d780e59077195da6c56506b027329794ab02bca80815c4d',
    );
    const info = bytes('4f6465206f6e2061204772656369616e2055726e');
    const aad = bytes('436f756e742d30');
    const plaintext = bytes('4265617574792069732074727574682c20747275746820626561757479');
    const { enc, ct } = await hpke.seal(recipient.publicKey, plaintext, info, aad);
    expect(hex(enc)).toBe('37fda3567bdbd628e88668c3c8d7e97d1d1253b6d4ea6d44c150f741f1bf4431');
    expect(hex(ct)).toBe(
      'f938558b5d72f1a23810b4be2ab4f84331acc02fc97babc53a52ae8218a355a96d8770ac83d07bea87e13c512a',
    );
    expect(hex(await hpke.open(recipient.privateKey, enc, ct, info, aad))).toBe(hex(plaintext));
  });

  it('refuses a public key that makes every shared secret the same', async () => {
    const { hpke } = createSuite(primitives);
    const zero = new Uint8Array(32);
    await expect(hpke.seal(zero as unknown as PublicKey, zero, zero)).rejects.toThrow();
    const own = primitives.randomBytes(32) as unknown as PrivateKey;
    // The ciphertext is long enough to hold a tag; the refusal has to come from the key agreement,
    // before anything is opened.
    await expect(hpke.open(own, zero, new Uint8Array(48), zero)).rejects.toThrow();
  });

  it('takes neither altered ciphertexts nor altered signatures', () => {
    const [key, nonce, aad] = [new Uint8Array(16), new Uint8Array(12), new Uint8Array(3)];
    const sealed = new Uint8Array(primitives.aesGcmSeal(key, nonce, aad, new Uint8Array(5)));
    // Flips one bit in a copy; the tag covers the whole ciphertext, so opening must fail.
    sealed[0]! ^= 1;
    expect(() => primitives.aesGcmOpen(key, nonce, aad, sealed)).toThrow();
    const seed = primitives.randomBytes(32);
    const signature = new Uint8Array(primitives.ed25519Sign(seed, aad));
    const publicKey = primitives.ed25519PublicKey(seed);
    expect(primitives.ed25519Verify(publicKey, aad, signature)).toBe(true);
    signature[3]! ^= 1;
    expect(primitives.ed25519Verify(publicKey, aad, signature)).toBe(false);
  });
});

/** With a signature that only some devices take, a member could part a group. */
describe('of signatures that nobody makes by accident', () => {
  const { Point } = ed25519;
  const order = Point.Fn.ORDER;
  const message = new Uint8Array(3);
  // Used directly as the private number, without the hashing of a seed, so that the signatures
  // below can be computed with plain arithmetic.
  const secret = 12_345n;
  const own = Point.BASE.multiply(secret);
  const ofOrder8 = Point.fromHex('26e8958fc2b227b045c3f489f2ef98f0d5dfac05d3c63339b13802886d53fc05');

  const withNumber = (r: Uint8Array, s: bigint) => Buffer.concat([r, numberToBytesLE(s, 32)]);
  /** Signs with the first random point for which the hash fits. */
  function sign(key: typeof own, added = Point.ZERO, fits = (_hash: bigint) => true): Buffer {
    // With s = nonce + hash * secret, s * B - hash * own gives nonce * B. An added point of order
    // 8 therefore makes r differ from the expected point, though eight times both are equal.
    for (let nonce = 1n; ; nonce++) {
      const r = Point.BASE.multiply(nonce).add(added).toBytes();
      const digest = createHash('sha512').update(r).update(key.toBytes()).update(message).digest();
      // Reduced before fits sees it. For a key with a part of order 8 the remainder by 8 decides
      // whether that part vanishes, and subtracting the odd group order changes this remainder.
      const hash = bytesToNumberLE(digest) % order;
      if (fits(hash)) return withNumber(r, (nonce + hash * secret) % order);
    }
  }
  const plain = sign(own);
  // Adding the order leaves s * B unchanged, so the equation still holds and only a check of the
  // range can refuse it.
  const tooLarge = withNumber(plain.subarray(0, 32), bytesToNumberLE(plain.subarray(32)) + order);
  const mixed = own.add(ofOrder8);
  // The key is the neutral point, and any multiple of it stays neutral. With r = B and s = 1 the
  // equation reads B = B, whatever the message is.
  const ofNobody = withNumber(Point.BASE.toBytes(), 1n);

  // The key that starts with ee encodes y = p + 1, which is 1 modulo p: the neutral point again,
  // in a form that is not reduced.
  it.each<[string, boolean, Uint8Array, Uint8Array]>([
    ['an ordinary one', true, own.toBytes(), plain],
    ['one with a number out of range', false, own.toBytes(), tooLarge],
    ['one with a point of mixed order', false, own.toBytes(), sign(own, ofOrder8)],
    [
      'one that fits only eightfold',
      false,
      mixed.toBytes(),
      sign(mixed, Point.ZERO, (hash) => hash % 8n !== 0n),
    ],
    ['one that fits a mixed key', true, mixed.toBytes(), sign(mixed, Point.ZERO, (hash) => hash % 8n === 0n)],
    ['one for a key that anybody can sign with', true, Point.ZERO.toBytes(), ofNobody],
    ['one for the same key, written otherwise', true, bytes(`ee${'ff'.repeat(30)}7f`), ofNobody],
    ['one that is too short', false, own.toBytes(), plain.subarray(0, 63)],
  ])('computers and browsers take %s: %s', (_name, isTaken, publicKey, signature) => {
    // The function is taken off its object, so it must work without "this", and a malformed
    // signature must give false instead of an exception.
    for (const { ed25519Verify } of [nodePrimitives, portablePrimitives]) {
      expect(ed25519Verify(publicKey, message, signature)).toBe(isTaken);
    }
  });
});
