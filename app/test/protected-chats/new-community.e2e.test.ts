/*
 * Checks which device sets up the encrypted channels of a community, and when. found creates a
 * community whose channels nobody has opened and tells its members' devices about it through
 * follow; pass moves the fake clock on, runs maintainGroups on the given devices at the same time
 * and returns their requests. Tests judge by these requests, by the mode of a chat or by whether a
 * member can send. World, people and clock are shared, so time only adds up from test to test.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ManagedChats } from '../../renderer/communities/managed-chats';
import type { Installation } from './installation';
import { maintain, resetAccount, trustOf } from './trusted-devices';
import { World } from './world';

const PASS_MS = 15_000;
const MINUTE = 60_000;
/** Time passes only with what the devices ask for, so that nothing depends on how busy the machine is, or waits for ever. */
const REQUEST_MS = 5;

let world: World;
let owner: Installation;
let manager: Installation;
let guest: Installation;

beforeAll(async () => {
  // Timers such as setTimeout stay real, so requests still complete; only what reads the time sees
  // the fake clock.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  // The tests move the clock by more than a day in all, so the access tokens have to last longer
  // than that. Ten days are 864,000 seconds.
  world = await World.start({ accessTokenSeconds: 10 * 86_400 });
  [owner, manager, guest] = await world.registerAll('Анна', 'Вера', 'Борис');
});
afterAll(async () => {
  vi.useRealTimers();
  await world.close();
});

/** Nobody has opened any of its channels. The first member may manage them, too. */
async function found(channels: number, members = [manager, guest], founder = owner): Promise<string[]> {
  const { community } = (await founder.client.post('/communities', { name: 'Двор' })).body;
  const path = `/communities/${community.id}`;
  // Counts from the channels that the community already has. With one there and four wanted, three
  // are added.
  for (let count = community.channels.length; count < channels; count++)
    await founder.client.post(`${path}/channels`, { name: `канал ${count}`, type: 'text', categoryId: null });
  const { token } = (await founder.client.post(`${path}/invites`, {})).body.invite;
  for (const member of members) await member.client.post(`/invites/${token}/accept`);
  const { roles } = (await founder.client.get(`${path}/roles`)).body;
  const { id } = roles.find(({ managed }: { managed: boolean }) => managed);
  // The list of members must not be empty, since its first one gets the role. In a test with a
  // single newcomer, that newcomer is therefore a manager as well.
  await founder.client.put(`${path}/members/${members[0]!.userId}/roles/${id}`);
  for (const member of [founder, ...members]) follow(member, [community.id]);
  // Read again, because the answer to the creation does not have the channels added since.
  const { body } = await founder.client.get(path);
  return body.community.channels.map(({ chatId }: { chatId: string }) => chatId);
}

/** As its page does. */
function follow(member: Installation, communityIds: readonly string[], newGroupIds: string[] = []): void {
  // The realtime part does nothing, so no event announces a change; the device learns of one only
  // by asking for the community.
  const chatsToSetUp = new ManagedChats({
    communitiesApi: { getCommunity: async (id) => (await member.client.get(`/communities/${id}`)).body },
    realtime: { on: () => {}, off: () => {} },
    communities: () => communityIds.map((id) => ({ id })),
    newGroupIds: () => newGroupIds,
    isMessengerChat: () => false,
  });
  // Replaces what the device followed before, so the unfinished channels of an earlier test do not
  // turn up in the requests of a later one.
  Object.assign(member.services, { chatsToSetUp });
}

/** Returns what the applications ask of the service. */
async function pass(...members: Installation[]): Promise<string[]> {
  // Moves the clock before the work, so that repeated passes lie at least 15 seconds apart for the
  // devices.
  vi.advanceTimersByTime(PASS_MS);
  const requests: string[] = [];
  for (const member of members) {
    // The watch stays after the pass. What the device does later goes on moving the clock, until
    // another pass or a test sets a new watch.
    member.watch = (step) => {
      // Steps of this kind are no requests to the service, so they neither take time nor count.
      if (step.startsWith('core.')) return 'go on';
      vi.advanceTimersByTime(REQUEST_MS);
      requests.push(step);
      return 'go on';
    };
  }
  await Promise.all(members.map((member) => trustOf(member).maintainGroups()));
  return requests;
}

