import { expect, test, vi } from 'vitest';

const clock = vi.hoisted(() => {
  const Real = globalThis.Date;
  const now = Real.now.bind(Real);
  const elapsed = performance.now.bind(performance);
  const state = { offset: 0 };
  class Moved extends Real {
    constructor(...input: []) {
      super(...((input.length ? input : [now() + state.offset]) as []));
    }
    static override now = () => now() + state.offset;
  }
  globalThis.Date = Moved as DateConstructor;
  performance.now = () => elapsed() + state.offset;
  return state;
});
vi.mock('@nadri/local-service/testing/client', async (original) => {
  const real = await original<typeof import('@nadri/local-service/testing/client')>();
  const accessTokenSeconds = 500 * 86_400;
  return {
    ...real,
    startTestService: (options: object) => real.startTestService({ ...options, accessTokenSeconds }),
  };
});

import type { Installation } from './installation';
import { maintain, protect } from './trusted-devices';
import { World } from './world';

const DAY = 86_400_000;

test('who was away with two computers finds everything on the one that is opened first', async () => {
  const world = await World.start();
  const [boris, anna, clara] = (await Promise.all(
    ['Борис', 'Анна', 'Клара'].map((name) => world.register(name)),
  )) as [Installation, Installation, Installation];
  for (const device of [boris, anna, clara]) await protect(device);
  const laptop = await world.addDevice(anna);
  const chatId = await world.createGroup([boris, anna, clara]);
  await boris.transport.send(chatId, 'до отпуска');
  for (const device of [anna, laptop]) expect(await device.read(chatId)).toEqual(['до отпуска']);

  clock.offset += 5 * DAY;
  await boris.transport.send(chatId, 'первая неделя');
  // From the eighth day on, the keys of the absent have run out when somebody is let in.
  clock.offset += 5 * DAY;
  await maintain(clara);
  await world.addDevice(clara);
  await boris.transport.send(chatId, 'вторая неделя');
  clock.offset += 5 * DAY;
  await boris.transport.send(chatId, 'третья неделя');

  const all = ['до отпуска', 'первая неделя', 'вторая неделя', 'третья неделя'];
  const found: Record<string, unknown> = {};
  for (const [name, device] of Object.entries({ anna, laptop })) {
    device.restart();
    await device.transport.history(chatId).catch(() => {});
    // The others are there, too.
    for (const one of [device, boris, device]) await maintain(one).catch(() => {});
    found[name] = await device.read(chatId).catch(String);
  }
  expect(found).toEqual({ anna: all, laptop: all });
  await world.close();
});
