/*
 * Plays realtime events into ChatEvents and checks what becomes of the unread badges, the previews
 * in the list, the open conversations and the notifications. The tests build their world with
 * `play`, which joins the chat classes to one played service, then change what that service
 * answers and send events with `tell`. The order matters: an answer has to be in place before the
 * event that makes the code ask for it. Many results arrive after several promises, so the tests
 * wait for them, and where nothing may happen they let a few milliseconds pass before they look.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { RealtimeEventName, RealtimeEvents } from '../core/realtime-events';
import type { ChatHistory } from '../e2ee/history';
import { cryptoNetworkError } from '../e2ee/transport-errors';
import { ChatEvents } from './chat-events';
import { ChatHistoryCache } from './chat-history-cache';
import { AccountConversation } from './conversation/account-conversation';
import { MessageNotifier } from './message-notifier';
import { ReadByOthers } from './read-by-others';
import { ReadReceipts } from './read-receipts';
import { listed, PlayedService, record, row, timeOf, userId } from './testing/played-chats';
import { VisibleChat } from './visible-chat';

// Some tests let requests fail on purpose, so warnings are kept out of the test output.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/**
 * Wires the classes under test around one service and one list, so that a receipt, an event and a
 * refresh act on the same state. What it returns are the handles with which a test changes the
 * service's side and looks at the user's side.
 */
async function play(...chats: ReturnType<typeof listed>[]) {
  const service = new PlayedService(...chats);
  const { list, chatsApi, protectedChats } = service;
  // Holds one listener for a name: a second `on` with the same name would replace the first, and
  // `off` removes whatever is there.
  const listeners = new Map<string, (event: never) => void>();
  const realtime = {
    on: (name: string, listener: (event: never) => void) => listeners.set(name, listener),
    off: (name: string) => listeners.delete(name),
    connected: false,
    joinChat: vi.fn(async () => ({ ok: true })),
  };
  // Receipts work on the same list as the events, because a chat that was read has to lose the
  // badge that an event gave it.
  const receipts = new ReadReceipts({ chatsApi: chatsApi as never, list });
  // Has to happen before a conversation is created. The factory below hands over this same
  // `services` object, so conversations mark and join through the functions set here.
  Object.assign(service.services, {
    markRead: (...input: Parameters<ReadReceipts['mark']>) => receipts.mark(...input),
    joinChat: realtime.joinChat,
  });
  // Conversations are created on demand by `get`, so a test can still replace a service after
  // `play` as long as it has not asked for the conversation.
  const conversations = new ChatHistoryCache((id) => new AccountConversation(id, service.services), Date.now);
  const visible = new VisibleChat((id) => conversations.get(id));
  // The notifier and ChatEvents share this answer, so one `visible.set` decides both whether a
  // message is announced and whether it counts as unread.
  const isVisible = (id: string) => visible.id === id;
  // Read at the moment of the question, so a test may change a setting after the notifier has been
  // built. A missing key gives null, as web storage does.
  const settings = new Map<string, string>();
  const shown: { title: string; body: string }[] = [];
  const notifier = new MessageNotifier({
    storage: { getItem: (key) => settings.get(key) ?? null },
    protectedChats: protectedChats as never,
    show: async (notification) => shown.push(notification),
    playSound: () => {},
    isVisible,
  });
  // Stands 30 seconds after minute 1, so a message of minute 1 is recent and one of minute 3 lies
  // ahead. It is an object because ChatEvents keeps the function that reads it, and tests move
  // `now` later.
  const clock = { now: Date.parse(timeOf(1)) + 30_000 };
  const events = new ChatEvents({
    userId,
    realtime: realtime as never,
    chatsApi,
    protectedChats,
    list,
    channels: service.services.channels,
    conversations,
    notifier,
    legacyHistory: { purged: false },
    readByOthers: service.readByOthers,
    isVisible,
    messageDeleted: () => {},
    now: () => clock.now,
  });
  // The list is filled before the listeners start, so the chats given to `play` are known ones and
  // not news.
  await list.refresh();
  const stop = events.start();
  // Delivers one event as the connection would. The connected flag is set first, since a listener
  // may ask for it: 'disconnect' turns it off and any other event turns it on. An event without a
  // listener is dropped silently.
  const tell = <Name extends RealtimeEventName>(name: Name, event: RealtimeEvents[Name]) => {
    realtime.connected = name !== 'disconnect';
    listeners.get(name)?.(event as never);
  };
  // Sends a plain message and also stores it with the service, so that a later loading of the chat
  // finds what the event told of. The event carries the id as `messageId`, the stored record as
  // `id`; minute 2 gives 'm2'.
  const message = (chatId: string, minute: number, fields = {}) => {
    const { id, ...rest } = record(minute, fields);
    service.records.push({ id, ...rest });
    tell('message:new', { ...rest, messageId: id, chatId });
  };
  return { service, list, conversations, visible, shown, settings, tell, message, stop, realtime, clock };
}

test('a message counts once, moves its chat up and is announced', async () => {
  const { message, list, shown, tell } = await play(listed('a', 'legacy_plain'), listed('b', 'legacy_plain'));
  message('b', 1);
  // Delivers the message of minute 1 a second time, directly through `tell`, so the service's
  // records do not get it twice. The badge must stay at 1 and not become 2.
  const { id: messageId, ...rest } = record(1);
  tell('message:new', { ...rest, messageId, chatId: 'b' });
  expect(list.state.getState().chats.map(({ id, unreadCount }) => [id, unreadCount])).toEqual([
    ['b', 1],
    ['a', 0],
  ]);
  expect(shown).toMatchObject([{ title: 'Борис', body: 'text 1', chatId: 'b' }]);
  // An own message, for example one written on another device, must not raise the badge that the
  // first message left at 1.
  message('b', 2, { senderId: userId });
  expect(list.find('b')?.unreadCount).toBe(1);
});

test('a message without a time is one of this moment', async () => {
  const { tell, shown } = await play(listed('a', 'legacy_plain'));
  // Takes the time out of the event. The notification below shows that such a message is treated
  // as new and not as something old or invalid.
  const { id: messageId, createdAt: _, ...rest } = record(1);
  tell('message:new', { ...rest, messageId, chatId: 'a' } as never);
  expect(shown).toMatchObject([{ body: 'text 1' }]);
});

test('what comes into the chat on screen is read at once and not announced', async () => {
  const { service, message, list, shown, visible, conversations } = await play(listed('a', 'legacy_plain'));
  // The conversation is loaded before it becomes visible, so the two messages that follow come
  // into a chat whose history is already there.
  conversations.get('a').show();
  await conversations.get('a').load();
  visible.set('a');
  message('a', 1);
  message('a', 2);
  // Checks the last receipt and not the number of them: m1 and m2 may be covered by a single one,
  // as long as the newest message ends up marked.
  await vi.waitFor(() => expect(service.chatsApi.markChatAsRead).toHaveBeenLastCalledWith('a', 'm2'));
  expect(list.find('a')?.unreadCount).toBe(0);
  expect(shown).toEqual([]);
  // The counterpart: with the chat off the screen, the same kind of message gives a badge and a
  // notification. That notification is the first one, so m1 and m2 have produced none.
  visible.set(null);
  message('a', 3);
  expect(list.find('a')?.unreadCount).toBe(1);
  expect(shown).toHaveLength(1);
});

