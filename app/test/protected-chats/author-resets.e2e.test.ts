/*
 * Checks that a group stays open to latecomers although one of its authors has reset her account
 * in the meantime. Vera and Anna write while Gleb has no keys, then Vera's new device replaces her
 * identity. Gleb gets keys afterwards and is let in by Anna, who was there throughout.
 */
import { PASSWORD, TestClient } from '@nadri/local-service/testing/client';
import { expect, test } from 'vitest';
import { signIn, trustOf } from './trusted-devices';
import { World } from './world';

test('somebody who resets the account after writing closes the chat for nobody who comes later', async () => {
  const world = await World.start();
  const [anna, vera] = await Promise.all(['Анна', 'Вера'].map((name) => world.register(name)));
  // Without keys he can't be added yet: authors write copies for him.
  const gleb = world.install(await TestClient.register(world.service.origin, 'Глеб'));
  await gleb.transport.registerFirstDevice();
  const chatId = await world.createGroup([anna!, vera!, gleb]);
  await vera!.read(chatId);
  await vera!.transport.send(chatId, 'от Веры');
  await anna!.transport.send(chatId, 'от Анны');

  const renewed = await signIn(world, vera!);
  await trustOf(renewed).prepareAccountReset(PASSWORD);
  await trustOf(renewed).completeAccountReset();
  await trustOf(renewed).initialize();

  await gleb.transport.ensureKeyPackage();
  await anna!.transport.resumeEnrollment(chatId);
  await anna!.transport.send(chatId, 'привет, Глеб');
  // Vera's own text is left out of the expectation: what counts is that Anna's copy and the new
  // message arrive, and that Gleb can answer.
  expect(await gleb.read(chatId)).toEqual(expect.arrayContaining(['от Анны', 'привет, Глеб']));
  await gleb.transport.send(chatId, 'вижу');
  expect((await anna!.read(chatId)).at(-1)).toBe('вижу');
  await world.close();
});
