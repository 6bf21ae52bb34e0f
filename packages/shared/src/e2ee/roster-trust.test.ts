/*
 * Checks `verifyRoster` and `rosterLeafCredentials` against rosters signed by the fixture with
 * Node's cryptography. Valid chains must yield the right checkpoint, and each faulty one its own
 * error code, which also fixes the order of some checks. Each test makes its own accounts, but
 * verified rosters are cached across calls, so the cache test counts digest calls to tell a replay
 * from a hit and depends on the order of its own steps.
 */
import { describe, expect, test, vi } from 'vitest';
import { newSigningKey, sha256, signText, TestAccount } from './roster-fixture';
import { type DeviceRoster, rosterLeafCredentials, verifyRoster } from './roster-trust';

/**
 * Only the verifier belongs to a real key pair, because later events are signed with that key.
 */
const recoverySetup = () => {
  const key = newSigningKey();
  return { key, recovery: { verifier: key.publicKey, encryptionPublicKey: 'ZW5j', salt: 'c2FsdA==' } };
};

function bindRecovery(account: TestAccount, by: string) {
  const { key, recovery } = recoverySetup();
  account.append({ action: 'recovery_bind', target: by, by, signer: account.keyOf(by), recovery });
  return key;
}

test('a roster with every kind of event gives its checkpoint', async () => {
  const account = new TestAccount();
  const first = account.add();
  const second = account.add(first);
  account.rotate(first);
  // Bound by the second device, as the first is about to be revoked. The returned key signs the
  // restoring event below.
  const recoveryKey = bindRecovery(account, second);
  account.revoke(first, second);
  const restored = newSigningKey();
  // `add` signs with a stored device key, so an event signed by the recovery key is appended
  // directly, and the device has to be listed by hand.
  account.append({
    action: 'add',
    target: 'restored',
    by: `recovery:${recoveryKey.publicKey}`,
    signer: recoveryKey,
    key: restored,
  });
  account.devices.push({ id: 'restored', status: 'active', credentialPublicKey: restored.publicKey });

  // Taken from the first event, because the stored key of that device has been rotated since.
  const genesisKey = Buffer.from(account.events[0]!.credentialPublicKey!, 'base64');
  // Two adds, a rotation, a binding, a revocation and the restoring add make six events. The
  // fingerprint still comes from the first key, although that key was rotated and its device
  // revoked.
  expect(await verifyRoster(account.roster)).toEqual({
    version: 6,
    eventHash: account.events[5]!.eventHash,
    identityFingerprint: sha256(genesisKey),
    genesisHash: account.events[0]!.eventHash,
  });
});

test('an account reset starts a new identity on the same chain', async () => {
  const account = new TestAccount();
  const first = account.add();
  account.add(first);
  const recoveryKey = bindRecovery(account, first);
  const before = await verifyRoster(account.roster);
  const next = account.reset();
  const after = await verifyRoster(account.roster);
  // The fingerprint now comes from the key of the device that made the reset, while the genesis
  // hash stays, as the chain goes on.
  expect(after.identityFingerprint).toBe(sha256(Buffer.from(account.keyOf(next).publicKey, 'base64')));
  expect(after.genesisHash).toBe(before.genesisHash);
  // The checkpoint taken before the reset names the former identity, so a holder of it notices the
  // change.
  await expect(verifyRoster(account.roster, before)).rejects.toThrow('SECURITY_IDENTITY_CHANGED_OR_ROLLBACK');

  // The signature is genuine, but the recovery key was bound before the reset and no longer
  // authorizes anything.
  account.append({
    action: 'revoke',
    target: next,
    by: `recovery:${recoveryKey.publicKey}`,
    signer: recoveryKey,
  });
  await expect(verifyRoster(account.roster)).rejects.toThrow('SECURITY_ROSTER_AUTHORIZER');
});

test('more events than one window of digests', async () => {
  const account = new TestAccount();
  const device = account.add();
  // One add and 33 rotations make 34 events.
  for (let count = 0; count < 33; count++) account.rotate(device);
  expect((await verifyRoster(account.roster)).eventHash).toBe(account.events.at(-1)!.eventHash);
  const forged = account.roster;
  // Event 21 gets a false hash and event 22 refers to the same one, so the link between them still
  // agrees. Only computing the hash of event 21 again reveals the change.
  forged.events[20]!.eventHash = forged.events[21]!.previousHash = '0'.repeat(64);
  await expect(verifyRoster(forged)).rejects.toThrow('SECURITY_ROSTER_HASH');
});