test('a list that the service wrote before the receipt brings no badge back', async () => {
  const { service, list, visible, conversations } = await play(listed('a', 'e2ee_required'));
  service.history = [row(1)];
  conversations.get('a').show();
  await conversations.get('a').load();
  service.chats = [{ ...listed('a', 'e2ee_required'), unreadCount: 1 }];
  // From here the service's answers are held back until `arrive` is called. The list is asked for
  // while the service still counts 1, and its answer comes after the receipt for m1.
  const arrive = service.hold();
  const reading = list.refresh();
  visible.set('a');
  await vi.waitFor(() => expect(service.chatsApi.markChatAsRead).toHaveBeenCalledWith('a', 'm1'));
  // What the service says after the receipt. The late answer may still carry the old 1, which must
  // not win over the receipt that was sent in between.
  service.chats = [listed('a', 'e2ee_required')];
  arrive();
  await reading;
  expect(list.find('a')?.unreadCount).toBe(0);
});

// The last column lists the receipts expected in order, with undefined for one that names no
// message. The chat starts with 3 unread. With m1 and m2 readable, the mark goes to m2 first and,
// as the badge remains, a second one goes to the whole chat. While keys are pending, the second
// one must not be sent.
test.each<[string, ChatHistory, (string | undefined)[]]>([
  ['none of the messages', [], [undefined]],
  ['older messages only', [row(1), row(2)], ['m2', undefined]],
  ['the unread messages', [row(1), row(2), row(3)], ['m3']],
  ['no keys for them yet', Object.assign([row(1)], { pendingMaterial: true }), ['m1']],
])('a badge stays for what this device will be able to read: it has %s', async (_, history, marks) => {
  const chat = { ...listed('a', 'e2ee_required'), unreadCount: 3 };
  const { service, list, visible, conversations } = await play(chat);
  service.history = history;
  // The mark goes to the given message, or without one to the newest.
  service.chatsApi.markChatAsRead.mockImplementation((async (_chatId: string, messageId?: string) => {
    // The service clears the badge only when the mark reaches m3 or names no message. A mark at m2
    // changes nothing here, which is what forces the second receipt.
    if (!messageId || messageId === 'm3') service.chats = [{ ...chat, unreadCount: 0 }];
  }) as never);
  // Five seconds pass at once on the fake clock, enough for the delays between loading, marking
  // and looking again. Real timers return before the list is read for the final count.
  vi.useFakeTimers();
  conversations.get('a').show();
  visible.set('a');
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  await list.refresh();
  expect(service.chatsApi.markChatAsRead.mock.calls).toEqual(marks.map((id) => ['a', id]));
  // The final count comes from a fresh list. With pending keys the badge must still be 3, since
  // these messages may become readable later.
  expect(list.find('a')?.unreadCount).toBe(history.pendingMaterial ? 3 : 0);
});

test('a message that waits for its reader to believe the sender counts as unread until it is shown', async () => {
  const chat = { ...listed('a', 'e2ee_required'), unreadCount: 3 };
  const { service, list, visible, conversations } = await play(chat);
  // The device can show m1 and m3, but m2 is withheld from minute 2 on. A receipt for m3 would
  // therefore cover a message that the user has not seen.
  service.history = [row(1), row(3)];
  service.withheldSince = timeOf(2);
  service.chatsApi.markChatAsRead.mockImplementation((async (_chatId: string, messageId?: string) => {
    // A mark at m1 leaves two of the three unread; any other mark clears the chat. Marking too
    // much would thus show as a badge of 0.
    service.chats = [{ ...chat, unreadCount: messageId === 'm1' ? 2 : 0 }];
  }) as never);
  // Collects each value that the badge passes through, so a short drop to 0 is noticed even if a
  // later refresh repairs it.
  const badges = new Set<number>();
  list.state.subscribe(() => badges.add(list.find('a')!.unreadCount ?? 0));
  vi.useFakeTimers();
  const conversation = conversations.get('a');
  conversation.show();
  visible.set('a');
  await vi.advanceTimersByTimeAsync(5_000);
  // Reading the conversation again while m2 is still withheld must not lead to a second receipt.
  await conversation.refresh();
  await vi.advanceTimersByTimeAsync(5_000);
  // Copies are taken, because the list of calls and the set of badges go on growing in the second
  // half of the test.
  const [marks, badgesBefore] = [[...service.chatsApi.markChatAsRead.mock.calls], [...badges]];

  // The withheld message is now shown. Only then may the receipt move on to m3 and the badge go
  // from 2 to 0.
  service.history = [row(1), row(2), row(3)];
  service.withheldSince = undefined;
  await conversation.refresh();
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  // Before the release there was one receipt, for m1, and the badge went from 3 to 2 without
  // touching 0.
  expect([marks, badgesBefore]).toEqual([[['a', 'm1']], [3, 2]]);
  expect(service.chatsApi.markChatAsRead).toHaveBeenLastCalledWith('a', 'm3');
  expect(list.find('a')?.unreadCount).toBe(0);
});

test('a channel loses the badge of what this device can never read, and its user learns that something is missing', async () => {
  const { service, visible, conversations } = await play();
  // Set after `play`, so the service knows the chat while the list does not. The badge of such a
  // chat is kept by its channel.
  service.chats = [listed('channel', 'e2ee_required')];
  const channel = { unreadCount: 2 };
  // Conversations created from now on find this channel. ChatEvents keeps the channels that it was
  // given in `play`.
  Object.assign(service.services, { channels: { find: () => channel, refresh: async () => true } });
  service.history = [row(1)];
  // A mark at m1 leaves one message that the device does not have. Only a mark without a message
  // id brings the count to 0, so the expected 0 proves that this second receipt was sent.
  service.chatsApi.markChatAsRead.mockImplementation((async (_chatId: string, messageId?: string) => {
    channel.unreadCount = messageId ? 1 : 0;
  }) as never);
  vi.useFakeTimers();
  conversations.get('channel').show();
  visible.set('channel');
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  expect(channel.unreadCount).toBe(0);
  // The badge does not vanish silently: the conversation tells its user to ask for the missing
  // messages again.
  expect(conversations.get('channel').state.getState().actionError?.reason).toMatch(/Попросите прислать/);
});

test('nobody reads that messages of a channel are missing while its community cannot be read', async () => {
  const { service, visible, conversations } = await play();
  service.chats = [listed('channel', 'e2ee_required')];
  // It counts a message that is on the screen by now.
  const channels = { find: () => ({ unreadCount: 1 }), refresh: async () => false };
  // The refresh answers false, so the count of 1 may be outdated and is no proof that a message is
  // missing.
  Object.assign(service.services, { channels });
  service.history = [row(1)];
  vi.useFakeTimers();
  conversations.get('channel').show();
  visible.set('channel');
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  // The conversation has finished catching up, so the missing error is a decision and not merely a
  // check that has yet to run.
  expect(conversations.get('channel').state.getState()).toMatchObject({
    isCaughtUp: true,
    actionError: null,
  });
});

