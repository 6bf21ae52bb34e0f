/*
 * Renders a complete conversation view over fakes and opens the list of people behind a reaction.
 * The reaction itself carries a placeholder name and profile requests fail, while the real name is
 * present in the chat's title and in the name passed to the view. The providers wrap the view
 * because it and its rows read their services, chats and people from context.
 */
import type { User } from '@nadri/api-client';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { SignedInContext } from '../../core/account-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { AccountMedia } from '../../messages/account-media';
import { aMessage } from '../../messages/testing/message-view';
import { PeopleContext } from '../../people/people-context';
import { fakePeople } from '../../people/testing/fake-people';
import { playHeights, stubLayout } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { fakeConversation } from '../testing/fake-conversation';
import { ConversationView } from './conversation-view';

// The callback gives a section a height of 600 and any other element 60, so the view computes with
// fixed heights that are not zero.
beforeEach(() => {
  stubLayout();
  playHeights(({ tagName }) => (tagName === 'SECTION' ? 600 : 60));
});
// Unmounting comes first, so that components are torn down while the stubbed globals still exist.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test("without the service, a reaction in a protected chat of two still has the other person's name", async () => {
  // What a protected history knows of the author of a reaction.
  const users = [{ id: 'boris', displayName: 'Пользователь', avatarUrl: null }];
  // The count agrees with the single user, and the button looked for below has this 1 in its
  // accessible name.
  const reactions = [{ emoji: '👍', count: 1, me: false, users }];
  const conversation = fakeConversation({
    cryptoMode: 'e2ee_required',
    messages: [aMessage({ id: 'a', reactions })],
  });
  // `directUserId` equals the id of the reaction's author, which ties the placeholder to this
  // chat's title.
  const list = fakeChatList({ chats: [aChat({ id: 'chat', title: 'Борис Громов', directUserId: 'boris' })] });
  // Rejects with the type of error that `fetch` gives for a network failure, not with an answer
  // from the service.
  const getPublicProfile = vi.fn(async () => Promise.reject(new TypeError('Failed to fetch')));
  const services = { usersApi: { getPublicProfile } };
  const media = { uploads: { state: createStore(() => ({ jobs: [] })) } } as never;
  render(
    <AccountMedia services={media}>
      <SignedInContext
        value={
          {
            user: { id: 'me', displayName: 'Анна' } as User,
            services,
            platform: { capabilities: {} },
          } as never
        }
      >
        <PageActionsContext value={{} as PageActions}>
          <ChatsContext value={{ list, conversation: () => conversation } as unknown as Chats}>
            <PeopleContext value={fakePeople()}>
              <ConversationView
                chatId="chat"
                partnerName="Борис Громов"
                participants={[]}
                canModerate
                isSearchOpen={false}
                onCloseSearch={() => {}}
              />
            </PeopleContext>
          </ChatsContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>,
  );
  fireEvent.click(await screen.findByRole('button', { name: '👍: 1. Показать участников' }));
  expect((await screen.findByRole('dialog')).textContent).toContain('Борис Громов');
});
