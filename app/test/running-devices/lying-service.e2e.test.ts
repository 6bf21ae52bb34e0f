/*
 * Turns each entry of the imported lies into a test against one direct chat, then checks that the
 * application still works with it. The chat and its three messages are made once for all tests, so
 * a lie that left a trace would also disturb those that follow.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { expectRefusal, lies } from '../protected-chats/lies';
import type { RunningDevice } from './running-device';
import { RunningWorld } from './running-world';

let world: RunningWorld;
let anna: RunningDevice;
let boris: RunningDevice;
let laptop: RunningDevice;
let chatId: string;

beforeAll(async () => {
  world = await RunningWorld.start();
  [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
  laptop = await world.addDevice(boris);
  const messageId = crypto.randomUUID();
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет', { messageId })).chatId;
  await boris.transport.send(chatId, 'один');
  await boris.transport.send(chatId, 'два');
});
afterAll(() => world?.close());

test.each(lies)('%s: refused, and nothing changes', (...lie) =>
  expectRefusal(lie, chatId, anna, boris, laptop),
);

// Has to stay last: the exact list of three texts also shows that none of the lies before it
// added, removed or reordered a message.
test('an application that was lied to goes on as soon as the service is honest, also after a restart', async () => {
  await anna.restart();
  expect(await anna.read(chatId)).toEqual(['привет', 'один', 'два']);
  await anna.transport.send(chatId, 'три');
  expect(await boris.read(chatId)).toEqual(['привет', 'один', 'два', 'три']);
});