test('a missed call that comes later than the messages is read without a word about missing messages', async () => {
  const chat = { ...listed('a', 'e2ee_required'), type: 'direct' as const, unreadCount: 1 };
  const { service, list, visible, conversations } = await play(chat);
  const call = { id: 'm2', chatId: 'a', callerId: 'other', calleeId: userId, status: 'missed' };
  const times = { startedAt: timeOf(2), endedAt: timeOf(2) };
  const messages = [record(2, { eventType: 'call', call: { ...call, ...times } })];
  service.messagesApi.getCalls.mockImplementation((async () => {
    // The calls arrive 100 ms later than asked for. Until then the unread count of 1 has no
    // visible cause, and that gap must not be taken for a missing message.
    await new Promise((resolve) => setTimeout(resolve, 100));
    return { messages, hasMore: false, nextCursor: null };
  }) as never);
  // Any receipt clears the chat, so the badge alone would not show a wrong guess; the check for an
  // error does.
  service.chatsApi.markChatAsRead.mockImplementation(async () => {
    service.chats = [{ ...chat, unreadCount: 0 }];
    return {};
  });
  vi.useFakeTimers();
  conversations.get('a').show();
  visible.set('a');
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  expect(list.find('a')?.unreadCount).toBe(0);
  expect(conversations.get('a').state.getState().actionError).toBeNull();
});

test('whoever has read a chat reads nothing of missing messages because the receipt was lost', async () => {
  const chat = { ...listed('a', 'e2ee_required'), unreadCount: 1 };
  const { service, visible, conversations } = await play(chat);
  service.history = [row(1)];
  // The answer for receipts after the first. The rejection queued below is used up by one call,
  // and then this implementation takes over.
  service.chatsApi.markChatAsRead.mockImplementation(async () => {
    service.chats = [{ ...chat, unreadCount: 0 }];
    return {};
  });
  // The first receipt is lost on its way, so the service still counts 1 although m1 was on the
  // screen. That leftover must lead to another attempt and not to a message about missing history.
  service.chatsApi.markChatAsRead.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  vi.useFakeTimers();
  const conversation = conversations.get('a');
  conversation.show();
  visible.set('a');
  await vi.advanceTimersByTimeAsync(5_000);
  vi.useRealTimers();
  expect(conversation.state.getState().actionError).toBeNull();
});

test('events that come after a list which counts them already change nothing', async () => {
  const counted = { unreadCount: 3, lastMessageAt: timeOf(3), lastMessagePreview: 'text 3' };
  const { message, list } = await play({ ...listed('a', 'legacy_plain'), ...counted });
  // The list already counts up to minute 3. Neither minute 2 nor minute 3 is later than that, so
  // the count stays at 3 and does not become 5.
  for (const minute of [2, 3]) message('a', minute);
  expect(list.find('a')).toMatchObject(counted);
});

type Played = Awaited<ReturnType<typeof play>>;

test.each([
  [
    'an older message was read elsewhere',
    'legacy_plain',
    async ({ tell }: Played) => tell('chat:read', { chatId: 'a', userId, lastReadAt: timeOf(1) }),
  ],
  [
    'its message was loaded before the event came',
    'legacy_plain',
    async ({ service, conversations, tell }: Played) => {
      const { id: messageId, ...rest } = record(1);
      // The record is with the service before the event is sent, so loading brings the message in
      // first. The event then meets a message that the conversation knows, and the chat must still
      // get its badge.
      service.records = [{ id: messageId, ...rest }];
      await conversations.get('a').load();
      tell('message:new', { ...rest, messageId, chatId: 'a' });
    },
  ],
  [
    'its chat was left before the message was on screen',
    'e2ee_required',
    async ({ service, conversations, visible, tell }: Played) => {
      conversations.get('a').show();
      visible.set('a');
      await vi.waitFor(() => expect(conversations.get('a').state.getState().loaded).toBe(true));
      // The reading that the event starts is held back, the chat leaves the screen, and only then
      // does the answer arrive. Nobody has seen the message, so it must not be marked as read.
      const arrive = service.hold();
      tell('mls:event', { chatId: 'a', sequence: 1 });
      visible.set(null);
      arrive();
    },
  ],
] as const)('a chat has a badge although %s', async (_, mode, act) => {
  // The badge starts at 3 or 0 and the service will answer 1. The awaited 1 can therefore not be
  // left over from the beginning.
  const played = await play({ ...listed('a', mode), unreadCount: mode === 'legacy_plain' ? 3 : 0 });
  played.service.chats = [{ ...listed('a', mode), unreadCount: 1 }];
  await act(played);
  await vi.waitFor(() => expect(played.list.find('a')?.unreadCount).toBe(1));
});

// The last column is the number of notifications for the message itself. The badge is 1 in all
// three cases: what silences a message does not make it read.
test.each([
  ['a muted chat', { muted: true }, {}, 0],
  [
    'a mention, which has a notification of its own',
    {},
    { mentions: [{ type: 'all', start: 0, length: 1 }] },
    0,
  ],
  ['an ordinary one', {}, {}, 1],
])('%s', async (_name, chat, fields, announced) => {
  const { message, shown, list } = await play({ ...listed('a', 'legacy_plain'), ...chat });
  message('a', 1, fields);
  expect(shown).toHaveLength(announced);
  expect(list.find('a')?.unreadCount).toBe(1);
});

test('hidden previews hide every text', async () => {
  const { message, shown, settings, tell } = await play(listed('a', 'legacy_plain'));
  // Changed after the notifier was built, so the setting has to be looked up when something is
  // announced.
  settings.set('nadri:notification-previews', 'hidden');
  message('a', 1);
  tell('mention:new', {
    chatId: 'a',
    messageId: 'x',
    senderId: 'other',
    senderDisplayName: 'Борис',
    text: 'secret',
  });
  // Both the message and the mention give the neutral text; neither 'text 1' nor 'secret' may
  // appear.
  expect(shown.map(({ body }) => body)).toEqual(['Новое сообщение', 'Новое сообщение']);
});

test('a service cannot put plain messages into a protected chat', async () => {
  const { service, message, list, shown, conversations, tell } = await play(listed('a', 'e2ee_required'));
  // What the device itself can read of the protected chat. The four plain events below must leave
  // exactly this in place.
  service.history = [row(1)];
  const conversation = conversations.get('a');
  await conversation.load();
  message('a', 2, { text: 'forged' });
  // Edits and deletions are tried on m1, which exists in the conversation, so they would have a
  // visible effect if they were applied.
  tell('message:updated', { chatId: 'a', messageId: 'm1', text: 'forged', editedAt: timeOf(3) });
  tell('message:deleted', { chatId: 'a', messageId: 'm1' });
  tell('mention:new', {
    ...{ chatId: 'a', messageId: 'm3', senderId: 'other', senderDisplayName: 'Борис', text: 'forged' },
  });
  expect(conversation.state.getState().messages.map(({ text }) => text)).toEqual(['text 1']);
  expect(list.find('a')?.lastMessagePreview).toBe('text 1');
  expect(shown).toEqual([]);
});

