import { PASSWORD } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let clara: Installation;
let groupId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris, clara] = (await Promise.all(
    ['Анна', 'Борис', 'Клара'].map((name) => world.register(name)),
  )) as [Installation, Installation, Installation];
  groupId = await world.createGroup([anna, boris, clara]);
  await clara.transport.send(groupId, 'это я');
  expect(await anna.read(groupId)).toEqual(['это я']);
  expect(await boris.read(groupId)).toEqual(['это я']);
});
afterAll(() => world.close());

test('a group takes a participant back after an account reset once a member has approved it', async () => {
  const renewed = await signIn(world, clara);
  await trustOf(renewed).prepareAccountReset(PASSWORD);
  await trustOf(renewed).completeAccountReset();
  await trustOf(renewed).initialize();

  // The others go on talking, without the new devices and without the lost ones.
  await anna.transport.send(groupId, 'Клара, это ты?');
  expect(await boris.read(groupId)).toEqual(['это я', 'Клара, это ты?']);
  await expect(renewed.transport.send(groupId, 'пустите')).rejects.toThrow(
    'Попросите собеседника открыть этот чат',
  );
  const stateOfClara = async () =>
    (await anna.transport.contactStates(groupId)).find(({ targetUserId }) => targetUserId === clara.userId)!;
  const state = await stateOfClara();
  expect(state).toMatchObject({ status: 'changed', groupScoped: true, resetPending: true, canSponsor: true });

  await expect(anna.transport.approveGroupReset(groupId, clara.userId)).rejects.toThrow(
    'SECURITY_CONTACT_VERIFICATION_REQUIRED',
  );
  await anna.transport.verifyContact(groupId, clara.userId, state.payload!, state.revision);
  await anna.transport.approveGroupReset(groupId, clara.userId);
  expect(await stateOfClara()).toMatchObject({
    status: 'verified',
    groupAdmitted: true,
    resetPending: false,
  });

  await anna.transport.send(groupId, 'с возвращением');
  expect(await renewed.read(groupId)).toEqual(['с возвращением']);
  await renewed.transport.send(groupId, 'спасибо');
  expect(await boris.read(groupId)).toEqual(['это я', 'Клара, это ты?', 'с возвращением', 'спасибо']);
});