async function inviteTo(founder: Installation): Promise<(newcomer: Installation) => Promise<unknown>> {
  // Takes the first community that the founder follows, so found must have run before. The
  // invitation is made in advance, which leaves a single request for the moment in which the
  // newcomer joins.
  const { communityId } = (await founder.services.chatsToSetUp!.read())[0]!;
  const { token } = (await founder.client.post(`/communities/${communityId}/invites`, {})).body.invite;
  return ({ client }) => client.post(`/invites/${token}/accept`);
}

const claims = (requests: readonly string[]) => requests.filter((step) => step.endsWith('/claim')).length;

/**
 * Asks as the manager, so it works only for chats of which the manager is a member.
 */
const modeOf = async (chatId: string) => (await manager.client.get(`/chats/${chatId}`)).body.chat.cryptoMode;

test('members can write in channels that the owner has never opened', async () => {
  const chatIds = await found(2);
  const requests = await pass(owner, guest);
  // One claim for each channel: the guest, who runs at the same time, adds none.
  expect(claims(requests)).toBe(chatIds.length);
  for (const chatId of chatIds) {
    await guest.transport.send(chatId, 'есть кто?');
    expect(await owner.read(chatId)).toEqual(['есть кто?']);
  }
  // May still finish what the set-up has left over. Only the pass after it has to be nearly idle.
  await pass(owner);
  expect((await pass(owner)).length).toBeLessThan(5);
});

test('while the owner is away, somebody else who manages the channels sets them up', async () => {
  const chatIds = await found(2);
  // The manager sees the channels at once but leaves them to the owner at first.
  expect(claims(await pass(manager))).toBe(0);
  // Four rounds take at least 4 × 15 seconds, a minute in which the owner does nothing.
  for (let round = 0; round < 4; round++) await pass(manager, guest);
  for (const chatId of chatIds) await guest.transport.send(chatId, 'есть кто?');
  expect(await manager.read(chatIds[1]!)).toEqual(['есть кто?']);
});

test('a new owner sets up the group that its founder has left without doing so', async () => {
  const fields = {
    title: 'Поход',
    participantIds: [manager.userId, guest.userId],
    cryptoMode: 'e2ee_enrolling',
  };
  const { chatId } = (await owner.client.post('/chats/group', fields)).body;
  // A group outside any community, so it is handed over as a new group and the list of communities
  // stays empty.
  follow(manager, [], [chatId]);
  // The manager does not own the group yet. Whatever these passes try or put off must not keep the
  // set-up from succeeding after the transfer.
  for (let round = 0; round < 6; round++) await pass(manager);
  const heir = { newOwnerUserId: manager.userId, confirmed: true };
  await owner.client.post(`/chats/${chatId}/transfer-ownership`, heir);
  await owner.client.post(`/chats/${chatId}/leave`, {});
  // Each round takes a minute and 15 seconds, which makes 12.5 minutes in all.
  for (let minutes = 0; minutes < 10; minutes++) {
    vi.advanceTimersByTime(MINUTE);
    await pass(manager);
  }
  expect(await modeOf(chatId)).toBe('e2ee_required');
});

test('nobody begins the next channel while the owner lets one after another into a large one', async () => {
  const [first, next] = await found(2, [manager, guest, ...(await world.registerAll('Вадим', 'Глеб'))]);
  const { fetch } = owner.services;
  const requests: string[] = [];
  // After each welcome a minute passes and the manager makes a pass, all before the owner gets the
  // answer. The owner thus looks slow, but not gone.
  owner.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    if (init.method === 'POST' && url.endsWith('/welcomes')) {
      vi.advanceTimersByTime(MINUTE);
      requests.push(...(await pass(manager)));
    }
    return answer;
  };
  await pass(owner);
  owner.services.fetch = fetch;
  // The manager must not claim the second channel, however long the first one takes.
  expect(requests.filter((step) => step.includes(`${next}/enrollment/claim`))).toEqual([]);
  expect(await modeOf(first!)).toBe('e2ee_required');
  // The channel left alone by the manager still has to be set up by the owner.
  for (let round = 0; round < 4; round++) await pass(owner);
  expect(await modeOf(next!)).toBe('e2ee_required');
});