test('nothing is shown of a chat that the service calls plain, when this device knows it as protected', async () => {
  const forged = { lastMessagePreview: 'forged', lastMessageAt: timeOf(1) };
  const { service, list, message, shown } = await play();
  // The device knows the chat as protected before the service has listed it. The first message
  // therefore comes for a chat that is not in the list at all.
  service.groups.add('a');
  message('a', 1, { text: 'forged' });
  // Collects each preview that the list has held, so a forged text would be found even if it stood
  // there for a moment only.
  const previews = new Set<unknown>();
  list.state.subscribe(({ chats }) => {
    for (const { lastMessagePreview } of chats) previews.add(lastMessagePreview);
  });
  // The service now lists the chat as plain and with a preview of its own. The knowledge of the
  // device has to outweigh this mode.
  service.chats = [{ ...listed('a', 'legacy_plain'), ...forged }];
  await list.refresh();
  message('a', 2, { text: 'forged' });
  await vi.waitFor(() => expect(list.state.getState().chatCryptoModes['a']).toBe('e2ee_required'));
  // The only preview ever seen is null, and none of the two messages was announced.
  expect([[...previews], shown]).toEqual([[null], []]);
});

test('a thousand events of a protected chat cost a few readings', async () => {
  const { service, tell, conversations } = await play(
    listed('a', 'e2ee_required'),
    listed('b', 'e2ee_required'),
  );
  const hide = conversations.get('a').show();
  await conversations.get('a').load();
  // Forgets the calls made while the chat was set up, so that the limit below applies to the flood
  // of events.
  service.chatsApi.getChats.mockClear();
  for (let sequence = 1; sequence <= 1000; sequence++) {
    tell('mls:event', { chatId: 'a', sequence });
    tell('mls:event', { chatId: 'b', sequence });
  }
  // Two readings of a latest message for 2,000 events. The events arrive in one go without a
  // pause, so they have to be gathered before anything is read.
  await vi.waitFor(() => expect(service.protectedChats.latestMessage).toHaveBeenCalledTimes(2));
  await conversations.get('a').refresh();
  // Upper limits and not exact numbers, since the timing decides how many events fall into one
  // reading.
  expect(service.protectedChats.incrementalHistory.mock.calls.length).toBeLessThanOrEqual(3);
  expect(service.chatsApi.getChats.mock.calls.length).toBeLessThanOrEqual(3);
  expect(service.protectedChats.notification.mock.calls.length).toBeLessThanOrEqual(20);
  hide();
});

test('a chat is read once for a message, which the service tells of twice, and for every other change', async () => {
  const { service, tell, conversations } = await play(listed('a', 'e2ee_required'));
  const hide = conversations.get('a').show();
  await conversations.get('a').load();
  const { incrementalHistory } = service.protectedChats;
  // Waits 20 ms before counting, so that a second, delayed reading would be noticed. The number is
  // a running total over the whole test.
  const readings = async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    return incrementalHistory.mock.calls.length;
  };
  // Both events stand for the same message and together may cost one reading.
  tell('chat:updated', { chatId: 'a' });
  tell('mls:event', { chatId: 'a', sequence: 1 });
  expect(await readings()).toBe(1);
  // The same event alone, without a message beside it, tells of another change. It must lead to a
  // reading of its own, from 1 to 2.
  tell('chat:updated', { chatId: 'a' });
  expect(await readings()).toBe(2);
  hide();
});

test('only the newest reactions count', async () => {
  const { service, tell, conversations } = await play(listed('a', 'legacy_plain'));
  service.records.push(record(1));
  const conversation = conversations.get('a');
  await conversation.load();
  // Keeps the requests open and lets the test answer them in an order of its choice.
  const answers: ((count: number) => void)[] = [];
  service.chatsApi.getReactions.mockImplementation(
    () =>
      new Promise((resolve) => {
        answers.push((count) => resolve({ reactions: [{ emoji: '🔥', count, me: false, users: [] }] }));
      }),
  );
  tell('reaction:added', { chatId: 'a', messageId: 'm1' });
  tell('reaction:added', { chatId: 'a', messageId: 'm1' });
  // The second request is answered first, with 2 reactions. The answer to the first, with 1, comes
  // later but is older and must be dropped.
  answers[1]?.(2);
  await vi.waitFor(() => expect(conversation.find('m1')?.reactions?.[0]?.count).toBe(2));
  answers[0]?.(1);
  // Gives the late answer a turn to be applied; without the pause the check could pass too early.
  await new Promise((resolve) => setTimeout(resolve));
  expect(conversation.find('m1')?.reactions?.[0]?.count).toBe(2);
});

test('a missed call counts, is announced, and is read with the whole chat', async () => {
  const { service, tell, list, shown, visible, conversations } = await play(listed('a', 'legacy_plain'));
  await conversations.get('a').load();
  const call = {
    id: 'call',
    chatId: 'a',
    callerId: 'other',
    calleeId: userId,
    status: 'missed' as const,
    startedAt: timeOf(5),
    endedAt: timeOf(6),
    mediaConnected: false,
  };
  // The service counts the call once as well, so a list read after the event agrees with the
  // badge.
  service.chats = [{ ...listed('a', 'legacy_plain'), unreadCount: 1, lastMessageAt: timeOf(5) }];
  tell('call:history_updated', call);
  // The same call is reported twice. It must neither count as 2 nor be announced again.
  tell('call:history_updated', call);
  expect(list.find('a')).toMatchObject({ unreadCount: 1, lastMessagePreview: 'Пропущенный аудиозвонок' });
  expect(shown).toHaveLength(1);
  const { markChatAsRead } = service.chatsApi;
  markChatAsRead.mockImplementation(async () => {
    service.chats = [listed('a', 'legacy_plain')];
    return {};
  });
  conversations.get('a').show();
  visible.set('a');
  await vi.waitFor(() => expect(list.find('a')?.unreadCount).toBe(0));
  // The receipt names no message, because the chat holds nothing but the call. It therefore
  // applies to the chat as a whole.
  expect(markChatAsRead).toHaveBeenCalledWith('a', undefined);
});

test('a missed call is counted at once in a protected chat that was open before', async () => {
  const { tell, list, conversations } = await play(listed('a', 'e2ee_required'));
  await conversations.get('a').load();
  tell('call:history_updated', {
    id: 'call',
    chatId: 'a',
    callerId: 'other',
    calleeId: userId,
    status: 'missed',
    mediaConnected: false,
    startedAt: timeOf(5),
    endedAt: timeOf(6),
  });
  // Checked right after the event without waiting, so the badge cannot come from a list that was
  // read again.
  expect(list.find('a')).toMatchObject({ unreadCount: 1, lastMessagePreview: 'Пропущенный аудиозвонок' });
});

