/*
 * Checks how a device that has lost its place in the account gets a new identity through
 * `prepare_reenrollment`. After a plain revocation its history stays and the old keys and pending
 * work move to `retiredIdentities`; after an account reset nothing is kept, and the user has to
 * confirm that. `revocable` supplies the account, both devices and a request builder, and each
 * test revokes or resets the account before asking again.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { TestAccount } from '../roster-fixture';
import { chatId, message, TestStore, userId } from './store-fixture';

/** Two devices; the store is the first, which the second revokes. */
function revocable() {
  const account = new TestAccount(userId);
  const own = account.add();
  const other = account.add(own);
  const store = new TestStore();
  const publicKey = account.keyOf(own).publicKey;
  // The store takes over the id and key that the account's roster lists, otherwise the request
  // would not match the device.
  store.record = { ...store.record, id: own, publicKey };
  // A function rather than a value, so that each call reads the roster as it stands after a
  // revocation.
  const input = () => ({ expectedId: own, expectedPublicKey: publicKey, roster: account.roster });
  return { account, own, other, store, input };
}

test('a revoked device gets a new identity and keeps its history', async () => {
  const { account, own, other, store, input } = revocable();
  // The acknowledged message becomes history, while the second one stays pending. They take
  // different ways below: history stays in the record, the pending send goes into the retired
  // secret.
  const sent = message();
  await store.run('prepare_send', { chatId, ...sent, payload: sent });
  await store.run('ack_send', { chatId, clientEventId: sent.clientEventId, sequence: 1 });
  const draft = message();
  await store.run('prepare_send', { chatId, ...draft, payload: draft });
  await expect(store.run('prepare_reenrollment', input())).rejects.toThrow(
    'SECURITY_REENROLLMENT_NOT_REVOKED',
  );
  account.revoke(own, other);
  const before = store.record;
  const identity = await store.run('prepare_reenrollment', input());
  expect(identity.id).not.toBe(own);
  expect(store.record).toMatchObject({
    ...identity,
    state: '>create_device',
    enrollmentFromDeviceId: own,
    historyByChat: before.historyByChat,
    retiredIdentities: [
      { id: own, secret: { state: before.state, pendingSend: { clientEventId: draft.clientEventId } } },
    ],
  });
  expect(await store.run('pending_send')).toEqual({ pending: null });

  // The repeated request still names the old id. It matches the last retired identity, so the
  // present identity is returned and nothing is written.
  const writes = store.writes;
  expect(await store.run('prepare_reenrollment', input())).toEqual(identity);
  expect(store.writes).toBe(writes);
});

test.each(['listed', 'not listed yet'])(
  'a device that is %s gives up what it has for a new identity of the account only if the user says so',
  async (place) => {
    const { account, store, own, other, input } = revocable();
    // A reset is recognised by comparing the roster with the trusted one in the record, which this
    // observation puts there.
    await store.run('contact_observe', { roster: account.roster });
    const sent = message();
    await store.run('prepare_send', { chatId, ...sent, payload: sent });
    await store.run('ack_send', { chatId, clientEventId: sent.clientEventId, sequence: 1 });
    if (place === 'not listed yet') {
      account.revoke(own, other);
      await store.run('prepare_reenrollment', input());
    }
    // Read after the optional re-enrollment: in the second case this is already the new identity,
    // which the roster doesn't list.
    const { id, publicKey } = store.record;
    account.reset();
    const before = store.record;
    const request = { expectedId: id, expectedPublicKey: publicKey, roster: account.roster };
    await expect(store.run('prepare_reenrollment', request)).rejects.toThrow('ACCOUNT_RESET_ELSEWHERE');
    // `toBe` asks for the same object, so the refusal must not even have replaced the record by an
    // equal one.
    expect(store.record).toBe(before);

    const confirmed = { ...request, confirmHistoryLoss: true };
    const identity = await store.run('prepare_reenrollment', confirmed);
    // `toEqual` instead of `toMatchObject`: history, trusted rosters and identities retired
    // earlier must be absent, and the secret stays empty.
    expect(store.record).toEqual({
      ...identity,
      state: '>create_device',
      enrollmentFromDeviceId: id,
      retiredIdentities: [{ id, publicKey, secret: {} }],
    });
    expect(await store.run('prepare_reenrollment', confirmed)).toEqual(identity);
  },
);

test('what is not this account or this device is refused', async () => {
  const { account, own, other, store, input } = revocable();
  account.revoke(own, other);
  // The device is really revoked here, so each refusal comes from the one field that its row
  // replaces.
  const refusals: [object, string][] = [
    [{ expectedPublicKey: 'x' }, 'SECURITY_REENROLLMENT_IDENTITY'],
    [{ roster: { ...account.roster, userId: randomUUID() } }, 'SECURITY_REENROLLMENT_ACCOUNT'],
    [{ roster: undefined }, 'SECURITY_REENROLLMENT_ACCOUNT'],
  ];
  for (const [fields, text] of refusals) {
    await expect(store.run('prepare_reenrollment', { ...input(), ...fields })).rejects.toThrow(text);
  }
  // A device that was admitted by another one has no account identity of its own.
  account.revoke(other, other);
  // Without recovery keys or a trusted roster, the account can be recognised only if its first
  // roster event names this device. That event names the first device, so `other` has nothing to
  // compare the fingerprint with.
  const joined = { id: other, publicKey: account.keyOf(other).publicKey };
  store.record = { ...store.record, ...joined };
  const request = { ...input(), expectedId: joined.id, expectedPublicKey: joined.publicKey };
  await expect(store.run('prepare_reenrollment', request)).rejects.toThrow('SECURITY_REENROLLMENT_ACCOUNT');
});
