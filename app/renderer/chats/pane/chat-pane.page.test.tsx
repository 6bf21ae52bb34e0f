/*
 * Mounts the whole chat pane over fakes and checks how it reacts when the user's role, the listed
 * chat or the relationship with the other person changes. openGroup renders the pane for the chat
 * `group` and returns the store of the chat list. Several tests then replace the group in that
 * store by a direct chat of the same id, so the pane stays mounted and only what it shows is
 * different. Relationships are changed through the cache of the fake that a test handed to
 * openGroup. Every store is written inside act, so the page is up to date at the next line.
 */
import type { ChatRole, User } from '@nadri/api-client';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { VoiceNoteRecorder } from '../../audio/recording/voice-note-recorder';
import { SignedInContext } from '../../core/account-context';
import { PageActionsContext } from '../../core/page-actions';
import { AccountMedia } from '../../messages/account-media';
import { aMessage } from '../../messages/testing/message-view';
import { PeopleContext } from '../../people/people-context';
import { RelationshipsContext } from '../../people/relationships-context';
import { fakePeople, fakeRelationships } from '../../people/testing/fake-people';
import { stubLayout } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { fakeComposer } from '../testing/fake-composer';
import { fakeConversation } from '../testing/fake-conversation';
import { ChatPane } from './chat-pane';

beforeEach(() => stubLayout());
// The page is unmounted first, so effects that clean up still meet the stubbed globals.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

type Answer = {
  chat: { id: string; participants: { userId: string; displayName: string; role: ChatRole }[] };
};

const focusTextField = vi.fn();

/** A plain group of the user and Boris, one of whose messages is selected. */
function openGroup(getChat: () => Promise<Answer>, relationships = fakeRelationships()) {
  // The sender is Boris and not `me`: whether the selected message can be deleted then depends on
  // the right to moderate, not on authorship.
  const messages = [aMessage({ id: 'm', senderId: 'boris' })];
  const conversation = fakeConversation({ messages, selectedMessageIds: ['m'] });
  const composer = fakeComposer({ chatId: 'group' });
  const chats = {
    list: fakeChatList({
      chats: [aChat({ id: 'group', type: 'group', title: 'Поход' })],
      chatCryptoModes: { group: 'legacy_plain' },
    }),
    // The id is ignored and the same object is given each time, so a changed list entry never
    // brings a new conversation with it.
    conversation: () => conversation,
    composer: () => composer,
  } as unknown as Chats;
  const services = { chatsApi: { getChat }, usersApi: {} };
  const media = { uploads: { state: createStore(() => ({ jobs: [] })) } } as never;
  const user = { id: 'me', displayName: 'Анна' } as User;
  render(
    <AccountMedia services={media}>
      <SignedInContext value={{ user, services, platform: { capabilities: {} } } as never}>
        <PageActionsContext value={{ focusTextField } as never}>
          <PeopleContext value={fakePeople()}>
            <RelationshipsContext value={relationships}>
              <ChatsContext value={chats}>
                <ChatPane target={{ chatId: 'group' }} />
              </ChatsContext>
            </RelationshipsContext>
          </PeopleContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>,
  );
  // setState on this store merges: a test that replaces `chats` leaves the crypto mode of `group`
  // as it was.
  return chats.list.state;
}

/**
 * The answer has one participant, so "1 участник" in the header is the sign that it has arrived.
 */
const groupWith = (role: ChatRole): Answer => ({
  chat: { id: 'group', participants: [{ userId: 'me', displayName: 'Анна', role }] },
});

test.each<[ChatRole, boolean]>([
  ['member', false],
  ['admin', true],
])('a %s of a plain group may delete what others wrote: %s', async (role, isAllowed) => {
  openGroup(async () => groupWith(role));
  // Until the participants are known the user's own role is undefined, so the button is looked at
  // only after the count is shown.
  await screen.findByText('1 участник');
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Удалить' }).disabled).toBe(!isAllowed);
});

test('a group whose people could not be loaded offers to try again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const getChat = vi.fn(async () => groupWith('member'));
  // Only the first call fails. The click on the retry button makes the second one, which falls
  // back to the answer given above.
  getChat.mockRejectedValueOnce(new Error('offline'));
  openGroup(getChat);
  (await screen.findByRole('button', { name: 'Участники не загружены. Повторить' })).click();
  await screen.findByText('1 участник');
});

