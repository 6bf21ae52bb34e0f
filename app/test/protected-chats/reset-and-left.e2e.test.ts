/*
 * Plays one long absence through a real world of four installations. Anna reads the first message
 * and then nothing until the end, while Gleb resets and leaves, and Vera, who had let him in,
 * resets as well. The test holds if Anna, after accepting one contact, still reads up to the
 * newest message.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { expect, test } from 'vitest';
import type { Installation } from './installation';
import { maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

test('who was away comes back although somebody reset, left, and whoever had let them in has reset, too', async () => {
  const world = await World.start();
  const [boris, anna, vera, gleb] = (await Promise.all(
    ['Борис', 'Анна', 'Вера', 'Глеб'].map((name) => world.register(name)),
  )) as [Installation, Installation, Installation, Installation];
  const chatId = await world.createGroup([boris, anna, vera, gleb]);
  await boris.transport.send(chatId, 'начало');
  for (const device of [anna, vera, gleb]) await device.read(chatId);

  async function accept(device: Installation, { userId }: Installation): Promise<void> {
    const states = await device.transport.contactStates(chatId);
    const { payload, revision } = states.find(({ targetUserId }) => targetUserId === userId)!;
    await device.transport.verifyContact(chatId, userId, payload!, revision);
  }
  async function reset(device: Installation, other: Installation): Promise<Installation> {
    const renewed = await signIn(world, device);
    await trustOf(renewed).prepareAccountReset(PASSWORD);
    await trustOf(renewed).completeAccountReset();
    await trustOf(renewed).initialize();
    // The user id outlives the reset, so the old installation is enough to find the new keys.
    await accept(other, device);
    await other.transport.approveGroupReset(chatId, device.userId);
    await other.transport.send(chatId, 'с возвращением');
    await renewed.read(chatId);
    return renewed;
  }
  const newGleb = await reset(gleb, vera);
  await accept(boris, newGleb);
  await boris.read(chatId);
  expect((await newGleb.client.post(`/chats/${chatId}/leave`)).status).toBe(200);
  await boris.transport.send(chatId, 'пока');
  await vera.read(chatId);
  // With this goes the identity of Vera that accepted Gleb's new keys; Boris vouches for her next
  // one.
  const newVera = await reset(vera, boris);
  for (const device of [boris, newVera]) await maintain(device);
  await boris.transport.send(chatId, 'Анна, где ты?');

  // Anna accepts Vera's new keys only. Gleb's she never compares, although his return and his
  // leaving lie between her and the last message.
  await accept(anna, newVera);
  expect((await anna.read(chatId)).at(-1)).toBe('Анна, где ты?');
  await world.close();
});
