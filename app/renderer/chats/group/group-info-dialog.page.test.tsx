/*
 * Renders the group information dialog against an in-memory `chatsApi` and drives it by the roles
 * and names a user would meet. The contexts are partial fakes forced in with casts, so each test
 * supplies just the calls its path reaches. The tests cover leaving while the dialog moves on to
 * another group, handing over ownership, and a participant list that grows while it is shown.
 */
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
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

test('leaving a group says what it waits for and closes its own dialog alone; without one, its chat tells of a failure', async () => {
  // Settles the latest `leaveGroup` promise: `end()` resolves it, `end(new Error(…))` rejects it.
  // Each new click on leaving puts its own function here.
  let end = (_failure?: Error) => {};
  const chatsApi = {
    getChat: async (id: string) => ({
      chat: { id, title: `Группа ${id}`, currentUserRole: 'member', participants: [] },
    }),
  };
  const leaveGroup: Chats['leaveGroup'] = (_, onWaiting) =>
    new Promise<void>((resolve, reject) => {
      // Called inside the promise's executor, thus synchronously, so the test can look for the
      // status straight after the click.
      onWaiting?.('Сначала отправляется прощание.');
      end = (failure) => (failure ? reject(failure) : resolve());
    });
  const failures: string[] = [];
  // Puts the chat's id before each failure, which lets the assertion tell whose conversation was
  // told.
  const conversation = (chatId: string) => ({
    showActionError: (title: string, reason: Error) =>
      failures.push(`${chatId}: ${title}. ${reason.message}`),
  });
  const people = fakePeople();
  const onClose = vi.fn();
  const dialogOf = (chatId: string) => (
    <SignedInContext value={{ services: { chatsApi } } as never}>
      <ChatsContext value={{ list: fakeChatList(), leaveGroup, conversation } as unknown as Chats}>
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
  // The content is keyed by chat id, so this unmounts the view of 'one' while its leaving is still
  // pending.
  rerender(dialogOf('other'));
  await screen.findByRole('heading', { name: 'Группа other' });
  await act(async () => end());
  // Closing now would take away the information about 'other', which the user is looking at.
  expect(onClose).not.toHaveBeenCalled();

  const leave = () => fireEvent.click(screen.getByRole('button', { name: 'Выйти из группы' }));
  leave();
  rerender(dialogOf('one'));
  await screen.findByRole('heading', { name: 'Группа one' });
  // The leaving of 'other' fails after its view has gone, so no notice in a dialog could show it;
  // the reason has to reach the conversation of 'other', not that of 'one'.
  await act(async () => end(new Error('Прощание ещё не отправлено.')));
  expect(failures).toEqual(['other: Не удалось выйти из группы. Прощание ещё не отправлено.']);

  // This time the view stays until the end, the one case of the three in which the dialog closes.
  leave();
  await act(async () => end());
  expect(onClose).toHaveBeenCalledOnce();
});

test('an owner who has handed the group over is no longer told to do so', async () => {
  // Read anew by each `getChat`, so a reload after the handover brings 'admin'.
  let currentUserRole = 'owner';
  const heir = { userId: 'igor', displayName: 'Игорь', role: 'member' };
  const chatsApi = {
    getChat: async (id: string) => ({
      chat: { id, title: 'Поездки', currentUserRole, participants: [heir] },
    }),
    transferGroupOwnership: async () => {
      currentUserRole = 'admin';
    },
  };
  render(
    <SignedInContext value={{ services: { chatsApi } } as never}>
      <ChatsContext value={{ list: fakeChatList() } as unknown as Chats}>
        <PeopleContext value={fakePeople()}>
          <GroupInfoDialog dialog={{ chatId: 'one' }} onClose={() => {}} />
        </PeopleContext>
      </ChatsContext>
    </SignedInContext>,
  );
  // The context above has no `leaveGroup`: an owner's click ends at the hint before it would be
  // needed.
  fireEvent.click(await screen.findByRole('button', { name: 'Выйти из группы' }));
  screen.getByText('Сначала передайте владение другому участнику.');
  fireEvent.click(screen.getByRole('button', { name: 'Действия с участником Игорь' }));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Передать владение' }));
  // The menu item and the confirming button bear the same words and differ by role alone.
  fireEvent.click(await screen.findByRole('button', { name: 'Передать владение' }));
  await waitFor(() => expect(screen.queryByText('Сначала передайте владение другому участнику.')).toBeNull());
});

test('tells namesakes apart, and asks who is online for each newcomer', async () => {
  const sergey = (username: string) => ({
    userId: username,
    username,
    displayName: 'Сергей Волков',
    role: 'member',
  });
  // `getChat` copies this array, so a later push is seen only after another load.
  const participants = [sergey('volkov')];
  const chatsApi = {
    getChat: async (id: string) => ({
      chat: { id, title: 'Дом', currentUserRole: 'owner', participants: [...participants] },
    }),
  };
  const list = fakeChatList();
  const people = { ...fakePeople(), refresh: vi.fn(async () => {}) };
  render(
    <SignedInContext value={{ services: { chatsApi } } as never}>
      <ChatsContext value={{ list } as unknown as Chats}>
        <PeopleContext value={people}>
          <GroupInfoDialog dialog={{ chatId: 'one' }} onClose={() => {}} />
        </PeopleContext>
      </ChatsContext>
    </SignedInContext>,
  );
  await screen.findByText('Сергей Волков');
  expect(screen.queryByText('@volkov')).toBeNull();
  await waitFor(() => expect(people.refresh).toHaveBeenCalledTimes(1));
  participants.push(sergey('sergey14'));
  // A changed counter for 'one' in the list's store is what makes the open dialog load its group
  // again.
  act(() => list.state.setState({ changes: { one: 1 } }));
  await screen.findByText('@volkov');
  screen.getByText('@sergey14');
  // The member ids went from `volkov` to `volkov,sergey14`, hence exactly one more request.
  await waitFor(() => expect(people.refresh).toHaveBeenCalledTimes(2));
});
