import { expect, test } from 'vitest';
import { type CoreInvoke, prepareRotation } from './credential-rotation';
import { newSigningKey, signText, TestAccount, type TestKey } from './roster-fixture';
import { verifyRoster } from './roster-trust';

interface CoreState {
  current: TestKey;
  next?: TestKey;
}

const invoke: CoreInvoke<CoreState> = async (request) => {
  const { state } = request;
  // An existing next key is kept, so preparing again from the returned state gives the same public
  // key.
  if (request.op === 'prepare_signing_key') {
    const next = state.next ?? newSigningKey();
    return { state: { ...state, next }, publicKey: next.publicKey };
  }
  // Any operation other than 'sign' uses the next key, which must have been prepared before.
  const key = request.op === 'sign' ? state.current : state.next!;
  return { signature: signText(key, Buffer.from(request.bytes, 'base64').toString()) };
};

test('a prepared rotation continues the roster', async () => {
  const account = new TestAccount();
  const deviceId = account.add();
  const current = account.keyOf(deviceId);
  const input = { version: 2, previousHash: account.events[0]!.eventHash };
  const prepare = (state: CoreState, version = 2) =>
    prepareRotation(account.userId, deviceId, current.publicKey, { ...input, version }, state, invoke);
  const { state, pending } = await prepare({ current });
  expect(pending).toMatchObject({ phase: 'prepared', oldPublicKey: current.publicKey });

  // The roster event carries the body's public key under another name, so it is taken out of the
  // spread.
  const { publicKey, ...signed } = pending.body;
  account.events.push({
    ...signed,
    action: 'rotate',
    targetDeviceId: deviceId,
    signedByDeviceId: deviceId,
    credentialPublicKey: publicKey,
    eventHash: pending.eventHash,
  });
  // The device entry has to show the new key too, to agree with the rotate event.
  account.device(deviceId).credentialPublicKey = publicKey;
  expect((await verifyRoster(account.roster)).eventHash).toBe(pending.eventHash);

  // Only the version moves from 2 to 3: the key stays, while the event hash has to change.
  const rebased = (await prepare(state, 3)).pending;
  expect(rebased.body.publicKey).toBe(publicKey);
  expect(rebased.eventHash).not.toBe(pending.eventHash);
});

test('a place that no rotation can have is refused before the core is asked', async () => {
  const previousHash = 'a'.repeat(64);
  for (const input of [
    { version: 1, previousHash },
    { version: 2.5, previousHash },
    { version: '2', previousHash },
    { version: 2, previousHash: previousHash.toUpperCase() },
  ]) {
    // If the core were called, this rejection would surface with a different message and fail the
    // match.
    const asked = () => Promise.reject(new Error('asked'));
    await expect(prepareRotation('u', 'd', 'k', input, {}, asked)).rejects.toThrow(
      'Invalid roster rotation checkpoint',
    );
  }
});
