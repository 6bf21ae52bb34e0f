/*
 * Checks that a reader can follow Clara's return after Boris, who let her in again, has left the
 * chat. In one case the reader is Anna, who has seen nothing since the first message. In the other
 * Anna keeps up, and a computer that she adds after Boris has left is the reader.
 */
import { PASSWORD } from '@nadri/local-service/testing/client';
import { expect, test } from 'vitest';
import type { Installation } from './installation';
import { maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

test.each(['who was away', 'a new computer'])(
  '%s follows a readmission whose sponsor has left',
  async (who) => {
    const world = await World.start();
    const [anna, boris, clara] = (await Promise.all(
      ['Анна', 'Борис', 'Клара'].map((name) => world.register(name)),
    )) as [Installation, Installation, Installation];
    const chatId = await world.createGroup([anna, boris, clara]);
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
    expect(await renewed.read(chatId)).toEqual(['Клара снова здесь']);
    // Anna must have seen Clara's return while Boris was still there, or this case would also test
    // somebody who was away.
    if (who === 'a new computer') await anna.read(chatId);
    expect((await boris.client.post(`/chats/${chatId}/leave`)).status).toBe(200);
    await renewed.transport.send(chatId, 'без Бориса');

    let reader = anna;
    if (who === 'a new computer') {
      await anna.read(chatId);
      reader = await world.addDevice(anna);
      await anna.transport.send(chatId, 'с ноутбуком');
    }
    // Errors of single passes are dropped, since the last message decides whether the reader has
    // caught up.
    for (let pass = 0; pass < 2; pass++) await maintain(reader).catch(() => {});
    await renewed.transport.send(chatId, 'всем привет');
    expect((await reader.read(chatId)).at(-1)).toBe('всем привет');
    await world.close();
  },
);
