/*
 * Checks that what a user does right before leaving a group still takes effect for the others.
 * Each test drives a ChatWindow as the first user, leaves through it, and then reads the group as
 * Boris.
 */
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

test('who deletes their messages and leaves the group at once leaves none behind', async () => {
  const [deleting, boris, clara] = await world.registerAll('Анна', 'Борис', 'Клара');
  const chatId = await world.createGroup([boris, deleting, clara]);
  await deleting.read(chatId);
  const texts = ['раз', 'два', 'три'];
  for (const text of texts) await deleting.transport.send(chatId, text);
  const { fetch } = deleting.services;
  deleting.services.fetch = async (url, init) => {
    // Slows down every request by 100 ms, so the deletion is still under way when leaving begins.
    // Without the delay it might finish first and the test would prove nothing.
    await new Promise((resolve) => setTimeout(resolve, 100));
    return fetch(url, init);
  };
  // The variable is about to be replaced and afterAll closes just the window it holds last, so the
  // earlier one is closed here.
  anna.close();
  anna = new ChatWindow(deleting, 'Анна');
  const conversation = anna.open(chatId);
  await expect.poll(() => anna.texts(chatId)).toEqual(texts);
  // Deliberately not awaited: leaving has to wait for the deletion by itself.
  void conversation.deleteMessages(conversation.state.getState().messages.map(({ id }) => id));
  await anna.chats.leaveGroup(chatId);
  expect(await boris.read(chatId)).toEqual([]);
});
