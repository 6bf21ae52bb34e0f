import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { PeopleContext } from '../../people/people-context';
import { fakePeople } from '../../people/testing/fake-people';
import { stubLayout } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import { fakeChatList } from '../testing/fake-chat-list';
import { GroupInfoDialog } from './group-info-dialog';

beforeEach(() => stubLayout());
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

test('leaving a group says what it waits for and closes its dialog, but not that of a group opened meanwhile', async () => {
  let finishLeaving = () => {};
  const chatsApi = {
    getChat: async (id: string) => ({
      chat: { id, title: `Группа ${id}`, currentUserRole: 'member', participants: [] },
    }),
  };
  const leaveGroup: Chats['leaveGroup'] = (_, onWaiting) =>
    new Promise<void>((resolve) => {
      onWaiting?.('Сначала отправляется прощание.');
      finishLeaving = resolve;
    });
  const people = fakePeople();
  const onClose = vi.fn();
  const dialogOf = (chatId: string) => (
    <SignedInContext value={{ services: { chatsApi } } as never}>
      <ChatsContext value={{ list: fakeChatList(), leaveGroup } as unknown as Chats}>
        <PeopleContext value={people}>
          <GroupInfoDialog dialog={{ chatId }} onClose={onClose} />
        </PeopleContext>
      </ChatsContext>
    </SignedInContext>
  );
  const { rerender } = render(dialogOf('one'));
  await screen.findByRole('heading', { name: 'Группа one' });
  fireEvent.click(screen.getByRole('button', { name: 'Выйти из группы' }));
  expect(screen.getByRole('status').textContent).toBe('Сначала отправляется прощание.');
  rerender(dialogOf('other'));
  await screen.findByRole('heading', { name: 'Группа other' });
  await act(async () => finishLeaving());
  expect(onClose).not.toHaveBeenCalled();

  fireEvent.click(screen.getByRole('button', { name: 'Выйти из группы' }));
  await act(async () => finishLeaving());
  expect(onClose).toHaveBeenCalledOnce();
});
