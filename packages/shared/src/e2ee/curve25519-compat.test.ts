import {
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  sign,
  verify,
} from 'node:crypto';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import {
  generateX25519,
  private25519,
  public25519,
  sharedX25519,
  sign25519,
  verify25519,
} from './curve25519-compat';
import { hex, unhex } from './encoding';

const { loadSodium } = vi.hoisted(() => ({ loadSodium: vi.fn() }));
vi.mock('./sodium', async (original) => {
  const actual = await original<typeof import('./sodium')>();
  loadSodium.mockImplementation(actual.loadSodium);
  return { ...actual, loadSodium };
});

/** RFC 8032, 7.1, test 3. */
const signing = {
  seed: 'c5aa8df43f9f837bedb7442f31dcb7b166d38535076f094b85ce3a2e0b4458f7',
  publicKey: 'fc51cd8e6218a1a38da47ed00230f0580816ed13ba3303ac5deb911548908025',
  message: 'af82',
  signature:
    '6291d657deec24024827e69c3abe01a30ce548a284743a445e3680d7db5ac3ac18ff9b538d16f290ae67f760984dc6594a7c15e9716ed28dc027beceea1ec40a',
};
/** RFC 7748, 5.2: an agreement, and the first round from the base point. */
const agreement = {
  scalar: 'a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4',
  peer: 'e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c',
  shared: 'c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552',
  baseScalar: '0900000000000000000000000000000000000000000000000000000000000000',
  basePublic: '422c8e7a6227d7bca1350b3e2bb7279f7897b87bb6854b783c60e80311ae3079',
};

const refuse = async () => {
  throw new DOMException('Unrecognized algorithm name', 'NotSupportedError');
};

afterEach(() => {
  vi.restoreAllMocks();
  loadSodium.mockClear();
});

describe.each(['platform', 'library'])('curves by the %s', (road) => {
  beforeEach(() => {
    if (road === 'platform') return;
    vi.spyOn(crypto.subtle, 'importKey').mockImplementation(refuse);
    vi.spyOn(crypto.subtle, 'generateKey').mockImplementation(refuse as never);
  });
  afterEach(() => {
    if (road === 'platform') expect(loadSodium).not.toHaveBeenCalled();
    else expect(loadSodium).toHaveBeenCalled();
  });

  test('published signature', async () => {
    const key = private25519(unhex(signing.seed), 'Ed25519');
    expect(hex(await public25519(key, 'Ed25519'))).toBe(signing.publicKey);
    expect(hex(await sign25519(key, unhex(signing.message)))).toBe(signing.signature);
    const check = (message: string) =>
      verify25519(unhex(signing.publicKey), unhex(signing.signature), unhex(message));
    expect(await check(signing.message)).toBe(true);
    expect(await check('af83')).toBe(false);
  });

  test('published key agreement', async () => {
    const base = private25519(unhex(agreement.baseScalar), 'X25519');
    expect(hex(await public25519(base, 'X25519'))).toBe(agreement.basePublic);
    const key = private25519(unhex(agreement.scalar), 'X25519');
    expect(hex(await sharedX25519(key, unhex(agreement.peer)))).toBe(agreement.shared);
  });

  test("a new pair is one that Node's own cryptography can use", async () => {
    const pair = await generateX25519();
    const peer = generateKeyPairSync('x25519');
    const own = createPrivateKey({ key: Buffer.from(pair.privateKey), format: 'der', type: 'pkcs8' });
    const x = createPublicKey(own).export({ format: 'jwk' }).x!;
    expect(Buffer.from(pair.publicKey).toString('base64url')).toBe(x);
    const peerKey = Buffer.from(peer.publicKey.export({ format: 'jwk' }).x!, 'base64url');
    const secret = diffieHellman({ privateKey: peer.privateKey, publicKey: createPublicKey(own) });
    expect(hex(await sharedX25519(pair.privateKey, peerKey))).toBe(secret.toString('hex'));
  });

  test('a key of the other curve or of another length is refused', async () => {
    const seed = unhex(signing.seed);
    const signer = private25519(seed, 'Ed25519');
    await expect(sign25519(private25519(seed, 'X25519'), seed)).rejects.toThrow();
    await expect(sharedX25519(signer, unhex(agreement.peer))).rejects.toThrow();
    await expect(sign25519(signer.slice(0, 47), seed)).rejects.toThrow();
  });
});

test('signatures of Node are accepted, and ours by Node', async () => {
  const pair = generateKeyPairSync('ed25519');
  const message = Buffer.from('сообщение');
  const key = pair.privateKey.export({ format: 'der', type: 'pkcs8' });
  const publicKey = await public25519(key, 'Ed25519');
  expect(await verify25519(publicKey, sign(null, message, pair.privateKey), message)).toBe(true);
  expect(verify(null, message, pair.publicKey, await sign25519(key, message))).toBe(true);
});

test('wrong lengths are answered before any cryptography', async () => {
  const imported = vi.spyOn(crypto.subtle, 'importKey');
  const message = new Uint8Array(1);
  expect(await verify25519(new Uint8Array(31), new Uint8Array(64), message)).toBe(false);
  expect(await verify25519(new Uint8Array(32), new Uint8Array(65), message)).toBe(false);
  const key = private25519(new Uint8Array(32).fill(1), 'X25519');
  await expect(sharedX25519(key, new Uint8Array(33))).rejects.toThrow('SECURITY_CURVE_PUBLIC_KEY');
  expect(() => private25519(new Uint8Array(31), 'X25519')).toThrow('SECURITY_CURVE_PRIVATE_KEY');
  expect(imported).not.toHaveBeenCalled();
});

test("the platform's other errors and an incomplete pair reach the caller", async () => {
  const failure = new DOMException('broken', 'DataError');
  vi.spyOn(crypto.subtle, 'importKey').mockRejectedValue(failure);
  await expect(sign25519(new Uint8Array(48), new Uint8Array(1))).rejects.toBe(failure);
  vi.spyOn(crypto.subtle, 'generateKey').mockResolvedValue({} as never);
  await expect(generateX25519()).rejects.toThrow('SECURITY_CURVE_KEYPAIR');
  expect(loadSodium).not.toHaveBeenCalled();
});
