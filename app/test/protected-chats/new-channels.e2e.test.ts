/*
 * Checks that a founder can set up group channels while the members are away and have published a
 * single key each. Sixteen installations join at the start; the first is the founder, the other
 * fifteen are the members to choose from. openChannel creates the group in its enrolling mode,
 * lets the founder go through the enrollment and then reads the mode from the service, which alone
 * decides whether the channel counts as ready. The tests shift the timing by interrupting the
 * founder or by wrapping the founder's fetch.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { DEFERRED_HISTORY_POLICY } from '@nadri/shared/e2ee/group-membership-policy';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { interrupt } from './interrupt';
import { trustOf } from './trusted-devices';
import { World } from './world';

/** So many that they are set up one after another. */
const PEOPLE = 16;
const STEP_MS = 5;

let world: World;
let founder: Installation;
let others: Installation[];

beforeAll(async () => {
  world = await World.start();
  [founder, ...others] = (await Promise.all(Array.from({ length: PEOPLE }, join))) as [Installation];
});
afterAll(async () => {
  vi.useRealTimers();
  await world.close();
});

/** With one key. */
async function join(): Promise<Installation> {
  const device = world.install(await TestClient.register(world.service.origin, 'Участник'));
  await device.transport.registerFirstDevice();
  await trustOf(device).ensureRecoveryKey();
  await device.transport.publishKeyPackage();
  return device;
}

/** Returns the chat, and whether all can write there now. */
async function openChannel(members: readonly Installation[]): Promise<{ chatId: string; isReady: boolean }> {
  const participantIds = members.map(({ userId }) => userId);
  const fields = { title: 'Канал', participantIds, cryptoMode: 'e2ee_enrolling' };
  const { chatId } = (await founder.client.post('/chats/group', fields)).body;
  // An error is ignored here because the mode read next tells whether the set-up succeeded.
  await founder.transport.resumeEnrollment(chatId).catch(() => {});
  const { chat } = (await founder.client.get(`/chats/${chatId}`)).body;
  return { chatId, isReady: chat.cryptoMode === 'e2ee_required' };
}

test('who sets up several large channels at once can write in each, though the others are away', async () => {
  // Both channels want the same fifteen people, who have one key each, so the two set-ups compete
  // for these keys.
  const channels = await Promise.all([others, others].map(openChannel));
  expect(channels.map(({ isReady }) => isReady)).toEqual([true, true]);
});

test('a new channel opens though another group takes the last key of somebody who is away meanwhile', async () => {
  const [away, guest, stranger] = [await join(), await join(), await join()];
  // The other group is created between the founder's policy request and the steps after it, when
  // the founder may still count on the key of the one who is away.
  interrupt(founder, /^after POST .*membership-policy$/, () => world.createGroup([stranger, away]));
  expect((await openChannel([away, guest])).isReady).toBe(true);
});

test('a new channel opens though the service keeps copies only for those who are known to be away', async () => {
  const members = await Promise.all([join(), join()]);
  const { fetch } = founder.services;
  founder.services.fetch = async (url, init) => {
    // Each request with this policy is refused for as long as the channel is being opened, so it
    // can open only with a different one.
    const isRefused =
      url.endsWith('/membership-policy') && String(init.body).includes(DEFERRED_HISTORY_POLICY);
    return isRefused ? Response.json({ message: 'Group state changed' }, { status: 409 }) : fetch(url, init);
  };
  const { isReady } = await openChannel(members);
  founder.services.fetch = fetch;
  expect(isReady).toBe(true);
});

test.each(['before', 'while'])(
  'who is let into a new channel %s looking after groups leaves the others to the one who does that',
  async (when) => {
    // Nobody's turn comes, however long it takes on a busy machine, but nothing waits for ever.
    vi.useFakeTimers({ toFake: ['performance'] });
    const online = others.slice(0, 3);
    for (const member of [founder, ...online]) {
      // The clock moves 5 ms with each step that a device reports and stands still otherwise, so
      // waiting times depend on the work done and not on the machine.
      member.watch = () => {
        vi.advanceTimersByTime(STEP_MS);
        return 'go on';
      };
    }
    for (const member of online) {
      await trustOf(member).ensureKeyPackage();
      await trustOf(member).joinAvailableWelcomes();
      await trustOf(member).maintainGroups();
    }
    const { fetch } = founder.services;
    founder.services.fetch = async (url, init) => {
      const answer = await fetch(url, init);
      // The members act right after a welcome has reached the service, while the founder is still
      // waiting for the answer and the set-up is unfinished.
      if (!url.endsWith('/welcomes') || init.method !== 'POST') return answer;
      for (const member of online) {
        // The two cases differ only here: either the members have joined before they begin to look
        // after their groups, or they come upon the welcome in the midst of it.
        if (when === 'before') await trustOf(member).joinAvailableWelcomes();
        await trustOf(member).maintainGroups();
      }
      return answer;
    };
    const { chatId, isReady } = await openChannel(online);
    founder.services.fetch = fetch;
    expect(isReady).toBe(true);
    // All at once they would use up the keys of those who are away.
    const query = 'SELECT DISTINCT claimedBy FROM keyPackages WHERE claimedFor = ?';
    const { id } = await founder.transport.identity();
    // Only the founder's device may have claimed keys for this chat. A member that helped out
    // would add a second row.
    expect(world.service.service.database.all(query, chatId)).toEqual([{ claimedBy: id }]);
  },
);
