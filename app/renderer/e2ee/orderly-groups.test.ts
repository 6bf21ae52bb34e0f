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
    expect(Math.max(...counts)).toBe(2);
    return deviceIds.filter((_, index) => counts[index] === 0);
  };
  const first = await firstOf('Anna is to be let in');
  expect(first).toHaveLength(2);
  expect(await firstOf('Boris is to be let in')).not.toEqual(first);
});
