/*
 * Boris has compared codes with Vera before she resets her account and never does so again, while
 * Anna accepts the new ones. His window opens only after Vera has come back, written and gone, so
 * he meets all of it at once. Her text stays hidden from him, but must neither stop the messages
 * after it nor count as unread.
 */
import { expect, test, vi } from 'vitest';
import { ChatWindow, playPage } from './chat-window';
import { compareCodes, resetAccount } from './trusted-devices';
import { World } from './world';

test.each(['is removed', 'leaves'])(
  'a group is read although somebody %s whose new keys its reader never believed',
  async (how) => {
    playPage();
    vi.spyOn(console, 'info').mockImplementation(() => {});
    const world = await World.start();
    const [anna, boris, vera] = await world.registerAll('Анна', 'Борис', 'Вера');
    const chatId = await world.createGroup([anna, vera, boris]);
    await boris.read(chatId);
    // Without this comparison Boris would have no earlier trust for the new keys to contradict.
    await compareCodes(boris, chatId, vera);
    const renewed = await resetAccount(world, vera);
    await compareCodes(anna, chatId, vera);
    await anna.transport.approveGroupReset(chatId, vera.userId);
    await anna.transport.send(chatId, 'с возвращением');
    await renewed.read(chatId);
    await renewed.transport.send(chatId, 'это я');
    if (how === 'leaves') await renewed.client.post(`/chats/${chatId}/leave`);
    else await anna.client.delete(`/chats/${chatId}/participants/${vera.userId}`);
    await anna.transport.send(chatId, 'ушла');

    const window = new ChatWindow(boris, 'Борис');
    await expect.poll(() => window.chats.list.state.getState().chats).toHaveLength(1);
    window.open(chatId);
    // Vera's own text is missing from the list, yet the message sent after her departure is there.
    await expect.poll(() => window.texts(chatId)).toEqual(['с возвращением', 'ушла']);
    await expect.poll(() => window.chats.list.find(chatId)?.unreadCount, { timeout: 10_000 }).toBe(0);
    window.close();
    await world.close();
  },
);