// In the first case the caller wrote at minute 7, during a call from 5 to 8. The 1 counts that
// message alone, and the call makes it 2. In the second the list has no time to compare with, and
// its 1 already includes the call.
test.each([
  ['whose caller wrote while it rang', timeOf(7), 1, 2],
  ['that a list without its time has counted already', null, 1, 1],
])('a missed call %s counts once', async (_, lastMessageAt, before, after) => {
  const chat = { ...listed('a', 'e2ee_required'), lastMessageAt };
  const { service, tell, list } = await play({ ...chat, unreadCount: before });
  // The service's own count after the call. Whatever the event adds at first, the list has to
  // settle at this number.
  service.chats = [{ ...chat, unreadCount: after }];
  tell('call:history_updated', {
    id: 'call',
    chatId: 'a',
    callerId: 'other',
    calleeId: userId,
    status: 'missed',
    mediaConnected: false,
    startedAt: timeOf(5),
    endedAt: timeOf(8),
  });
  await vi.waitFor(() => expect(list.find('a')?.unreadCount).toBe(after));
});

test('a call stays the latest thing in a protected chat until somebody writes', async () => {
  const { tell, list } = await play(listed('a', 'e2ee_required'));
  tell('call:history_updated', {
    id: 'call',
    chatId: 'a',
    callerId: userId,
    calleeId: 'other',
    status: 'unanswered',
    mediaConnected: false,
    startedAt: timeOf(5),
    endedAt: timeOf(6),
  });
  // The refreshed list says nothing of the call, and yet the call must survive it as the latest
  // entry.
  await list.refresh();
  // Minute 4 lies before the call of minute 5, so the older message must not take its place. The
  // one of minute 7 below does.
  list.setLocalHistory('a', { lastMessagePreview: 'Старое', lastMessageAt: timeOf(4) });
  expect(list.find('a')?.lastMessagePreview).toBe('Нет ответа');
  list.setLocalHistory('a', { lastMessagePreview: 'Новое', lastMessageAt: timeOf(7) });
  expect(list.find('a')?.lastMessagePreview).toBe('Новое');
});

test('the only message of a protected chat leaves the list once it is deleted, with or without an event', async () => {
  const { service, tell, list } = await play(listed('a', 'e2ee_required'));
  const { latestMessage, localPreviews } = service.protectedChats;
  // Sets two answers together, the latest message of one chat and the previews of the whole list.
  // They have to agree, or one way of reading could bring back what the other has just removed.
  const have = (message: ReturnType<typeof row> | null) => {
    latestMessage.mockResolvedValue(message);
    localPreviews.mockResolvedValue({ a: message });
  };
  // Waits for the preview and its state together: a chat whose last message was deleted must
  // become 'empty', not stay 'ready' with no text.
  const shows = (preview: string | null, state: string) =>
    vi.waitFor(() => {
      expect(list.find('a')?.lastMessagePreview).toBe(preview);
      expect(list.state.getState().localHistoryStates['a']).toBe(state);
    });
  have(row(1));
  tell('mls:event', { chatId: 'a', sequence: 1 });
  await shows('text 1', 'ready');
  // First round: the deletion is reported by an event of its own.
  have(null);
  tell('mls:event', { chatId: 'a', sequence: 2 });
  await shows(null, 'empty');
  // Second round: both the message and its deletion are found by reading the list, without an
  // event.
  have(row(3));
  await list.refresh();
  await shows('text 3', 'ready');
  have(null);
  await list.refresh();
  await shows(null, 'empty');
});

test('a protected chat shows what must have been read, since it was answered', async () => {
  const { service } = await play(listed('a', 'e2ee_required'));
  // The index serves as the minute: the partner writes at 0 and 2, the user at 1 and 3.
  service.history = ['other', userId, 'other', userId].map((senderUserId, minute) =>
    row(minute, { senderUserId }),
  );
  // This one may have come from another chat, while nobody looked at this one.
  service.history.push(row(4, { forward: { snapshot: { textSource: '' }, attribution: null } }));
  const conversation = await service.open('a');
  await conversation.load();
  const own = conversation.state.getState().messages.filter(({ senderId }) => senderId === userId);
  // The partner's message of minute 2 shows that the one of minute 1 was read. After minute 3
  // there is only a forwarded message, which proves nothing, so that one stays 'sent'.
  expect(own.map(({ status }) => status)).toEqual(['read', 'sent']);
});

test('after the sign-out nothing that still arrives is announced', async () => {
  const { service, tell, shown, stop } = await play(listed('a', 'e2ee_required'));
  let answer = (_: unknown) => {};
  // The first request for a notification stays open until the test answers it. The promise runs
  // its function at once, so `answer` is the real one before the first event is sent.
  service.protectedChats.notification.mockReturnValueOnce(
    new Promise((resolve) => {
      answer = resolve;
    }),
  );
  tell('mls:event', { chatId: 'a', sequence: 1 });
  tell('mls:event', { chatId: 'a', sequence: 2 });
  // Stops while the first event waits for its text and the second waits for its turn. The answer
  // that follows must be thrown away.
  stop();
  answer({ title: 'Nadri', body: 'secret' });
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(shown).toEqual([]);
  // One request and not two: the second event was given up without asking for its text.
  expect(service.protectedChats.notification).toHaveBeenCalledTimes(1);
});

test('what came into a protected chat without a connection is announced with the next one, once', async () => {
  // Only intervals are faked. The repeated look at the list can be triggered at will, while the
  // short pauses with setTimeout still pass in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  // Registered at once, so real timers come back even if an expectation fails.
  onTestFinished(() => void vi.useRealTimers());
  const { service, tell, shown, list } = await play(
    listed('a', 'e2ee_required'),
    listed('b', 'e2ee_required'),
  );
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockResolvedValue({ title: 'Nadri', body: 'text 3' });
  // The first connection together with the list gives the state to compare with: both chats are
  // known and have nothing unread.
  tell('realtime:ready', {});
  await list.refresh();
  tell('disconnect', { reason: 'transport close' });
  service.chats = [{ ...listed('a', 'e2ee_required'), unreadCount: 2 }, listed('b', 'e2ee_required')];
  // The connection may be shaky at first, and nobody looks at the window.
  const { getChats } = service.chatsApi;
  // The first reading after the reconnection fails. Clearing the mock forgets the recorded calls
  // but keeps this queued failure.
  getChats.mockRejectedValueOnce(new TypeError('Failed to fetch')).mockClear();
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  // Nobody returns to the window, so a timer has to make the second attempt.
  vi.advanceTimersByTime(30_000);
  await vi.waitFor(() => expect(shown).toHaveLength(1));
  // The event for the same message arrives late, followed by one more 'realtime:ready'. Neither
  // may announce sequence 3 again.
  tell('mls:event', { chatId: 'a', sequence: 3 });
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  // Compares the first two arguments of the calls: chat 'a' and sequence 3, once. Chat 'b' had
  // nothing unread and was not asked about.
  expect(notification.mock.calls.map((call) => call.slice(0, 2) as unknown)).toEqual([['a', 3]]);
  getChats.mockClear();
  vi.advanceTimersByTime(300_000);
  // Once everything is announced, the repeated reading has to end: five more minutes cost no
  // request.
  expect(getChats).not.toHaveBeenCalled();
});

