import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { stubLayout } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { NewChatDialog } from './new-chat-dialog';

beforeEach(() => {
  stubLayout();
  vi.useFakeTimers({ shouldAdvanceTime: true });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  Object.assign(URL, { createObjectURL: () => 'blob:1', revokeObjectURL: () => {} });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('a new group opens although its picture does not get through', async () => {
  const chatsApi = {
    createChat: async () => ({ chatId: 'new' }),
    uploadGroupAvatar: () => new Promise(() => {}),
  };
  const signedIn = {
    user: { id: 'me' },
    services: { chatsApi, usersApi: {} },
    platform: { capabilities: {} },
  };
  const boris = { id: 'd', type: 'direct', title: 'Борис', directUserId: 'boris' } as const;
  const list = fakeChatList({ chats: [aChat({ ...boris, lastMessageAt: '2026-05-01T10:00:00Z' })] });
  const openChat = vi.fn();
  const onClose = vi.fn();
  const dialog = { mode: 'group' as const };
  render(
    <SignedInContext value={signedIn as never}>
      <PageActionsContext value={{ openChat } as never}>
        <ChatsContext value={{ list } as unknown as Chats}>
          <NewChatDialog dialog={dialog} onClose={onClose} />
        </ChatsContext>
      </PageActionsContext>
    </SignedInContext>,
  );
  fireEvent.change(screen.getByLabelText('Название'), { target: { value: 'Поход' } });
  fireEvent.click(screen.getByRole('button', { name: 'Добавить Борис' }));
  const files = [new File(['a'], 'a.png', { type: 'image/png' })];
  fireEvent.change(document.querySelector('input[type=file]')!, { target: { files } });
  fireEvent.click(screen.getByRole('button', { name: 'Создать группу' }));
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(onClose).toHaveBeenCalled();
  expect(openChat).toHaveBeenCalledWith('new');
});
