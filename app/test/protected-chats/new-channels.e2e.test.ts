import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { begin, trustOf } from './trusted-devices';
import { World } from './world';

const PEOPLE = 18;
const ONLINE = 6;
/** More than anybody has keys for while they are away. */
const CHANNELS = 10;
/** In the application each step starts a process. */
const STEP_MS = 60;
const PASS_MS = 300;

let world: World;
let founder: Installation;
let others: Installation[];

beforeAll(async () => {
  // However long it takes on a busy machine, nobody's turn comes.
  vi.useFakeTimers({ toFake: ['performance'] });
  world = await World.start();
  const join = async () => {
    const { device } = await begin(world, 'Участник');
    await trustOf(device).ensureRecoveryKey();
    await trustOf(device).ensureKeyPackage();
    return device;
  };
  [founder, ...others] = (await Promise.all(Array.from({ length: PEOPLE }, join))) as [Installation];
});
afterAll(async () => {
  vi.useRealTimers();
  await world.close();
});

const pause = (time: number) => new Promise((resolve) => setTimeout(resolve, time));

/** Returns the chat, and whether all can write there now. */
async function openChannel(): Promise<{ chatId: string; isReady: boolean }> {
  const participantIds = others.map(({ userId }) => userId);
  const fields = { title: 'Канал', participantIds, cryptoMode: 'e2ee_enrolling' };
  const { chatId } = (await founder.client.post('/chats/group', fields)).body;
  await founder.transport.resumeEnrollment(chatId).catch(() => {});
  const { chat } = (await founder.client.get(`/chats/${chatId}`)).body;
  return { chatId, isReady: chat.cryptoMode === 'e2ee_required' };
}

/** As the application does, also while a channel is being set up. */
async function live(member: Installation, isOver: () => boolean): Promise<void> {
  const chatIds = new Set<string>();
  while (!isOver()) {
    for (const chatId of (await trustOf(member).joinAvailableWelcomes()).joined) chatIds.add(chatId);
    for (const chatId of chatIds) await member.transport.sync(chatId).catch(() => {});
    await trustOf(member).maintainGroups();
    await pause(PASS_MS);
  }
}

test('whoever has just been let into a new channel leaves the others to the one who does that', async () => {
  const online = others.slice(0, ONLINE);
  for (const member of [founder, ...online]) {
    await trustOf(member).maintainGroups();
    const { fetch } = member.services;
    member.services.fetch = async (url, init) => {
      if (init.method === 'POST') await pause(STEP_MS);
      return fetch(url, init);
    };
  }
  let isOver = false;
  const lives = online.map((member) => live(member, () => isOver));
  const { chatId, isReady } = await openChannel();
  isOver = true;
  await Promise.all(lives);
  expect(isReady).toBe(true);
  const { database } = world.service.service;
  const query = 'SELECT count(*) AS count FROM keyPackages WHERE claimedFor = ?';
  // Each away member has only so many keys.
  expect(database.get<{ count: number }>(query, chatId)!.count).toBeLessThan(PEOPLE * 1.3);
});

test('who sets up many large channels at once can write in each, though the others are away', async () => {
  const channels = await Promise.all(Array.from({ length: CHANNELS }, openChannel));
  expect(channels.map(({ isReady }) => isReady)).toEqual(channels.map(() => true));
});
