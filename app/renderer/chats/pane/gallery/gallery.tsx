/*
 * Draws the real ChatPane over fake data, so that each kind of row and state can be looked at
 * without an account or a server. The query string chooses the state once, when the page loads.
 * From it Gallery builds a fake conversation, chat list and composer, and Surroundings puts them
 * into the contexts the pane reads. Services and platform calls are small stubs that answer with
 * little or reject.
 */
import type { User } from '@nadri/api-client';
import { type ReactNode, useMemo } from 'react';
import { createStore } from 'zustand/vanilla';
import type { Message } from '../../../content/message';
import type { MessageAttachment } from '../../../content/register-encrypted-attachment';
import { type SignedIn, SignedInContext } from '../../../core/account-context';
import type { AccountServices } from '../../../core/account-services';
import { type PageActions, PageActionsContext } from '../../../core/page-actions';
import { AccountMedia } from '../../../messages/account-media';
import { PeopleContext } from '../../../people/people-context';
import { RelationshipsContext } from '../../../people/relationships-context';
import { fakeRelationships } from '../../../people/testing/fake-people';
import { type Chats, ChatsContext } from '../../chats';
import type { ComposerState } from '../../composer/composer';
import { aChat, fakeChatList } from '../../testing/fake-chat-list';
import { fakeComposer } from '../../testing/fake-composer';
import { fakeConversation } from '../../testing/fake-conversation';
import { ChatPane } from '../chat-pane';

const MINUTE = 60_000;
const ME = 'me';
/**
 * Switches read below: rows takes a number of extra messages, while empty, loading, failed and
 * notes work by being present, whatever their value.
 */
const parameters = new URLSearchParams(location.search);

/**
 * A PDF by default; the changes are spread last and win over any field, the id and the address
 * included.
 */
const file = (id: string, changes: Partial<MessageAttachment>): MessageAttachment => ({
  id,
  fileName: id,
  originalName: 'Что нового в 1.4.pdf',
  mimeType: 'application/pdf',
  size: 186_777,
  type: 'file',
  displayMode: 'file',
  url: `/attachments/${id}`,
  ...changes,
});

const person = (id: string, displayName: string) => ({ id, displayName, avatarUrl: null });
const OLEG = { senderId: 'oleg', senderDisplayName: 'Олег Жданов' };
const VERA = { senderId: 'vera', senderDisplayName: 'Вера Лебедева' };
const MINE = { senderId: ME };
/**
 * Spread into a second row with another state, so the rows share the id 'o'.
 */
const outbox = { id: 'o', state: 'waiting', error: '', durable: true } as const;

/** One of each row, as a peer or the user may have written it. */
const ROWS: Partial<Message>[] = [
  { ...OLEG, isDeleted: true, text: null },
  {
    ...OLEG,
    text: 'Сборка готова. @anna, проверь обновление с прошлой версии.',
    mentions: [
      { type: 'user', userId: ME, start: 15, length: 5, displayText: '@Анна Орлова', sourceText: '@anna' },
    ],
  },
  { ...MINE, text: 'Беру. Начну с чистой установки', status: 'read' },
  {
    ...VERA,
    text: 'Обложки для страницы выпуска',
    attachments: [file('1', { originalName: 'cover-night.webp' })],
    reactions: [
      {
        emoji: '🔥',
        count: 3,
        me: true,
        users: [person(ME, 'Анна'), person('oleg', 'Олег'), person('igor', 'Игорь')],
      },
      { emoji: '👍', count: 1, me: false, users: [person('oleg', 'Олег')] },
    ],
  },
  {
    ...MINE,
    text: 'Ночная лучше всех. Ставим её первой',
    status: 'read',
    replyQuote: {
      id: 'message-3',
      senderId: 'vera',
      senderDisplayName: 'Вера Лебедева',
      text: null,
      isDeleted: false,
      attachment: {
        id: '1',
        originalName: 'cover-night.webp',
        mimeType: 'image/webp',
        type: 'image',
        url: 'https://elsewhere.example/spy.png',
        missingAt: null,
      },
    },
  },
  {
    ...OLEG,
    contentFormat: 'markdown',
    isEdited: true,
    text: 'Нашёл повтор отправки: ключ рождался заново. Теперь он хранится вместе с записью:\n```typescript\nconst item = await outbox.take(chatId)\nawait deliver(item.clientEventId, item)\n```',
  },
  {
    ...OLEG,
    text: null,
    attachments: [file('2', {}), file('3', { missingAt: 'x', originalName: 'Потеряно.zip' })],
  },
  {
    ...OLEG,
    text: null,
    eventType: 'call',
    call: {
      id: 'c',
      chatId: 'chat',
      callerId: 'oleg',
      calleeId: ME,
      status: 'completed',
      startedAt: new Date(Date.now() - 40 * MINUTE).toISOString(),
      endedAt: null,
      duration: 728,
      mediaConnected: true,
    },
  },
  { ...VERA, text: '🎉🔥👍' },
  {
    ...VERA,
    text: 'Принято',
    replyQuote: { id: 'x', senderId: ME, text: 'Готовлю рассылку', isDeleted: false },
  },
  {
    ...MINE,
    text: 'Обновление на трёх машинах прошло, история на месте.',
    forwardedFrom: { senderId: 'sveta', senderDisplayName: 'Света Панова' },
  },
  {
    ...MINE,
    text: 'Записала, о чём договорились: выпуск в четверг, рассылка в пятницу, отзывы собираем до понедельника. Если что-то сдвинется, напишу сюда же.',
    status: 'delivered',
    reactions: [{ emoji: '❤️', count: 1, me: false, users: [person('vera', 'Вера')] }],
  },
  { ...MINE, text: 'Слушаю и собираю список правок', outbox },
  { ...MINE, text: null, status: 'sending' },
  { ...MINE, text: null, status: 'error' },
  {
    ...MINE,
    text: 'Выпускаем в четверг?',
    outbox: { ...outbox, state: 'error', failureCode: 'SEND_NETWORK' },
  },
];

