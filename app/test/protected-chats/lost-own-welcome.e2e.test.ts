/*
 * Lets a laptop die after it has let a phone into the group of the own devices but before it posts
 * the welcome, and checks that the phone gets in with the help of the tablet, which was there
 * already.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { maintain, protect } from './trusted-devices';
import { World } from './world';

afterEach(() => void vi.useRealTimers());

test('a new phone gets drafts and verified contacts though the laptop that let it in is gone before the welcome', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  const world = await World.start();
  const laptop = await world.register('Анна');
  await protect(laptop);
  await laptop.selfGroup.syncSelf();
  const tablet = await world.addDevice(laptop);
  await laptop.selfGroup.syncSelf();
  await tablet.selfGroup.syncSelf();
  const phone = await world.addDevice(laptop);
  laptop.watch = (step) => (/^POST .*self\/welcomes$/.test(step) ? 'die before' : 'go on');
  // Not awaited, as the laptop dies on the way; `death` tells when.
  void laptop.selfGroup.syncSelf();
  await laptop.death;

  vi.advanceTimersByTime(60_000);
  for (let round = 0; round < 3; round++) {
    // Early rounds may fail while the tablet has not yet acted; the sync after them may not.
    await phone.selfGroup.syncSelf().catch(() => {});
    await maintain(tablet);
  }
  await expect(phone.selfGroup.syncSelf()).resolves.toBeUndefined();
  await world.close();
});
