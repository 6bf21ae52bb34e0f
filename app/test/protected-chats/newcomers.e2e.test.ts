/*
 * Plays through how members of a chat let a newcomer into its group when all their applications
 * run side by side, and what that costs in requests. A test usually calls invite to make somebody
 * a participant, runs rounds with pass, and then looks at the claims for keys and at the group's
 * member list. The members live on from test to test while the chat is new for each; loseFirst
 * takes one out of the shared list, so later tests run with fewer.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { trustOf } from './trusted-devices';
import { World } from './world';

const PASS_MS = 15_000;
const MEMBERS = 10;

let world: World;
let owner: Installation;
/** Whose applications run. */
let members: Installation[];
let chatId: string;

beforeAll(async () => {
  // Only the performance clock is faked, so dates stay real. It also runs on with real time
  // between the jumps that pass makes.
  vi.useFakeTimers({ toFake: ['performance'], shouldAdvanceTime: true });
  world = await World.start();
  members = await Promise.all(Array.from({ length: MEMBERS }, () => world.register('Участник')));
});
beforeEach(async () => {
  // Earlier newcomers are away: the turn could be theirs.
  owner = members[0]!;
  chatId = await world.createGroup([owner, ...members.slice(1)]);
  for (const member of members) await member.read(chatId);
});
afterAll(async () => {
  vi.useRealTimers();
  await world.close();
});

async function invite(): Promise<Installation> {
  // Everything else is in order.
  for (let round = 0; round < 3; round++) await pass();
  const newcomer = await world.register('Новенькая');
  // This goes through the owner's plain client and not the transport. She is a participant
  // afterwards, but being inside the group is a separate matter that a later pass has to settle.
  const { status } = await owner.client.post(`/chats/${chatId}/participants`, {
    participantUserId: newcomer.userId,
    role: 'member',
  });
  expect(status).toBe(200);
  return newcomer;
}

/** All applications look after their groups at the same moment. Returns what they ask of the service. */
async function pass(): Promise<string[]> {
  vi.advanceTimersByTime(PASS_MS);
  const requests: string[] = [];
  const looks = members.map(async (member) => {
    const { watch } = member;
    // Notes the step and still asks the previous watch, so a fate set by loseFirst takes effect
    // during a recorded pass as well.
    member.watch = (step) => {
      if (!step.startsWith('core.')) requests.push(step);
      return watch(step);
    };
    const look = trustOf(member).maintainGroups();
    // A member killed on the way may never finish its look. Its death ends the wait too, otherwise
    // Promise.all below could hang.
    await Promise.race([look, member.death]);
    // Without putting the old watch back, each pass would wrap the wrapper of the last one, and
    // arrays already returned would go on growing.
    member.watch = watch;
  });
  await Promise.all(looks);
  return requests;
}

/**
 * Counts attempts to claim a key, whatever the service answers, so refused claims are included.
 */
const claims = (requests: readonly string[]) => requests.filter((step) => step.endsWith('/consume')).length;

async function isInside(newcomer: Installation): Promise<boolean> {
  const { id } = await newcomer.transport.identity();
  // Asks the last member still listed, so one that loseFirst has removed is not used. The group
  // lists device identities, which is why the user's id would not be found here.
  const state = await members.at(-1)!.transport.chatState(chatId);
  return Object.values(state!.members).includes(id);
}

test('after an invitation that was withdrawn again, one member lets the next newcomer in', async () => {
  const faults = world.service.faults!;
  const withdrawn = await invite();
  // Every claim fails during this pass, and the person concerned is then withdrawn. That must not
  // leave several members ready to step in for the next newcomer: exactly one claim is expected
  // for her.
  faults.add({ method: 'POST', path: '/key-packages/consume$', status: 500, times: 1_000 });
  await pass();
  faults.clear();
  await owner.client.delete(`/chats/${chatId}/participants/${withdrawn.userId}`);

  const newcomer = await invite();
  expect(claims(await pass())).toBe(1);
  expect(await isInside(newcomer)).toBe(true);
});

test('one of many members lets a newcomer in, and the others only look at their list of chats', async () => {
  const newcomer = await invite();
  const requests = await pass();
  expect(await isInside(newcomer)).toBe(true);
  expect(claims(requests)).toBe(1);
  // One request per member is taken off for the look at the list of chats. With ten members, 29
  // requests in all still pass and 30 do not.
  expect(requests.length - MEMBERS).toBeLessThan(20);
  // Later they read what has changed, and look nothing through.
  expect((await pass()).length).toBeLessThan(5 * MEMBERS);
  await members[0]!.transport.send(chatId, 'добро пожаловать');
  expect(await newcomer.read(chatId)).toEqual(['добро пожаловать']);
});

