/*
 * Renders the new chat dialog in group mode with two recent contacts and replays a double click on
 * one of them. The stray click listener is installed before the dialog is rendered, and the number
 * of participants tells whether the second click got through.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { listenDuringTest } from '../../testing/listen-during-test';
import { stubLayout } from '../../testing/stub-layout';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { type Chats, ChatsContext } from '../chats';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { NewChatDialog } from './new-chat-dialog';

afterEach(cleanup);

test('a double click adds somebody to the new group', () => {
  stubLayout();
  listenDuringTest(refuseStrayClicks);
  const chats = ['Борис', 'Нина'].map((title) =>
    aChat({ id: title, type: 'direct', title, directUserId: title, lastMessageAt: '2026-05-01T10:00:00Z' }),
  );
  const signedIn = {
    user: { id: 'me' },
    services: { chatsApi: {}, usersApi: {} },
    platform: { capabilities: {} },
  };
  render(
    <SignedInContext value={signedIn as never}>
      <PageActionsContext value={{ openChat: vi.fn() } as never}>
        <ChatsContext value={{ list: fakeChatList({ chats }) } as unknown as Chats}>
          <NewChatDialog dialog={{ mode: 'group' }} onClose={() => {}} />
        </ChatsContext>
      </PageActionsContext>
    </SignedInContext>,
  );
  // Looked up once, before the clicks: after the first one the same button is labelled "Убрать
  // Нина".
  const nina = screen.getByRole('button', { name: 'Добавить Нина' });
  for (const detail of [1, 2]) {
    fireEvent.pointerDown(nina, { pointerType: 'mouse' });
    fireEvent.click(nina, { detail });
  }
  // A second click that reached the toggle would take Нина out again, and with nobody chosen this
  // legend is not rendered at all.
  expect(screen.getByText('Участники (1)')).toBeDefined();
});
