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
    await expect(hpke.open(own, zero, new Uint8Array(48), zero)).rejects.toThrow();
  });

  it('takes neither altered ciphertexts nor altered signatures', () => {
    const [key, nonce, aad] = [new Uint8Array(16), new Uint8Array(12), new Uint8Array(3)];
    const sealed = new Uint8Array(primitives.aesGcmSeal(key, nonce, aad, new Uint8Array(5)));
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