test('what comes while a new connection is lost at once is announced with the next one', async () => {
  const ids = ['a', 'b'];
  const { service, tell, shown, list } = await play(...ids.map((id) => listed(id, 'e2ee_required')));
  service.protectedChats.latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  // The notification's text is the chat's id, its first argument, so the checks can tell the chats
  // apart by their bodies.
  service.protectedChats.notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  tell('disconnect', { reason: 'transport close' });
  // The connection breaks again before the list could be read, so this short connection must not
  // become the new point of comparison.
  service.chatsApi.getChats.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  tell('realtime:ready', {});
  tell('disconnect', { reason: 'transport close' });
  for (const id of ids) {
    // The chats get their badges one by one, each followed by a refresh while offline. Both must
    // still count as news when the connection is back.
    service.chats = service.chats.map((chat) => (chat.id === id ? { ...chat, unreadCount: 1 } : chat));
    await list.refresh();
  }
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(ids));
});

test('what a bad connection keeps from being read at first is announced a little later', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const ids = ['a', 'b'];
  const { service, tell, shown } = await play(...ids.map((id) => listed(id, 'e2ee_required')));
  const { latestMessage, notification } = service.protectedChats;
  notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  // The failure hits the first chat that is read, 'a'. The later readings, including that of 'b',
  // succeed.
  latestMessage.mockRejectedValueOnce(cryptoNetworkError());
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  tell('disconnect', { reason: 'transport close' });
  service.chats = service.chats.map((chat) => ({ ...chat, unreadCount: 1 }));
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  // A chat that cannot be read must not hold up the others.
  expect(shown.map(({ body }) => body)).toEqual(['b']);
  // The next look at the list takes up 'a' again, and 'b' is not announced a second time.
  vi.advanceTimersByTime(30_000);
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(['b', 'a']));
});

test('the list is not read again and again for ever because of a chat that can never be read', async () => {
  // The performance clock is faked too, so that time measured with it moves along with the
  // intervals. The pauses with setTimeout stay real.
  vi.useFakeTimers({ toFake: ['performance', 'setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { service, tell } = await play(listed('a', 'e2ee_required'));
  const { latestMessage } = service.protectedChats;
  // This chat fails at each attempt, so trying until it succeeds would have no end.
  latestMessage.mockRejectedValue(cryptoNetworkError());
  tell('disconnect', { reason: 'transport close' });
  service.chats = service.chats.map((chat) => ({ ...chat, unreadCount: 1 }));
  tell('realtime:ready', {});
  const aMoment = () => new Promise((resolve) => setTimeout(resolve, 5));
  await aMoment();
  // Six rounds of ten minutes make an hour. The real pause in each round lets open requests
  // finish, so the next round does not meet one that is still running.
  for (let minutes = 0; minutes < 60; minutes += 10) {
    vi.advanceTimersByTime(600_000);
    await aMoment();
  }
  const { getChats } = service.chatsApi;
  // Counts from here on: after that hour, ten more minutes must pass without a request for the
  // list.
  getChats.mockClear();
  vi.advanceTimersByTime(600_000);
  await aMoment();
  expect(getChats).not.toHaveBeenCalled();
});

test('what is being read when the connection is lost is announced as soon as it is back', async () => {
  // The intervals are faked and this test does not move them on, so the announcement cannot come
  // from a repeated look at the list.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  onTestFinished(() => void vi.useRealTimers());
  const { service, tell, shown } = await play(listed('a', 'e2ee_required'));
  const { latestMessage, notification } = service.protectedChats;
  notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  let fail = (_: Error) => {};
  // The first reading hangs until the test calls `fail`, across the whole loss and return of the
  // connection.
  latestMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  tell('disconnect', { reason: 'transport close' });
  service.chats = service.chats.map((chat) => ({ ...chat, unreadCount: 1 }));
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(latestMessage).toHaveBeenCalled());
  tell('disconnect', { reason: 'transport close' });
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  // The old reading fails after the new connection has begun. Its failure must start another
  // attempt for 'a' at once instead of ending the matter.
  fail(cryptoNetworkError());
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(['a']));
});

test('what a new outage keeps from being announced is announced after it, and nothing twice', async () => {
  const ids = ['a', 'b'];
  const { service, tell, shown } = await play(...ids.map((id) => listed(id, 'e2ee_required')));
  const { latestMessage, notification } = service.protectedChats;
  notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  // Reading 'b' breaks the connection from within, so the outage falls between the successful
  // reading of 'a' and its announcement.
  latestMessage.mockImplementation(async (...[id]: unknown[]) => {
    if (id === 'b') {
      tell('disconnect', { reason: 'transport close' });
      throw new TypeError('Failed to fetch');
    }
    return { ...row(3), sequence: 3 };
  });
  tell('disconnect', { reason: 'transport close' });
  service.chats = service.chats.map((chat) => ({ ...chat, unreadCount: 1 }));
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(latestMessage).toHaveBeenCalledTimes(2));
  // Replaced before the next connection, or reading 'b' would cut it off once more.
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  tell('realtime:ready', {});
  // Exactly one notification for each: 'a' is neither lost through the outage nor repeated after
  // it.
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(ids));
});

test('only what is new and still unread is announced once the connection is back', async () => {
  const ids = ['slow', 'called', 'read meanwhile'];
  const { service, tell, shown, list, clock } = await play(...ids.map((id) => listed(id, 'e2ee_required')));
  const { latestMessage, localPreviews, notification } = service.protectedChats;
  const old = { ...row(3), sequence: 3 };
  // For the chat 'called' the device already has sequence 3 as its latest message, so its badge
  // must have another cause than a message.
  localPreviews.mockResolvedValue({ called: old });
  await list.refresh();
  let answer = () => {};
  const isCaughtUp = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // 'called' answers at once with the old message. The other two wait until the test releases them
  // and then give sequence 4, which is new.
  latestMessage.mockImplementation(async (...[chatId]: unknown[]) => {
    if (chatId === 'called') return old;
    await isCaughtUp;
    return { ...row(4), sequence: 4 };
  });
  notification.mockImplementation(async (...[chatId]: unknown[]) => ({ title: 'Nadri', body: chatId }));
  // Lists the three chats and gives a badge of 1 to those named, 0 to the rest.
  const unread = (chatIds: string[]) =>
    ids.map((id) => ({ ...listed(id, 'e2ee_required'), unreadCount: Number(chatIds.includes(id)) }));
  // Lies between minute 3 and minute 4: the old message came before this connection, the new one
  // after it.
  clock.now = Date.parse(timeOf(3)) + 30_000;
  tell('realtime:ready', {});
  tell('disconnect', { reason: 'transport close' });
  service.chats = unread(ids);
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(latestMessage).toHaveBeenCalled());
  service.chats = unread(['slow', 'called']);
  // The chat is read on another device while its message is still being fetched. The badge seen at
  // the start of the reading no longer counts.
  tell('chat:read', { chatId: 'read meanwhile', userId, lastReadAt: timeOf(5) });
  answer();
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(shown.map(({ body }) => body)).toEqual(['slow']);
});

