/*
 * Times an ordinary send, then a send while a request about the same chat hangs, and demands that
 * the second takes less than five seconds longer.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { RunningDevice } from './running-device';
import { RunningWorld } from './running-world';

let world: RunningWorld;
let anna: RunningDevice;
let boris: RunningDevice;

beforeAll(async () => {
  world = await RunningWorld.start();
  [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
});
afterAll(() => world?.close());

test('a request that is never answered holds up no equal ones, and so no message', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await anna.transport.send(chatId, 'раз');
  const start = performance.now();
  await anna.transport.send(chatId, 'два');
  const usual = performance.now() - start;

  world.service.faults!.add({ method: 'GET', path: `${chatId}/rosters$`, delayMs: 60_000 });
  // As after an event of the chat, or by the application's own upkeep.
  const reading = anna.transport.contactStates(chatId).catch(() => {});
  // Gives the reading time to get its request under way, so that the send starts while that one is
  // waiting.
  await new Promise((resolve) => setTimeout(resolve, 500));
  const hanging = performance.now();
  await anna.transport.send(chatId, 'три');
  const waited = performance.now() - hanging;
  // With a usual time of 300 ms the limit is 5,300 ms, far below the delay of 60,000 ms that a
  // send waiting for the hanging request would show.
  expect(waited).toBeLessThan(usual + 5_000);
  expect(await boris.read(chatId)).toEqual(['раз', 'два', 'три']);
  await reading;
});
