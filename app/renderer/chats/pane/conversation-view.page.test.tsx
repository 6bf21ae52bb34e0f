/*
 * Checks the conversation view without its pane: search, forwarding, empty histories, uploads,
 * people's names and links. `open` renders it over a fake conversation with the given part of its
 * state, and returns that conversation, the chat list and the search mock. The tests then write to
 * those stores inside act and read the page. Whether something counts as visible is decided by the
 * variable inSight, which the stubbed IntersectionObserver compares with the text around a target,
 * so it has to be set before the target is observed.
 */
import type { Chat, ChatParticipant, User } from '@nadri/api-client';
import { MEETINGS_WEB_ORIGIN } from '@nadri/shared/configuration';
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { AttachmentUploadJob } from '../../attachments/uploads/attachment-upload-queue';
import type { Message } from '../../content/message';
import { SignedInContext } from '../../core/account-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { AccountMedia } from '../../messages/account-media';
import { aMessage } from '../../messages/testing/message-view';
import { PeopleContext } from '../../people/people-context';
import { fakePeople } from '../../people/testing/fake-people';
import { playHeights, stubLayout } from '../../testing/stub-layout';
import { type Chats, ChatsContext } from '../chats';
import type { ConversationState } from '../conversation/conversation';
import { PREPARING_TEXT } from '../conversation/shown-conversation';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { fakeConversation } from '../testing/fake-conversation';
import { ConversationView } from './conversation-view';

/** By what is written there. */
let inSight = '';

beforeEach(() => {
  // The variable belongs to the module, so a value set by one test would otherwise reach the next.
  inSight = '';
  stubLayout();
  vi.stubGlobal(
    'IntersectionObserver',
    class {
      constructor(private readonly report: (places: object[]) => void) {}
      observe(target: Element) {
        // The whole text of the parent has to match, so one name picks out exactly the entries
        // that show nothing else.
        const isIntersecting = target.parentElement?.textContent === inSight;
        // Reports after observe has returned, as a real observer does, and inside act because the
        // report may set state. It reports once for each observed target; later changes of inSight
        // aren't noticed.
        queueMicrotask(() => act(() => this.report([{ target, isIntersecting }])));
      }
      unobserve() {}
    },
  );
});
// Unmounting comes first, while components can still reach the stubbed observer.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

interface Surroundings {
  isSearchOpen?: boolean;
  jobs?: Partial<AttachmentUploadJob>[];
  /** Makes it a group. */
  participants?: Partial<ChatParticipant>[];
  /** As the list of chats has them. */
  listed?: Pick<Chat, 'lastMessageAt' | 'lastMessagePreview'>;
  /**
   * Has no default: a test in which a profile is asked for must supply it.
   */
  getPublicProfile?: (id: string) => Promise<object>;
  page?: Partial<PageActions>;
}

/**
 * Leaving out `participants` makes a direct chat with Boris, and an empty array already makes a
 * group, since only undefined counts as absent. The chat's entry and the view's partnerName follow
 * the same rule, so the two agree.
 */
function open(state: Partial<ConversationState>, surroundings: Surroundings = {}) {
  const { isSearchOpen = false, jobs = [], participants, getPublicProfile, page = {} } = surroundings;
  const { listed = { lastMessageAt: null } } = surroundings;
  const conversation = fakeConversation(state);
  const chat = aChat({ id: 'chat', ...listed, ...(!participants && { directUserId: 'boris' }) });
  // The second chat gives the forwarding dialog somewhere to send to.
  const list = fakeChatList({ chats: [chat, aChat({ id: 'other' })] });
  const chats = { list, conversation: () => conversation } as unknown as Chats;
  // Always finds nothing. What matters is whether it is called, because a call would carry the
  // words to the service.
  const searchMessages = vi.fn(async () => ({ results: [], hasMore: false }));
  const services = { messagesApi: { searchMessages }, usersApi: { getPublicProfile } };
  const user = { id: 'me', displayName: 'Анна' } as User;
  const media = { uploads: { state: createStore(() => ({ jobs })) } } as unknown as Parameters<
    typeof AccountMedia
  >[0]['services'];
  render(
    <AccountMedia services={media}>
      <SignedInContext value={{ user, services, platform: { capabilities: {} } } as never}>
        <PageActionsContext value={page as PageActions}>
          <ChatsContext value={chats}>
            <PeopleContext value={fakePeople()}>
              <ConversationView
                chatId="chat"
                partnerName={participants ? null : 'Борис'}
                participants={(participants ?? []) as ChatParticipant[]}
                canModerate
                isSearchOpen={isSearchOpen}
                onCloseSearch={() => {}}
              />
            </PeopleContext>
          </ChatsContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>,
  );
  return { conversation, list, searchMessages };
}

