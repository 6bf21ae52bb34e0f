import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Installation } from './installation';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;
let chatId: string;

beforeAll(async () => {
  world = await World.start();
  anna = await world.register('Анна');
  boris = await world.register('Борис');
});
afterAll(() => world.close());

test('a first message opens a protected chat, and the other side answers', async () => {
  const begun = await anna.transport.beginDirect(boris.userId, 'привет', 'plain', {}, crypto.randomUUID());
  chatId = begun.chatId;
  expect(await boris.read(chatId)).toEqual(['привет']);
  await boris.transport.send(chatId, 'и тебе привет');
  expect(await anna.read(chatId)).toEqual(['привет', 'и тебе привет']);
});
