/*
 * Kills a window while files are being sent from two chats, opens a second one on the same disk
 * and service, and checks that the notice names each file with its place. The second window is
 * given no channel names, so the channel's has to come from what outlived the first.
 */
import { cleanup, render, screen, waitFor } from '@testing-library/react';
import { afterEach, expect, test } from 'vitest';
import { type Chats, ChatsContext } from '../../chats';
import { aChat, fakeChatList } from '../../testing/fake-chat-list';
import { PlayedService } from '../testing/played-service';
import { PLAIN, PlayedWindow, SAFE } from '../testing/played-window';
import { LostFiles } from './lost-files';

afterEach(cleanup);

test('after a restart the notice says from which chat or channel files are lost', async () => {
  const service = new PlayedService();
  const protectedChats = {
    // Never settles, so the protected chat is still sending when the window is killed.
    sendAttachments: () => new Promise<never>(() => {}),
    unsentMessages: async () => [],
  };
  const before = new PlayedWindow(service, { protectedChats, channels: { [SAFE]: 'Наш двор · #общий' } });
  for (const [chatId, name] of [
    [PLAIN, 'а.pdf'],
    [SAFE, 'б.pdf'],
  ] as const) {
    before.composer(chatId).addFiles([new File(['a'], name)]);
    void before.composer(chatId).sendAttachments(true);
  }
  // Killed before both entries are on the disk, the window could leave nothing to report as lost.
  await waitFor(() => expect(Object.keys(before.disk.store.drafts.entries)).toHaveLength(2));
  const { writing, stop } = new PlayedWindow(service, { disk: before.kill(), protectedChats });
  const list = fakeChatList({ chats: [aChat({ id: PLAIN, title: 'Поход' })] });
  render(
    <ChatsContext value={{ unconfirmed: writing.unconfirmed, list } as unknown as Chats}>
      <LostFiles />
    </ChatsContext>,
  );
  const places = ['а.pdf (чат «Поход»)', 'б.pdf (Наш двор · #общий)'];
  await waitFor(() => {
    for (const place of places) expect(screen.getByRole('alert').textContent).toContain(place);
  });
  stop();
});
