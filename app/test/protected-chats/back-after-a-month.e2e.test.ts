/*
 * Lets weeks pass on a fake clock and checks that chats still work for those who were away or fell
 * silent. Each test gets a world of its own, and time moves by explicit jumps, with upkeep calls
 * between them standing for the moments at which a device is open. The cases are a sole active
 * member who returns, a shop whose keys were claimed in numbers, and a member who died in the
 * middle of changing keys.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { maintain, protect, trustOf } from './trusted-devices';
import { World } from './world';

const DAY = 86_400_000;
const MONTH = 31 * DAY;

let world: World;

beforeEach(async () => {
  // Only the clocks are faked. Real timers keep running, so network calls and polls still finish,
  // and the fake time also moves along with the real one.
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  // Access tokens last 500 days, so that the jumps don't end the sessions and hide what is tested.
  world = await World.start({ accessTokenSeconds: 500 * 86_400 });
});
afterEach(async () => {
  await world.close();
  vi.useRealTimers();
});

/**
 * Boris is the only one who still opens Nadri in a group; Clara, who was invited, has no keys yet. He leaves, comes back after
 * a month, and must be able to let her in: nobody else ever will.
 */
test.each([
  ['his second computer', true],
  ['another member', false],
])(
  'a group goes on when its only active member comes back after a month, though %s is not used any more',
  async (_, isOwn) => {
    const boris = await world.register('Борис');
    await protect(boris);
    const clara = world.install(await TestClient.register(world.service.origin, 'Клара'));
    await clara.transport.registerFirstDevice();
    const anna = isOwn ? [] : [await world.register('Анна')];
    const chatId = await world.createGroup([boris, clara, ...anna]);
    // The silent one is either Anna or a second computer of Boris, and it reads once, so it is a
    // real member before it goes quiet.
    const unused = anna[0] ?? (await world.addDevice(boris));
    await boris.transport.send(chatId, 'начало');
    expect(await unused.read(chatId)).toEqual(['начало']);

    const path = `/chats/${chatId}`;
    // Clara has to own the group, as she is the one who invites him back after he has left.
    await boris.client.post(`${path}/transfer-ownership`, { newOwnerUserId: clara.userId, confirmed: true });
    expect((await boris.client.post(`${path}/leave`)).status).toBe(200);
    await boris.transport.noteLeft([chatId]);
    vi.advanceTimersByTime(MONTH);
    await maintain(boris);

    const invitation = { participantUserId: boris.userId };
    expect((await clara.client.post(`${path}/participants`, invitation)).status).toBe(200);
    await clara.transport.publishKeyPackage();
    // Letting her in takes several passes of upkeep; a minute goes by before each.
    for (let round = 0; round < 3; round++) {
      vi.advanceTimersByTime(60_000);
      await maintain(boris);
    }
    await boris.transport.send(chatId, 'снова здесь');
    expect((await clara.read(chatId)).at(-1)).toBe('снова здесь');
  },
);

test('a shop can answer who wrote while it was closed for a week, a month after the day on which many did', async () => {
  const [shop, client] = await world.registerAll('Мастерская', 'Клиент');
  const { id } = await shop.transport.identity();
  // Simulates two rushes of newcomers by marking 8 and then 16 unclaimed keys as taken, and lets
  // the shop refill its stock after each.
  for (const strangers of [8, 16]) {
    // Whoever writes for the first time claims a key.
    world.service.service.database.run(
      `UPDATE keyPackages SET claimedBy = 'stranger', claimedFor = 'chat' WHERE id IN
       (SELECT id FROM keyPackages WHERE deviceId = ? AND claimedBy IS NULL LIMIT ?)`,
      id,
      strangers,
    );
    await shop.transport.ensureKeyPackage();
  }
  // The shop opens daily for 28 days, then stays closed for 7. The keys on offer must therefore
  // outlast that week, although the stock from the rush is 35 days old by then.
  for (let day = 0; day < 28; day++) {
    vi.advanceTimersByTime(DAY);
    await shop.transport.ensureKeyPackage();
  }
  vi.advanceTimersByTime(7 * DAY);
  await client.transport.ensureKeyPackage();
  const { chatId } = await client.transport.beginDirect(shop.userId, 'Скрипят тормоза');
  await maintain(shop);
  await shop.transport.send(chatId, 'Приезжайте');
  expect(await client.read(chatId)).toEqual(['Скрипят тормоза', 'Приезжайте']);
});

test.each(['a group', 'a chat of two'])(
  'in %s the others write on though a member has never brought its new key there',
  async (kind) => {
    const [anna, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
    const chatId =
      kind === 'a group'
        ? await world.createGroup([anna, boris, clara])
        : (await anna.transport.beginDirect(boris.userId, 'начало')).chatId;
    await boris.read(chatId);
    // The service knows the new key, but Boris dies before he can bring it into the chat.
    boris.watch = (step) => (step.endsWith('/rotate') ? 'die after' : 'go on');
    // The time that passes ends the request.
    trustOf(boris)
      .rotateSigningCredential()
      .catch(() => {});
    await boris.death;

    // This send may fail while Boris's change is still open, which is allowed. Two minutes later
    // the others must no longer depend on him.
    await anna.transport.send(chatId, 'ты где?').catch(() => {});
    vi.advanceTimersByTime(2 * 60_000);
    await anna.transport.send(chatId, 'пишем дальше');
    boris.restart();
    await trustOf(boris).initialize();
    await boris.transport.send(chatId, 'вернулся');
    // Back again, Boris has to take in what was written without him before his own message lands
    // after it.
    expect((await boris.read(chatId)).slice(-2)).toEqual(['пишем дальше', 'вернулся']);
    expect((await anna.read(chatId)).at(-1)).toBe('вернулся');
  },
);
