/*
 * Compares the encoding helpers with Node's Buffer and hashes, and pins down which malformed
 * base64 is refused.
 */
import { createHash, randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { b64, hex, sha, unb64, unhex } from './encoding';

test('bytes of any length become the base64 that Node writes, and come back', () => {
  // The lengths cover all three remainders of division by 3, and so each amount of padding. The
  // last one, 300,001, leaves 1 and ends in "==".
  for (const length of [0, 1, 2, 3, 4, 5, 31, 32, 33, 300_001]) {
    const bytes = randomBytes(length);
    expect(b64(bytes)).toBe(bytes.toString('base64'));
    expect(Buffer.from(unb64(b64(bytes))).equals(bytes)).toBe(true);
  }
});

test('reading base64 passes over white space and missing padding, but no other sign', () => {
  expect([...unb64(' Y\nQ ')]).toEqual([97]);
  // The URL alphabet is refused, and a lone "Y" holds 6 bits, too few for a byte.
  for (const text of ['Y-==', 'Y_==', 'Ж', 'Y']) expect(() => unb64(text)).toThrow();
});

test('digests and hexadecimal digits are lower case', async () => {
  expect(await sha('привет')).toBe(createHash('sha256').update('привет', 'utf8').digest('hex'));
  expect(await sha(Uint8Array.of(0, 255))).toBe(createHash('sha256').update(Buffer.of(0, 255)).digest('hex'));
  expect(hex(unhex('00ff0aB1'))).toBe('00ff0ab1');
});
