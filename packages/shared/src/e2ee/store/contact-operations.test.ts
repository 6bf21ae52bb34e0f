/*
 * Tests how a contact's identity is observed, compared, accepted and refused, mostly by playing a
 * service that shows rosters which are changed, made up or out of date. Test accounts produce the
 * rosters, and the operations run on an in-memory record or store whose state the tests read or
 * replace directly. The usual path is to observe a roster, view the contact for its payload and
 * revision, and hand exactly these back to accept or verify it. Further tests cover the binding of
 * the account's own genesis, batches of rosters, and the mark that tells whether anything known
 * about contacts has changed.
 */
import { expect, test, vi } from 'vitest';
import { mergeContactIdentityCheckpoints, mergeContactPins } from '../contact-trust';
import type { CryptoRecord } from '../crypto-record';
import { TestAccount } from '../roster-fixture';
import { workingCopy } from './record-copy';
import { TestRecord } from './record-fixture';
import { merge, packageOf } from './record-merge';
import { TestStore } from './store-fixture';

/**
 * Shared by all tests below, which only read from it. Tests that need a changed owner create
 * another account with the same user id.
 */
const owner = new TestAccount();
const ownDevice = owner.add();

/**
 * The owner's roster is observed too, because a view has a safety number only if the account's own
 * identity is known. `target` is a function so that each call takes the contact's roster as it is
 * then, for example after a reset.
 */
async function withContact() {
  const contact = new TestAccount();
  contact.add();
  const store = new TestRecord(owner.userId);
  await store.run('contact_observe', { roster: owner.roster });
  await store.run('contact_observe', { roster: contact.roster });
  const target = () => ({ roster: contact.roster, targetUserId: contact.userId });
  return { contact, store, target, view: () => store.run('contact_view', target()) };
}

test('a contact is verified with the number that the user has seen', async () => {
  const { contact, store, target, view } = await withContact();
  const { payload, revision, status, number } = await view();
  expect([status, revision, number]).toEqual(['unverified', 0, expect.stringMatching(/^[0-9A-F ]{79}$/)]);
  // One wrong value is enough for a refusal: first another payload with the right revision, then
  // revision 1 while the contact is still at 0.
  for (const stale of [
    { payload: 'other', revision },
    { payload, revision: 1 },
  ]) {
    await expect(store.run('contact_payload', { ...target(), ...stale })).rejects.toThrow(
      'CONTACT_VERIFICATION_STALE',
    );
  }
  const { pins } = (await store.run('contact_payload', { ...target(), payload, revision })) as {
    pins: Record<string, object>;
  };
  expect(pins[contact.userId]).toMatchObject({ revision: 1, version: 1 });
  // The operation has only returned the pins. The record has none until they are merged, which the
  // next step does by hand.
  expect(await store.run('contact_pins')).toEqual({ pins: {}, published: null });

  store.record.contactPins = pins as never;
  expect(await view()).toMatchObject({ status: 'verified', revision: 1 });
  contact.reset();
  await store.run('contact_observe', { roster: contact.roster });
  expect(await view()).toMatchObject({ status: 'changed' });
  // The payload is the current one, so the refusal comes from the pin alone: a contact whose codes
  // were compared can't be accepted without comparing again.
  await expect(
    store.run('contact_accept_unverified', { ...target(), payload: (await view()).payload }),
  ).rejects.toThrow('SECURITY_CONTACT_VERIFICATION_REQUIRED');
});

test('a changed identity is accepted only as the user has seen it', async () => {
  const { contact, store, target, view } = await withContact();
  const { payload: earlier } = await view();
  // The payload is right here, but the identity hasn't changed. Without a candidate there is
  // nothing to accept.
  await expect(store.run('contact_accept_unverified', { ...target(), payload: earlier })).rejects.toThrow(
    'CONTACT_VERIFICATION_STALE',
  );

  contact.reset();
  const before = store.record;
  // Now the roster has a new identity, while the payload still belongs to the old one.
  await expect(store.run('contact_accept_unverified', { ...target(), payload: earlier })).rejects.toThrow(
    'CONTACT_VERIFICATION_STALE',
  );
  // The very same object, so the observation made inside the refused operation wasn't kept either.
  expect(store.record).toBe(before);
  await store.run('contact_observe', { roster: contact.roster });
  const { payload } = await view();
  await store.run('contact_accept_unverified', { ...target(), payload });
  expect(await view()).toMatchObject({ status: 'unverified', payload });
});