describe('refused', () => {
  // Name, expected error code, and a function that gets an account with one device and returns the
  // faulty roster.
  const cases: [string, string, (account: TestAccount, first: string) => DeviceRoster][] = [
    ['no events', 'SECURITY_ROSTER_GAP', () => new TestAccount().roster],
    ['another count', 'SECURITY_ROSTER_GAP', (account) => ({ ...account.roster, version: 3 })],
    [
      'a device listed twice',
      'SECURITY_ROSTER_DUPLICATE',
      (account) => ({ ...account.roster, devices: [...account.devices, ...account.devices] }),
    ],
    [
      'an unknown action',
      'SECURITY_ROSTER_CHAIN',
      (account, first) => {
        account.append({ action: 'admit' as never, target: first, by: first, signer: account.keyOf(first) });
        return account.roster;
      },
    ],
    [
      'another previous hash',
      'SECURITY_ROSTER_CHAIN',
      (account, first) => {
        account.add(first);
        // Changed on the account itself after signing; the roster getter copies the events as they
        // then are.
        account.events[1]!.previousHash = 'genesis';
        return account.roster;
      },
    ],
    [
      'a first device signed by another',
      'SECURITY_ROSTER_AUTHORIZER',
      () => {
        const account = new TestAccount();
        account.add();
        account.events[0]!.signedByDeviceId = 'other';
        return account.roster;
      },
    ],
    [
      'adding an active device',
      'SECURITY_ROSTER_AUTHORIZER',
      (account, first) => {
        // Without `key` the event carries the device's current key, so everything about it is in
        // order except that the device is already active.
        account.append({ action: 'add', target: first, by: first, signer: account.keyOf(first) });
        return account.roster;
      },
    ],
    [
      'adding a revoked device',
      'SECURITY_ROSTER_DUPLICATE',
      (account, first) => {
        const second = account.add(first);
        account.revoke(second, first);
        // A revoked id can't come back through an add, even one signed by an active device.
        account.append({ action: 'add', target: second, by: first, signer: account.keyOf(first) });
        return account.roster;
      },
    ],
    [
      'a reset to a new identity that another device has signed',
      'SECURITY_ROSTER_AUTHORIZER',
      (account, first) => {
        // The fixture lists the devices as the reset leaves them, so only the signer is wrong.
        account.reset('next', first);
        return account.roster;
      },
    ],
    [
      'a signature by another key',
      'SECURITY_ROSTER_SIGNATURE',
      (account, first) => {
        account.append({ action: 'revoke', target: first, by: first, signer: newSigningKey() });
        return account.roster;
      },
    ],
    [
      'a signature that is no base64',
      'SECURITY_ROSTER_SIGNATURE',
      (account) => {
        // The event's hash no longer fits either, but the signature is what gets reported.
        account.events[0]!.signature = '***';
        return account.roster;
      },
    ],
    [
      'rotating back',
      'SECURITY_ROSTER_ROTATION',
      (account, first) => {
        // Has to be read before the first rotation, which replaces the stored key. The second
        // rotation is correctly signed and fails only because it returns to an earlier key.
        const oldKey = account.keyOf(first);
        account.rotate(first);
        account.rotate(first, oldKey);
        return account.roster;
      },
    ],
    [
      'a rotation without the new key',
      'SECURITY_ROSTER_ROTATION',
      (account, first) => {
        account.rotate(first);
        // A well-formed signature, but by a foreign key and over another text. The changed proof
        // would also alter the hash, so the error code shows that the proof is checked first.
        account.events[1]!.newKeySignature = signText(newSigningKey(), 'anything');
        return account.roster;
      },
    ],
    [
      'a second recovery key',
      'SECURITY_RECOVERY_BIND',
      (account, first) => {
        bindRecovery(account, first);
        bindRecovery(account, first);
        return account.roster;
      },
    ],
    [
      'a status that no event explains',
      'SECURITY_ROSTER_STATUS',
      (account, first) => {
        // The events stay valid here; only the device list contradicts them.
        account.device(first).status = 'revoked';
        return account.roster;
      },
    ],
    [
      'a listed key that no event explains',
      'SECURITY_ROSTER_CREDENTIAL',
      (account, first) => {
        account.device(first).credentialPublicKey = newSigningKey().publicKey;
        return account.roster;
      },
    ],
    [
      'a listed key of a revoked device that it never had',
      'SECURITY_ROSTER_CREDENTIAL',
      (account, first) => {
        const second = account.add(first);
        account.revoke(second, first);
        // The listed key must come from the device's own events even when the device is revoked.
        account.device(second).credentialPublicKey = newSigningKey().publicKey;
        return account.roster;
      },
    ],
  ];
  test.each(cases)('%s', async (_, code, build) => {
    const account = new TestAccount();
    // `add` runs before `build`, so each function starts with exactly one active device.
    await expect(verifyRoster(build(account, account.add()))).rejects.toThrow(code);
  });
});

