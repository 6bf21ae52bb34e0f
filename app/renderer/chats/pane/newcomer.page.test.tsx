/*
 * Renders a whole ConversationView for a protected group in which the user sees no messages
 * although the chat has a last message time. The view takes its services, chats and people from
 * nested contexts, which are filled with fakes. What is checked is the wording of the empty state:
 * it must speak of earlier messages that cannot be seen, not of a chat without messages.
 */
import type { User } from '@nadri/api-client';
import { render, screen } from '@testing-library/react';
import { expect, test } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { AccountMedia } from '../../messages/account-media';
import { PeopleContext } from '../../people/people-context';
import { fakePeople } from '../../people/testing/fake-people';
import { stubLayout } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { fakeConversation } from '../testing/fake-conversation';
import { ConversationView } from './conversation-view';

test('who joins a protected group late does not read that nobody has written yet', () => {
  stubLayout();
  const conversation = fakeConversation({ cryptoMode: 'e2ee_required', loaded: true });
  // Shares the conversation's id so that both describe one chat; lastMessageAt is the sign that
  // something has been written.
  const chat = aChat({ id: conversation.chatId, lastMessageAt: '2026-12-29T18:07:00.000Z' });
  const list = fakeChatList({ chats: [chat] });
  const user = { id: 'me', displayName: 'Женя' } as User;
  // An empty job list is all that is supplied here, and the cast hides from the type checker that
  // the rest is absent.
  const media = { uploads: { state: createStore(() => ({ jobs: [] })) } } as never;
  render(
    <AccountMedia services={media}>
      <SignedInContext value={{ user, services: { usersApi: {} }, platform: { capabilities: {} } } as never}>
        <PageActionsContext value={{} as PageActions}>
          <ChatsContext value={{ list, conversation: () => conversation } as unknown as Chats}>
            <PeopleContext value={fakePeople()}>
              <ConversationView
                chatId={conversation.chatId}
                partnerName={null}
                participants={[]}
                canModerate={false}
                isSearchOpen={false}
                onCloseSearch={() => {}}
              />
            </PeopleContext>
          </ChatsContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>,
  );
  // queryByText gives null for a missing text, whereas getByText below throws, which makes that
  // call an assertion by itself.
  expect(screen.queryByText(/Сообщений пока нет/)).toBeNull();
  screen.getByText(/раньше вам не видно/);
});
