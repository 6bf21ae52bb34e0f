/*
 * Fits the synchronous primitives to the cipher suite interface of ts-mls, and adds what they
 * lack: HKDF and the HPKE steps that turn a key agreement into an AES key and nonce. Sealing and
 * opening take the same path, from agree through sealingKey to AES-GCM, and meet at the same key
 * because both feed in the same public values. Nothing is kept between calls. The operations are
 * async, so a failure in a primitive reaches the caller as a rejected promise.
 */
import type { CiphersuiteImpl, CiphersuiteName } from 'ts-mls/crypto/ciphersuite.js';
import type { PrivateKey, PublicKey } from 'ts-mls/crypto/hpke.js';
import { constantTimeEqual } from 'ts-mls/util/constantTimeCompare.js';
import type { Primitives } from './primitives';
import { utf8 } from './text';

export const SUITE_NAME: CiphersuiteName = 'MLS_128_DHKEMX25519_AES128GCM_SHA256_Ed25519';

const HASH_BYTES = 32;
const KEY_BYTES = 16;
const NONCE_BYTES = 12;
const EMPTY = new Uint8Array();

/**
 * Measures first, then copies into one new array; the parts stay untouched.
 */
function concat(...parts: Uint8Array[]): Uint8Array {
  const joined = new Uint8Array(parts.reduce((length, part) => length + part.length, 0));
  let offset = 0;
  for (const part of parts) {
    joined.set(part, offset);
    offset += part.length;
  }
  return joined;
}

// RFC 9180, DHKEM(X25519, HKDF-SHA256), HKDF-SHA256, AES-128-GCM.
const VERSION = utf8('HPKE-v1');
/**
 * The algorithm identifiers take two bytes each, high byte first. They enter every labeled
 * derivation, so a change of one byte here gives entirely different keys.
 */
const KEM_SUITE = concat(utf8('KEM'), new Uint8Array([0, 0x20]));
const HPKE_SUITE = concat(utf8('HPKE'), new Uint8Array([0, 0x20, 0, 1, 0, 1]));
const BASE_MODE = new Uint8Array([0]);

/** The library types keys as browser key objects but only ever hands them back to the suite. */
const asPrivate = (bytes: Uint8Array) => bytes as unknown as PrivateKey;
/**
 * These casts copy nothing: an exported key is the same array that was imported, and a change to
 * it would show on both sides.
 */
const asPublic = (bytes: Uint8Array) => bytes as unknown as PublicKey;
const bytesOf = (key: PrivateKey | PublicKey) => key as unknown as Uint8Array;