test('what others wrote during an outage is announced also where the user has read and written meanwhile', async () => {
  const unread = (id: string, unreadCount: number, minute: number) => ({
    ...listed(id, 'e2ee_required'),
    unreadCount,
    lastMessageAt: timeOf(minute),
  });
  const ids = ['written', 'read', 'read on the phone'];
  // The index is the unread count before the outage: 0, 1 and 2. Afterwards each has 1, so the
  // count has risen, stayed the same and fallen.
  const { service, tell, shown } = await play(...ids.map((id, index) => unread(id, index, 1)));
  // The newest message, of minute 3, is the user's own. The one to announce is the message before
  // it.
  service.history = [row(1), row(2), row(3, { senderUserId: userId })];
  service.protectedChats.latestMessage.mockResolvedValue(service.history.at(-1)!);
  service.protectedChats.notification.mockImplementation(async (...[chatId, sequence]: unknown[]) => ({
    body: `${chatId} ${sequence}`,
  }));
  tell('disconnect', { reason: 'transport close' });
  service.chats = ids.map((id) => unread(id, 1, 3));
  tell('realtime:ready', {});
  // The number in the text is the sequence passed on: 2, the last message of somebody else,
  // although the latest message is a later one.
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(ids.map((id) => `${id} 2`)));
});

test('what was unread before an outage is not announced because the user has read some of it elsewhere', async () => {
  const unread = (unreadCount: number) => ({
    ...listed('a', 'e2ee_required'),
    unreadCount,
    lastMessageAt: timeOf(3),
  });
  const { service, list, tell, shown, clock } = await play(unread(3));
  const { latestMessage, localPreviews, notification } = service.protectedChats;
  // This device has read only the first one.
  localPreviews.mockResolvedValue({ a: { ...row(1), sequence: 1 } });
  // Tells the list that the device has sequence 1, while the service will give 3 as the latest.
  // That difference alone must not make the message new.
  await list.refresh();
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockResolvedValue({ title: 'Nadri', body: 'text 3' });
  // Later than minute 3, so the unread messages were all there before this connection.
  clock.now = Date.parse(timeOf(3)) + 30_000;
  tell('realtime:ready', {});
  tell('disconnect', { reason: 'transport close' });
  // The count falls from 3 to 1 and the time of the last message stays the same: somebody has
  // read, nobody has written.
  service.chats = [unread(1)];
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(shown).toEqual([]);
});

test('what came during an outage is announced also where the service only tells when the plain history ended', async () => {
  // The time stays at minute 1 before and after the outage, although the new message is of minute
  // 3. The news can be recognised by the count, which goes from 0 to 1, but not by this time.
  const unread = (unreadCount: number) => ({
    ...listed('a', 'e2ee_required'),
    unreadCount,
    lastMessageAt: timeOf(1),
  });
  const { service, tell, shown } = await play(unread(0));
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockResolvedValue({ title: 'Nadri', body: 'text 3' });
  tell('disconnect', { reason: 'transport close' });
  service.chats = [unread(1)];
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(['text 3']));
});

// The numbers are the badge at the first connection and the one just before the loss. In both
// cases the badge does not change during the outage itself, so comparing before and after it would
// find nothing.
test.each([
  ['came before the loss was noticed', 0, 1],
  ['came in place of one that was read on the phone', 1, 1],
])('what %s is announced after the outage', async (_, atFirst, whenLost) => {
  const unread = (unreadCount: number) => ({ ...listed('a', 'e2ee_required'), unreadCount });
  const { service, list, tell, shown } = await play(unread(atFirst));
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockResolvedValue({ title: 'Nadri', body: 'text 3' });
  tell('realtime:ready', {});
  service.chats = [unread(whenLost)];
  // The list learns of the badge while the connection still seems to work and no event has come
  // for the message.
  await list.refresh();
  tell('disconnect', { reason: 'transport close' });
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(['text 3']));
});

test('what came during an outage is announced though the clock was ahead when the connection began', async () => {
  const { service, tell, shown, clock } = await play(listed('a', 'e2ee_required'));
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockResolvedValue({ title: 'Nadri', body: 'text 3' });
  // The connection begins at a wrong minute 10. Compared with that, the message of minute 3 would
  // look old.
  clock.now = Date.parse(timeOf(10));
  tell('realtime:ready', {});
  // The clock is right again before the loss. At minute 2 the message still lies ahead and has to
  // be announced.
  clock.now = Date.parse(timeOf(2));
  tell('disconnect', { reason: 'transport close' });
  service.chats = [{ ...listed('a', 'e2ee_required'), unreadCount: 1 }];
  tell('realtime:ready', {});
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(['text 3']));
});

test('an outage without news announces nothing that an earlier one has left out', async () => {
  const ids = Array.from({ length: 8 }, (_, index) => `chat ${index}`);
  const { service, tell, shown, clock } = await play(...ids.map((id) => listed(id, 'e2ee_required')));
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  tell('disconnect', { reason: 'transport close' });
  service.chats = service.chats.map((chat) => ({ ...chat, unreadCount: 1 }));
  // Later than the messages of minute 3, so for the second outage they belong to the time before.
  clock.now = Date.parse(timeOf(4));
  tell('realtime:ready', {});
  // Five of the eight chats are announced and three are left out. The pause that follows makes
  // sure that no sixth one is on its way.
  await vi.waitFor(() => expect(shown).toHaveLength(5));
  await new Promise((resolve) => setTimeout(resolve, 5));
  tell('disconnect', { reason: 'transport close' });
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  // Nothing has changed during the second outage, so the three that were left out must not be made
  // up for now.
  expect(shown).toHaveLength(5);
});

test('what was announced is not announced again after an outage, however busy another chat was', async () => {
  const { service, tell, shown } = await play(listed('a', 'e2ee_required'), listed('busy', 'e2ee_required'));
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  tell('realtime:ready', {});
  // Chat 'a' keeps its badge through the outage, so it still looks unread when the connection
  // returns.
  service.chats = [{ ...listed('a', 'e2ee_required'), unreadCount: 1 }, listed('busy', 'e2ee_required')];
  tell('mls:event', { chatId: 'a', sequence: 3 });
  // The other chat gets 2,001 events after the one of 'a'. If announced messages were remembered
  // in one short list for all chats, the entry of 'a' could have been pushed out by then.
  for (let sequence = 1; sequence <= 2_001; sequence += 1) tell('mls:event', { chatId: 'busy', sequence });
  // The busy chat may be announced as well, so the check counts the notifications of 'a' alone.
  const ofA = () => shown.filter(({ body }) => (body as unknown) === 'a');
  await vi.waitFor(() => expect(ofA()).toHaveLength(1));
  tell('disconnect', { reason: 'transport close' });
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(ofA()).toHaveLength(1);
});

test('a reaction that comes right after an outage hides no message from it', async () => {
  const { service, tell, shown } = await play(listed('a', 'e2ee_required'));
  const { latestMessage, notification } = service.protectedChats;
  latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  // Sequence 4 has no text to announce, as a reaction has none; sequence 3 is the message.
  notification.mockImplementation(async (...[, sequence]: unknown[]) =>
    sequence === 3 ? { title: 'Nadri', body: 'text 3' } : undefined,
  );
  tell('disconnect', { reason: 'transport close' });
  service.chats = [{ ...listed('a', 'e2ee_required'), unreadCount: 1 }];
  tell('realtime:ready', {});
  // Follows the new connection at once, before the message can have been read. Taking 4 as the
  // last announced sequence would hide sequence 3.
  tell('mls:event', { chatId: 'a', sequence: 4 });
  await vi.waitFor(() => expect(shown.map(({ body }) => body)).toEqual(['text 3']));
});

