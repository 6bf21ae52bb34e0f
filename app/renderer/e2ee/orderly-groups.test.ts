/*
 * Checks how the members of one group share out a change that each of them could make, without
 * talking to each other. Each `OrderlyGroups` stands for one device, and time passes only between
 * looks, so the answers of `isLeftToOthers` can be counted look by look.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { OrderlyGroups } from './orderly-groups';

const LOOK_MS = 15_000;
const deviceIds = Array.from({ length: 64 }, (_, index) => `device ${index}`);
const chat = { chatId: 'chat', groupId: 'group', generation: 1, sequence: 5, upkeepMark: 'in order' };

beforeEach(() => void vi.useFakeTimers({ toFake: ['performance'] }));
afterEach(() => void vi.useRealTimers());

/** How often each member leaves the change to others while nobody does anything. */
async function waitingTimes(upkeepMark: string): Promise<number[]> {
  const members = deviceIds.map((deviceId) => new OrderlyGroups(deviceId, [], [], undefined));
  // All start from the same noted state, so the differing `upkeepMark` passed below is what makes
  // a change due.
  for (const groups of members) groups.note(chat);
  const counts = members.map(() => 0);
  for (let look = 0; look < 5; look++) {
    for (const [index, groups] of members.entries()) {
      const isLeft = await groups.isLeftToOthers({ ...chat, upkeepMark }, async () => [...deviceIds]);
      if (isLeft) counts[index]!++;
    }
    vi.advanceTimersByTime(LOOK_MS);
  }
  return counts;
}

test('few members see to a change first, others for the next one, and each that is alone after two looks', async () => {
  const firstOf = async (mark: string) => {
    const counts = await waitingTimes(mark);
    // Out of five looks nobody leaves the change to others more than twice, so a change isn't
    // stuck when the first ones are away.
    expect(Math.max(...counts)).toBe(2);
    return deviceIds.filter((_, index) => counts[index] === 0);
  };
  const first = await firstOf('Anna is to be let in');
  expect(first).toHaveLength(2);
  expect(await firstOf('Boris is to be let in')).not.toEqual(first);
});

test('who has just been let in helps only once nobody else is let in any more', async () => {
  const members = deviceIds.slice(0, 32);
  const groups = new OrderlyGroups(members[0]!, [], [], undefined);
  expect(groups.isNew(chat)).toBe(true);
  groups.meet(chat, true);
  // Hands out a copy, so a later push can't alter a list given out before.
  const isLeft = () => groups.isLeftToOthers(chat, async () => [...members]);
  // Eight joins, one per look, stretch over 120 s, far beyond the two looks of the test above. A
  // wait counted from the device's own joining would have ended by then.
  for (const next of deviceIds.slice(32, 40)) {
    expect(await isLeft()).toBe(true);
    vi.advanceTimersByTime(LOOK_MS);
    members.push(next);
  }
  expect(await isLeft()).toBe(true);
  // With no further joins, 45 s are enough for the device to help.
  vi.advanceTimersByTime(3 * LOOK_MS);
  expect(await isLeft()).toBe(false);
});