/**
 * Puts the extra messages before the fixed ones, so that the samples stand at the end of the list,
 * where a chat is usually read.
 */
function rows(): Message[] {
  const long = Number(parameters.get('rows') ?? 0);
  // Steps through the 16 samples by 7, which shares no factor with 16, so each kind comes up once
  // before any repeats: 0, 7, 14, 5 and so on. Every third row keeps its own text, since spreading
  // 0 adds nothing. The others get 1 to 9 sentences, for example 6 at index 1 and 2 at index 2,
  // which makes the heights uneven.
  const kinds: Partial<Message>[] = Array.from({ length: long }, (_, index) => ({
    ...(ROWS[(index * 7) % ROWS.length] as Partial<Message>),
    ...(index % 3 && {
      text: `${index}. ${'Выходим в шесть, встречаемся у моста. '.repeat(1 + ((index * 5) % 9))}`,
    }),
  }));
  const all = [...kinds, ...ROWS];
  // Subtracting the number of extra rows keeps the samples at message-0 onwards however many
  // precede them. The quote of message-3 and the three pins rely on that. With rows=2 the list
  // begins at message--2. Messages lie three minutes apart and the newest is three minutes old, so
  // 16 rows begin 48 minutes ago. The changes come last and override the defaults.
  return all.map((changes, index) => ({
    id: `message-${index - long}`,
    clientMessageId: `client-${index}`,
    createdAt: new Date(Date.now() - (all.length - index) * 3 * MINUTE).toISOString(),
    status: 'sent',
    text: null,
    contentFormat: 'plain',
    senderId: ME,
    ...changes,
  }));
}

const user = {
  id: ME,
  name: 'Анна',
  displayName: 'Анна Орлова',
  email: 'anna@example.org',
  avatarUrl: null,
} as User;
/**
 * The cast hides whatever isn't listed: a component that begins to use another service call
 * compiles and then fails here at run time, until a stub is added.
 */
const services = {
  chatsApi: {
    // Names the same three people who write the sample rows, under the same ids, and answers alike
    // for any chat.
    getChat: async () => ({
      chat: {
        id: 'chat',
        participants: [
          { userId: ME, displayName: 'Анна Орлова' },
          { userId: 'oleg', displayName: 'Олег Жданов' },
          { userId: 'vera', displayName: 'Вера Лебедева' },
        ],
      },
    }),
    // With no reaction in the answer, the authors dialog keeps the one it got from the row.
    getReactions: async () => ({ reactions: [] }),
  },
  messagesApi: { searchMessages: async () => ({ results: [], hasMore: false, nextCursor: null }) },
  usersApi: { baseUrl: '', getByUsername: () => Promise.reject(new Error('nobody')) },
} as unknown as AccountServices;

/**
 * Shared by copying, opening links and saving. It rejects instead of resolving, so none of these
 * looks as if it had worked.
 */
const refuse = () => Promise.reject(new Error('The gallery does nothing'));
const capabilities = { kind: 'electron' } as SignedIn['platform']['capabilities'];
const platform = { capabilities, copyText: refuse, openExternal: refuse };

/**
 * Holding a blob gives back a release function that does nothing, and peeking finds none, so no
 * file content is ever at hand. The empty list of jobs means that MessageArea sees no upload.
 */
