/*
 * Exercises the three parts of group membership: signed policy proofs, the merging of member
 * checkpoints, and the plan of additions and removals. The policy tests sign a text assembled by
 * hand, so a change in the order or form of the signed lines shows up as a failed signature.
 * Refusals are told apart by their error text, and the inputs are built to get past the earlier
 * checks and fail at the intended one. Several tests compare with `toBe`, because the functions
 * return the very object they were given.
 */
import { randomUUID } from 'node:crypto';
import { describe, expect, test } from 'vitest';
import { type MemberCheckpoint, mergeMemberCheckpoint } from './group-member-checkpoint';
import { type CandidateDevice, planGroupMembership } from './group-membership-plan';
import {
  type GroupPolicyState,
  type MembershipPolicyProof,
  verifyMembershipPolicy,
} from './group-membership-policy';
import { signText, TestAccount } from './roster-fixture';

describe('membership policy', () => {
  const chatId = randomUUID();
  // The forced first digits make `low` sort before `high` whatever the random rest is, so the
  // expected order of the roster versions is fixed.
  const [low, high] = ['0', 'f'].map((digit) => digit + randomUUID().slice(1)) as [string, string];

  // `change` is merged before signing, so the result is a correctly signed proof of the changed
  // values. Spreading changes over a finished proof, as one case below does, breaks the signature
  // instead.
  function proofBy(account: TestAccount, deviceId: string, change: Partial<MembershipPolicyProof> = {}) {
    const proof = {
      policy: 'ready_devices_v1' as const,
      chatId,
      groupId: 'group',
      generation: 2,
      epoch: 3,
      sequence: 10,
      userId: account.userId,
      deviceId,
      credentialPublicKey: account.keyOf(deviceId).publicKey,
      rosterVersions: { [high]: account.events.length, [low]: 7 },
      ...change,
    };
    // Written in sorted order although the record above names `high` first, which shows that the
    // signed text doesn't depend on the order of the keys.
    const versions = JSON.stringify([
      [low, 7],
      [high, proof.rosterVersions[high]],
    ]);
    const lines = [
      'nadri-group-membership-policy-v1',
      proof.policy,
      chatId,
      'group',
      2,
      proof.epoch,
      proof.sequence,
      account.userId,
      deviceId,
      proof.credentialPublicKey,
      versions,
    ];
    return { ...proof, signature: signText(account.keyOf(deviceId), lines.join('\n')) };
  }
  // The state is ahead of the default proof, epoch 5 against 3 and sequence 40 against 10, because
  // a proof may be older than the group's position but not newer.
  const verify = (
    account: TestAccount,
    proof: MembershipPolicyProof | undefined,
    state: Partial<GroupPolicyState> = {},
  ) =>
    verifyMembershipPolicy(
      chatId,
      {
        groupId: 'group',
        generation: 2,
        epoch: 5,
        sequence: 40,
        membershipPolicyProof: proof,
        ...state,
      },
      [account.roster],
    );

  test('a proof outlives its device, but not an account reset before it', async () => {
    const account = new TestAccount(high);
    const first = account.add();
    const second = account.add(first);
    const proof = proofBy(account, second);
    expect(await verify(account, proof)).toBe(proof);
    account.rotate(second);
    account.revoke(second, first);
    expect(await verify(account, proof)).toBe(proof);
    // This proof names the roster version after the revocation, where the device has no key any
    // more. The earlier proof still passes, because its key is looked up at the version it was
    // signed for.
    await expect(verify(account, proofBy(account, second))).rejects.toThrow(
      'SECURITY_GROUP_POLICY_SIGNATURE',
    );
    account.reset();
    await expect(verify(account, proofBy(account, first))).rejects.toThrow('SECURITY_GROUP_POLICY_SIGNATURE');
  });

  test('refused', async () => {
    const account = new TestAccount(high);
    const deviceId = account.add();
    const proof = proofBy(account, deviceId);
    const deferred = { policy: 'deferred_history_v1' as const };
    // A deferred history proof is accepted only at epoch 0 and sequence 0, so the defaults of 3
    // and 10 have to be replaced.
    const begun = proofBy(account, deviceId, { ...deferred, epoch: 0, sequence: 0 });
    expect(await verify(account, begun, { membershipPolicy: 'deferred_history_v1' })).toBe(begun);
    const binding: [MembershipPolicyProof | undefined, Partial<GroupPolicyState>?][] = [
      [undefined],
      [proof, { epoch: 2 }],
      [proof, { generation: 3 }],
      [proof, { membershipPolicy: '' }],
      [begun, { membershipPolicy: 'ready_devices_v1' }],
      [proofBy(account, deviceId, { ...deferred, epoch: 1, sequence: 0 })],
    ];
    for (const [candidate, state] of binding) {
      await expect(verify(account, candidate, state)).rejects.toThrow('SECURITY_GROUP_POLICY_BINDING');
    }
    // The signed text still lists `low`, which this record lacks, but the roster check throws
    // before the signature is examined.
    const ahead = proofBy(account, deviceId, { rosterVersions: { [high]: 2 } });
    await expect(verify(account, ahead)).rejects.toThrow('SECURITY_GROUP_POLICY_ROSTER');
    await expect(verify(new TestAccount(), proof)).rejects.toThrow('SECURITY_GROUP_POLICY_ROSTER');
    // Sequence 11 is still within the state's 40, so the binding check passes and only the
    // signature reveals the change.
    await expect(verify(account, { ...proof, sequence: 11 })).rejects.toThrow(
      'SECURITY_GROUP_POLICY_SIGNATURE',
    );
  });
});

