/*
 * Removes a chat while two texts wait in its outbox, and checks that both return to the field in
 * their order, also after a restart.
 */
import { expect, it, vi } from 'vitest';
import { PlayedService } from './testing/played-service';
import { PlayedWindow, SAFE } from './testing/played-window';

it('gives back what was not sent when a channel that was lost by a slip returns', async () => {
  const service = new PlayedService();
  // The sending never ends, so both texts stay in the outbox.
  const protectedChats = { send: () => new Promise<never>(() => {}), unsentMessages: async () => [] };
  const window = new PlayedWindow(service, { protectedChats });
  for (const text of ['Моё сочинение', 'И упражнение']) await window.say(SAFE, text);
  const { outbox } = window.writing;
  // Both have to be stored before the chat is removed.
  await vi.waitFor(() => expect(outbox.itemsOf(SAFE).map(({ durable }) => durable)).toEqual([true, true]));

  await outbox.removeChat(SAFE);
  expect(outbox.itemsOf(SAFE)).toEqual([]);
  expect(window.text(SAFE)).toBe('Моё сочинение\n\nИ упражнение');
  // Also where the application was closed meanwhile.
  const next = new PlayedWindow(service, { disk: window.kill(), protectedChats });
  await vi.waitFor(() => expect(next.text(SAFE)).toBe('Моё сочинение\n\nИ упражнение'));
  next.stop();
});
