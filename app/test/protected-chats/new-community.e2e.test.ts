import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ManagedChats } from '../../renderer/communities/managed-chats';
import type { Installation } from './installation';
import { trustOf } from './trusted-devices';
import { World } from './world';

const PASS_MS = 15_000;

let world: World;
let owner: Installation;
let manager: Installation;
let guest: Installation;

beforeAll(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  world = await World.start({ accessTokenSeconds: 86_400 });
  [owner, manager, guest] = await world.registerAll('Анна', 'Вера', 'Борис');
});
afterAll(async () => {
  vi.useRealTimers();
  await world.close();
});

interface NewCommunity {
  communityId: string;
  chatIds: string[];
}

/** Nobody has opened any of its channels. */
async function found(channels: number): Promise<NewCommunity> {
  const { community } = (await owner.client.post('/communities', { name: 'Двор' })).body;
  const path = `/communities/${community.id}`;
  for (let count = community.channels.length; count < channels; count++)
    await owner.client.post(`${path}/channels`, { name: `канал ${count}`, type: 'text', categoryId: null });
  const { token } = (await owner.client.post(`${path}/invites`, {})).body.invite;
  for (const member of [manager, guest]) await member.client.post(`/invites/${token}/accept`);
  const { roles } = (await owner.client.get(`${path}/roles`)).body;
  const { id } = roles.find(({ managed }: { managed: boolean }) => managed);
  await owner.client.put(`${path}/members/${manager.userId}/roles/${id}`);
  for (const member of [owner, manager, guest]) follow(member, community.id);
  const { body } = await owner.client.get(path);
  return {
    communityId: community.id,
    chatIds: body.community.channels.map(({ chatId }: { chatId: string }) => chatId),
  };
}

/** As its page does. */
function follow(member: Installation, communityId: string): void {
  const chatsToSetUp = new ManagedChats({
    communitiesApi: { getCommunity: async (id) => (await member.client.get(`/communities/${id}`)).body },
    realtime: { on: () => {}, off: () => {} },
    communities: () => [{ id: communityId }],
    newGroupIds: () => [],
    isMessengerChat: () => false,
  });
  Object.assign(member.services, { chatsToSetUp });
}

/** Returns what the applications ask of the service. */
async function pass(...members: Installation[]): Promise<string[]> {
  vi.advanceTimersByTime(PASS_MS);
  const requests: string[] = [];
  for (const member of members) {
    member.watch = (step) => {
      if (!step.startsWith('core.')) requests.push(step);
      return 'go on';
    };
  }
  await Promise.all(members.map((member) => trustOf(member).maintainGroups()));
  return requests;
}

const claims = (requests: readonly string[]) => requests.filter((step) => step.endsWith('/claim')).length;

test('members can write in channels that the owner has never opened', async () => {
  const { chatIds } = await found(2);
  const requests = await pass(owner, guest);
  expect(claims(requests)).toBe(chatIds.length);
  for (const chatId of chatIds) {
    await guest.transport.send(chatId, 'есть кто?');
    expect(await owner.read(chatId)).toEqual(['есть кто?']);
  }
  await pass(owner);
  expect((await pass(owner)).length).toBeLessThan(5);
});

test('while the owner is away, somebody else who manages the channels sets them up', async () => {
  const { chatIds } = await found(2);
  expect(claims(await pass(manager))).toBe(0);
  for (let round = 0; round < 4; round++) await pass(manager, guest);
  for (const chatId of chatIds) await guest.transport.send(chatId, 'есть кто?');
  expect(await manager.read(chatIds[1]!)).toEqual(['есть кто?']);
});

test('several devices that may set up the channels take turns', async () => {
  const laptop = await world.addDevice(owner);
  const { chatIds, communityId } = await found(6);
  follow(laptop, communityId);
  let claimed = 0;
  for (let round = 0; round < 4; round++) claimed += claims(await pass(owner, laptop, manager));
  expect(claimed).toBeLessThan(chatIds.length * 1.5);
  for (const chatId of chatIds) await guest.transport.send(chatId, 'есть кто?');
});

test('a channel that can not be set up keeps no other one closed, and is tried less and less', async () => {
  const { chatIds } = await found(4);
  const [broken, ...others] = chatIds;
  const path = `${broken}/enrollment/claim$`;
  world.service.faults!.add({ method: 'POST', path, status: 400, times: 1_000 });
  await pass(owner);
  for (const chatId of others) await guest.transport.send(chatId, 'есть кто?');
  let tried = 0;
  for (let minutes = 0; minutes < 120; minutes += 5) {
    vi.advanceTimersByTime(5 * 60_000);
    tried += claims(await pass(owner));
  }
  expect(tried).toBeLessThan(8);
  world.service.faults!.clear();
  vi.advanceTimersByTime(60 * 60_000);
  await pass(owner);
  await guest.transport.send(broken!, 'теперь и здесь');
});

test('somebody else goes on when the owner is gone for good in the midst of it', async () => {
  const { chatIds } = await found(2);
  owner.watch = (step) => (/^POST .*welcomes$/.test(step) ? 'die before' : 'go on');
  void trustOf(owner).maintainGroups();
  await owner.death;
  for (let round = 0; round < 20; round++) await pass(manager, guest);
  for (const chatId of chatIds) {
    await guest.transport.send(chatId, 'есть кто?');
    expect(await manager.read(chatId)).toEqual(['есть кто?']);
  }
});
