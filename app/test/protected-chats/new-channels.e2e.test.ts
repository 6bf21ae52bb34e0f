import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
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
  const join = async () => {
    const device = world.install(await TestClient.register(world.service.origin, 'Участник'));
    await device.transport.registerFirstDevice();
    await trustOf(device).ensureRecoveryKey();
    await device.transport.publishKeyPackage();
    return device;
  };
  [founder, ...others] = (await Promise.all(Array.from({ length: PEOPLE }, join))) as [Installation];
});
afterAll(async () => {
  vi.useRealTimers();
  await world.close();
});

/** Returns the chat, and whether all can write there now. */
async function openChannel(members: readonly Installation[]): Promise<{ chatId: string; isReady: boolean }> {
  const participantIds = members.map(({ userId }) => userId);
  const fields = { title: 'Канал', participantIds, cryptoMode: 'e2ee_enrolling' };
  const { chatId } = (await founder.client.post('/chats/group', fields)).body;
  await founder.transport.resumeEnrollment(chatId).catch(() => {});
  const { chat } = (await founder.client.get(`/chats/${chatId}`)).body;
  return { chatId, isReady: chat.cryptoMode === 'e2ee_required' };
}

test('who sets up several large channels at once can write in each, though the others are away', async () => {
  // Everybody has one key.
  const channels = await Promise.all([others, others].map(openChannel));
  expect(channels.map(({ isReady }) => isReady)).toEqual([true, true]);
});

test.each(['before', 'while'])(
  'who is let into a new channel %s looking after groups leaves the others to the one who does that',
  async (when) => {
    // Nobody's turn comes, however long it takes on a busy machine, but nothing waits for ever.
    vi.useFakeTimers({ toFake: ['performance'] });
    const online = others.slice(0, 3);
    for (const member of [founder, ...online]) {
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
      if (!url.endsWith('/welcomes') || init.method !== 'POST') return answer;
      for (const member of online) {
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
    expect(world.service.service.database.all(query, chatId)).toEqual([{ claimedBy: id }]);
  },
);
