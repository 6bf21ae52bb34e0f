/*
 * Signs and verifies with Ed25519 and agrees on secrets with X25519, through Web Crypto or, where
 * that lacks the algorithm, through sodium. Private keys are passed around as 48 bytes of PKCS#8,
 * public keys as 32 raw bytes, so a key made on one road works on the other. Each asynchronous
 * operation hands `withFallback` one closure per road. The library's closures unwrap the seed from
 * the PKCS#8 form, use it synchronously and overwrite their copy.
 */
import { type Bytes, randomBytes, unb64 } from './encoding';
import { loadSodium, type Sodium } from './sodium';

export type Curve = 'Ed25519' | 'X25519';

/** PKCS#8 of RFC 8410 up to the 32 bytes of the key itself. */
const PREFIXES: Record<Curve, readonly number[]> = {
  Ed25519: [0x30, 0x2e, 2, 1, 0, 0x30, 5, 6, 3, 0x2b, 0x65, 0x70, 4, 0x22, 4, 0x20],
  X25519: [0x30, 0x2e, 2, 1, 0, 0x30, 5, 6, 3, 0x2b, 0x65, 0x6e, 4, 0x22, 4, 0x20],
};
const PREFIX_BYTES = 16;
const KEY_BYTES = 32;
const SIGNATURE_BYTES = 64;

/** The platform is tried every time. The library is used only if the platform doesn't support the algorithm. */
async function withFallback<T>(
  platform: () => Promise<T>,
  library: (sodium: Sodium) => T | Promise<T>,
): Promise<T> {
  try {
    // The `await` is needed: without it a rejected promise would leave the function without
    // passing through the catch.
    return await platform();
  } catch (error) {
    // Other failures, such as a `DataError` for a malformed key, go to the caller and don't load
    // the library.
    if (!unsupported(error)) throw error;
  }
  return library(await loadSodium());
}

const unsupported = (error: unknown) => (error as { name?: unknown } | null)?.name === 'NotSupportedError';

/**
 * Copies the seed, so the caller may overwrite its own afterwards, as `generateX25519` does. Any
 * length but 32 throws.
 */
export function private25519(seed: Uint8Array, curve: Curve): Bytes {
  if (seed.length !== KEY_BYTES) throw new Error('SECURITY_CURVE_PRIVATE_KEY');
  const key = new Uint8Array(PREFIX_BYTES + KEY_BYTES);
  key.set(PREFIXES[curve]);
  key.set(seed, PREFIX_BYTES);
  return key;
}

/**
 * Comparing the whole prefix also refuses a key of the other curve, which has the same length.
 */
function seed25519(key: Uint8Array, curve: Curve): Bytes {
  const fits =
    key.length === PREFIX_BYTES + KEY_BYTES && PREFIXES[curve].every((byte, index) => key[index] === byte);
  if (!fits) throw new Error('SECURITY_CURVE_PRIVATE_KEY');
  // The outer constructor makes the copy certain: `slice` on a Node `Buffer` returns a view, and
  // overwriting the seed would then destroy the caller's key.
  return new Uint8Array(key.slice(PREFIX_BYTES));
}

/**
 * `use` must be synchronous. If it returned a promise, the seed would be zeroed before the work
 * was done.
 */
function withSeed<T>(key: Uint8Array, curve: Curve, use: (seed: Bytes) => T): T {
  const seed = seed25519(key, curve);
  try {
    return use(seed);
  } finally {
    seed.fill(0);
  }
}

/**
 * Overwrites both the seed and the private key that sodium expands from it. Here too `use` has to
 * finish before it returns; the public key stays intact and may be its result.
 */
function withSigningPair<T>(
  sodium: Sodium,
  key: Uint8Array,
  use: (pair: { publicKey: Uint8Array; privateKey: Uint8Array }) => T,
): T {
  return withSeed(key, 'Ed25519', (seed) => {
    const pair = sodium.crypto_sign_seed_keypair(seed);
    try {
      return use(pair);
    } finally {
      pair.privateKey.fill(0);
    }
  });
}

/**
 * Web Crypto rejects usages that don't fit the algorithm, hence the choice by curve. Only
 * `public25519` asks for an exportable key.
 */
