/*
 * Holds a chat's upkeep in the middle of a request and checks that its messages appear all the
 * same.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import type { Installation } from './installation';
import { stopAt } from './interrupt';
import { World } from './world';

let world: World;
let anna: Installation;
let boris: Installation;

beforeAll(async () => {
  playPage();
  vi.spyOn(console, 'info').mockImplementation(() => {});
  world = await World.start();
  [anna, boris] = await world.registerAll('Анна', 'Борис');
});
afterAll(() => world.close());

test('a chat is read at once although its upkeep waits for something', async () => {
  const chatId = await world.createGroup([anna, boris]);
  await boris.transport.send(chatId, 'видно?');
  const window = new ChatWindow(anna, 'Анна');
  await expect.poll(() => window.chats.list.state.getState().chats).toHaveLength(1);
  // The `$` confines the stop to the request for the chat itself; paths that go on after the id,
  // such as its messages, pass.
  const upkeep = stopAt(anna, new RegExp(`^before GET .*/chats/${chatId}$`));
  const maintained = anna.transport.resumeEnrollment(chatId);
  // The window may open only once the upkeep really stands still, or the test would prove nothing.
  await upkeep.reached;
  window.open(chatId);
  await expect.poll(() => window.texts(chatId), { timeout: 10_000 }).toEqual(['видно?']);
  // Has to come before the `await`, which would otherwise wait forever.
  upkeep.goOn();
  await maintained;
  window.close();
});
