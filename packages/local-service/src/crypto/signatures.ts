/*
 * Checks device signatures and reads keys and signatures from request fields. Malformed input
 * makes `isSignedWith` return false, while the readers throw a bad request.
 */
import { createHash, createPublicKey, verify } from 'node:crypto';
import type { Fields } from '../core/fields';
import { badRequest } from '../core/http-error';

const KEY_BYTES = 32;
const SIGNATURE_BYTES = 64;

export const sha256 = (data: string | Uint8Array): string => createHash('sha256').update(data).digest('hex');

/** Ed25519 over the text's UTF-8 bytes. Synchronous, since transactions can't wait. */
export function isSignedWith(publicKey: string, signature: string, text: string): boolean {
  const key = Buffer.from(publicKey, 'base64');
  const proof = Buffer.from(signature, 'base64');
  // Decoding base64 skips foreign characters instead of throwing, so the lengths are checked here.
  if (key.length !== KEY_BYTES || proof.length !== SIGNATURE_BYTES) return false;
  try {
    const jwk = { kty: 'OKP', crv: 'Ed25519', x: key.toString('base64url') };
    return verify(null, Buffer.from(text), createPublicKey({ key: jwk, format: 'jwk' }), proof);
  } catch {
    return false;
  }
}

/** Canonical base64, since texts are what devices sign and compare. */
export function readBytes(fields: Fields, name: string, maxBytes: number, minBytes = 1): string {
  // Base64 turns 3 bytes into 4 characters: 32 bytes need at most 44.
  const text = fields.text(name, { max: Math.ceil(maxBytes / 3) * 4 });
  const bytes = Buffer.from(text, 'base64');
  // Encoding again reveals stray characters or missing padding, which decoding tolerates.
  if (bytes.length < minBytes || bytes.length > maxBytes || bytes.toString('base64') !== text) {
    throw badRequest(`${name} has a wrong form`);
  }
  return text;
}

export const readKey = (fields: Fields, name: string) => readBytes(fields, name, KEY_BYTES, KEY_BYTES);

export const readSignature = (fields: Fields, name: string) =>
  readBytes(fields, name, SIGNATURE_BYTES, SIGNATURE_BYTES);
