/*
 * Plays the creation of a group through the whole dialog, with a fake chats API and either a fixed
 * chat list or one fed by a played service. Each test starts from openDialog, which leaves the
 * form ready to submit, and then checks the callbacks, the participants or the list.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { listenDuringTest } from '../../testing/listen-during-test';
import { stubLayout } from '../../testing/stub-layout';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { type Chats, ChatsContext } from '../chats';
import type { ChatList } from '../list/chat-list';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { PlayedService } from '../testing/played-chats';
import { NewChatDialog } from './new-chat-dialog';

beforeEach(() => {
  stubLayout();
  // Time still advances by itself, so that waitFor and promises with timers go on, while a test
  // can also skip a minute at once.
  vi.useFakeTimers({ shouldAdvanceTime: true });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // The preview of a chosen picture makes and revokes object URLs. These are plain assignments,
  // which restoreAllMocks does not undo.
  Object.assign(URL, { createObjectURL: () => 'blob:1', revokeObjectURL: () => {} });
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const boris = aChat({
  id: 'd',
  type: 'direct',
  title: 'Борис',
  directUserId: 'boris',
  lastMessageAt: '2026-05-01T10:00:00Z',
});

/**
 * Enters a name and adds Борис, so the list passed in must already contain him.
 */
function openDialog(chatsApi: object, list: ChatList) {
  const signedIn = {
    user: { id: 'me' },
    services: { chatsApi, usersApi: {} },
    platform: { capabilities: {} },
  };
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
  return { openChat, onClose };
}

test('a new group opens although its picture does not get through', async () => {
  const chatsApi = {
    createChat: async () => ({ chatId: 'new' }),
    // This upload never settles, so only the time limit can let the creation go on.
    uploadGroupAvatar: () => new Promise(() => {}),
  };
  const { openChat, onClose } = openDialog(chatsApi, fakeChatList({ chats: [boris] }));
  const files = [new File(['a'], 'a.png', { type: 'image/png' })];
  fireEvent.change(document.querySelector('input[type=file]')!, { target: { files } });
  fireEvent.click(screen.getByRole('button', { name: 'Создать группу' }));
  // Well past the 20 s that the dialog waits for the picture.
  await act(() => vi.advanceTimersByTimeAsync(60_000));
  expect(onClose).toHaveBeenCalled();
  expect(openChat).toHaveBeenCalledWith('new');
});

test('a double click adds somebody to the new group', () => {
  listenDuringTest(refuseStrayClicks);
  const nina = aChat({ ...boris, id: 'n', title: 'Нина', directUserId: 'nina' });
  openDialog({}, fakeChatList({ chats: [boris, nina] }));
  const add = screen.getByRole('button', { name: 'Добавить Нина' });
  for (const detail of [1, 2]) {
    fireEvent.pointerDown(add, { pointerType: 'mouse' });
    fireEvent.click(add, { detail });
  }
  // Борис from openDialog and Нина; a second toggle would have left 1.
  expect(screen.getByText('Участники (2)')).toBeDefined();
});

test('a new group is protected, whatever the service makes of it', async () => {
  const service = new PlayedService(boris);
  const { list } = service;
  const createChat = async () => {
    // The service calls the new chat unprotected, against what the dialog notes in the list.
    service.chats.push(aChat({ id: 'new', type: 'group', title: 'Поход', cryptoMode: 'legacy_plain' }));
    return { chatId: 'new' };
  };
  // Loads Борис into the list before openDialog looks for his button.
  await list.refresh();
  const { openChat } = openDialog({ createChat }, list);
  fireEvent.click(screen.getByRole('button', { name: 'Создать группу' }));
  await vi.waitFor(() => expect(openChat).toHaveBeenCalledWith('new'));
  // Makes sure the service's answer has been read, since the dialog does not wait for its own
  // refresh.
  await list.refresh();
  expect(await list.cryptoMode('new')).not.toBe('legacy_plain');
});
