/*
 * Lives through a week in which Anna's application is started once a day, does two maintenance
 * passes and is then left alone until the next day. At the end Boris's device reads the chat's
 * state, which must list no leaf expiries.
 */
import { expect, test, vi } from 'vitest';
import { maintain, protect } from './trusted-devices';
import { World } from './world';

const DAY = 86_400_000;

/** Earlier versions let nobody into a group in which somebody's first keys have run out. */
test('who opens the application for a minute a day renews the keys with which they were let in', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  const world = await World.start({ accessTokenSeconds: 500 * 86_400 });
  const [boris, anna] = await world.registerAll('Борис', 'Анна');
  for (const device of [boris, anna]) await protect(device);
  // Kept outside the loop and handed over again after each restart, so what one day's passes store
  // is there on the next day.
  const stored = new Map<string, string>();
  const storage = {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => void stored.set(key, value),
  };
  const chatId = await world.createGroup([boris, anna]);
  for (let day = 0; day < 7; day++) {
    anna.restart();
    Object.assign(anna.services, { storage });
    for (let pass = 0; pass < 2; pass++) await maintain(anna);
    vi.advanceTimersByTime(DAY);
  }
  expect((await boris.transport.chatState(chatId))?.leafExpiries).toEqual({});
  await world.close();
});
