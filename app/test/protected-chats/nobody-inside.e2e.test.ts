/*
 * Tests that chats and drafts recover when the device that could have let the others in is gone
 * halfway through its work. A test kills a device at a chosen request with dieAt, lets the
 * survivors run for some faked minutes with goOn, and then checks that those who are left can
 * write and read again. World and clocks are set up anew for each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../renderer/content/draft-value';
import type { Installation } from './installation';
import { begin, maintain, protect, signIn, trustOf } from './trusted-devices';
import { World } from './world';

/** Whoever could let others into a group is gone for good, and those who are left count as members without being inside. */

let world: World;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date', 'performance'], shouldAdvanceTime: true });
  world = await World.start({ accessTokenSeconds: 500 * 86_400 });
});
afterEach(async () => {
  await world.close();
  vi.useRealTimers();
});

/**
 * The watch has to be set before the work begins. The work itself is not awaited, because a killed
 * device may never settle it; if no step matches the pattern, this waits until the test times out.
 */
const dieAt = async (device: Installation, step: RegExp, work: () => Promise<unknown>) => {
  device.watch = (name) => (step.test(name) ? 'die before' : 'go on');
  void work();
  await device.death;
};

/** The applications run for some minutes. */
async function goOn(...devices: Installation[]): Promise<void> {
  // The devices take turns within a round, so what one leaves at the service can be picked up by
  // the next one in the same round, or by an earlier one in the following round.
  for (let round = 0; round < 4; round++) {
    vi.advanceTimersByTime(60_000);
    for (const device of devices) {
      await maintain(device);
      await device.selfGroup.syncSelf().catch(() => {});
    }
  }
}

test('a chat opens though the laptop that began it is gone before the other one was let in', async () => {
  const [laptop, boris] = await world.registerAll('Анна', 'Борис');
  await protect(laptop);
  const phone = await world.addDevice(laptop);
  await dieAt(laptop, /^POST .*chats.*welcomes$/, () => laptop.transport.beginDirect(boris.userId, 'привет'));

  await goOn(phone, boris);
  const { chatId } = await phone.transport.beginDirect(boris.userId, 'это я, с телефона');
  await boris.transport.send(chatId, 'вижу');
  expect(await phone.read(chatId)).toEqual(['это я, с телефона', 'вижу']);
});

test('two people who have both lost their computers get back into their chat', async () => {
  const [anna, boris] = await Promise.all([begin(world, 'Анна'), begin(world, 'Борис')]);
  const { chatId } = await anna.device.transport.beginDirect(boris.device.userId, 'привет');
  expect(await boris.device.read(chatId)).toEqual(['привет']);
  // Her new device must show the old greeting at the end, so the backups have to hold the chat
  // before the old devices are gone.
  for (const { device } of [anna, boris]) await trustOf(device).flush();

  const next = await signIn(world, boris.device);
  await trustOf(next).restore(boris.code);
  await dieAt(anna.device, /^POST .*chats.*welcomes$/, () => maintain(anna.device));
  const hers = await signIn(world, anna.device);
  await trustOf(hers).restore(anna.code);

  await goOn(next, hers);
  await next.transport.send(chatId, 'снова здесь');
  expect(await hers.read(chatId)).toEqual(['привет', 'снова здесь']);
});

test("drafts work on the last of the account's devices though it was never let into their group", async () => {
  const laptop = await world.register('Анна');
  const chatId = await world.createGroup([laptop, await world.register('Борис')]);
  await protect(laptop);
  const phone = await world.addDevice(laptop);
  // The laptop dies before it posts the welcomes for the account's own group, so the phone is left
  // without anybody who could let it in.
  await dieAt(laptop, /^POST .*self.welcomes$/, () => laptop.selfGroup.syncSelf());
  await trustOf(phone).revokeDevice((await laptop.run('identity'))['id']);

  await goOn(phone);
  await phone.selfGroup.write(chatId, 0, crypto.randomUUID(), { ...emptyDraftValue(), text: 'мысль' });
  expect((await phone.selfGroup.read(chatId)).value).toMatchObject({ text: 'мысль' });
});
