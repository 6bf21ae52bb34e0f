import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import { World } from './world';

let world: World;
let anna: ChatWindow;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
});
afterAll(async () => {
  anna.close();
  await world.close();
});

test('who says goodbye and leaves the group at once is heard', async () => {
  const [first, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  const chatId = await world.createGroup([boris, first, clara]);
  anna = new ChatWindow(first, 'Анна');
  await expect.poll(() => anna.chats.list.find(chatId)).toBeDefined();
  anna.open(chatId);
  await anna.write(chatId, 'Спасибо всем!');
  await anna.chats.leaveGroup(chatId);
  await expect.poll(() => anna.chats.list.find(chatId)).toBeUndefined();
  expect(await boris.read(chatId)).toEqual(['Спасибо всем!']);
});
