/*
 * Checks emergency codes against a second implementation built on Node's own crypto, so that a
 * change of the format shows up even if creating and opening still agree with each other. The
 * tests also cover codes as people type them, sets that don't belong to the code, and a recovery
 * code that isn't the account's. One recovery and one set are made beforehand and shared by the
 * tests, which copy the set before altering it.
 */
import { createDecipheriv, randomUUID } from 'node:crypto';
import { beforeAll, expect, test } from 'vitest';
import { createEmergencyCodes, type EmergencyCodeSet, openEmergencyCode } from './emergency-codes';
import { generateRecovery } from './recovery-crypto';
import { sha256 } from './roster-fixture';

const userId = randomUUID();
let recovery: Awaited<ReturnType<typeof generateRecovery>>;
let created: Awaited<ReturnType<typeof createEmergencyCodes>>;
beforeAll(async () => {
  recovery = await generateRecovery(userId);
  created = await createEmergencyCodes(recovery.code, userId, recovery.keys);
});

test('each code opens its slot, also by another implementation', async () => {
  const { set, codes } = created;
  const plain = recovery.code.replaceAll('-', '');
  expect(codes).toHaveLength(10);
  for (const [index, code] of codes.entries()) {
    expect(code).toMatch(/^NADRI2(-[0-9A-F]{8}){17}$/);
    // Without "NADRI2", 17 * 8 = 136 digits remain: 32 for the set, 32 for the slot, 64 for the
    // secret and 8 for the checksum.
    const digits = code.replaceAll('-', '').slice(6);
    const slot = set.slots[index]!;
    expect(digits.slice(0, 64).toLowerCase()).toBe((set.id + slot.id).replaceAll('-', ''));
    expect(digits.slice(128).toLowerCase()).toBe(
      sha256(`nadri-emergency-code-v1\n${digits.slice(0, 128)}`).slice(0, 8),
    );

    const secret = Buffer.from(digits.slice(64, 128), 'hex');
    const decipher = createDecipheriv('aes-256-gcm', secret, Buffer.from(slot.iv, 'base64'));
    decipher.setAAD(Buffer.from(`nadri-emergency-wrap-v1\n${userId}\n${set.id}\n${slot.id}`));
    const ciphertext = Buffer.from(slot.ciphertext, 'base64');
    // The stored bytes are 78 of ciphertext followed by the tag of 16. Node wants the tag
    // separately, and final() throws if it doesn't fit.
    decipher.setAuthTag(ciphertext.subarray(78));
    expect(`${decipher.update(ciphertext.subarray(0, 78))}${decipher.final()}`).toBe(plain);
    expect(await openEmergencyCode(code, userId, set)).toBe(plain);
  }
  const typed = ` ${codes[0]!.toLowerCase().replaceAll('-', ' ')} `;
  expect(await openEmergencyCode(typed, userId, set)).toBe(plain);
});

test.each([
  ['as it was saved', 'Nadri recovery v1\nCODE\n'],
  ['from an editor of Windows', '\uFEFFNadri recovery v1\r\nCODE\r\n'],
  ['in one line', 'nadri recovery v1 CODE'],
])('the text of the saved file is a recovery code, %s', async (_, text) => {
  const { code, keys } = recovery;
  const { set, codes } = await createEmergencyCodes(text.replace('CODE', code), userId, keys);
  expect(await openEmergencyCode(codes[0]!, userId, set)).toBe(code.replaceAll('-', ''));
});

test('a typing error is told from a code that does not fit', async () => {
  const { set, codes } = created;
  const code = codes[3]!;
  // Position 20 is inside the second group of eight, not a dash, and the replacement differs from
  // the digit that was there.
  const typo = code.slice(0, 20) + (code[20] === '0' ? '1' : '0') + code.slice(21);
  for (const typed of [typo, code.slice(0, -1), recovery.code, '']) {
    await expect(openEmergencyCode(typed, userId, set)).rejects.toThrow('EMERGENCY_CODE_INVALID');
  }
  const other = await createEmergencyCodes(recovery.code, userId, recovery.keys);
  const { slots } = set;
  // In turn: another set, another account, nine slots, ten slots with a repeated id, a ciphertext
  // moved from another slot, and no set. The slot of the code is still present in the shortened
  // lists, so it is the count that refuses them.
  const sets: [EmergencyCodeSet, string][] = [
    [other.set, userId],
    [set, randomUUID()],
    [{ ...set, slots: slots.slice(0, 9) }, userId],
    [{ ...set, slots: [...slots.slice(0, 9), slots[0]!] }, userId],
    [{ ...set, slots: slots.map((slot) => ({ ...slot, ciphertext: slots[0]!.ciphertext })) }, userId],
    [null as never, userId],
  ];
  for (const [candidate, account] of sets) {
    await expect(openEmergencyCode(code, account, candidate)).rejects.toThrow('SECURITY_EMERGENCY_CODE');
  }
});

test('only the recovery code of the account is wrapped', async () => {
  // This code is well formed and for the same user, so only the comparison with the pinned keys
  // can refuse it.
  const { code } = await generateRecovery(userId);
  await expect(createEmergencyCodes(code, userId, recovery.keys)).rejects.toThrow(
    'SECURITY_EMERGENCY_RECOVERY_MISMATCH',
  );
});
