/*
 * Checks that a read left hanging in one tab does not delay a message sent from another tab of the
 * same browser. A send is timed under usual conditions first, then again while the service holds
 * back the other tab's request.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { RunningWorld } from '../running-devices/running-world';
import type { BrowserDevice } from './browser-device';
import { buildTestPages } from './test-pages';

let world: RunningWorld;
let anna: BrowserDevice;
let boris: BrowserDevice;

beforeAll(async () => {
  world = await RunningWorld.start({ pages: await buildTestPages() });
  [anna, boris] = await Promise.all([
    world.register('Анна', world.openBrowser),
    world.register('Борис', world.openBrowser),
  ]);
});
afterAll(() => world?.close());

test('a request of one tab that is never answered holds up no message of another one', async () => {
  const chatId = await world.createGroup([anna, boris]);
  const tab = await anna.openTab();
  await tab.awaitSession();
  // Not timed, so that whatever only a first message needs does not raise the usual time.
  await tab.transport.send(chatId, 'раз');
  const start = performance.now();
  await tab.transport.send(chatId, 'два');
  const usual = performance.now() - start;

  world.service.faults!.add({ method: 'GET', path: `${chatId}/rosters$`, delayMs: 60_000 });
  // Not awaited here, since it has to hang during the next send; a failure of it does not matter.
  const reading = anna.transport.contactStates(chatId).catch(() => {});
  await new Promise((resolve) => setTimeout(resolve, 500));
  const hanging = performance.now();
  await tab.transport.send(chatId, 'три');
  const waited = performance.now() - hanging;
  // If a usual send takes 200 ms, the limit is 5.2 seconds, far below the 60 seconds of the held
  // request.
  expect(waited).toBeLessThan(usual + 5_000);
  await reading;
});
