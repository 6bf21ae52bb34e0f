/*
 * Runs the periodic work of Anna's device by hand and checks what it costs and what it gets done.
 * `pass` calls the single steps itself and counts them through `watch`, while `passesOf` builds
 * the application's own `TrustPass` over the same device. The tests share one world, two accounts
 * and a dozen group chats, so messages and devices left by one test are still there in the next.
 * Results are looked up in Anna's local history, in Boris's view of the members and in the version
 * that `recovery_status` gives.
 */
import { TestClient } from '@nadri/local-service/testing/client';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { storeClient } from '../../renderer/e2ee/store-client';
import { TrustPass, TrustRun } from '../../renderer/security/trust-pass';
import { initialState } from '../../renderer/security/trust-state';
import type { Installation } from './installation';
import { begin, maintain, qrLoginOf, trustOf } from './trusted-devices';
import { World } from './world';

const CHATS = 12;
/**
 * With 12 chats, three requests for each make 36 and leave room for three more, as 39 is the
 * highest count that passes. Four for each make 48 and fail, so asking chat by chat soon shows up
 * here.
 */
const MOST_REQUESTS = 40;

let world: World;
let anna: Installation;
let boris: Installation;
const chatIds: string[] = [];

beforeAll(async () => {
  world = await World.start();
  ({ device: anna } = await begin(world, 'Анна'));
  boris = await world.register('Борис');
  for (let chat = 0; chat < CHATS; chat++) chatIds.push(await world.createGroup([anna, boris]));
});
afterAll(() => world.close());

/** Everything that the application does by itself every few seconds; returns how many steps of each kind it took. */
async function pass(): Promise<{ requests: number; operations: number }> {
  const count = { requests: 0, operations: 0 };
  // `watch` hears the name of a step before it is carried out, so a step that then fails is
  // counted too. Calls of the crypto core are named `core.` and the operation; requests are named
  // by method and path.
  anna.watch = (step) => {
    count[step.startsWith('core.') ? 'operations' : 'requests']++;
    return 'go on';
  };
  const trust = trustOf(anna);
  await anna.transport.request('GET', '/crypto/devices');
  await trust.ensureRecoveryKey();
  await anna.transport.ensureKeyPackage();
  await trust.pending();
  await maintain(anna);
  anna.watch = () => 'go on';
  return count;
}

/** In how many chats the device is. It has keys for some of them, and which come first is the service's choice. */
async function chatsWith(deviceId: string): Promise<number> {
  // Boris is asked because he is in all these chats, so each has a state for him. The new device's
  // own view would prove nothing about the others.
  const states = await Promise.all(chatIds.map((chatId) => boris.transport.chatState(chatId)));
  return states.filter((state) => Object.values(state!.members).includes(deviceId)).length;
}

test('a device with nothing to do asks little, however many chats it has', async () => {
  // Two passes first use up what the setup left to do; the third is the one measured.
  await pass();
  await pass();
  const idle = await pass();
  console.log(`An idle pass with ${CHATS} chats:`, idle);
  expect(idle.requests).toBeLessThan(MOST_REQUESTS);
});

test('one pass after quiet ones takes a message in and lets a new device of a contact in', async () => {
  await pass();
  await boris.transport.send(chatIds[3]!, 'не спишь?');
  await pass();
  // Not `read`, which would catch up by itself: the pass has to have brought the message in. The
  // exact list also means that no other test may write to this chat earlier.
  const received = await anna.transport.localHistory(chatIds[3]!);
  expect(received.map(({ textSource }) => textSource)).toEqual(['не спишь?']);

  await pass();
  await pass();
  const laptop = await world.addDevice(boris);
  const { id } = await laptop.transport.identity();
  await pass();
  expect(await chatsWith(id)).toBeGreaterThan(0);
});

test('a device that was listed before it could be added is let in as soon as it can', async () => {
  const laptop = world.install(await new TestClient(world.service.origin, boris.client.email).login());
  // While the laptop is being approved, this call does nothing and still succeeds, so the approval
  // goes through without it. The real method is back before line two of the wait, when the laptop
  // calls it for good.
  const withoutKeys = vi.spyOn(laptop.transport, 'ensureKeyPackage').mockResolvedValue();
  await boris.approve(laptop);
  withoutKeys.mockRestore();
  await pass();
  await pass();
  await laptop.transport.ensureKeyPackage();
  const { id } = await laptop.transport.identity();
  // Each poll runs a whole pass before it counts, so the polling itself moves Anna's device on.
  const letIn = async () => {
    await pass();
    return chatsWith(id);
  };
  // Mostly at once. By chance it may be the turn of Boris's devices in all chats.
  await expect.poll(letIn, { timeout: 40_000 }).toBeGreaterThan(0);
});

/** The application's own pass, with what one leaves for the next. */
function passesOf(device: Installation): () => Promise<void> {
  const services = {
    store: storeClient((op, input) => device.run(op, input)),
    quiet: async () => {},
    historyChanged: () => {},
  };
  // Made once for all the passes of the returned function, while `TrustPass` is new each time:
  // whatever one pass leaves for the next has to be in these two.
  const [state, run] = [createStore(() => initialState), new TrustRun()];
  return () => new TrustPass(services, qrLoginOf(device), state, run, () => true).perform();
}

test.each([400, 403, 405])('a service that gives no marks (%i) gets everything else done', async (status) => {
  const { fetch } = anna.services;
  // The transports hold this same `services` object, so a replaced `fetch` reaches them at once.
  // Addresses that end in `/mark` get an empty answer with the status; the rest go on to the real
  // one, which is put back at the end for the later tests.
  anna.services.fetch = async (url, init) =>
    url.endsWith('/mark') ? new Response('', { status }) : fetch(url, init);
  const text = `без отметок ${status}`;
  await boris.transport.send(chatIds[0]!, text);
  const { version } = await anna.run('recovery_status');
  await passesOf(anna)();
  expect((await anna.transport.localHistory(chatIds[0]!)).at(-1)?.textSource).toBe(text);
  expect((await anna.run('recovery_status'))['version']).toBe(version + 1);
  anna.services.fetch = fetch;
});

test('after a long backup only who waits for the next one gets it at once', async () => {
  const chatId = chatIds[0]!;
  const passOnce = passesOf(anna);
  const version = async () => (await anna.run('recovery_status'))['version'];
  // Seven characters 50,000 times make a text of 350,000. It is flushed before `before` is read,
  // so the long backup itself isn't counted below.
  await anna.transport.send(chatId, 'длинно '.repeat(50_000));
  await trustOf(anna).flush();
  const before = await version();
  await anna.transport.send(chatId, 'ещё');
  await passOnce();
  expect(await version()).toBe(before);
  expect(await trustOf(anna).flush()).toMatchObject({ version: before + 1 });

  await anna.transport.send(chatId, 'и ещё');
  // An hour in milliseconds. The clock then stands still at that value for one pass, which must
  // store the next version. Starting from 5, the version stays 5 after the early pass, becomes 6
  // by the explicit `flush` and 7 here.
  const hourLater = performance.now() + 3_600_000;
  vi.spyOn(performance, 'now').mockReturnValue(hourLater);
  await passOnce();
  vi.restoreAllMocks();
  expect(await version()).toBe(before + 2);
});