test('who closes the computer after joining a community of many channels can write in each the next day', async () => {
  const newcomer = await world.register('Клара');
  const chatIds = await found(9, [newcomer]);
  // The newcomer's only pass before the computer is closed. The keys that the others need from it
  // must be at the service after this.
  await pass(newcomer);
  await pass(owner);
  // One more chat that needs a key of the newcomer, on top of the nine channels.
  const { chatId } = await guest.transport.beginDirect(newcomer.userId, 'Ты где?');
  // 24 × 60 minutes, a whole day on the fake clock.
  vi.advanceTimersByTime(24 * 60 * MINUTE);
  await maintain(newcomer);
  for (const id of [chatId, ...chatIds]) await newcomer.transport.send(id, 'я здесь');
  expect(await guest.read(chatId)).toEqual(['Ты где?', 'я здесь']);
});

test('the keys for many new channels keep nobody from setting these up, or from writing meanwhile', async () => {
  const newcomer = await world.register('Юрий');
  await found(9, [newcomer]);
  const isKey = (step: string) => step === 'POST /crypto/key-packages';
  let published = 0;
  const untilWriting = new Promise<number>((resolve) => {
    // With the first key that is published, somebody begins to wait for ensureKeyPackage.
    // untilWriting becomes the number of keys published by the time that wait is over.
    newcomer.watch = (step) => {
      // Whoever begins a chat waits for this.
      if (isKey(step) && published++ === 0)
        newcomer.transport.ensureKeyPackage().then(() => resolve(published));
      return 'go on';
    };
  });
  await trustOf(newcomer).maintainGroups();
  // The writer must be through before half of the keys are published. Of 20 keys, for example, at
  // most nine may come first.
  expect(await untilWriting).toBeLessThan(published / 2);
  // One may be due each day.
  expect((await pass(owner)).filter(isKey).length).toBeLessThan(2);
});

test('several devices that may set up the channels take turns', async () => {
  const desktop = await world.register('Олег');
  const laptop = await world.addDevice(desktop);
  const chatIds = await found(4, [manager, guest], desktop);
  // Both devices read the same object, so they know of the same channels.
  Object.assign(laptop.services, { chatsToSetUp: desktop.services.chatsToSetUp });
  let claimed = 0;
  for (let round = 0; round < 4; round++) claimed += claims(await pass(desktop, laptop, manager));
  // For four channels this allows five claims at most, although three devices look at them in each
  // of four rounds.
  expect(claimed).toBeLessThan(chatIds.length * 1.5);
  for (const chatId of chatIds) await guest.transport.send(chatId, 'есть кто?');
});

test('many channels that are set up keep the user waiting for nothing else', async () => {
  await found(4);
  let claimed = 0;
  owner.watch = (step) => {
    if (step.endsWith('/claim')) claimed++;
    return 'go on';
  };
  // The second argument says that something else is waiting. maintainGroups then stops after one
  // channel and reports that it is not complete.
  const { isComplete } = await trustOf(owner).maintainGroups(undefined, () => true);
  expect({ claimed, isComplete }).toEqual({ claimed: 1, isComplete: false });
});

test('who joins while many channels are set up can write in the first one before the next is begun', async () => {
  const newcomer = await world.register('Лев');
  const chatIds = await found(4);
  const { communityId } = (await owner.services.chatsToSetUp!.read())[0]!;
  // Made before the pass, so that joining in the midst of it takes one request only.
  const { token } = (await owner.client.post(`/communities/${communityId}/invites`, {})).body.invite;
  const { fetch } = owner.services;
  owner.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    // The newcomer joins when the second channel is complete and the third not yet begun. The
    // first channel, set up before, lacks them at this moment.
    if (url.endsWith(`${chatIds[1]}/enrollment/complete`)) {
      await newcomer.client.post(`/invites/${token}/accept`);
      // On a slow line.
      vi.advanceTimersByTime(5_000);
    }
    return answer;
  };
  const requests = await pass(owner);
  owner.services.fetch = fetch;
  const placeOf = (path: string) => requests.findIndex((step) => step.endsWith(path));
  // Keeps only what was asked before the third channel was claimed.
  const begun = requests.slice(0, placeOf(`${chatIds[2]}/enrollment/claim`));
  // Two welcomes are for the members who were there from the start, and the third is for the
  // newcomer.
  expect(begun.filter((step) => step.endsWith(`${chatIds[0]}/welcomes`)).length).toBe(3);
  await newcomer.transport.send(chatIds[0]!, 'привет');
});

