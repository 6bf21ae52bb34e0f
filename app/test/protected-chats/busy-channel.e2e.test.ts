/*
 * Puts other people's actions in front of Anna's posts and measures what being overtaken costs
 * her. An interruption runs just before a post of events arrives, so her message is based on a
 * state that has already passed. She must read what came between and try again, without needless
 * requests and without reaching a device that was revoked in that moment.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { interrupt } from './interrupt';
import { post } from './post-message';
import { trustOf } from './trusted-devices';
import { World } from './world';

const EVENT_POST = /^before POST .*\/events$/;

let world: World;
let anna: Installation;
let boris: Installation;
let vera: Installation;

beforeAll(async () => {
  world = await World.start();
  [anna, boris, vera] = await world.registerAll('Анна', 'Борис', 'Вера');
});
afterAll(() => world.close());

/** Others do something right before each of Anna's next posts arrives. */
function overtake(steps: (() => Promise<unknown>)[]): void {
  // Arms one interruption at a time, and the next only after the step has run. Three steps thus
  // meet three successive posts, and the fourth passes undisturbed.
  const [step, ...rest] = steps;
  if (!step) return;
  interrupt(anna, EVENT_POST, async () => {
    await step();
    overtake(rest);
  });
}

/**
 * Boris catches up first, so that his own message is accepted and it is Anna who falls behind.
 */
const say = (chatId: string) => async () => {
  await boris.transport.sync(chatId);
  await post(boris, chatId, 'шум');
};

test('who was only overtaken by messages reads them and tries again, and asks for nothing else', async () => {
  const chatId = await world.createGroup([boris, anna, vera]);
  await anna.read(chatId);
  overtake(Array(12).fill(say(chatId)));
  const requests: string[] = [];
  const { fetch } = anna.services;
  anna.services.fetch = (url, init) => {
    requests.push(`${init.method} ${new URL(url).pathname.split('/').at(-1)}`);
    return fetch(url, init);
  };
  await anna.transport.send(chatId, 'и я');
  anna.services.fetch = fetch;
  // Twelve posts are overtaken and the thirteenth gets through.
  expect(requests.filter((one) => one === 'POST events')).toHaveLength(13);
  // Requests to anything but events would mean that she fetched keys or members again, for which
  // mere messages give no reason. The limit on the total leaves at most 31 requests besides the 13
  // posts.
  expect(requests.filter((one) => !one.endsWith(' events')).length).toBeLessThan(5);
  expect(requests.length).toBeLessThan(45);
  expect(await vera.read(chatId)).toEqual([...Array(12).fill('шум'), 'и я']);
  expect(await anna.read(chatId)).toEqual([...Array(12).fill('шум'), 'и я']);
});

test('who was away takes in many messages with few steps', async () => {
  const chatId = await world.createGroup([boris, anna]);
  await anna.read(chatId);
  for (let count = 0; count < 20; count++) await say(chatId)();
  const steps: string[] = [];
  anna.watch = (step) => {
    steps.push(step);
    return 'go on';
  };
  expect(await anna.read(chatId)).toEqual(Array(20).fill('шум'));
  // Twenty messages in at most three receiving steps, so they have to be taken in together rather
  // than one by one.
  expect(steps.filter((step) => step.startsWith('core.receive')).length).toBeLessThan(4);
});

test('a device that is revoked meanwhile can not read what goes out then', async () => {
  const laptop = await world.addDevice(vera);
  const chatId = await world.createGroup([boris, anna, vera]);
  // Both read first, so the laptop is truly in the group before it gets revoked.
  await Promise.all([anna.read(chatId), laptop.read(chatId)]);
  const { id } = await laptop.transport.identity();
  // Two messages come first, the revocation third. Anna must tell them apart: the last one changes
  // who may read, so trying again with the same members would be wrong.
  overtake([say(chatId), say(chatId), () => trustOf(vera).revokeDevice(id)]);
  await anna.transport.send(chatId, 'без ноутбука');
  expect((await vera.read(chatId)).at(-1)).toBe('без ноутбука');
  const { members } = await anna.run('get_committed_members', { chatId });
  expect(members.map(({ deviceId }: { deviceId: string }) => deviceId)).not.toContain(id);
  // The laptop's read may fail altogether or return older texts; both are fine as long as the new
  // one is missing.
  expect(await laptop.read(chatId).catch(() => [])).not.toContain('без ноутбука');
});