const importPrivate = (key: Uint8Array, curve: Curve, exportable = false) =>
  crypto.subtle.importKey('pkcs8', key as Bytes, { name: curve }, exportable, [
    curve === 'Ed25519' ? 'sign' : 'deriveBits',
  ]);

export function public25519(key: Uint8Array, curve: Curve): Promise<Bytes> {
  return withFallback(
    async () => {
      // The JWK of a private key also holds the public part, as `x`. It is in base64url, so two
      // characters are exchanged before decoding.
      const { x } = await crypto.subtle.exportKey('jwk', await importPrivate(key, curve, true));
      return unb64(x!.replaceAll('-', '+').replaceAll('_', '/'));
    },
    (sodium) =>
      (curve === 'X25519'
        ? withSeed(key, curve, (seed) => sodium.crypto_scalarmult_base(seed))
        : withSigningPair(sodium, key, (pair) => pair.publicKey)) as Bytes,
  );
}

export function sign25519(key: Uint8Array, message: Uint8Array): Promise<Bytes> {
  return withFallback(
    async () => {
      const signer = await importPrivate(key, 'Ed25519');
      return new Uint8Array(await crypto.subtle.sign({ name: 'Ed25519' }, signer, message as Bytes));
    },
    (sodium) =>
      withSigningPair(sodium, key, (pair) => sodium.crypto_sign_detached(message, pair.privateKey)) as Bytes,
  );
}

/** A key or signature of the wrong length makes the signature invalid; it is not an error. */
export async function verify25519(
  key: Uint8Array,
  signature: Uint8Array,
  message: Uint8Array,
): Promise<boolean> {
  // Answered before either road is chosen, so both give the same result for wrong lengths.
  if (key.length !== KEY_BYTES || signature.length !== SIGNATURE_BYTES) return false;
  return withFallback(
    async () => {
      const verifier = await crypto.subtle.importKey('raw', new Uint8Array(key), { name: 'Ed25519' }, false, [
        'verify',
      ]);
      return crypto.subtle.verify(
        { name: 'Ed25519' },
        verifier,
        new Uint8Array(signature),
        new Uint8Array(message),
      );
    },
    (sodium) => sodium.crypto_sign_verify_detached(signature, message, key),
  );
}

export interface X25519Pair {
  privateKey: Bytes;
  publicKey: Bytes;
}

export function generateX25519(): Promise<X25519Pair> {
  return withFallback(
    async () => {
      const pair = (await crypto.subtle.generateKey({ name: 'X25519' }, true, [
        'deriveBits',
      ])) as Partial<CryptoKeyPair>;
      // This error is not a `NotSupportedError`, so an incomplete pair is reported and not
      // replaced by one from the library.
      if (!pair?.privateKey || !pair.publicKey) throw new Error('SECURITY_CURVE_KEYPAIR');
      return {
        privateKey: new Uint8Array(await crypto.subtle.exportKey('pkcs8', pair.privateKey)),
        publicKey: new Uint8Array(await crypto.subtle.exportKey('raw', pair.publicKey)),
      };
    },
    (sodium) => {
      const scalar = randomBytes(KEY_BYTES);
      try {
        return {
          privateKey: private25519(scalar, 'X25519'),
          publicKey: sodium.crypto_scalarmult_base(scalar) as Bytes,
        };
      } finally {
        // Runs after both values are built. The private key holds its own copy of the scalar and
        // isn't affected.
        scalar.fill(0);
      }
    },
  );
}

export async function sharedX25519(key: Uint8Array, publicKey: Uint8Array): Promise<Bytes> {
  if (publicKey.length !== KEY_BYTES) throw new Error('SECURITY_CURVE_PUBLIC_KEY');
  return withFallback(
    async () => {
      const own = await importPrivate(key, 'X25519');
      const peer = await crypto.subtle.importKey('raw', publicKey as Bytes, { name: 'X25519' }, false, []);
      // The length is counted in bits: 32 bytes are 256.
      const bits = await crypto.subtle.deriveBits({ name: 'X25519', public: peer }, own, KEY_BYTES * 8);
      return new Uint8Array(bits);
    },
    (sodium) => withSeed(key, 'X25519', (seed) => sodium.crypto_scalarmult(seed, publicKey)) as Bytes,
  );
}