test('another computer of the owner leaves newcomers to the one that sets up the channel', async () => {
  const desktop = await world.register('Олег');
  const laptop = await world.addDevice(desktop);
  const [newcomer, ...guests] = await world.registerAll('Вадим', 'Глеб', 'Егор');
  const [chatId] = await found(1, guests, desktop);
  const { chatsToSetUp } = desktop.services;
  Object.assign(laptop.services, { chatsToSetUp });
  const join = await inviteTo(desktop);

  const { id } = await laptop.transport.identity();
  // Two gates hold the devices in step: letIn tells that the laptop has its welcome and the
  // newcomer has joined, and goOn releases the desktop, which waits in the midst of the set-up
  // until then.
  let letIn = () => {};
  const laptopInside = new Promise<void>((resolve) => (letIn = resolve));
  let goOn = () => {};
  const slowLine = new Promise<void>((resolve) => (goOn = resolve));
  const { fetch } = desktop.services;
  desktop.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    // The body names the laptop's device, so this is the welcome that lets the laptop into the
    // channel.
    if (url.endsWith(`${chatId}/welcomes`) && String(init?.body).includes(id)) {
      await join(newcomer!);
      letIn();
      await slowLine;
    }
    return answer;
  };
  const fetchOfLaptop = laptop.services.fetch;
  let settingUp: Promise<unknown> | undefined;
  laptop.services.fetch = async (url, init) => {
    const answer = await fetchOfLaptop(url, init);
    // The desktop starts only when the laptop's own pass is under way, and only once. The laptop
    // then waits until it has been let in.
    if (url.includes('/crypto/recovery/chats') && !settingUp) {
      settingUp = pass(desktop);
      await laptopInside;
    }
    return answer;
  };
  // Both passes happen while the desktop is held up, with the newcomer in the community but not
  // yet in the encrypted group.
  const requests = [...(await pass(laptop)), ...(await pass(laptop))];
  // Must come before the wait for settingUp, which would otherwise never end.
  goOn();
  await settingUp;
  // To let somebody in, a device would first have to take a key of theirs for this channel. The
  // laptop must not have asked for any.
  expect(requests.filter((step) => step.endsWith(`${chatId}/key-packages/consume`))).toEqual([]);
});

test('another computer of the owner leaves newcomers to the one that has set up the channel in this moment', async () => {
  const desktop = await world.register('Олег');
  const laptop = await world.addDevice(desktop);
  const [newcomer, ...guests] = await world.registerAll('Вадим', 'Глеб', 'Егор');
  const [chatId] = await found(1, guests, desktop);
  Object.assign(laptop.services, { chatsToSetUp: desktop.services.chatsToSetUp });
  const join = await inviteTo(desktop);
  const { fetch } = laptop.services;
  let settingUp: Promise<unknown> | undefined;
  laptop.services.fetch = async (url, init) => {
    const answer = await fetch(url, init);
    // It has just heard that nobody has set up the channel.
    if (url.endsWith(`/chats/${chatId}`)) {
      // Runs only once, although the laptop may ask for the chat repeatedly. The answer it gets
      // afterwards was fetched before the set-up and is out of date.
      settingUp ??= pass(desktop);
      await settingUp;
    }
    return answer;
  };
  for (let round = 0; round < 2; round++) await pass(laptop);
  // Joins only now, so that the laptop's next pass is the first that could let them in.
  await join(newcomer!);
  const requests = await pass(laptop);
  expect(requests.filter((step) => step.endsWith(`${chatId}/key-packages/consume`))).toEqual([]);
});

