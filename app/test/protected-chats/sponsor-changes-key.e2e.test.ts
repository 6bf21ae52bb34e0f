/*
 * Checks that Anna, who has read only the first message, can catch up after Clara has reset her
 * account and Boris has let her in again. Before Anna reads on, Boris either changes his signing
 * key or moves to a new computer that revokes the old one. The proof of Clara's return was thus
 * given with a key that is no longer current.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { expect, test } from 'vitest';
import type { Installation } from './installation';
import { maintain, protect, signIn, trustOf } from './trusted-devices';
import { World } from './world';

test.each(['key', 'computer'])(
  'who was away follows a readmission whose sponsor has another %s since',
  async (change) => {
    const world = await World.start();
    const [boris, anna, clara] = (await Promise.all(
      ['Борис', 'Анна', 'Клара'].map((name) => world.register(name)),
    )) as [Installation, Installation, Installation];
    await protect(boris);
    const chatId = await world.createGroup([boris, anna, clara]);
    await boris.transport.send(chatId, 'начало');
    expect(await anna.read(chatId)).toEqual(['начало']);

    const renewed = await signIn(world, clara);
    await trustOf(renewed).prepareAccountReset(PASSWORD);
    await trustOf(renewed).completeAccountReset();
    await trustOf(renewed).initialize();
    const states = await boris.transport.contactStates(chatId);
    const { payload, revision } = states.find(({ targetUserId }) => targetUserId === clara.userId)!;
    await boris.transport.verifyContact(chatId, clara.userId, payload!, revision);
    await boris.transport.approveGroupReset(chatId, clara.userId);
    await boris.transport.send(chatId, 'Клара снова здесь');

    let sponsor = boris;
    if (change === 'key') await trustOf(boris).rotateSigningCredential();
    else {
      sponsor = await world.addDevice(boris);
      await boris.transport.send(chatId, 'новый компьютер');
      await sponsor.transport.history(chatId);
      await trustOf(sponsor).revokeDevice((await boris.transport.identity()).id);
    }
    // A pass may fail while things settle, so errors are dropped. What counts is the message sent
    // afterwards.
    for (let pass = 0; pass < 2; pass++) await maintain(sponsor).catch(() => {});
    await sponsor.transport.send(chatId, 'а я по-новому');

    const texts = await anna.read(chatId);
    // The first text after the one that Anna knew must be the one sent on Clara's return. What
    // lies between that and the last differs: only the case of the new computer adds a message.
    expect([texts[1], texts.at(-1)]).toEqual(['Клара снова здесь', 'а я по-новому']);
    await world.close();
  },
);