/** The account as the service would have it: with a beginning of its own, or reset by somebody who has none of its keys. */
function madeUp(account: TestAccount, how: string): TestAccount {
  // It has the user id of the real account, but none of its devices yet.
  const fake = new TestAccount(account.userId);
  if (how === 'another beginning') {
    fake.add();
    return fake;
  }
  // Both histories are the same up to this point, and only the reset sets them apart. Every case
  // but "another beginning" takes this path, including the one that the user has believed.
  fake.events.push(...account.roster.events);
  fake.devices.push(...account.roster.devices);
  fake.reset();
  return fake;
}

// The columns are what the service makes up, whether the user compares codes or just accepts, and
// how many devices the real account adds before its roster is shown again.
test.each([
  ['a reset', 'compared', 0],
  ['a reset', 'never compared', 0],
  ['a reset', 'never compared', 3],
  ['a reset that the user has believed', 'never compared', 0],
  ['a reset that the user has believed', 'never compared', 3],
  ['another beginning', 'compared', 0],
])(
  'what the service has made up and taken back is for the user to decide: %s (%s, %i devices since)',
  async (how, codes, added) => {
    const { contact, store, target, view } = await withContact();
    const laptop = new TestRecord(owner.userId);
    // Takes the user's decision on what the view shows at that moment. Comparing codes gives pins,
    // which are merged into both records as if the published message had reached both. Accepting
    // changes only the first record.
    const decide = async () => {
      const { payload, revision } = await view();
      if (codes !== 'compared') return store.run('contact_accept_unverified', { ...target(), payload });
      const { pins } = await store.run('contact_payload', { ...target(), payload, revision });
      for (const { record } of [store, laptop]) mergeContactPins(record, pins, owner.userId);
    };
    // The pin has to exist before the made-up roster arrives, since these cases are about a
    // contact that was verified already.
    if (codes === 'compared') await decide();
    const fake = madeUp(contact, how);
    await store.run('contact_observe', { roster: fake.roster });
    if (how.endsWith('believed')) {
      const { payload } = await view();
      // The made-up roster replaces the one from `target()`, because the payload in the view now
      // belongs to that identity.
      await store.run('contact_accept_unverified', { ...target(), roster: fake.roster, payload });
    }
    mergeContactIdentityCheckpoints(laptop.record, store.record.contactIdentityCheckpoints!);

    // These devices join the real account after the fake was split off, so the fake knows nothing
    // of them.
    for (let count = 0; count < added; count++) contact.add(contact.devices[0]!.id);
    const observe = () => store.run('contact_observe', target());
    // The store has already seen the made-up roster and may refuse the real one at first. The
    // second attempt states that this roster is the current one.
    await observe().catch(() => store.run('contact_observe', { ...target(), isCurrent: true }));
    // Observing the same roster again must not settle the question. It stays open until the user
    // decides.
    for (const _ of [1, 2]) expect(await observe()).toMatchObject({ status: 'changed' });
    await decide();
    const status = codes === 'compared' ? 'verified' : 'unverified';
    expect(await observe()).toMatchObject({ status });
    // A device that joins the identity the user has decided on raises no new question.
    contact.add(contact.devices[0]!.id);
    expect(await observe()).toMatchObject({ status });
    // Whoever has compared codes need not do it again on each computer, and nobody has to on a new one.
    if (codes === 'compared') expect(await laptop.run('contact_observe', target())).toMatchObject({ status });
    const computer = new TestRecord(owner.userId);
    merge(owner.userId, computer.record, packageOf(owner.userId, store.record));
    expect(await computer.run('contact_observe', target())).toMatchObject({ status });

    // The service may try it again, and a device that was revoked never comes back that way.
    await store.run('contact_observe', { roster: madeUp(contact, how).roster });
    expect(await view()).toMatchObject({ status: 'changed' });
    // Kept from before the revocation, so it still lists the device that is revoked next.
    const old = contact.roster;
    // Even with no devices added in the loop, the account has two by now, so the revoked device is
    // never the one that signs.
    contact.revoke(contact.devices.at(-1)!.id, contact.devices[0]!.id);
    await observe().catch(() => store.run('contact_observe', { ...target(), isCurrent: true }));
    // Calling a roster current doesn't help when it would bring back a revoked device.
    await expect(store.run('contact_observe', { roster: old, isCurrent: true })).rejects.toThrow(
      'SECURITY_ROSTER_ROLLBACK',
    );
  },
);