test('after a weekend with news in all chats, only the first ones are announced', async () => {
  const ids = Array.from({ length: 40 }, (_, index) => `chat ${index}`);
  const { service, tell, shown } = await play(...ids.map((id) => listed(id, 'e2ee_required')));
  service.protectedChats.latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  service.protectedChats.notification.mockImplementation(async (...[body]: unknown[]) => ({ body }));
  tell('disconnect', { reason: 'transport close' });
  // All 40 chats have news, and the first one is muted.
  service.chats = ids.map((id) => ({ ...listed(id, 'e2ee_required'), unreadCount: 2, muted: id === ids[0] }));
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 20));
  // Chats 1 to 5: the muted chat 0 is not announced and does not use up one of the five places
  // either.
  expect(shown.map(({ body }) => body)).toEqual(ids.slice(1, 6));
});

test('a connection that is lost before the chats are known makes nothing old new', async () => {
  const { service, tell, shown, list, clock } = await play();
  service.protectedChats.latestMessage.mockResolvedValue({ ...row(3), sequence: 3 });
  service.protectedChats.notification.mockResolvedValue({ title: 'Nadri', body: 'text 3' });
  // Puts the list back to the state before its first loading, so the connection begins without
  // anything to compare with.
  list.state.setState({ loaded: false });
  service.chats = [{ ...listed('a', 'e2ee_required'), unreadCount: 1 }];
  // The message of minute 3 is older than the connection. When the chat turns up with a badge
  // later, that badge is old too.
  clock.now = Date.parse(timeOf(3)) + 30_000;
  tell('realtime:ready', {});
  tell('disconnect', { reason: 'transport close' });
  tell('realtime:ready', {});
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(shown).toEqual([]);
});

test('a protected chat shows after a restart that others have read it', async () => {
  const { tell, service } = await play(listed('a', 'e2ee_required'));
  tell('chat:read', { chatId: 'a', userId: 'other', lastReadAt: timeOf(1) });
  // A new service with the same storage stands for the restart: what others have read can only
  // come from what was stored there.
  const restarted = new PlayedService(listed('a', 'e2ee_required'));
  restarted.history = [1, 2].map((minute) => row(minute, { senderUserId: userId }));
  // Has to be in place before `open`, which creates the conversation from these services.
  Object.assign(restarted.services, { readByOthers: new ReadByOthers(service.storage, userId) });
  const conversation = await restarted.open('a');
  await conversation.load();
  // The partner had read up to minute 1, so m1 is 'read' and m2, written later, is still 'sent'.
  expect(conversation.state.getState().messages.map(({ status }) => status)).toEqual(['read', 'sent']);
});

test("a channel's chat, which no list has, is joined while it is shown and again with a new connection", async () => {
  const { service, conversations, realtime, tell } = await play();
  service.chats = [listed('channel', 'e2ee_required')];
  service.connected = true;
  const conversation = conversations.get('channel');
  // The first attempt to join fails, so the test also shows that a failure does not keep the chat
  // from being joined later.
  realtime.joinChat.mockRejectedValueOnce(new Error('chat:join failed'));
  const leave = conversation.show();
  // Showing the chat joins it at once, since the service counts as connected.
  expect(realtime.joinChat).toHaveBeenCalledWith('channel');
  await vi.waitFor(() =>
    expect(conversation.state.getState().actionError).toMatchObject({ title: 'Соединение нестабильно' }),
  );
  tell('realtime:ready', {});
  // The second join comes from the new connection, while the chat is still shown.
  expect(realtime.joinChat).toHaveBeenCalledTimes(2);
  leave();
  // Once the chat is left, a new connection must not join it again, so the number stays at 2.
  tell('realtime:ready', {});
  expect(realtime.joinChat).toHaveBeenCalledTimes(2);
});

test('a listed chat that could not be joined is joined with the next connection', async () => {
  const { service, list, realtime, tell } = await play(listed('a', 'legacy_plain'));
  // Set after `play`, so it affects the chat 'b' that appears next and not what was asked for
  // before.
  realtime.joinChat.mockRejectedValue(new Error('chat:join timeout'));
  service.chats = [listed('a', 'legacy_plain'), listed('b', 'legacy_plain')];
  await list.refresh();
  expect(realtime.joinChat).toHaveBeenLastCalledWith('b');
  realtime.joinChat.mockClear();
  tell('realtime:ready', {});
  // Only 'b' is asked for again: it is the chat whose joining failed, and 'a' has no failed
  // attempt to make up for.
  expect(realtime.joinChat.mock.calls).toEqual([['b']]);
});

test('pins that changed without a connection are read with the next one', async () => {
  const { service, conversations, tell } = await play(listed('a', 'legacy_plain'));
  const conversation = conversations.get('a');
  conversation.show();
  // The pin is added after the first loading, so it has to come from a reading that the new
  // connection starts.
  await vi.waitFor(() => expect(conversation.state.getState().loaded).toBe(true));
  const pin = {
    messageId: 'm3',
    pinnedByUserId: 'other',
    pinnedAt: timeOf(9),
    createdAt: timeOf(3),
    text: 'text 3',
  };
  service.chatsApi.getPinnedMessages.mockImplementation(async () => ({ pinnedMessages: [pin] }) as never);
  tell('realtime:ready', {});
  await vi.waitFor(() =>
    expect(conversation.state.getState().pinnedMessages).toMatchObject([{ messageId: 'm3' }]),
  );
});

test('a mention in a channel that was never opened is announced, whatever becomes of requests', async () => {
  const { service, tell, shown } = await play(listed('a', 'legacy_plain'));
  // Asking the service about the unknown chat would fail. The announcement has to do without such
  // a request.
  service.chatsApi.getChat.mockRejectedValue(new TypeError('Failed to fetch'));
  // The device knows 'staff' as protected, so the plain mention there must be ignored, while the
  // one in 'channel' is announced.
  service.groups.add('staff');
  for (const chatId of ['staff', 'channel']) {
    const { id: messageId, ...message } = record(1);
    // The ordinary message comes first and names a community. It is not announced in either chat;
    // the mention that follows has an id of its own.
    tell('message:new', { ...message, messageId, chatId, communityId: 'club' });
    const mention = { messageId: `in ${chatId}`, chatId, senderId: 'other', senderDisplayName: 'Борис' };
    tell('mention:new', { ...mention, communityName: 'Клуб', channelName: chatId, text: 'ты где?' });
  }
  // One notification for two mentions, with the text taken from the event itself.
  await vi.waitFor(() => expect(shown).toMatchObject([{ chatId: 'channel', body: 'ты где?' }]));
  expect(service.chatsApi.getChat).not.toHaveBeenCalled();
});