describe('member checkpoints', () => {
  const member = (publicKey = `${'A'.repeat(43)}=`) => ({
    userId: randomUUID(),
    publicKey,
    identityFingerprint: 'a'.repeat(64),
  });
  const [first, second] = [randomUUID(), randomUUID()];
  const members = { [first]: member(), [second]: member() };
  const stored: MemberCheckpoint = { sequence: 4, members };

  test('the later reading wins, and one sequence has one membership', () => {
    // The same members in another key order give the same text, so this is no fork, and the stored
    // object is kept rather than the equal new one.
    const reordered = { sequence: 4, members: { [second]: members[second]!, [first]: members[first]! } };
    const later = { sequence: 5, members: {} };
    expect(mergeMemberCheckpoint(stored, undefined)).toBe(stored);
    expect(mergeMemberCheckpoint(stored, reordered)).toBe(stored);
    expect(mergeMemberCheckpoint(later, stored)).toBe(later);
    expect(mergeMemberCheckpoint(stored, later)).toBe(later);
    expect(mergeMemberCheckpoint(undefined, stored)).toBe(stored);
    const fork = {
      sequence: 4,
      members: { ...members, [first]: { ...members[first]!, publicKey: `${'B'.repeat(43)}=` } },
    };
    expect(() => mergeMemberCheckpoint(stored, fork)).toThrow('SECURITY_RECOVERY_GROUP_MEMBERS_FORK');
  });

  // Each row breaks one rule of form, such as a key without its closing equals sign. The last uses
  // `JSON.parse` because it creates `__proto__` as an own key; an object literal would set the
  // prototype and leave an empty, valid member list.
  test.each([
    { sequence: -1, members },
    { sequence: 1, members: [] as never },
    { sequence: 1, members: { [first.toUpperCase()]: member() } },
    { sequence: 1, members: { [first]: member('A'.repeat(44)) } },
    { sequence: 1, members: { [first]: null as never } },
    { sequence: 1, members: JSON.parse('{"__proto__":{}}') },
  ])('malformed %#', (checkpoint) => {
    // The anchors matter: the fork error begins with the same text, and a plain string would match
    // it too.
    expect(() => mergeMemberCheckpoint(undefined, checkpoint)).toThrow(/^SECURITY_RECOVERY_GROUP_MEMBERS$/);
  });
});

describe('membership plan', () => {
  const device = (id: string, userId: string, canJoin = true): CandidateDevice => ({
    id,
    userId,
    canJoin,
    credentialPublicKey: `key-${id}`,
  });
  const bindings = (...ids: string[]) => Object.fromEntries(ids.map((id) => [id, `key-${id}`]));

  test('a complete group is ready', () => {
    // Account c isn't among the wanted ones, so its joinable device must not turn up in `add`.
    const devices = [device('a1', 'a'), device('b1', 'b'), device('c1', 'c')];
    const plan = planGroupMembership(['a', 'b'], devices, { 0: 'a1', 1: 'b1' }, bindings('a1', 'b1'));
    expect(plan).toEqual({
      ready: true,
      add: [],
      remove: [],
      deferred: [],
      present: ['a1', 'b1'],
      credentialsMatch: true,
    });
  });

  test('new accounts come first, and devices that cannot join wait where they may', () => {
    const devices = [
      device('a3', 'a'),
      device('a2', 'a', false),
      device('a1', 'a'),
      device('b2', 'b', false),
      device('b1', 'b'),
      device('c2', 'c', false),
    ];
    // Account a is covered by a1, so a2 can wait; c2 waits because its account is deferred.
    // Account b has neither excuse, so b2 is listed although it cannot join. The unknown member
    // `gone` has no candidate to match, which makes `credentialsMatch` false.
    const plan = planGroupMembership(['a', 'b', 'c'], devices, { 0: 'a1', 4: 'gone' }, bindings('a1'), ['c']);
    expect(plan).toMatchObject({
      ready: false,
      add: ['b1', 'b2', 'a3'],
      remove: ['gone'],
      deferred: ['a2', 'c2'],
      credentialsMatch: false,
    });
  });

  test.each([
    ['no accounts', [], {}, {}, []],
    ['nobody covered', ['a'], {}, {}, ['a']],
    ['another key', ['a'], { 0: 'a1' }, { a1: 'old' }, []],
    ['a device twice', ['a'], { 0: 'a1', 1: 'a1' }, bindings('a1'), []],
  ])('not ready: %s', (_, users, members, bound, deferred) => {
    // The device cannot join, so in the case of the deferred account it stays out of `add`, and
    // the lack of any covered account is the sole reason for not being ready.
    const devices = [device('a1', 'a', false)];
    expect(planGroupMembership(users, devices, members, bound as never, deferred).ready).toBe(false);
  });
});
