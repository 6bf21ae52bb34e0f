import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { expectRefusal, expectSkipped, forgeries, lies } from './lies';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let borisLaptop: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  [anna, boris] = await Promise.all([world.register('Анна'), world.register('Борис')]);
  borisLaptop = await world.addDevice(boris);
  chatId = (await anna.transport.beginDirect(boris.userId, 'привет', 'plain', {}, crypto.randomUUID()))
    .chatId;
  await boris.transport.send(chatId, 'один');
  await boris.transport.send(chatId, 'два');
});
afterAll(() => world.close());

test.each(lies)('%s: refused, and nothing changes', (...lie) =>
  expectRefusal(lie, chatId, anna, boris, borisLaptop),
);

test('once the service tells the truth again, the chat goes on', async () => {
  expect(await anna.read(chatId)).toEqual(['привет', 'один', 'два']);
});

test.each(forgeries)('%s: never shown, and the chat goes on', (...forgery) =>
  expectSkipped(forgery, chatId, anna, boris, borisLaptop),
);
