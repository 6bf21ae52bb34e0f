/*
 * Checks the cap on deferred copies with 300 readers, one active device each, and an empty group:
 * the first 256 must come back in reader order.
 */
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import { expect, it } from 'vitest';
import { ChatStates } from './chat-state';

it('asks for no more copies of a message than it takes, for those who have waited longest', () => {
  const users = Array.from({ length: 300 }, (_, index) => `user ${index}`);
  const groups = { readers: () => users, members: () => [] };
  const certificate = { historyKey: 'key', historyKeySignature: 'signature' };
  const rosters = { activeDevices: (id: string) => [{ id, userId: id, ...certificate }] };
  const admissions = { isPending: () => false };
  // In constructor order. The empty objects stand for chats and key packages, which
  // `deferredDevices` does not touch.
  const fakes = [Date.now, {}, rosters, groups, {}, admissions] as unknown as ConstructorParameters<
    typeof ChatStates
  >;
  // Under another policy the method would return an empty list.
  const group = { policyProof: { policy: DEFERRED_HISTORY_POLICY } } as never;
  const devices = new ChatStates(...fakes).deferredDevices({ id: 'chat' } as never, group);
  expect(devices.map(({ userId }) => userId)).toEqual(users.slice(0, 256));
});
