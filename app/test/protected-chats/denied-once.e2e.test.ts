import { afterAll, beforeAll, expect, test } from 'vitest';
import { playPage } from './chat-window';
import { breakOff } from './interrupt';
import { World } from './world';

let world: World;
beforeAll(async () => {
  playPage();
  world = await World.start();
});
afterAll(() => world.close());

test('files that an interruption has held up go out though the service denies their chat once', async () => {
  const [anna, boris] = await world.registerAll('Анна', 'Борис');
  const chatId = await world.createGroup([anna, boris]);
  await boris.read(chatId);
  const reconnect = breakOff(anna, /\/attachments\/[^/]+$/);
  const items = [{ file: new File(['запись'], 'голос.ogg'), displayMode: 'file' as const }];
  await expect(anna.transport.sendAttachments(chatId, 'послушай', items)).rejects.toThrow();
  reconnect();
  anna.restart();
  world.service.faults!.add({ method: 'POST', path: '/events$', status: 404, times: 1 });
  // Whoever opens the chat goes on with them.
  await anna.transport.history(chatId);
  await expect.poll(() => boris.read(chatId)).toEqual(['послушай']);
});
