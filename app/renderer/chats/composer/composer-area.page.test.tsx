/*
 * Drives the composer as a user would, with keys, clicks, drops and focus, and checks what it asks
 * of the chat. openGroup renders a whole ChatPane, or only ComposerArea for a channel, around a
 * fake composer and conversation whose stores the tests change directly. A call such as submit is
 * noted in composer.asked and leaves the state as it was, so a test plays the result itself with
 * setState. Those changes go through act, so that the page is drawn before the next expect.
 */
import type { Chat, ChatParticipant, User } from '@nadri/api-client';
import {
  enrollmentParticipantWaiting,
  newCodeWaiting,
  recipientAdmissionWaiting,
} from '@nadri/shared/e2ee/enrollment-error';
import { act, cleanup, createEvent, fireEvent, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { recentEmojisKey } from '../../content/emoji/recent-emojis';
import type { MentionContext } from '../../content/mention-typing';
import type { PinnedMessage } from '../../content/plain-messages';
import { SignedInContext } from '../../core/account-context';
import type { AccountServices } from '../../core/account-services';
import { OfflineContext, type OfflineMode } from '../../core/offline-context';
import { type PageActions, PageActionsContext } from '../../core/page-actions';
import { AccountMedia } from '../../messages/account-media';
import { aMessage } from '../../messages/testing/message-view';
import { PeopleContext } from '../../people/people-context';
import { RelationshipsContext } from '../../people/relationships-context';
import { fakePeople, fakeRelationships } from '../../people/testing/fake-people';
import { listenDuringTest } from '../../testing/listen-during-test';
import { stubLayout } from '../../testing/stub-layout';
import { refuseStrayClicks } from '../../ui/stray-clicks';
import { type Chats, ChatsContext } from '../chats';
import { ChatPane } from '../pane/chat-pane';
import { aChat, fakeChatList } from '../testing/fake-chat-list';
import { fakeComposer } from '../testing/fake-composer';
import { fakeConversation } from '../testing/fake-conversation';
import type { ComposerState } from './composer';
import { ComposerArea } from './composer-area';

const person = (userId: string, displayName: string): ChatParticipant =>
  ({ userId, username: userId, displayName, avatarUrl: null, role: 'member' }) as ChatParticipant;
const GROUP = [person('anna', 'Анна'), person('boris', 'Борис'), person('bella', 'Белла')];

beforeEach(() => {
  stubLayout();
  // What the browser does to the text field; undo is tried in the running application.
  document.execCommand = () => false;
});
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

interface Surroundings {
  chat?: Chat;
  pins?: PinnedMessage[];
  isPlain?: boolean;
  state?: Partial<ComposerState>;
  /** A channel instead of the group. */
  community?: MentionContext;
  /** When its members are known. */
  members?: Promise<void>;
  offline?: OfflineMode;
  /** Why the chat is not protected yet. */
  waitingText?: string;
  /** The names of files that a page which has ended has left. */
  leftFiles?: string[];
}

/** A group with Boris and Bella, seen by Anna. */
async function openGroup({
  chat,
  pins = [],
  isPlain = true,
  state,
  community,
  members,
  offline = null,
  waitingText,
  leftFiles,
}: Surroundings = {}) {
  // waitingText wins over isPlain: a chat that still waits is enrolling, whatever the test says
  // about its protection.
  const cryptoMode = waitingText ? 'e2ee_enrolling' : isPlain ? 'legacy_plain' : 'e2ee_required';
  const composer = fakeComposer({ chatId: 'group' }, state);
  const conversation = fakeConversation({
    cryptoMode,
    pinnedMessages: pins,
    messagesError: waitingText ?? null,
    pendingSendActive: !!leftFiles,
  });
  const left = { chatId: 'group', state: 'left', names: leftFiles };
  const chats = {
    list: fakeChatList({
      chats: [chat ?? aChat({ id: 'group', type: 'group', title: 'Поход' })],
      chatCryptoModes: { group: cryptoMode },
    }),
    // Each call gives the same object, so what a test changes in it is what the page draws.
    composer: () => composer,
    conversation: () => conversation,
    unconfirmed: { state: createStore(() => ({ records: leftFiles ? [left] : [] })) },
  } as unknown as Chats;
  const services = {
    chatsApi: {
      async getChat() {
        // Without members this passes at once; with them the answer, and so the people who can be
        // mentioned, waits until the test resolves the promise.
        await members;
        return { chat: { id: 'group', participants: GROUP } };
      },
    },
    usersApi: {},
  } as unknown as AccountServices;
  const media = {
    uploads: { state: createStore(() => ({ jobs: [] })) },
  } as unknown as Parameters<typeof AccountMedia>[0]['services'];
  const user = { id: 'anna', displayName: 'Анна' } as User;
  const platform = { capabilities: { kind: 'web' } };
  // A channel gets the bare ComposerArea, without the pane and the offline and relationship
  // contexts around it.
  render(
    <AccountMedia services={media}>
      <SignedInContext value={{ user, services, platform } as never}>
        <PageActionsContext value={{} as PageActions}>
          <PeopleContext value={fakePeople()}>
            <ChatsContext value={chats}>
              {community ? (
                <ComposerArea target={{ chatId: 'group' }} participants={GROUP} community={community} />
              ) : (
                <OfflineContext value={offline}>
                  <RelationshipsContext value={fakeRelationships()}>
                    <ChatPane target={{ chatId: 'group' }} />
                  </RelationshipsContext>
                </OfflineContext>
              )}
            </ChatsContext>
          </PeopleContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>,
  );
  // The count in the header shows that getChat has answered. A channel is drawn without that
  // header, and with members the answer is held back, so waiting here would time out.
  if (!community && !members) await screen.findByText('3 участника');
  // The label differs between a new message and an edit; either is accepted, as a test may open
  // with editingMessageId set.
  const field = screen.getByLabelText<HTMLTextAreaElement>(/^(?:Новое|Редактирование) сообщени[ея]/);
  // keyboard.keyboard types into whatever has the focus, so the tests may press keys without
  // choosing the field first.
  field.focus();
  return { composer, conversation, field, keyboard: userEvent.setup() };
}

/**
 * One entry for each option on offer; an empty array means that no list is open.
 */
const shown = () => screen.queryAllByRole('option').map((option) => option.getAttribute('aria-selected'));

/** Counts how often a field is looked at, which every drawing does. */
function counted<Item extends object>(item: Item, name: keyof Item) {
  // Taken before the getter replaces the property, or the getter would call itself without end.
  const value = item[name];
  const counter = { item, reads: 0 };
  // The item must be passed on as this same object: a copy made by spreading would hold a plain
  // value and count nothing more.
  Object.defineProperty(item, name, {
    get() {
      counter.reads += 1;
      return value;
    },
  });
  return counter;
}

test('a keystroke redraws neither the header nor the conversation', async () => {
  const chat = counted(aChat({ id: 'group', type: 'group', title: 'Поход' }), 'title');
  const pinned = { messageId: 'm', senderId: 'boris', text: 'Идём?', attachments: [], replyQuote: null };
  const pin = counted(pinned as unknown as PinnedMessage, 'text');
  const { field, keyboard, composer } = await openGroup({ chat: chat.item, pins: [pin.item] });
  const before = [chat.reads, pin.reads];
  // Both counters must have moved while the page was first drawn; at zero, the last comparison
  // would pass without proving anything.
  expect(Math.min(...before)).toBeGreaterThan(0);
  await keyboard.type(field, 'привет');
  expect(composer.state.getState().text).toBe('привет');
  expect([chat.reads, pin.reads]).toEqual(before);
});

test('the list of mentions takes the keys while it is open, and Escape closes one thing at a time', async () => {
  const { field, keyboard, composer } = await openGroup({ state: { editingMessageId: 'm' } });
  await keyboard.type(field, 'эй @б');
  expect(field.getAttribute('aria-expanded')).toBe('true');
  // Both Борис and Белла match. ArrowUp from the first option goes round to the last, index 1,
  // which is Белла.
  await keyboard.keyboard('{ArrowUp}');
  expect(field.getAttribute('aria-activedescendant')).toBe('mention-listbox-1');
  await keyboard.keyboard('{Enter}');
  const { text, mentions } = composer.state.getState();
  expect([text, mentions]).toEqual([
    'эй @bella ',
    [{ type: 'user', userId: 'bella', username: 'bella', start: 3, length: 6 }],
  ]);

  await keyboard.type(field, '@');
  await keyboard.keyboard('{Escape}');
  // The first Escape closes only the list; the edit is still open and needs a second one.
  expect([shown().length, composer.state.getState().editingMessageId]).toEqual([0, 'm']);
  await keyboard.keyboard('{Escape}');
  expect(composer.state.getState().editingMessageId).toBeNull();
});

test('a mention returns with its text when the user undoes the deletion, and only then', async () => {
  const { field, keyboard, composer } = await openGroup();
  await keyboard.type(field, 'эй @бе{Enter}');
  const { text, mentions } = composer.state.getState();
  expect(mentions).toHaveLength(1);
  const change = (value: string, inputType: string) =>
    fireEvent(field, createEvent.input(field, { target: { value }, inputType }));
  for (const inputType of ['insertText', 'historyUndo']) {
    for (let left = text.length - 1; left > 3; left -= 1) {
      change(text.slice(0, left), 'deleteContentBackward');
    }
    expect(composer.state.getState().mentions).toEqual([]);
    change(text, inputType);
    expect(composer.state.getState().mentions).toEqual(inputType === 'historyUndo' ? mentions : []);
  }
});

test('a reply loses the message that is deleted in a protected chat, and its text with it', async () => {
  const message = aMessage({ id: 'm', text: 'пароль 1234' });
  const quote = { id: 'm', senderId: 'boris', text: message.text, isDeleted: false };
  const { composer, conversation } = await openGroup({
    isPlain: false,
    state: { text: 'спасибо', reply: { messageId: 'm', quote } },
  });
  // The message has to be there undeleted first, so that its deletion is what removes the reply.
  act(() => conversation.state.setState({ messages: [message] }));
  expect(screen.getByRole('button', { name: 'Отменить ответ' })).toBeDefined();
  act(() => conversation.state.setState({ messages: [{ ...message, text: null, isDeleted: true }] }));
  // The user's own draft stays; only the reply goes, and with it the quoted password.
  expect(composer.state.getState()).toMatchObject({ text: 'спасибо', reply: null });
});

test('a mention begun before the members are known offers them as soon as they are', async () => {
  let know = () => {};
  // The executor runs at once, so know already resolves this promise when openGroup returns.
  const { field, keyboard } = await openGroup({ members: new Promise((resolve) => (know = resolve)) });
  await keyboard.keyboard('@b');
  // As long as there is nobody to offer, the field has no aria-expanded at all, rather than one
  // that says false.
  expect(field.hasAttribute('aria-expanded')).toBe(false);
  know();
  await waitFor(() => expect(field.getAttribute('aria-expanded')).toBe('true'));
});

test('the list of mentions goes with the text for which it opened', async () => {
  const { field, keyboard, composer } = await openGroup();
  await keyboard.type(field, 'эй @б');
  expect(field.getAttribute('aria-expanded')).toBe('true');
  // Emptied through the composer and not by a key: the list has to follow the text, whatever
  // changed it.
  act(() => composer.change({ text: '' }));
  expect(field.getAttribute('aria-expanded')).toBe('false');
});

test.each(['group', 'channel'])(
  'nobody is offered in a protected %s, where mentions can not be sent',
  async (chat) => {
    const members = [{ userId: 'boris', username: 'boris', displayName: 'Борис', roles: [] }];
    // Both permissions to mention are given, so only the protection can be the reason why nobody
    // is offered.
    const channel = { channels: [], roles: [], members, canMentionMass: true, canMentionRoles: true };
    const community = chat === 'channel' ? (channel as unknown as MentionContext) : undefined;
    const { field, keyboard } = await openGroup({ isPlain: false, community });
    await keyboard.type(field, '@');
    expect([shown().length, field.hasAttribute('role')]).toEqual([0, false]);
  },
);

test('Enter sends what is written, but not while it belongs to the text', async () => {
  const { field, keyboard, composer } = await openGroup();
  await keyboard.keyboard('{Enter}');
  expect(composer.asked).toEqual([]);

  await keyboard.type(field, '- хлеб');
  // Shift with Enter breaks the line, and the list goes on with a new marker.
  await keyboard.keyboard('{Shift>}{Enter}{/Shift}');
  expect(field.value).toBe('- хлеб\n- ');
  fireEvent.compositionStart(field);
  fireEvent.keyDown(field, { key: 'Enter' });
  // An event's timeStamp can't be passed to its constructor, so it is defined on the object as a
  // property of its own.
  const fireAt = (timeStamp: number, event: Event) =>
    fireEvent(field, Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
  // Some browsers report the Enter that accepts a composed word only after compositionend. Here it
  // follows 49 ms later and still must not send.
  fireAt(1, createEvent.compositionEnd(field));
  fireAt(50, createEvent.keyDown(field, { key: 'Enter' }));
  // The code fence is still open, so Enter belongs to the code.
  act(() => composer.change({ text: '```\nconst a' }));
  await keyboard.keyboard('{Enter}');
  expect(composer.asked).toEqual([]);

  act(() => composer.change({ text: 'готово' }));
  await keyboard.keyboard('{Enter}');
  expect([composer.asked, field.value]).toEqual([[['submit']], 'готово']);
  act(() => composer.state.setState({ sending: true }));
  // The text is still in the field, so only the sending flag keeps this Enter from asking a second
  // time.
  await keyboard.keyboard('{Enter}');
  expect(composer.asked).toHaveLength(1);
});

test('takes nothing into the caption of files that are already being sent, and Enter sends them again if that fails', async () => {
  const files = [new File(['x'], 'доска.txt')];
  const { composer } = await openGroup({ state: { composerFiles: files, attachmentCaption: 'доска' } });
  const caption = await screen.findByLabelText<HTMLTextAreaElement>('Подпись');
  act(() => composer.state.setState({ sending: true }));
  await userEvent.type(caption, ' стол');
  expect(caption.value).toBe('доска');
  act(() => composer.state.setState({ sending: false }));
  await userEvent.keyboard('{Enter}');
  expect(composer.asked.map(([name]) => name)).toContain('sendAttachments');
});

test('whoever has sent files that a button has chosen writes on in the text field', async () => {
  const { field, composer } = await openGroup();
  // The button has the focus when the dialog opens, so a dialog that gives the focus back to where
  // it was would return it here. The last line wants the text field instead.
  screen.getByRole('button', { name: 'Прикрепить файлы' }).focus();
  act(() => composer.state.setState({ composerFiles: [new File(['x'], 'доска.txt')] }));
  const caption = await screen.findByLabelText('Подпись');
  await waitFor(() => expect(document.activeElement).toBe(caption));
  act(() => composer.state.setState({ composerFiles: [] }));
  await waitFor(() => expect(document.activeElement).toBe(field));
});

test('the dialog of files takes the focus from nobody who has gone on elsewhere while it fades out', async () => {
  const { composer } = await openGroup();
  act(() => composer.state.setState({ composerFiles: [new File(['x'], 'доска.txt')] }));
  const caption = await screen.findByLabelText('Подпись');
  await waitFor(() => expect(document.activeElement).toBe(caption));
  const elsewhere = document.body.appendChild(document.createElement('input'));
  // Registered up front so that the field goes even if an expect fails; left behind, it would
  // stand in the next test's document.
  onTestFinished(() => elsewhere.remove());
  elsewhere.focus();
  act(() => composer.state.setState({ composerFiles: [] }));
  // The caption outlives composerFiles while the dialog fades out. The focus is judged only once
  // it is gone, and after one more turn for whatever still runs at the end.
  await waitFor(() => expect(screen.queryByLabelText('Подпись')).toBeNull());
  await act(async () => {});
  expect(document.activeElement).toBe(elsewhere);
});

test('a double click or a held key that saves an edit does not also send the draft which follows it', async () => {
  listenDuringTest(refuseStrayClicks);
  const { field, composer } = await openGroup();
  const edit = () => act(() => composer.state.setState({ text: 'правка', editingMessageId: 'm' }));
  // Plays what a successful save does: the edit ends and the earlier draft is back in the field,
  // ready to be sent by mistake.
  const saved = () => act(() => composer.state.setState({ text: 'полмысли', editingMessageId: null }));
  // detail is the browser's count of clicks in a row: 1 for the first, 2 for the second of a
  // double click. By then the save button has given way to the one that sends.
  const click = (name: string, detail: number) => {
    const button = screen.getByRole('button', { name });
    fireEvent.pointerDown(button, { pointerType: 'mouse' });
    fireEvent.click(button, { detail });
  };
  edit();
  click('Сохранить изменения', 1);
  saved();
  click('Отправить сообщение', 2);
  expect(composer.asked).toEqual([['submit']]);

  edit();
  fireEvent.keyDown(field, { key: 'Enter' });
  saved();
  // repeat marks a key that is held down. Only its first press may act, which makes two submits in
  // all, one by mouse and one by key.
  fireEvent.keyDown(field, { key: 'Enter', repeat: true });
  expect(composer.asked).toHaveLength(2);
});

test.each([49, 50])('whoever calls all %i members of a channel is asked from 50 on', async (count) => {
  const members = Array.from({ length: count }, (_, id) => ({ userId: `${id}`, displayName: '', roles: [] }));
  const community = { channels: [], roles: [], members, canMentionMass: true, canMentionRoles: false };
  const { composer, keyboard } = await openGroup({
    community: community as unknown as MentionContext,
    state: { text: '@here сбор', mentions: [{ type: 'here', start: 0, length: 5 }] },
  });
  await keyboard.keyboard('{Enter}');
  // 49 stays below the limit and goes out at once; 50 reaches it, so nothing is submitted until
  // the user confirms.
  if (count === 50) {
    expect(composer.asked).toEqual([]);
    expect(screen.getByText('Уведомление получат до 50 участников. Отправить?')).toBeDefined();
    await keyboard.click(screen.getByRole('button', { name: 'Отправить' }));
  }
  expect(composer.asked).toEqual([['submit']]);
  const composerFiles = [new File(['a'], 'a.txt')];
  act(() => composer.state.setState({ composerFiles, attachmentCaption: '@here сбор' }));
  await keyboard.click(await screen.findByRole('button', { name: 'Отправить' }));
  // Confirming the text does not cover the files: with 50 members their caption is asked about
  // anew and the count stays at 1, while with 49 it rises to 2.
  expect(composer.asked.length).toBe(count === 50 ? 1 : 2);
});

test('a voice note that has not gone out waits for the user, and can not be cancelled while it is sent', async () => {
  URL.createObjectURL = () => 'blob:1';
  URL.revokeObjectURL = () => {};
  const note = { file: new File(['a'], 'voice.weba'), duration: 2, waveform: [] };
  // While error is null the note is still going out, hence the disabled cancel button. Once error
  // has a text, the note waits and both buttons work.
  const unsent = { id: 'v', note, error: null };
  const { composer } = await openGroup({ state: { voiceNotes: [unsent] } });
  const cancel = screen.getByRole('button', { name: 'Отменить запись' });
  expect(cancel).toHaveProperty('disabled', true);
  act(() => composer.state.setState({ voiceNotes: [{ ...unsent, error: 'Нет связи' }] }));
  // textContent joins the title and the reason without a blank between them.
  expect(screen.getByRole('alert').textContent).toBe('Не удалось отправитьНет связи');
  fireEvent.click(screen.getByRole('button', { name: 'Отправить голосовое сообщение' }));
  fireEvent.click(cancel);
  expect(composer.asked).toEqual([
    ['retryVoiceNote', 'v'],
    ['discardVoiceNote', 'v'],
  ]);
});

// composerError brings no title, so only the reason itself is looked for; it is closed by
// clearErrors, as sendFailure is.
test.each([
  ['attachmentError', 'Не удалось добавить файл', 'clearAttachmentError'],
  ['sendFailure', 'Сообщение не отправлено', 'clearErrors'],
  ['composerError', '', 'clearErrors'],
])('the error in %s says what has failed until the user closes it', async (name, title, method) => {
  const { composer } = await openGroup({ state: { [name]: 'Нет места' } });
  expect(screen.getByRole('alert').textContent).toContain(`${title}Нет места`);
  fireEvent.click(screen.getByRole('button', { name: 'Закрыть ошибку' }));
  expect(composer.asked).toEqual([[method]]);
});

test('an edit that comes back from the last run does not take the keys from another field', async () => {
  const { composer, field } = await openGroup();
  const search = document.body.appendChild(document.createElement('input'));
  search.focus();
  act(() => composer.startEdit(aMessage({ id: 'm1', text: 'опечатко' })));
  // An edit must not move the focus while another field has it.
  expect(document.activeElement).toBe(search);
  // Taking the search out of the document leaves the focus with no field, so the same edit may
  // then claim it.
  search.remove();
  act(() => composer.cancelEdit());
  act(() => composer.startEdit(aMessage({ id: 'm1', text: 'опечатко' })));
  expect(document.activeElement).toBe(field);
});

test('a reply takes the keys from a search, also when it begins with a swipe', async () => {
  const { composer, field } = await openGroup();
  const search = document.body.appendChild(document.createElement('input'));
  search.focus();
  // Unlike startEdit, startReply takes the focus even from a field in use.
  act(() => composer.startReply('m1', { id: 'm1', senderId: 'anna', text: 'Когда?', isDeleted: false }));
  expect(document.activeElement).toBe(field);
  search.remove();
});

test('a reply that comes with a draft of another device does not take the keys from a search', async () => {
  const { composer, field } = await openGroup();
  const search = document.body.appendChild(document.createElement('input'));
  search.focus();
  const quote = { id: 'm1', senderId: 'anna', text: 'Когда?', isDeleted: false };
  // The reply is put into the state without startReply, as when a draft arrives. The focus has to
  // follow the call, not the mere appearance of a reply.
  act(() => composer.state.setState({ text: 'В ср', reply: { messageId: 'm1', quote } }));
  expect(field).toHaveProperty('value', 'В ср');
  expect(document.activeElement).toBe(search);
  search.remove();
});

test('a warning about the draft goes with its text', async () => {
  const { composer } = await openGroup({
    state: { text: 'привет', draftDurable: false, draftError: 'Черновик не сохранён' },
  });
  expect(screen.queryByText('Черновик не сохранён')).not.toBeNull();
  // The warning concerns text that could be lost; with an empty field nothing is left to warn
  // about.
  act(() => composer.change({ text: '' }));
  expect(screen.queryByText('Черновик не сохранён')).toBeNull();
});

test('files are taken by dropping them on the chat, except during an edit', async () => {
  const { composer, field } = await openGroup();
  const file = new File(['a'], 'a.txt');
  // While a drag is under way, browsers show a page the types but not the files, so 'Files' has to
  // be enough for the cover; the files themselves count at the drop.
  const dataTransfer = { types: ['Files'], files: [file], items: [] };
  fireEvent.dragEnter(field, { dataTransfer });
  expect(screen.getByText('Отпустите, чтобы прикрепить')).toBeDefined();
  fireEvent.drop(field, { dataTransfer });
  expect([composer.asked, screen.queryByText('Отпустите, чтобы прикрепить')]).toEqual([
    [['addFiles', file]],
    null,
  ]);
  act(() => composer.state.setState({ editingMessageId: 'm' }));
  fireEvent.dragEnter(field, { dataTransfer });
  // fireEvent gives false when a handler has called preventDefault. True shows that the chat
  // leaves the drop alone during an edit.
  expect(fireEvent.drop(field, { dataTransfer })).toBe(true);
  expect(composer.asked).toHaveLength(1);
});

test('after a restart the chat names the files that still go out, above the button that cancels them', async () => {
  // leftFiles sets two things: the unconfirmed record with the names, and pendingSendActive on the
  // conversation.
  await openGroup({ isPlain: false, leftFiles: ['цапля.jpg', 'сова.jpg'] });
  const note = screen.getByText('Ещё отправляется: цапля.jpg, сова.jpg');
  // The next sibling fixes the order, so the user reads which files are meant before reaching the
  // button.
  expect(note.nextElementSibling?.textContent).toBe('Отменить незавершённую отправку');
});

test('a file dragged away again leaves the chat uncovered, also when a message under it was deleted', async () => {
  const { field } = await openGroup();
  const dataTransfer = { types: ['Files'], files: [new File(['a'], 'a.txt')] };
  // What is gone reports no "dragleave".
  fireEvent.dragEnter(field, { dataTransfer });
  // Two enters and one leave: a count of enters less leaves would stand at 1 and keep the cover.
  // The leave has to be judged by where it goes, here document.body, outside the chat.
  fireEvent.dragEnter(field, { dataTransfer });
  fireEvent.dragLeave(field, { dataTransfer, relatedTarget: document.body });
  expect(screen.queryByText('Отпустите, чтобы прикрепить')).toBeNull();
  fireEvent.dragEnter(field, { dataTransfer });
  // This time no leave comes at all; the drag turning up over the body has to be enough to uncover
  // the chat.
  fireEvent.dragOver(document.body, { dataTransfer });
  expect(screen.queryByText('Отпустите, чтобы прикрепить')).toBeNull();
});

test('a chat of which there is only what is saved takes no files', async () => {
  const { composer, field } = await openGroup({ isPlain: false, offline: 'saved' });
  const dataTransfer = { types: ['Files'], files: [new File(['a'], 'a.txt')] };
  fireEvent.dragEnter(field, { dataTransfer });
  expect(screen.queryByText('Отпустите, чтобы прикрепить')).toBeNull();
  // The drop is tried although no cover invites it, since a user can let go of a file there all
  // the same.
  fireEvent.drop(field, { dataTransfer });
  expect(composer.asked).toEqual([]);
});

test('quick clicks on a recent emoji all insert that one', async () => {
  // The recent emojis are kept by account, so the key is made with the id of the signed-in user.
  localStorage.setItem(recentEmojisKey('anna'), JSON.stringify(['👍', '🔥', '😂']));
  const { field } = await openGroup();
  fireEvent.click(screen.getByRole('button', { name: 'Открыть выбор эмодзи' }));
  await screen.findByText('Последние');
  // Looked up afresh for each click, as a resting pointer meets whatever is third by then. If a
  // used emoji moved to the front at once, the three clicks would give 😂🔥👍.
  const underPointer = () => screen.getAllByRole('button', { name: /^Вставить / })[2]!;
  for (let click = 0; click < 3; click += 1) fireEvent.click(underPointer());
  expect(field.value).toBe('😂😂😂');
});

test.each([
  [recipientAdmissionWaiting, /когда появится ключ участника/],
  [newCodeWaiting, /сверьте новый код.* отправится автоматически/],
])('a new group says what its first messages wait for', async (waitingText, note) => {
  // The reason reaches the page as the messagesError of an enrolling chat, and the page turns it
  // into one of these notes.
  await openGroup({ waitingText });
  expect(screen.getByText(note)).toBeTruthy();
});

test('a group in which nobody else has a device says whom its messages wait for', async () => {
  await openGroup({ waitingText: enrollmentParticipantWaiting });
  // Anna is missing from the names because she is the one reading; the $ makes sure that nobody
  // follows Белла.
  expect(
    await screen.findByText(/ключ участника\. Ждём, пока кто-нибудь откроет Nadri: Борис, Белла\.$/),
  ).toBeTruthy();
});