test('words searched for in a protected chat stay here, also before anybody knows that it is protected', async () => {
  const { list, searchMessages } = open({ cryptoMode: null }, { isSearchOpen: true });
  fireEvent.change(screen.getByRole('searchbox'), { target: { value: 'тайна' } });
  fireEvent.submit(screen.getByRole('searchbox').closest('form')!);
  // Waiting for the result means the search is over before the mock is checked; an earlier check
  // would pass without proving anything.
  await screen.findByText('Совпадений не найдено');
  // The mode was null, so the search had to ask the list for it before choosing where to look.
  expect(list.asked).toContainEqual(['cryptoMode', 'chat']);
  expect(searchMessages).not.toHaveBeenCalled();
});

test('a dialog whose messages were deleted meanwhile does not come back with the next selection', async () => {
  const messages = [aMessage({ id: 'a' }), aMessage({ id: 'b' })];
  const { conversation } = open({ messages, selectedMessageIds: ['a'] });
  fireEvent.click(screen.getByRole('button', { name: 'Переслать' }));
  await screen.findByRole('dialog');
  // The message goes while its id is still selected, so the selection has nothing left to show and
  // the dialog must close.
  act(() => conversation.state.setState({ messages: [messages[1]!] }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  // A dialog that was only hidden, with its open flag still set, would appear again at this point.
  act(() => conversation.state.setState({ selectedMessageIds: ['b'] }));
  expect(screen.queryByRole('dialog')).toBeNull();
});

test('the chats to forward to keep their places under the pointer while others write', async () => {
  const { list } = open({ messages: [aMessage({ id: 'a' })], selectedMessageIds: ['a'] });
  const chats = ['Сергей', 'Олег'].map((title) => aChat({ id: title, title }));
  act(() => list.state.setState({ chats }));
  fireEvent.click(screen.getByRole('button', { name: 'Переслать' }));
  const dialog = await screen.findByRole('dialog');
  // The reversed order stands for chats moving up as others write. The dialog must keep the order
  // it had when it opened, or a click could land on the wrong chat.
  act(() => list.state.setState({ chats: chats.toReversed() }));
  const names = [...dialog.querySelectorAll('[aria-live] b')].map(({ textContent }) => textContent);
  expect(names).toEqual(['Сергей', 'Олег']);
});

test('two people of one name can be told apart where one click forwards a message, and no picture is loaded out of sight', async () => {
  playHeights(() => 60);
  // Set before the menu opens, because the observer stub compares the text when an entry starts
  // being observed.
  inSight = 'Вера';
  const { list } = open({ messages: [aMessage({ id: 'a' })] });
  // The titles are equal and only the ids differ, so any difference between the pictures has to
  // come from the person's id.
  const chats = ['flat 31', 'flat 44'].map((id) => aChat({ id, title: 'Вера', directUserId: id }));
  act(() =>
    list.state.setState({ chats: [...chats, aChat({ id: 'far', title: 'Олег', directUserId: 'far' })] }),
  );
  fireEvent.contextMenu(await screen.findByText('Привет'));
  fireEvent.click(await screen.findByRole('menuitem', { name: 'Переслать' }));
  const entries = await screen.findAllByRole('menuitem', { name: 'Вера' });
  // Gives the markup of the drawn picture, or undefined where none has been drawn. It serves both
  // as a filter and as a comparison.
  const faceOf = (entry: Element) => entry.querySelector('svg')?.outerHTML;
  // The observer reports in a microtask, so the pictures appear a little later than the entries.
  await waitFor(() => expect(entries.filter(faceOf)).toHaveLength(2));
  expect(faceOf(entries[0]!)).not.toBe(faceOf(entries[1]!));
  // This entry's text differs from inSight, so it was reported as out of sight and has no picture.
  expect(faceOf(screen.getByRole('menuitem', { name: 'Олег' }))).toBeUndefined();
});

test.each([
  ['the dialog', false, null],
  ['the chat, once its user has left the dialog with it', true, 'Не удалось переслать сообщение'],
])('what could not be forwarded is told in %s', async (_, leaves, title) => {
  const { conversation } = open({ messages: [aMessage({ id: 'a' })], selectedMessageIds: ['a'] });
  // A placeholder until forward is called. The promise then stores its reject function here, which
  // lets the test choose to fail before or after the user has left.
  let fail = (_: Error) => {};
  conversation.forward = () => new Promise((_, reject) => (fail = reject));
  fireEvent.click(screen.getByRole('button', { name: 'Переслать' }));
  const dialog = await screen.findByRole('dialog');
  fireEvent.click(dialog.querySelector('[aria-live] button')!);
  // Unmounting everything stands for leaving the chat with the dialog still open.
  if (leaves) cleanup();
  // The async act also waits for the handlers of the rejection, so the error has been placed
  // before it is looked for.
  await act(async () => fail(new Error('offline')));
  // With the dialog still open the conversation's state gets no error, since the dialog tells it
  // itself. After leaving, the state is the only place left to tell it.
  expect(conversation.state.getState().actionError?.title ?? null).toBe(title);
  if (!leaves) expect(screen.getByText('Не удалось переслать сообщения')).toBeDefined();
});

test('a chat that waits for the keys of others waits calmly', () => {
  // The waiting text arrives in the field for errors, yet it must not be shown as an alert, which
  // would interrupt a screen reader.
  open({ cryptoMode: 'e2ee_enrolling', loaded: false, messagesError: PREPARING_TEXT });
  expect(screen.getByText('Подготавливаем защищённый чат')).toBeDefined();
  expect(screen.queryByRole('alert')).toBeNull();
});

test.each([
  ['who joins a group late', '2026-05-01T10:00:00Z', null, /^Написанное здесь раньше вам не видно/],
  ['who founds one', null, null, /^Сообщений пока нет/],
  ['who was only called', '2026-05-01T10:00:00Z', 'Пропущенный аудиозвонок', /^Сообщений пока нет/],
])('%s reads why a protected chat shows no messages', (_, lastMessageAt, lastMessagePreview, text) => {
  // The history is empty in all three cases, so the text depends on the list entry. A date without
  // a preview means that something was written which can't be read here; no date, or the preview
  // of a call, means that there is nothing to miss.
  open({ cryptoMode: 'e2ee_required' }, { participants: [], listed: { lastMessageAt, lastMessagePreview } });
  expect(screen.getByText(text)).toBeDefined();
});

test('an upload gives way to its message as soon as the list has it', () => {
  // The progress is already 100: a finished upload alone doesn't remove the bubble, only the
  // arrival of its message does.
  const upload = { id: 'job', chatId: 'chat', clientMessageId: 'c1', files: [], progress: 100 };
  const { conversation } = open({ messages: [aMessage({ id: 'a' })] }, { jobs: [upload] });
  const isUploading = () => screen.queryByRole('progressbar', { name: 'Общий прогресс загрузки' }) !== null;
  const receive = (message: Message) =>
    act(() => conversation.state.setState(({ messages }) => ({ messages: [...messages, message] })));
  // This message has no matching client id, so the upload stays.
  receive(aMessage({ id: 'b' }));
  expect(isUploading()).toBe(true);
  // Its client id `c1` is that of the job, so the bubble goes though the job is still in the
  // queue.
  receive(aMessage({ id: 'c', clientMessageId: 'c1' }));
  expect(isUploading()).toBe(false);
});

/** What a protected history knows of people. */
const nameless = { senderDisplayName: undefined };
/**
 * The list is 600 high and everything else 60, so ten rows fit and the few messages of a test are
 * all in view.
 */
const rowsInView = () => playHeights(({ tagName }) => (tagName === 'SECTION' ? 600 : 60));

test('the other reaction in a protected chat of two has its name without the service', async () => {
  rowsInView();
  // The reaction carries only a general word in place of a name, so the real one has to come from
  // elsewhere.
  const users = [{ id: 'boris', displayName: 'Пользователь', avatarUrl: null }];
  const reactions = [{ emoji: '👍', count: 1, me: false, users }];
  const messages = [aMessage({ id: 'a', senderId: 'boris', ...nameless, reactions })];
  // Every request for a profile fails. The name can then come only from the partner's name that
  // the view was given.
  const getPublicProfile = () => Promise.reject(new TypeError('Failed to fetch'));
  open({ cryptoMode: 'e2ee_required', messages }, { getPublicProfile });
  fireEvent.click(await screen.findByRole('button', { name: '👍: 1. Показать участников' }));
  expect((await screen.findByRole('dialog')).textContent).toContain('Борис');
});

test('whoever has left a protected group keeps their name, also where they are quoted', async () => {
  rowsInView();
  // The quote has the id of its author but no name, like the messages themselves.
  const replyQuote = { id: 'a', senderId: 'gleb', text: 'Кто идёт?', isDeleted: false };
  const messages = [
    aMessage({ id: 'a', senderId: 'gleb', ...nameless, text: 'Кто идёт?' }),
    aMessage({ id: 'b', senderId: 'anna', ...nameless, replyQuote }),
  ];
  open(
    { cryptoMode: 'e2ee_required', messages },
    {
      participants: [{ userId: 'anna', displayName: 'Анна Орлова' }],
      // Answers for whoever is asked about. Anna is among the participants, so Gleb is the one
      // whose name has to be fetched.
      getPublicProfile: async (id) => ({ id, displayName: 'Глеб', avatarUrl: null }),
    },
  );
  // Two places: as the sender of the first message and above the quote in the second.
  expect(await screen.findAllByText('Глеб')).toHaveLength(2);
});

test('a link to a meeting leads into the meeting here, where its organizer can lead it', async () => {
  rowsInView();
  // The id is 32 characters long and is the last part of the path after /m/.
  const url = `${MEETINGS_WEB_ORIGIN}/m/${'a'.repeat(32)}`;
  const openMeeting = vi.fn();
  const message = aMessage({ id: 'a', text: url, contentFormat: 'markdown', linkPreviewDisabled: true });
  open({ messages: [message] }, { page: { openMeeting } });
  fireEvent.click(await screen.findByRole('link', { name: url }));
  // The page action receives the id alone, taken out of the link, and not the whole address.
  expect(openMeeting).toHaveBeenCalledWith('a'.repeat(32));
});
