/*
 * Checks that observing a known contact again reads no other contact's trust and writes nothing.
 */
import { expect, test } from 'vitest';
import { TestAccount } from '../roster-fixture';
import { TestStore } from './store-fixture';

test('each participant is looked at before each message, without a look at all other contacts', async () => {
  const store = new TestStore();
  const [friend, other] = [new TestAccount(), new TestAccount()];
  for (const account of [friend, other]) {
    account.add();
    await store.run('contact_observe', { roster: account.roster });
  }
  const { record } = store;
  // The getter throws on any read, so even spreading all the rosters or walking through their
  // values would fail the test.
  const trustedRosters = Object.defineProperty({ ...record.trustedRosters }, other.userId, {
    get() {
      throw new Error('Somebody else was looked at');
    },
  });
  store.record = Object.freeze({ ...record, trustedRosters: Object.freeze(trustedRosters) });
  const { checkpoint } = await store.run('contact_observe', { roster: friend.roster });
  expect(checkpoint.version).toBe(1);
  // Both writes are from the first observations above; the repeated one adds none.
  expect(store.writes).toBe(2);
});