test('a reset that comes back after the user has refused it is not taken back without a question', async () => {
  const { contact, store, target, view } = await withContact();
  // This has to be taken before the reset, as it is the roster of the old identity that the user
  // will keep.
  const before = target();
  contact.reset();
  const observe = (input: Record<string, unknown>) =>
    store
      .run('contact_observe', input)
      .catch(() => store.run('contact_observe', { ...input, isCurrent: true }));
  await observe(target());
  await observe(before);
  const { payload } = await view();
  // Accepting the old identity is what refuses the reset one.
  await store.run('contact_accept_unverified', { ...before, payload });
  expect(await view()).toMatchObject({ status: 'unverified' });

  // The same two rosters in the same order as before. The earlier refusal must not answer the
  // question this time.
  await observe(target());
  await observe(before);
  expect(await view()).toMatchObject({ status: 'changed' });
});

test('codes that were compared count on another device that still reads the refused identity once more', async () => {
  const { contact, store, target, view } = await withContact();
  const laptop = new TestRecord(owner.userId);
  const compare = async () => {
    const { payload, revision } = await view();
    const { pins } = await store.run('contact_payload', { ...target(), payload, revision });
    for (const { record } of [store, laptop]) mergeContactPins(record, pins, owner.userId);
  };
  // The laptop needs both rosters of its own, since it observes the contact independently of the
  // first record.
  for (const { roster } of [owner, contact]) await laptop.run('contact_observe', { roster });
  await compare();
  const fake = new TestAccount(contact.userId);
  fake.events.push(...contact.roster.events);
  fake.devices.push(...contact.roster.devices);
  fake.reset();
  for (const one of [store, laptop]) await one.run('contact_observe', { roster: fake.roster });
  // Only the first record gets the real roster back. The laptop still has the made-up one when the
  // new pins reach it.
  await store.run('contact_observe', { ...target(), isCurrent: true });
  await compare();

  // The answer was on its way.
  await laptop.run('contact_observe', { roster: fake.roster });
  await laptop.run('contact_observe', { ...target(), isCurrent: true });
  expect(await laptop.run('contact_view', target())).toMatchObject({ status: 'verified' });
});

test('the account itself has no safety number, and names of an object no contact', async () => {
  const { store } = await withContact();
  const own = await store.run('contact_view', { targetUserId: owner.userId });
  expect(own).toMatchObject({ status: 'unverified', currentFingerprint: expect.any(String) });
  // A number compares two accounts, so the view of the own account comes without one.
  expect(own).not.toHaveProperty('number');
  // A plain property lookup with this id would find the constructor that every object inherits.
  // The view must treat it as an unknown contact.
  expect(await store.run('contact_view', { targetUserId: 'constructor' })).toMatchObject({
    status: 'unverified',
    currentFingerprint: null,
  });
});

test('until the own genesis is confirmed, only the roster that begins with it counts', async () => {
  // A fresh record is needed, because binding is refused once the account's own roster is trusted.
  const store = new TestRecord(owner.userId);
  const { eventHash } = owner.events[0]!;
  const genesis = { deviceId: ownDevice, publicKey: owner.keyOf(ownDevice).publicKey, eventHash };
  await store.run('bootstrap_bind', genesis);
  const other = new TestAccount(owner.userId);
  other.add();
  // One roster has the right user id but another genesis, the other belongs to a contact. Both are
  // refused while the genesis is pending.
  for (const { roster } of [other, (await withContact()).contact]) {
    await expect(store.run('contact_observe', { roster })).rejects.toThrow('SECURITY_OWN_GENESIS_CHANGED');
  }
  await expect(store.run('bootstrap_bind', { ...genesis, eventHash: 'other' })).rejects.toThrow(
    'SECURITY_OWN_GENESIS_CHANGED',
  );
  await store.run('contact_observe', { roster: owner.roster });
  await store.run('bootstrap_confirm', { eventHash });
  expect(await store.run('bootstrap_status')).toEqual({ pending: null });
});

test('nobody founds an account anew that they know, and who has done so once comes back', async () => {
  const { store } = await withContact();
  const known = structuredClone(store.record);
  const other = { deviceId: ownDevice, publicKey: owner.keyOf(ownDevice).publicKey, eventHash: 'other' };
  await expect(store.run('bootstrap_bind', other)).rejects.toThrow('SECURITY_ROSTER_ROLLBACK');

  // The pending genesis is written into the record directly, since the operation has just refused
  // to bind it.
  store.record = { ...known, ownBootstrap: other };
  const confirm = (eventHash: string) => store.run('bootstrap_confirm', { eventHash });
  await expect(confirm('third')).rejects.toThrow('SECURITY_OWN_GENESIS_CHANGED');
  // This hash differs from the pending one but is the genesis of the trusted roster, which also
  // counts. Confirming removes the pending entry, so the record is as it was before.
  await confirm(owner.events[0]!.eventHash);
  expect(store.record).toEqual(known);
});