test('a user who writes in a new chat keeps the focus when the list names the other person', () => {
  const list = openGroup(async () => groupWith('member'));
  // Without an entry the pane knows neither the type of the chat nor a partner, as right after the
  // first message to somebody.
  act(() => list.setState({ chats: [] }));
  const field = screen.getByLabelText('Новое сообщение');
  field.focus();
  act(() => list.setState({ chats: [aChat({ id: 'group', title: 'Борис', directUserId: 'boris' })] }));
  screen.getByRole('heading', { name: 'Борис' });
  // This compares the element itself: a text field that was mounted anew would be another node,
  // and the focus would have fallen to the body.
  expect(document.activeElement).toBe(field);
});

test('files are dropped on a direct chat only while the two may write to each other', () => {
  const relationships = fakeRelationships();
  const list = openGroup(async () => groupWith('member'), relationships);
  act(() => list.setState({ chats: [aChat({ id: 'group', title: 'Борис', directUserId: 'boris' })] }));
  // fireEvent returns false once a handler has called preventDefault, so the negated result is
  // true when the drop was taken. The event starts at the heading and bubbles up to the drop area.
  const isTaken = () => {
    const dataTransfer = { types: ['Files'], files: [new File(['a'], 'a.txt')], items: [] };
    return !fireEvent.drop(screen.getByRole('heading', { name: 'Борис' }), { dataTransfer });
  };
  expect(isTaken()).toBe(true);
  const relationship = { counterpartUserId: 'boris', canMessage: false, canSendRequest: true };
  act(() => relationships.cache.set({ ...relationship, latestRequest: null } as never));
  expect(isTaken()).toBe(false);
});

test('whoever writes while the other person closes the chat finds the way out next, and then the text field again', () => {
  const relationships = fakeRelationships();
  const list = openGroup(async () => groupWith('member'), relationships);
  act(() => list.setState({ chats: [aChat({ id: 'group', title: 'Борис', directUserId: 'boris' })] }));
  // The two flags are kept opposite: closing the chat with false also permits a request, which
  // brings up the button looked for below.
  const allow = (canMessage: boolean) =>
    act(() =>
      relationships.cache.set({
        counterpartUserId: 'boris',
        canMessage,
        canSendRequest: !canMessage,
        requests: [],
        contactStatus: null,
      }),
    );
  screen.getByLabelText('Новое сообщение').focus();
  allow(false);
  const wayOut = screen.getByRole('button', { name: 'Отправить запрос' });
  // Removing a focused field leaves the focus on the body, from where the keyboard would start
  // again at the top of the page.
  expect(document.activeElement).not.toBe(document.body);
  // contains is also true for the element itself, so the focus may be on the button or on
  // something around it.
  expect(document.activeElement?.contains(wayOut)).toBe(true);
  expect(focusTextField).not.toHaveBeenCalled();
  allow(true);
  // Exactly one call: the focus goes back when writing is possible again, and not already while
  // the chat is closed.
  expect(focusTextField).toHaveBeenCalledOnce();
});

test('a request for conversation waits until the voice note that is being recorded is sent or discarded', () => {
  // Sets the phase without touching a microphone. It has to be a `function`, since the state
  // belongs to the recorder it is called on.
  vi.spyOn(VoiceNoteRecorder.prototype, 'start').mockImplementation(async function (this: VoiceNoteRecorder) {
    this.state.setState({ phase: 'recording' });
  });
  const relationships = fakeRelationships();
  const list = openGroup(async () => groupWith('member'), relationships);
  act(() => list.setState({ chats: [aChat({ id: 'group', title: 'Борис', directUserId: 'boris' })] }));
  fireEvent.click(screen.getByRole('button', { name: 'Записать голосовое сообщение' }));
  const request = { id: 'r', direction: 'incoming', status: 'pending', createdAt: '2026-05-01T10:00:00Z' };
  const closed = { counterpartUserId: 'boris', canMessage: false, canSendRequest: false };
  // The chat closes in the middle of the recording. The cancel button in the next step is found
  // only if the composer has stayed on the page.
  act(() => relationships.cache.set({ ...closed, requests: [request] } as never));
  fireEvent.click(screen.getByRole('button', { name: 'Отменить запись' }));
  // getByRole throws when nothing matches, so this line is itself the check that the request has
  // taken the composer's place.
  screen.getByRole('region', { name: 'Запрос на переписку' });
  expect(screen.queryByRole('button', { name: 'Записать голосовое сообщение' })).toBeNull();
});