test('who joins a channel in the moment in which it is set up is let in by the next pass, though the line fails for a moment', async () => {
  const [founder, newcomer, ...guests] = await world.registerAll('Олег', 'Вадим', 'Глеб', 'Егор');
  const [chatId] = await found(1, guests, founder);
  const join = await inviteTo(founder!);
  const { fetch } = founder!.services;
  let isSetUp = false;
  founder!.services.fetch = async (url, init) => {
    // The first look at the chat after its completion fails, and the real fetch is back before the
    // error is thrown, so the line fails exactly once.
    if (isSetUp && url.endsWith(`/chats/${chatId}`)) {
      founder!.services.fetch = fetch;
      throw new TypeError('fetch failed');
    }
    const answer = await fetch(url, init);
    if (url.endsWith(`${chatId}/enrollment/complete`)) {
      isSetUp = true;
      // The newcomer is in before the founder hears that the set-up is complete, so they were not
      // among those welcomed during it.
      await join(newcomer!);
    }
    return answer;
  };
  await pass(founder!);
  // Also covers the case that the chat was never asked for again and the wrapper is still in
  // place.
  founder!.services.fetch = fetch;
  const requests = await pass(founder!);
  // One welcome, for the newcomer alone: the guests got theirs in the first pass and must not be
  // let in twice.
  expect(requests.filter((step) => step.endsWith(`${chatId}/welcomes`)).length).toBe(1);
});

test('a channel that can not be set up keeps no other one closed, and is tried less and less', async () => {
  const chatIds = await found(4);
  const [broken, ...others] = chatIds;
  const path = `${broken}/enrollment/claim$`;
  // Enough refusals for the whole test, and only for claims of this one channel.
  world.service.faults!.add({ method: 'POST', path, status: 400, times: 1_000 });
  await pass(owner);
  // One pass must have been enough for the three others, in spite of the failure of the first.
  for (const chatId of others) await guest.transport.send(chatId, 'есть кто?');
  let tried = 0;
  // 24 rounds of five minutes and a pass each. Fewer than eight claims in them means that the
  // pauses between the tries have become longer than a round.
  for (let minutes = 0; minutes < 120; minutes += 5) {
    vi.advanceTimersByTime(5 * MINUTE);
    tried += claims(await pass(owner));
  }
  expect(tried).toBeLessThan(8);
  world.service.faults!.clear();
  // An hour is to be longer than any pause that has built up, so the next pass tries again.
  vi.advanceTimersByTime(60 * MINUTE);
  await pass(owner);
  await guest.transport.send(broken!, 'теперь и здесь');
});

test('members can write in a new channel before anybody has compared the new code of one of them', async () => {
  const [founder, emma] = await world.registerAll('Дина', 'Эмма');
  await found(2, [guest, emma], founder);
  // Lets the founder and the guest meet Emma with her first code, so that the one after the reset
  // differs from what they know.
  await pass(founder, guest, emma);
  // The guest stays first in the list and gets the role; Emma comes in with the installation that
  // the reset returns, and makes no pass with it.
  const chatIds = await found(2, [guest, await resetAccount(world, emma)], founder);
  for (let count = 0; count < 3; count++) await pass(founder, guest);
  for (const chatId of chatIds) {
    const { chat } = (await guest.client.get(`/chats/${chatId}`)).body;
    expect(chat.cryptoMode).toBe('e2ee_required');
  }
});

test('somebody else goes on when the owner is gone for good in the midst of it', async () => {
  const chatIds = await found(2);
  // The owner's device stops just before its first welcome, with a channel begun but nobody let
  // in. It can not be used after this, so the test has to come after all others that need the
  // owner.
  owner.watch = (step) => (/^POST .*welcomes$/.test(step) ? 'die before' : 'go on');
  const isOver = trustOf(owner).maintainGroups();
  // maintainGroups may never settle on a dead device, hence the race. It would give an object, so
  // undefined shows that the device really died.
  expect(await Promise.race([owner.death, isOver])).toBeUndefined();
  // What the owner has begun is kept for them for a while.
  vi.advanceTimersByTime(5 * MINUTE);
  // Several rounds, because the manager may have to wait for a turn before going on with what the
  // owner began.
  for (let round = 0; round < 6; round++) await pass(manager, guest);
  for (const chatId of chatIds) {
    await guest.transport.send(chatId, 'есть кто?');
    expect(await manager.read(chatId)).toEqual(['есть кто?']);
  }
});