test('all participants of a chat are judged together as each is alone, and one who is refused changes nothing', async () => {
  const newAccount = (userId?: string) => {
    const account = new TestAccount(userId);
    // The inner call adds the first device, which then adds the second.
    account.add(account.add());
    return account;
  };
  const [same, renewed, reset, older, damaged] = Array.from({ length: 5 }, () => newAccount());
  const accounts = [same!, renewed!, reset!, older!, damaged!];
  const before = accounts.map(({ roster }) => roster);
  renewed!.rotate(renewed!.devices[0]!.id);
  reset!.reset();
  const { userId, events, devices } = older!.roster;
  // In this order: an unsupported version, an unchanged roster, one cut back to its first event,
  // another genesis under a known user id, a reset and a rotated key. The damaged account appears
  // twice, and neither entry may affect the other or the rest.
  const after = [
    { ...damaged!.roster, version: 7 },
    same!.roster,
    { userId, version: 1, events: events.slice(0, 1), devices: devices.slice(0, 1) },
    newAccount(damaged!.userId).roster,
    reset!.roster,
    renewed!.roster,
  ];

  // Both stores must see the same time, or their records could differ in timestamps alone.
  vi.useFakeTimers({ toFake: ['Date'] });
  const [together, alone] = [new TestStore(), new TestStore()];
  const verdicts = [];
  for (const rosters of [before, after, after]) {
    const { observed } = await together.run('contact_observe_all', { rosters });
    const each = [];
    // A refusal becomes null, as in the answer for a whole batch, so both lists can be compared
    // entry by entry.
    for (const roster of rosters) each.push(await alone.run('contact_observe', { roster }).catch(() => null));
    expect(observed).toEqual(each);
    expect(together.record).toEqual({ ...alone.record, id: together.record.id });
    verdicts.push(each.map((view) => view?.status ?? 'refused').join(' '));
  }
  vi.useRealTimers();
  expect(verdicts.slice(1)).toEqual(Array(2).fill('refused unverified refused refused changed unverified'));
  // Three batches but two writes: the last batch repeats the second one and changes nothing.
  expect(together.writes).toBe(2);

  const targetUserIds = accounts.map((account) => account.userId);
  const { views } = await together.run('contact_views', { targetUserIds });
  for (const [index, targetUserId] of targetUserIds.entries()) {
    expect(views[index]).toEqual(await alone.run('contact_view', { targetUserId }));
  }
});

test('who is known already is looked at without a look at all other contacts', async () => {
  const store = new TestStore();
  const [friend, other] = [new TestAccount(), new TestAccount()];
  for (const account of [friend, other]) account.add();
  await store.run('contact_observe_all', { rosters: [friend.roster, other.roster] });
  // The redefined property stays enumerable, so even copying all trusted rosters would run the
  // getter and throw. The record is frozen as well, which makes an assignment to it fail.
  const trustedRosters = Object.defineProperty({ ...store.record.trustedRosters }, other.userId, {
    get() {
      throw new Error('Somebody else was looked at');
    },
  });
  store.record = Object.freeze({ ...store.record, trustedRosters: Object.freeze(trustedRosters) });
  const { checkpoint } = await store.run('contact_observe', { roster: friend.roster });
  expect(checkpoint.version).toBe(1);
  const { observed } = await store.run('contact_observe_all', { rosters: [friend.roster] });
  expect(observed).toHaveLength(1);
  expect(store.writes).toBe(1);
});

test('the mark of what was observed stays until the store knows anything else of a contact', async () => {
  const store = new TestStore();
  const [friend, other] = [new TestAccount(), new TestAccount()];
  for (const account of [friend, other]) account.add();
  const keep = async (change: Partial<CryptoRecord>) => {
    store.record = { ...workingCopy(store.record), ...change };
  };
  // The state of messages is no knowledge about contacts, so the mark survives its change. A new
  // pin or a newly observed roster must end it.
  const steps: [isSame: boolean, step: () => Promise<unknown>][] = [
    [true, () => keep({ state: 'of another message' })],
    [false, () => keep({ contactPins: { [friend.userId]: { revision: 1 } as never } })],
    [false, () => store.run('contact_observe', { roster: other.roster })],
  ];
  for (const [isSame, step] of steps) {
    // Taken anew for each step, so that every change is judged on its own.
    const { mark } = await store.run('contact_observe_all', { rosters: [friend.roster] });
    await step();
    expect((await store.run('contact_observe_mark')).mark === mark).toBe(isSame);
  }
});