test('a checkpoint is held against the roster also when the roster is cached', async () => {
  const account = new TestAccount();
  const first = account.add();
  // A copy with one event, unaffected by the device added below.
  const old = account.roster;
  const checkpoint = await verifyRoster(old);
  account.add(first);
  const later = await verifyRoster(account.roster, checkpoint);
  // This roster has been verified before, but it has one event while the checkpoint stands at two,
  // so it is refused as a rollback.
  await expect(verifyRoster(old, later)).rejects.toThrow('SECURITY_IDENTITY_CHANGED_OR_ROLLBACK');
  // The same version with another hash means two different histories, which is a fork and not a
  // rollback.
  const fork = { ...later, eventHash: '0'.repeat(64) };
  await expect(verifyRoster(account.roster, fork)).rejects.toThrow('SECURITY_ROSTER_FORK');
});

test('the cache drops its oldest roster first and holds no roster over 256 Ki', async () => {
  const digest = vi.spyOn(crypto.subtle, 'digest');
  // Tells whether verifying computed any digest; a roster found in the cache needs none.
  const replays = async (roster: DeviceRoster) => {
    digest.mockClear();
    await verifyRoster(roster);
    return digest.mock.calls.length > 0;
  };
  const account = new TestAccount();
  account.add();
  // The extra member changes the serialised roster but no signed text, so each label gives a valid
  // roster that is cached separately.
  const variant = (label: string) => ({ ...account.roster, label });
  const padded = (length: number, letter: string) => {
    // Measures the JSON with an empty label and fills the rest with letters: if that takes 900
    // characters, 261,244 letters bring it to 262,144.
    const empty = JSON.stringify(variant('')).length;
    return variant(letter.repeat(length - empty));
  };

  const largest = (letter: string) => padded(262_144, letter);
  expect(await replays(largest('a'))).toBe(true);
  expect(await replays(largest('a'))).toBe(false);
  // One character over the limit: verified all the same, but not kept, so the second call replays
  // it.
  await replays(padded(262_145, 'a'));
  expect(await replays(padded(262_145, 'a'))).toBe(true);

  // These 15 rosters and "a" make 16, and "a" is still held afterwards.
  for (const letter of 'bcdefghijklmnop') await verifyRoster(largest(letter));
  expect(await replays(largest('a'))).toBe(false);
  // The seventeenth roster pushes out "a", although it was read just before: the order of storing
  // counts, not that of use.
  await verifyRoster(largest('q'));
  // Has to be asked before "a", because replaying "a" stores it again and would push out "b".
  expect(await replays(largest('b'))).toBe(false);
  expect(await replays(largest('a'))).toBe(true);
  digest.mockRestore();
});

test('the credentials of a device are its present key and all that it ever had', () => {
  const account = new TestAccount();
  const first = account.add();
  const second = account.add(first);
  const oldKey = account.keyOf(first).publicKey;
  const middleKey = account.rotate(first).publicKey;
  const newKey = account.rotate(first).publicKey;
  account.revoke(second, first);
  // The present key comes first and isn't repeated among the earlier ones, which follow in the
  // order they were used. The revoked device keeps its entry.
  expect([...rosterLeafCredentials(account.roster)]).toEqual([
    [first, [newKey, oldKey, middleKey]],
    [second, [account.keyOf(second).publicKey]],
  ]);
});
