/*
 * Builds a circle in which Boris lets Anna in after her reset and the new Anna then lets in Boris
 * after his, while Vera is away and knows only their former identities. The parameter says whether
 * Gleb has followed both steps. If he has, Vera needs to accept only the new Anna; if not, she has
 * to accept and approve both herself. In the end messages must pass in both directions.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { expect, test } from 'vitest';
import type { Installation } from './installation';
import { maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

test.each([true, false])(
  'who was away comes back although two others have reset and let each other in (%s)',
  async (isAnybodyCurrent) => {
    const world = await World.start();
    const [boris, anna, vera, gleb] = (await Promise.all(
      ['Борис', 'Анна', 'Вера', 'Глеб'].map((name) => world.register(name)),
    )) as [Installation, Installation, Installation, Installation];
    const chatId = await world.createGroup([boris, anna, vera, gleb]);
    await boris.transport.send(chatId, 'начало');
    for (const device of [anna, vera, gleb]) await device.read(chatId);

    // Verifies the identity that this device is shown now. Payload and revision come from the same
    // reading, so the contact is confirmed exactly as it was seen.
    async function accept(device: Installation, { userId }: Installation): Promise<void> {
      const states = await device.transport.contactStates(chatId);
      const { payload, revision } = states.find(({ targetUserId }) => targetUserId === userId)!;
      await device.transport.verifyContact(chatId, userId, payload!, revision);
    }
    // The other one must be a working member of the group: it accepts the new identity, approves
    // the return and sends a message, which the renewed device then has to read.
    async function reset(device: Installation, other: Installation): Promise<Installation> {
      const renewed = await signIn(world, device);
      await trustOf(renewed).prepareAccountReset(PASSWORD);
      await trustOf(renewed).completeAccountReset();
      await trustOf(renewed).initialize();
      await accept(other, device);
      await other.transport.approveGroupReset(chatId, device.userId);
      await other.transport.send(chatId, 'с возвращением');
      await renewed.read(chatId);
      await maintain(renewed);
      return renewed;
    }
    const newAnna = await reset(anna, boris);
    // Gleb accepts the new Anna before Boris resets, and reads on at once. In the other case he
    // stays behind and can't vouch for her.
    if (isAnybodyCurrent) await accept(gleb, newAnna).then(() => gleb.read(chatId));
    const newBoris = await reset(boris, newAnna);
    await accept(gleb, newBoris);
    if (isAnybodyCurrent) {
      await gleb.read(chatId);
      await maintain(gleb);
      await accept(vera, newAnna);
    } else {
      // Nobody whom she knows could vouch for them, so she decides herself.
      for (const device of [newBoris, newAnna]) {
        await accept(vera, device);
        // The group opens only with the last of them.
        await vera.transport.approveGroupReset(chatId, device.userId).catch(() => {});
      }
    }
    await newBoris.transport.send(chatId, 'все здесь?');
    expect((await vera.read(chatId)).at(-1)).toBe('все здесь?');
    await vera.transport.send(chatId, 'и я');
    expect((await newAnna.read(chatId)).at(-1)).toBe('и я');
    await world.close();
  },
);
