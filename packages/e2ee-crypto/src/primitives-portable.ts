import { gcm } from '@noble/ciphers/aes.js';
import { ed25519, x25519 } from '@noble/curves/ed25519.js';
import { bytesToNumberLE } from '@noble/curves/utils.js';
import { hmac } from '@noble/hashes/hmac.js';
import { sha256, sha512 } from '@noble/hashes/sha2.js';
import type { Primitives } from './primitives';

/** Characters per call of String.fromCharCode: engines limit the number of arguments. */
const TEXT_SLICE = 0x8000;
const KEY_BYTES = 32;

/**
 * As Node checks it. The library's own check takes some signatures that Node refuses, and the other way round: with either a
 * member could part the browsers of a group from its computers.
 */
function isSignedBy(publicKey: Uint8Array, message: Uint8Array, signature: Uint8Array): boolean {
  const { Point } = ed25519;
  const [r, s] = [signature.subarray(0, KEY_BYTES), signature.subarray(KEY_BYTES)];
  const digest = sha512.create().update(r).update(publicKey).update(message).digest();
  const shared = Point.fromBytes(publicKey, true).multiplyUnsafe(Point.Fn.create(bytesToNumberLE(digest)));
  const expected = Point.BASE.multiplyUnsafe(bytesToNumberLE(s)).subtract(shared).toBytes();
  return signature.length === 2 * KEY_BYTES && expected.every((byte, index) => byte === r[index]);
}

/** Plain JavaScript: runs in every browser, also where WebCrypto lacks the two curves. */
export const portablePrimitives: Primitives = {
  randomBytes: (length) => globalThis.crypto.getRandomValues(new Uint8Array(length)),
  sha256,
  hmacSha256: (key, data) => hmac(sha256, key, data),
  aesGcmSeal: (key, nonce, aad, plaintext) => gcm(key, nonce, aad).encrypt(plaintext),
  aesGcmOpen: (key, nonce, aad, ciphertext) => gcm(key, nonce, aad).decrypt(ciphertext),
  x25519: (privateKey, publicKey) => x25519.getSharedSecret(privateKey, publicKey),
  x25519PublicKey: (privateKey) => x25519.getPublicKey(privateKey),
  ed25519PublicKey: (seed) => ed25519.getPublicKey(seed),
  ed25519Sign: (seed, message) => ed25519.sign(message, seed),
  ed25519Verify(publicKey, message, signature) {
    try {
      return isSignedBy(publicKey, message, signature);
    } catch {
      return false;
    }
  },
  toBase64(bytes) {
    let binary = '';
    for (let start = 0; start < bytes.length; start += TEXT_SLICE) {
      binary += String.fromCharCode(...bytes.subarray(start, start + TEXT_SLICE));
    }
    return btoa(binary);
  },
  fromBase64: (text) => Uint8Array.from(atob(text), (character) => character.charCodeAt(0)),
};