const media = {
  blobs: { hold: () => () => {}, peek: () => undefined },
  videos: {},
  save: refuse,
  openViewerWindow: null,
  linkPreviews: { openLink: refuse, getLinkPreview: refuse, fetchLocalPreview: async () => null },
  uploads: { state: createStore(() => ({ jobs: [] })) },
} as unknown as Parameters<typeof AccountMedia>[0]['services'];

/**
 * Composer state for the notes switch: an error, a failed send, a draft conflict and a reply all
 * at once, to see them stacked. The conflict is an empty object, enough to be present but without
 * any fields.
 */
const NOTES: Partial<ComposerState> = {
  text: 'Выпускаем в четверг, в 12:00',
  composerError: 'Упоминания в защищённом чате пока недоступны.',
  sendFailure: 'Проверьте подключение к интернету.',
  draftConflict: {} as ComposerState['draftConflict'],
  reply: {
    messageId: 'm',
    quote: { id: 'm', senderId: 'oleg', senderDisplayName: 'Олег Жданов', text: 'Когда?', isDeleted: false },
  },
};

/** A conversation with every kind of row, for developers: `npx vite -c app/vite.config.ts`, then /chats/pane/gallery/. No build contains it. */
export function Gallery() {
  // Made once, with no dependencies, so that changes to its state outlast a new render; another
  // query string needs a page load. The pins point at message-1 to message-3, and the second has
  // the user as its sender while the name beside it stays that of somebody else.
  const conversation = useMemo(
    () =>
      fakeConversation({
        messages: parameters.has('empty') ? [] : rows(),
        loaded: !parameters.has('loading'),
        messagesError: parameters.has('failed') ? 'Проверьте подключение к интернету.' : null,
        pinnedMessages: [1, 2, 3].map((number) => ({
          messageId: `message-${number}`,
          pinnedByUserId: ME,
          pinnedAt: '',
          createdAt: '',
          text: 'Сборка 1.4: что проверить перед выпуском, по пунктам',
          senderId: number === 2 ? ME : 'oleg',
          senderDisplayName: 'Олег Жданов',
          attachments: [],
          replyQuote: null,
        })),
      }),
    [],
  );
  // Makes the conversation reachable from the browser console. Repeating it at each render changes
  // nothing, as the object stays the same.
  Object.assign(window, { conversation });
  const chats = useMemo(() => {
    const group = aChat({ id: 'chat', type: 'group', title: 'Релиз 1.4' });
    // The second chat gives forwarding a target, because ConversationView leaves out the chat it
    // shows.
    const list = fakeChatList({
      chats: [group, aChat({ id: 'b', title: 'Мария Котова', directUserId: 'maria' })],
    });
    const composer = fakeComposer({ chatId: 'chat' }, parameters.has('notes') ? NOTES : {});
    // Both lookups ignore the id they are asked for, so any other chat would show this same
    // conversation and composer.
    return { list, conversation: () => conversation, composer: () => composer } as unknown as Chats;
  }, [conversation]);
  // Nobody is online and one participant is typing in the group, which keeps the typing state in
  // view. The store is made once so that its subscribers aren't moved to a new one at each render.
  const people = useMemo(
    () => ({
      state: createStore(() => ({ onlineUserIds: new Set<string>(), typingUsers: { chat: ['oleg'] } })),
      refresh: async () => {},
    }),
    [],
  );
  return (
    <Surroundings chats={chats} people={people}>
      <div style={{ display: 'flex', height: '100%' }}>
        <RelationshipsContext value={relationships}>
          <ChatPane target={{ chatId: 'chat' }} />
        </RelationshipsContext>
      </div>
    </Surroundings>
  );
}

/**
 * Declared below Gallery but ready in time: the component reads it only when rendered, after the
 * module has run.
 */
const relationships = fakeRelationships();

interface SurroundingsProps {
  chats: Chats;
  people: Parameters<typeof PeopleContext>[0]['value'];
  children: ReactNode;
}

/**
 * Nests the contexts the pane reads, apart from the relationships, which Gallery adds itself. The
 * page actions are an empty object, so one such as confirmDevice is undefined here, and a
 * component that calls it needs a stub first.
 */
function Surroundings({ chats, people, children }: SurroundingsProps) {
  return (
    <AccountMedia services={media}>
      <SignedInContext value={{ user, services, platform }}>
        <PageActionsContext value={{} as PageActions}>
          <ChatsContext value={chats}>
            <PeopleContext value={people}>{children}</PeopleContext>
          </ChatsContext>
        </PageActionsContext>
      </SignedInContext>
    </AccountMedia>
  );
}
