/*
 * Checks that a direct chat or a group still comes to life when whoever was founding it vanishes
 * midway. The direct chat tests kill an installation just before a chosen request, move the clock
 * on by hours and let the other side act first. After a restart, rounds of upkeep have to deliver
 * what was written before the death. The group test uses no deaths: ownership passes on while the
 * other members have accounts but no registered devices.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Installation } from './installation';
import { begin, maintain, signIn, trustOf } from './trusted-devices';
import { World } from './world';

let world: World;

beforeEach(async () => {
  // Timers stay real, so waiting code still runs; the faked clock follows real time and can also
  // be pushed forward.
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  // Tokens last 500 days, so the jumps of several hours don't sign anybody out.
  world = await World.start({ accessTokenSeconds: 500 * 86_400 });
});
afterEach(async () => {
  await world.close();
  vi.useRealTimers();
});

/** Somebody closes the laptop while writing for the first time, and opens it in the evening. */
async function closeInTheMidst(
  laptop: Installation,
  moment: RegExp,
  partnerId: string,
  text = 'привет',
): Promise<void> {
  // The matching request is not made, while the steps before it have taken effect. The pattern
  // thus decides how far the founding got.
  laptop.watch = (step) => (moment.test(step) ? 'die before' : 'go on');
  // Not awaited, since the work is cut off; the death of the installation is what tells that the
  // moment has come.
  laptop.transport.beginDirect(partnerId, text).catch(() => {});
  await laptop.death;
  // 8 * 3,600,000 ms are eight hours.
  vi.advanceTimersByTime(8 * 3_600_000);
}

async function expectToTalk(anna: Installation, boris: Installation): Promise<void> {
  // Boris writes while Anna's laptop is still closed, so his message comes first and her older
  // 'привет' follows after her restart.
  const { chatId } = await boris.transport.beginDirect(anna.userId, 'ты где?');
  anna.restart();
  // Anna does not write again here: upkeep alone has to send what she left unsent.
  for (let round = 0; round < 2; round++) await maintain(anna);
  for (const device of [anna, boris]) expect(await device.read(chatId)).toEqual(['ты где?', 'привет']);
}

test('two people can write to each other though the laptop that began their chat was closed in the midst of it', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  await closeInTheMidst(anna, /^POST .*\/membership-policy$/, boris.userId);
  await expectToTalk(anna, boris);
});

test('nothing is lost when the other one has founded the chat anew, on another computer', async () => {
  const anna = await world.register('Анна');
  const { device: lost, code } = await begin(world, 'Борис');
  await closeInTheMidst(anna, /^POST .*\/complete$/, lost.userId);
  // Boris continues on a new installation of the same account and gets his trust back with the
  // recovery code, so the device Anna was founding the chat with is no longer the one in use.
  const boris = await signIn(world, lost);
  await trustOf(boris).restore(code);
  await expectToTalk(anna, boris);
});

test('whoever comes back first can write though the other one was also gone while founding the chat anew', async () => {
  const anna = await world.register('Анна');
  const { device: lost, code } = await begin(world, 'Борис');
  await closeInTheMidst(anna, /^POST .*\/complete$/, lost.userId);
  const boris = await signIn(world, lost);
  await trustOf(boris).restore(code);
  // Now both foundings are unfinished. The clock has moved twice, sixteen hours in all.
  await closeInTheMidst(boris, /^POST .*\/membership-policy$/, anna.userId, 'ты где?');

  anna.restart();
  await maintain(anna);
  // Anna's waiting 'привет' goes out before 'здесь'. Boris's 'ты где?' was written earlier but
  // comes last, because his application starts only afterwards.
  const { chatId } = await anna.transport.beginDirect(boris.userId, 'здесь');
  boris.restart();
  for (let round = 0; round < 2; round++) await maintain(boris);
  for (const device of [anna, boris])
    expect(await device.read(chatId)).toEqual(['привет', 'здесь', 'ты где?']);
});

test.each(['leaves it', 'hands it over and stays away'])(
  'a group does not close because its founder %s before anybody else has a device',
  async (how) => {
    const anna = await world.register('Анна');
    // These are accounts alone; their devices are registered further down, after the founder has
    // handed the group over.
    const people = ['Борис', 'Клара'].map((name) => TestClient.register(world.service.origin, name));
    const [boris, clara] = (await Promise.all(people)).map((one) => world.install(one)) as [
      Installation,
      Installation,
    ];
    const chatId = await world.createGroup([anna, boris, clara]);
    const heir = { newOwnerUserId: boris.userId, confirmed: true };
    await anna.client.post(`/chats/${chatId}/transfer-ownership`, heir);
    // Ownership is handed over in both cases. They differ in whether Anna is still a member, and
    // she does nothing more either way.
    if (how === 'leaves it') await anna.client.post(`/chats/${chatId}/leave`);

    // Both have a device and a key package before Boris resumes the enrollment, so he finds Clara
    // ready to be added.
    for (const { transport } of [boris, clara]) {
      await transport.registerFirstDevice();
      await transport.ensureKeyPackage();
    }
    await boris.transport.resumeEnrollment(chatId);
    await boris.transport.send(chatId, 'есть кто?');
    expect(await clara.read(chatId)).toEqual(['есть кто?']);
  },
);
