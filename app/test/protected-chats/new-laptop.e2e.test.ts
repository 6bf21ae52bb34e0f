/*
 * Measures, in faked minutes, how long the second device of one of three people takes to appear in
 * the member lists of thirty groups. Each round runs maintenance on the given devices at once and
 * then moves the clock on by a minute. Between rounds the groups are counted as another person's
 * transport sees them.
 */
import { expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { maintain, protect } from './trusted-devices';
import { World } from './world';

const GROUPS = 30;
const MINUTE = 60_000;

test('a new computer is let into all groups within minutes', async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  const world = await World.start({ accessTokenSeconds: 500 * 86_400 });
  const people = await world.registerAll('Борис', 'Анна', 'Клара');
  for (const person of people) await protect(person);
  const chatIds: string[] = [];
  for (let group = 0; group < GROUPS; group++) chatIds.push(await world.createGroup(people));
  const pass = async (devices: readonly Installation[]) => {
    await Promise.all(devices.map((device) => maintain(device).catch(() => {})));
    vi.advanceTimersByTime(MINUTE);
  };
  // All applications have run for a while.
  for (let round = 0; round < 3; round++) await pass(people);
  const [boris, anna] = people;
  const laptop = await world.addDevice(boris);
  const { id } = await laptop.transport.identity();

  let minutes = 0;
  const isInAll = async () => {
    const states = await Promise.all(chatIds.map((chatId) => anna.transport.chatState(chatId)));
    const count = states.filter((state) => Object.values(state!.members).includes(id)).length;
    console.log(`After ${minutes} minutes in ${count} groups`);
    return count === GROUPS;
  };
  // The count is taken before each round, so a laptop found everywhere at the start costs 0
  // minutes. When the fifteenth round is needed, minutes reaches 15 and the expectation below
  // fails, even if that round finished the work.
  while (!(await isInAll()) && minutes < 15) {
    await pass([...people, laptop]);
    minutes++;
  }
  expect(minutes).toBeLessThan(15);
  await world.close();
});
