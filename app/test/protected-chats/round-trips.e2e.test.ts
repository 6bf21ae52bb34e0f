/*
 * These tests measure what sending, reading, a first message and a notification cost in requests,
 * round trips and bytes. Anna's fetch is wrapped to delay each request and record its start, end
 * and size, and costOf sums up what was recorded while a step ran. Only Anna's traffic counts, so
 * others can act within a step at no cost. Earlier work must have settled before a measurement, as
 * its late answers would be counted too.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { begin } from './trusted-devices';
import { World } from './world';

const WAY_MS = 60;
/** Less than the rosters of two people. */
const FEW_BYTES = 2048;

let world: World;
let anna: Installation;
let boris: Installation;
let clara: Installation;
let chatId: string;
let requests: { start: number; end: number; loaded: number }[] = [];
let underWay = 0;

beforeAll(async () => {
  world = await World.start();
  ({ device: anna } = await begin(world, 'Анна'));
  [boris, clara] = await world.registerAll('Борис', 'Клара');
  chatId = await world.createGroup([anna, boris]);
  await anna.read(chatId);
  await boris.read(chatId);
  const { fetch } = anna.services;
  anna.services.fetch = async (url, init) => {
    const start = performance.now();
    underWay++;
    await new Promise((resolve) => setTimeout(resolve, WAY_MS));
    const response = await fetch(url, init);
    // Reads a clone, because a body can be read only once and the caller still needs it. The end
    // is taken after the body has loaded.
    const { byteLength: loaded } = await response.clone().arrayBuffer();
    requests.push({ start, end: performance.now(), loaded });
    underWay--;
    return response;
  };
});

afterAll(() => world.close());

/** Waits until the device has asked for nothing for a second. */
async function settled(): Promise<void> {
  // Starting from -1 forces at least one wait. The loop ends when a second has brought no new
  // answer and no request is under way.
  for (let before = -1; underWay || requests.length !== before; ) {
    before = requests.length;
    await new Promise((resolve) => setTimeout(resolve, 1_000));
  }
}

/** How many requests the step makes, how many of them wait for one another, and what it loads. */
async function costOf(step: () => Promise<unknown>) {
  requests = [];
  await step();
  let [trips, last] = [0, 0];
  // Going by the earliest end, a request counts as a trip only if it began after the last counted
  // one had ended. With 0 to 60, 5 to 70 and 62 to 130, the second overlaps and is skipped, which
  // gives 2 trips.
  for (const { start, end } of [...requests].sort((first, second) => first.end - second.end)) {
    if (start < last) continue;
    trips++;
    last = end;
  }
  const bytes = requests.reduce((sum, { loaded }) => sum + loaded, 0);
  return { requests: requests.length, trips, bytes };
}

test('a message costs its sender two round trips, and its reader one; neither loads again who is in the chat', async () => {
  const sent = await costOf(() => anna.transport.send(chatId, 'туда'));
  expect(sent).toMatchObject({ requests: 3, trips: 2 });
  expect(sent.bytes).toBeLessThan(FEW_BYTES);
  playPage();
  const window = new ChatWindow(anna, 'Анна');
  await window.chats.list.refresh();
  window.open(chatId);
  await expect.poll(() => window.texts(chatId)).toContain('туда');
  // Opening the window loads things of its own; they must be over before the next measurement
  // starts.
  await settled();
  const received = await costOf(async () => {
    await boris.transport.send(chatId, 'обратно');
    await expect.poll(() => window.texts(chatId)).toContain('обратно');
    await settled();
  });
  window.close();
  expect(received).toMatchObject({ requests: 3, trips: 1 });
  expect(received.bytes).toBeLessThan(FEW_BYTES);
});

test('a first message to somebody takes less than half as long as it did', async () => {
  const { trips } = await costOf(() => anna.transport.beginDirect(clara.userId, 'привет'));
  // At 60 ms a way, 13 trips come to 780 ms of added waiting.
  expect(trips).toBeLessThanOrEqual(13);
  await clara.transport.joinWelcomes();
  const [{ chatId: begun }] = (await clara.client.get('/chats')).body.chats.map(({ id }: { id: string }) => ({
    chatId: id,
  }));
  expect(await clara.read(begun)).toEqual(['привет']);
});

test('a notification loads its message once, and nobody is told of what they wrote elsewhere', async () => {
  const laptop = await world.addDevice(anna);
  await boris.transport.send(chatId, 'и ноутбуку');
  await laptop.read(chatId);
  // Anna catches up first, so that the notification has just the new message to load.
  await anna.read(chatId);
  const announced = async (sender: Installation) => {
    // Sending and looking up the sequence stay outside the measured step, though the laptop's
    // requests would not be recorded by Anna's fetch anyway.
    await sender.transport.send(chatId, 'новость');
    const { sequence } = (await sender.transport.history(chatId)).at(-1)!;
    let shown: unknown;
    const cost = await costOf(async () => {
      shown = await anna.transport.notification(chatId, sequence, true);
    });
    return { ...cost, shown };
  };
  for (const [sender, shown] of [
    [boris, expect.objectContaining({ body: 'новость' })],
    [laptop, undefined],
  ] as const) {
    const { bytes, ...found } = await announced(sender);
    // The message from Anna's own laptop costs the same three requests, but nothing is shown for
    // it. Bytes are taken out first because their exact number may vary.
    expect(found).toEqual({ requests: 3, trips: 3, shown });
    expect(bytes).toBeLessThan(FEW_BYTES);
  }
});