/** Whoever comes first dies with the newcomer's key in hand. */
async function loseFirst(): Promise<void> {
  let first: Installation | undefined;
  for (const member of members) {
    member.watch = (step) => {
      // The first claim picks its member and kills it after the request, so the key is spent while
      // the newcomer stays outside. Since first is then set, later claims in the same pass go on
      // undisturbed.
      if (first || !step.endsWith('/consume')) return 'go on';
      first = member;
      return 'die after';
    };
  }
  await pass();
  members = members.filter((member) => member !== first);
  for (const member of members) member.watch = () => 'go on';
}

test('when the first one goes away in the midst of it, others go on one or two passes later', async () => {
  const newcomer = await invite();
  await loseFirst();
  expect(await isInside(newcomer)).toBe(false);
  // Several have the same turn now.
  const requests = [...(await pass()), ...(await pass())];
  expect(await isInside(newcomer)).toBe(true);
  // Several may claim, but not everybody: with nine members left after the loss, at most eight
  // claims are allowed over both passes.
  expect(claims(requests)).toBeLessThan(members.length);
  for (const member of members.slice(0, 2)) await member.transport.send(chatId, 'мы здесь');
  expect(await newcomer.read(chatId)).toEqual(['мы здесь', 'мы здесь']);
});

test('whoever writes meanwhile lets the newcomer in at once', async () => {
  const newcomer = await invite();
  await loseFirst();
  await members[0]!.transport.send(chatId, 'привет');
  expect(await newcomer.read(chatId)).toEqual(['привет']);
});

test('who is left outside because others have claimed all her keys in vain comes in soon after she has new ones', async () => {
  const newcomer = await invite();
  const faults = world.service.faults!;
  faults.add({ method: 'POST', path: '/key-packages/consume$', status: 404, times: 1_000 });
  for (let round = 0; round < 3; round++) await pass();
  expect(await isInside(newcomer)).toBe(false);
  // New keys change nothing in the list of chats.
  faults.clear();
  // Ten passes move the clock by 150 seconds. The members have to try again by themselves within
  // that time, as nothing tells them about new keys.
  for (let round = 0; round < 10; round++) await pass();
  expect(await isInside(newcomer)).toBe(true);
});

test('a member who wants to come back without having keys keeps no newcomer outside', async () => {
  const faults = world.service.faults!;
  const lost = world.install(await TestClient.register(world.service.origin, 'Потерянная'));
  await lost.transport.registerFirstDevice();
  await lost.transport.publishKeyPackage();
  await owner.client.post(`/chats/${chatId}/participants`, { participantUserId: lost.userId });
  await members[0]!.transport.resumeEnrollment(chatId);
  // She cannot put up new keys from here on, and then asks to rejoin. The members thus have
  // somebody waiting in the same chat whom they cannot let in, while the real newcomer waits as
  // well.
  faults.add({ method: 'POST', path: '/crypto/key-packages$', status: 500, times: 1_000 });
  await lost.read(chatId);
  faults.clear();
  await lost.transport.request('POST', `/crypto/chats/${chatId}/rejoin`, {}, true);

  const newcomer = await invite();
  for (let round = 0; round < 3; round++) await pass();
  expect(await isInside(newcomer)).toBe(true);
});

test('somebody who comes to many channels at once gets into one with each of her keys, and soon into all', async () => {
  const [first, ...others] = members.slice(0, 4) as [Installation, ...Installation[]];
  const channelIds: string[] = [];
  for (let channel = 0; channel < 10; channel++) {
    const channelId = await world.createGroup([first, ...others]);
    for (const member of others) await member.read(channelId);
    channelIds.push(channelId);
  }
  for (let round = 0; round < 4; round++) await pass();
  const newcomer = await world.register('Новенькая');
  const { id } = await newcomer.transport.identity();
  // Read before she is invited anywhere, because each admission uses up a key. With 4 fresh keys,
  // for example, the first pass would have to bring her into exactly 4 of the ten channels.
  const { freshCount } = await newcomer.transport.request(
    'GET',
    '/crypto/key-packages/available',
    undefined,
    true,
  );
  const body = { participantUserId: newcomer.userId, role: 'member' };
  for (const channelId of channelIds) await first.client.post(`/chats/${channelId}/participants`, body);
  const countInside = async () => {
    const states = await Promise.all(channelIds.map((channelId) => first.transport.chatState(channelId)));
    return states.filter((state) => Object.values(state!.members).includes(id)).length;
  };
  await pass();
  expect(await countInside()).toBe(freshCount);
  for (let round = 0; round < 3; round++) {
    // She is not among the members, so pass does not run her application. It gets its turn here,
    // before the others try the remaining channels.
    await trustOf(newcomer).joinAvailableWelcomes();
    await pass();
  }
  expect(await countInside()).toBe(channelIds.length);
});
