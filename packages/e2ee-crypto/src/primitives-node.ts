/*
 * Implements the crypto primitives on Node's built-in module, with raw bytes going in and out. Raw
 * keys are wrapped as key objects for each call, so nothing is kept between calls. Sealing and
 * opening share one layout, the ciphertext followed by its tag, and must change together.
 */
import {
  createCipheriv,
  createDecipheriv,
  createHash,
  createHmac,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  type KeyObject,
  randomBytes,
  sign,
  verify,
} from 'node:crypto';
import type { Primitives } from './primitives';

type Curve = 'X25519' | 'Ed25519';

const TAG_BYTES = 16;
const BASE64 = /^[A-Za-z0-9+/]*={0,2}$/;

const url = (bytes: Uint8Array) => Buffer.from(bytes).toString('base64url');

// Keys go in as JWK: reading them as DER takes several times as long. The public half of a private
// key must be there but may be empty.
function privateKeyOf(crv: Curve, bytes: Uint8Array): KeyObject {
  return createPrivateKey({ key: { kty: 'OKP', crv, d: url(bytes), x: '' }, format: 'jwk' });
}

function publicKeyOf(crv: Curve, bytes: Uint8Array): KeyObject {
  return createPublicKey({ key: { kty: 'OKP', crv, x: url(bytes) }, format: 'jwk' });
}

function publicHalf(crv: Curve, privateBytes: Uint8Array): Uint8Array {
  // The private key went in with an empty `x`; the export delivers the public half that Node
  // computed from `d`.
  const { x } = createPublicKey(privateKeyOf(crv, privateBytes)).export({ format: 'jwk' });
  return new Uint8Array(Buffer.from(x as string, 'base64url'));
}

export const nodePrimitives: Primitives = {
  randomBytes: (length) => new Uint8Array(randomBytes(length)),
  sha256: (data) => createHash('sha256').update(data).digest(),
  hmacSha256: (key, data) => createHmac('sha256', key).update(data).digest(),
  aesGcmSeal(key, nonce, aad, plaintext) {
    const cipher = createCipheriv('aes-128-gcm', key, nonce).setAAD(aad);
    // The tag exists only after `final`, so the order of these three calls matters.
    return Buffer.concat([cipher.update(plaintext), cipher.final(), cipher.getAuthTag()]);
  },
  aesGcmOpen(key, nonce, aad, ciphertext) {
    // Exactly 16 bytes is valid and means an empty plaintext. With 10, `end` would be -6 and
    // `subarray` would count from the back.
    if (ciphertext.length < TAG_BYTES) throw new Error('ciphertext too short');
    const end = ciphertext.length - TAG_BYTES;
    // The fixed tag length makes Node refuse a tag of another size.
    const decipher = createDecipheriv('aes-128-gcm', key, nonce, { authTagLength: TAG_BYTES })
      .setAAD(aad)
      .setAuthTag(ciphertext.subarray(end));
    // `final` throws if the tag does not match, so unverified plaintext never leaves this method.
    return Buffer.concat([decipher.update(ciphertext.subarray(0, end)), decipher.final()]);
  },
  x25519: (privateKey, publicKey) =>
    diffieHellman({
      privateKey: privateKeyOf('X25519', privateKey),
      publicKey: publicKeyOf('X25519', publicKey),
    }),
  x25519PublicKey: (privateKey) => publicHalf('X25519', privateKey),
  ed25519PublicKey: (seed) => publicHalf('Ed25519', seed),
  // Ed25519 does its own hashing, hence no digest name.
  ed25519Sign: (seed, message) => sign(null, message, privateKeyOf('Ed25519', seed)),
  ed25519Verify: (publicKey, message, signature) =>
    verify(null, message, publicKeyOf('Ed25519', publicKey), signature),
  // Offset and length are needed because the bytes may be a window into a larger buffer.
  toBase64: (bytes) => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString('base64'),
  fromBase64(text) {
    // Node skips characters that are not base64 instead of failing, so the text is checked first.
    // Empty text passes and gives no bytes; `ab` fails for its length.
    if (text.length % 4 !== 0 || !BASE64.test(text)) throw new Error('not base64');
    return new Uint8Array(Buffer.from(text, 'base64'));
  },
};