/** The one cipher suite of the core, over the given building blocks. */
export function createSuite(primitives: Primitives): CiphersuiteImpl {
  // HKDF replaces a missing salt by as many zero bytes as the hash is long.
  const extract = (salt: Uint8Array, ikm: Uint8Array) =>
    primitives.hmacSha256(salt.length > 0 ? salt : new Uint8Array(HASH_BYTES), ikm);

  // Each block hashes the one before it, the info and a counter from 1. For 12 bytes one block of
  // 32 is made and cut; for 48 bytes two blocks give 64, then cut. The counter is a single byte,
  // which gives room for 255 blocks or 8160 bytes.
  function expand(prk: Uint8Array, info: Uint8Array, length: number): Uint8Array {
    let block: Uint8Array = EMPTY;
    let output: Uint8Array = EMPTY;
    for (let counter = 1; output.length < length; counter++) {
      block = primitives.hmacSha256(prk, concat(block, info, new Uint8Array([counter])));
      output = output.length === 0 ? block : concat(output, block);
    }
    // A copy, so the caller never gets hold of a block or of the shared EMPTY.
    return output.slice(0, length);
  }

  const labeledExtract = (suite: Uint8Array, salt: Uint8Array, label: string, ikm: Uint8Array) =>
    extract(salt, concat(VERSION, suite, utf8(label), ikm));
  // The length is part of the hashed info, as two bytes of which the first is fixed at 0. It must
  // therefore stay below 256; the requests here are for 32, 16 and 12.
  const labeledExpand = (
    suite: Uint8Array,
    prk: Uint8Array,
    label: string,
    info: Uint8Array,
    length: number,
  ) => expand(prk, concat(new Uint8Array([0, length]), VERSION, suite, utf8(label), info), length);

  // Some public keys give an all-zero secret with every private key. The sealing key would then
  // follow from public values alone, so such a key is refused.
  function agree(privateKey: Uint8Array, publicKey: Uint8Array): Uint8Array {
    const secret = primitives.x25519(privateKey, publicKey);
    if (secret.every((byte) => byte === 0)) throw new Error('public key of low order');
    return secret;
  }

  // Both sides must pass the same enc, recipient key and info, or they end up with different keys
  // and the tag does not fit.
  function sealingKey(secret: Uint8Array, enc: Uint8Array, recipient: Uint8Array, info: Uint8Array) {
    const shared = labeledExpand(
      KEM_SUITE,
      labeledExtract(KEM_SUITE, EMPTY, 'eae_prk', secret),
      'shared_secret',
      concat(enc, recipient),
      HASH_BYTES,
    );
    const context = concat(
      BASE_MODE,
      labeledExtract(HPKE_SUITE, EMPTY, 'psk_id_hash', EMPTY),
      labeledExtract(HPKE_SUITE, EMPTY, 'info_hash', info),
    );
    // The shared secret goes in as the salt; the input that a pre-shared key would fill stays
    // empty in this mode.
    const schedule = labeledExtract(HPKE_SUITE, shared, 'secret', EMPTY);
    return {
      key: labeledExpand(HPKE_SUITE, schedule, 'key', context, KEY_BYTES),
      nonce: labeledExpand(HPKE_SUITE, schedule, 'base_nonce', context, NONCE_BYTES),
    };
  }

  function keyPair(privateKey: Uint8Array) {
    return { privateKey: asPrivate(privateKey), publicKey: asPublic(primitives.x25519PublicKey(privateKey)) };
  }

  // Being async, it rejects instead of throwing at the call.
  const refuseExport = async () => {
    throw new Error('joining from outside is not supported');
  };

  return {
    name: SUITE_NAME,
    rng: { randomBytes: primitives.randomBytes },
    hash: {
      digest: async (data) => primitives.sha256(data),
      mac: async (key, data) => primitives.hmacSha256(key, data),
      // The comparison takes the same time wherever the first difference lies.
      verifyMac: async (key, mac, data) => constantTimeEqual(primitives.hmacSha256(key, data), mac),
    },
    kdf: {
      size: HASH_BYTES,
      extract: async (salt, ikm) => extract(salt, ikm),
      expand: async (prk, info, length) => expand(prk, info, length),
    },
    signature: {
      sign: async (seed, message) => primitives.ed25519Sign(seed, message),
      verify: async (publicKey, message, signature) =>
        primitives.ed25519Verify(publicKey, message, signature),
      async keygen() {
        const signKey = primitives.randomBytes(32);
        return { signKey, publicKey: primitives.ed25519PublicKey(signKey) };
      },
    },
    hpke: {
      keyLength: KEY_BYTES,
      nonceLength: NONCE_BYTES,
      async seal(publicKey, plaintext, info, aad = EMPTY) {
        const recipient = bytesOf(publicKey);
        // A fresh key for each call gives each message its own AES key and nonce, so the base
        // nonce can be used as it is.
        const ephemeral = primitives.randomBytes(32);
        const enc = primitives.x25519PublicKey(ephemeral);
        const { key, nonce } = sealingKey(agree(ephemeral, recipient), enc, recipient, info);
        return { enc, ct: primitives.aesGcmSeal(key, nonce, aad, plaintext) };
      },
      async open(privateKey, enc, ciphertext, info, aad = EMPTY) {
        const own = bytesOf(privateKey);
        // The own private key with enc gives the same secret as the ephemeral one with the
        // recipient's public key, which is computed again here because the caller passes only the
        // private half.
        const { key, nonce } = sealingKey(agree(own, enc), enc, primitives.x25519PublicKey(own), info);
        return primitives.aesGcmOpen(key, nonce, aad, ciphertext);
      },
      importPrivateKey: async (bytes) => asPrivate(bytes),
      importPublicKey: async (bytes) => asPublic(bytes),
      exportPrivateKey: async (key) => bytesOf(key),
      exportPublicKey: async (key) => bytesOf(key),
      // Key and nonce come from the caller, who must not use the same pair for two messages.
      encryptAead: async (key, nonce, aad, plaintext) =>
        primitives.aesGcmSeal(key, nonce, aad ?? EMPTY, plaintext),
      decryptAead: async (key, nonce, aad, ciphertext) =>
        primitives.aesGcmOpen(key, nonce, aad ?? EMPTY, ciphertext),
      exportSecret: refuseExport,
      importSecret: refuseExport,
      // Equal input gives an equal pair, in contrast to generateKeyPair, which draws the private
      // key at random.
      async deriveKeyPair(ikm) {
        const prk = labeledExtract(KEM_SUITE, EMPTY, 'dkp_prk', ikm);
        return keyPair(labeledExpand(KEM_SUITE, prk, 'sk', EMPTY, 32));
      },
      generateKeyPair: async () => keyPair(primitives.randomBytes(32)),
    },
  };
}
