/*
 * Drives whole conversations against a played service and checks what their state shows when
 * pages, events, clicks and failures come in awkward orders. Plain chats read pages from `records`
 * and get events through `conversation.plain`, while protected ones read rows from `history`.
 * Messages are made by minute, so id m7, 'text 7' and `timeOf(7)` belong together and lists can be
 * compared as numbers. Many tests hold an answer back with `service.hold()` or an open promise, do
 * something meanwhile and then let it go, so the order of the steps is the point of the test.
 */
import { RequestTimeoutError } from '@nadri/api-client';
import { ChatWaitingError, enrollmentKeyWaiting, newCodeWaiting } from '@nadri/shared/e2ee/enrollment-error';
import { beforeEach, expect, test, vi } from 'vitest';
import { emptyDraftValue } from '../../content/draft-value';
import type { Message } from '../../content/message';
import { readPlainMessage } from '../../content/plain-messages';
import { chatNotReadyText } from '../../core/user-error-message';
import type { ProtectedChats } from '../../e2ee/protected-chats';
import { cryptoNetworkError, onItsWay } from '../../e2ee/transport-errors';
import { Corrections } from '../composer/corrections';
import { writtenIn } from '../composer/written';
import { listed, minutes, PlayedService, record, row, timeOf, userId } from '../testing/played-chats';
import { AccountConversation } from './account-conversation';

// Many tests below make requests fail on purpose, and this keeps what is logged about them out of
// the output. It also means that an unexpected warning makes no test fail.
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});

/**
 * Cuts the first letter off each id, so 'm12' becomes 12. An id such as 'local' would become NaN,
 * which makes a comparison with numbers fail.
 */
const ids = (conversation: AccountConversation) =>
  conversation.state.getState().messages.map(({ id }) => Number(id.slice(1)));
/**
 * Delivers the message of that minute as an event and does nothing if the conversation has no
 * `plain`. The message is not added to `service.records`, so a test that wants later pages to hold
 * it must push it there too.
 */
const arrive = (conversation: AccountConversation, minute: number) =>
  conversation.plain?.receive(readPlainMessage(record(minute))!);

/**
 * Opens a plain chat whose service holds messages 1 to `count`. Nothing is loaded yet: a test that
 * needs messages on screen must call `load` or `show` itself.
 */
async function openPlain(count: number) {
  const service = new PlayedService(listed('chat', 'legacy_plain'));
  service.records = minutes(1, count).map((minute) => record(minute));
  const conversation = await service.open('chat');
  return { service, conversation };
}

test('a message that arrives while the page loads stays', async () => {
  const { service, conversation } = await openPlain(3);
  const release = service.hold();
  const loading = conversation.load();
  // The event has to come after the page was asked for, or there would be no overlap to test. The
  // page holds 1 to 3, so message 4 stays only if the answer is merged into the list instead of
  // replacing it.
  await vi.waitFor(() => expect(service.messagesApi.getMessages).toHaveBeenCalled());
  arrive(conversation, 4);
  release();
  await loading;
  expect(ids(conversation)).toEqual([1, 2, 3, 4]);
});

// With `false` the deletion and the reading concern messages that the conversation does not hold
// yet, with `true` they change messages on screen. In both cases the page that follows still
// carries 'text 1' and must not bring it back.
test.each([false, true])(
  'what is deleted or read while a page loads stays so (shown before: %s)',
  async (isLoaded) => {
    const { service, conversation } = await openPlain(2);
    service.records[1] = record(2, { senderId: userId });
    if (isLoaded) await conversation.load();
    // Forgets the call of the first load. Otherwise the wait below would be over before the second
    // page is asked for.
    service.messagesApi.getMessages.mockClear();
    const release = service.hold();
    const loading = conversation.load();
    await vi.waitFor(() => expect(service.messagesApi.getMessages).toHaveBeenCalled());
    conversation.plain!.deleted('m1');
    // The time is exactly that of m2, and m2 is expected to be read, so the limit includes its own
    // moment. The message was made the user's own above, because the status tells what others have
    // read of it.
    conversation.history.readByOther(timeOf(2));
    release();
    await loading;
    expect(conversation.find('m1')).toMatchObject({ text: null, isDeleted: true });
    expect(conversation.find('m2')).toMatchObject({ text: 'text 2', status: 'read' });
  },
);

test('an own message is one message, whether the upload, an event or a page brings it', async () => {
  const { service, conversation } = await openPlain(1);
  await conversation.load();
  const own = { senderId: userId, clientMessageId: 'c1' };
  // The upload shows the message under the id 'local', while the page brings it as m2. The shared
  // `clientMessageId` 'c1' ties the two together and the id of the service takes over; if both
  // stayed, the list would have a third entry.
  conversation.plain!.receive(readPlainMessage(record(2, { ...own, id: 'local' }))!);
  service.records.push(record(2, own));
  await conversation.refresh();
  arrive(conversation, 2);
  expect(ids(conversation)).toEqual([1, 2]);
});

test('an own message is awaited for as long as its chat cannot be read, but not when it was deleted', async () => {
  const { service, conversation } = await openPlain(1);
  // Before the first load there is no list in which the message could be missing, so the answer is
  // true at once, even though the service has no m2 yet.
  expect(await conversation.awaitSent('m2')).toBe(true);
  await conversation.load();
  service.records.push(record(2));
  service.messagesApi.getMessages.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  // False means that the chat could not be read and the message has to be awaited further. The
  // rejection was set for one request, so the next call reads the page and finds m2.
  expect(await conversation.awaitSent('m2')).toBe(false);
  expect(await conversation.awaitSent('m2')).toBe(true);
  expect(ids(conversation)).toEqual([1, 2]);
  // A page that was read without bringing the message ends the waiting too. True therefore does
  // not promise that the message is on screen, only that there is nothing left to wait for.
  expect(await conversation.awaitSent('deleted')).toBe(true);
});

test('a late answer to what was just sent takes back nothing that events have brought', async () => {
  const { conversation } = await openPlain(1);
  await conversation.load();
  const sent = record(2, { senderId: userId });
  conversation.plain!.receive(readPlainMessage(sent)!);
  conversation.history.readByOther(timeOf(2));
  conversation.plain!.deleted('m2');
  // The answer describes m2 as it was when it was sent, and it is applied after the reading and
  // the deletion. Merging has to keep both of these later facts; taking the answer as the newest
  // state would bring the text back.
  conversation.showSent({ messageId: 'm2', ...sent });
  expect(conversation.find('m2')).toMatchObject({ status: 'read', isDeleted: true });
});

test('a second edit stays on screen when the event of the first one arrives, whatever it tells of mentions', async () => {
  const { conversation } = await openPlain(1);
  await conversation.load();
  const mention = { type: 'all', start: 0, length: 4 } as const;
  for (const text of ['@all раз', '@all два']) {
    conversation.change('m1', { text, isEdited: true, mentions: [{ ...mention, displayText: '@all' }] });
  }
  conversation.plain!.edited('m1', { text: '@all раз', isEdited: true, mentions: [mention] });
  expect(conversation.find('m1')?.text).toBe('@all два');
  conversation.plain!.edited('m1', { text: '@all три' });
  expect(conversation.find('m1')?.text).toBe('@all три');
});

test('a message that was just sent is shown without its event or a page, and hides no gap before it', async () => {
  const { service, conversation } = await openPlain(20);
  await conversation.load();
  // The connection has broken without anybody noticing.
  service.records.push(...minutes(21, 140).map((minute) => record(minute)));
  conversation.showSent({ messageId: 'm140', ...record(140) });
  expect(ids(conversation)).toEqual([...minutes(1, 20), 140]);
  await conversation.refresh();
  // The newest page holds 50 messages, 91 to 140, and the last one known before them is 20.
  // Message 140 was on screen already, but it must not pass for a link between the two parts, or
  // 21 to 90 would be missing without a sign.
  expect(conversation.state.getState().historyGaps).toEqual([{ before: timeOf(91), until: timeOf(20) }]);
});

test('a user who reads far back keeps the place when the newest page is read again', async () => {
  const { service, conversation } = await openPlain(200);
  await conversation.load();
  await conversation.loadOlder();
  await conversation.loadOlder();
  const before = conversation.state.getState().messages;
  // The first load brings 151 to 200, and two older pages of 50 lead back to 51.
  expect(ids(conversation)).toEqual(minutes(51, 200));
  await conversation.refresh();
  // Compares the array itself, not its content: a refresh that brings nothing new must keep the
  // same list, so that nothing is drawn again.
  expect(conversation.state.getState().messages).toBe(before);
  service.records.push(record(201));
  await conversation.refresh();
  expect(conversation.state.getState().messages.slice(0, -1)).toEqual(before);
  // Index 7 is message 58, since the list begins at 51. Its object has to be the very same one
  // after message 201 was added, which the comparison by content above would not prove.
  expect(conversation.state.getState().messages[7]).toBe(before[7]);
});

test('what was missed without a connection is a gap until it is filled', async () => {
  const { service, conversation } = await openPlain(20);
  await conversation.load();
  conversation.history.connectionLost();
  service.records.push(...minutes(21, 140).map((minute) => record(minute)));
  // The first message after the connection is back comes before the page does.
  arrive(conversation, 140);
  await conversation.refresh();
  // Message 140 came as an event before the page, yet the gap reaches from 91, the oldest of the
  // page, down to 20, the last one from before the loss. The loss has to be remembered until a
  // page shows how much is missing.
  expect(conversation.state.getState().historyGaps).toEqual([{ before: timeOf(91), until: timeOf(20) }]);
  await conversation.fillGap(conversation.state.getState().historyGaps[0]!, false);
  // With `false` the gap is filled from its newer end: the 50 messages before 91 are 41 to 90, so
  // `before` moves to 41 and `until` stays. The next 50 would reach past 20, which closes the gap.
  expect(conversation.state.getState().historyGaps).toEqual([{ before: timeOf(41), until: timeOf(20) }]);
  await conversation.fillGap(conversation.state.getState().historyGaps[0]!, false);
  expect(conversation.state.getState().historyGaps).toEqual([]);
  expect(ids(conversation)).toEqual(minutes(1, 140));
});

/** Loads all that the window offers to load. */
async function readAll(conversation: AccountConversation): Promise<number[]> {
  const { state } = conversation;
  // Takes the first gap anew from the state in each round, because a fill replaces the gap and the
  // old object would point to a place already filled. A gap that did not shrink would keep this
  // loop from ending.
  for (let gap = state.getState().historyGaps[0]; gap; gap = state.getState().historyGaps[0]) {
    await conversation.fillGap(gap, false);
  }
  // Runs after the gaps are closed and adds what lies before the oldest message. Together the two
  // loops show whether each missing message can still be reached from the window.
  while (state.getState().hasMoreHistory) await conversation.loadOlder();
  return ids(conversation);
}

test('a chat that was empty when the connection was lost offers all that was written meanwhile', async () => {
  const { service, conversation } = await openPlain(0);
  await conversation.load();
  conversation.history.connectionLost();
  service.records = minutes(1, 120).map((minute) => record(minute));
  // The first message after the connection is back comes before the page does.
  arrive(conversation, 120);
  await conversation.refresh();
  // No message was known before the loss, so nothing marks where the missing part begins. The
  // newest page gives 71 to 120; 1 to 70 must stay reachable, be it through a gap or as older
  // history.
  expect(await readAll(conversation)).toEqual(minutes(1, 120));
});

test('a long list that is cut keeps the sign of what is missing in it', async () => {
  const { service, conversation } = await openPlain(50);
  await conversation.load();
  conversation.history.connectionLost();
  service.records = minutes(1, 200).map((minute) => record(minute));
  // From a search, while only the events are away.
  await conversation.jumpTo('m51');
  await conversation.refresh();
  // Cutting keeps the newest messages. The newest page is 151 to 200, so a list of 60 also holds
  // messages from the other side of the hole. If the cut dropped the gap, `readAll` would never
  // ask for what lies between.
  conversation.trim(60);
  expect(await readAll(conversation)).toEqual(minutes(1, 200));
});

test('messages that all came as events leave no gap', async () => {
  const { service, conversation } = await openPlain(20);
  await conversation.load();
  // These are 80 messages, more than one page. The refresh reads 51 to 100, which does not reach
  // back to 20, but 21 to 50 came as events over an unbroken connection. A full page alone must
  // not count as proof of a gap.
  for (const minute of minutes(21, 100)) {
    service.records.push(record(minute));
    arrive(conversation, minute);
  }
  await conversation.refresh();
  expect(conversation.state.getState().historyGaps).toEqual([]);
});

test('a jump far back loads the surroundings, and reading on goes on from there', async () => {
  const { conversation } = await openPlain(400);
  await conversation.load();
  expect(await conversation.jumpTo('m100')).toBe(true);
  const { jumpTargetMessageId, historyGaps, historyCursor } = conversation.state.getState();
  expect(jumpTargetMessageId).toBe('m100');
  expect(historyGaps).toHaveLength(1);
  // Older pages go on from the oldest message shown, which now belongs to the surroundings of m100
  // and no longer to the newest page.
  expect(historyCursor).toBe(timeOf(ids(conversation)[0]!));
  // Reads on from the message that it was led to.
  const last = ids(conversation)
    .filter((id) => id < 300)
    .at(-1)!;
  // With `true` the gap is filled from its older end, as for somebody who reads downwards:
  // `before` stays and `until` moves 25 messages on, from `last` to `last + 25`.
  await conversation.fillGap(historyGaps[0]!, true);
  expect(ids(conversation)).toContain(last + 20);
  expect(conversation.state.getState().historyGaps).toEqual([
    { before: historyGaps[0]!.before, until: timeOf(last + 25) },
  ]);
  // There is no such message. The jump answers false and leaves a reason for the user instead of
  // failing.
  expect(await conversation.jumpTo('m999')).toBe(false);
  expect(conversation.state.getState().actionError?.reason).toMatch(/глубже в истории/);
});

test('an older page that comes after the chat was left and cut leaves no hole', async () => {
  const { service, conversation } = await openPlain(300);
  await conversation.load();
  await conversation.loadOlder();
  await conversation.loadOlder();
  const release = service.hold();
  // The list holds 151 to 300 here, so the page asked for is 101 to 150. After the cut the oldest
  // message is 241, and adding the late page would leave 151 to 240 missing without a sign. It has
  // to be dropped.
  const loading = conversation.loadOlder();
  conversation.trim(60);
  release();
  await loading;
  expect(ids(conversation)).toEqual(minutes(241, 300));
  // The next page is asked for from the new oldest message: the 50 before 241 are 191 to 240.
  await conversation.loadOlder();
  expect(ids(conversation)).toEqual(minutes(191, 300));
});

test('only a conversation that is shown loads by itself and stays whole', async () => {
  const { service, conversation } = await openPlain(60);
  // Somebody who only listens to the state does not make the conversation shown. The refresh below
  // must therefore ask for nothing, as the chat was never loaded either.
  conversation.state.subscribe(() => {});
  await conversation.refresh();
  expect(service.messagesApi.getMessages).not.toHaveBeenCalled();
  const hide = conversation.show();
  await vi.waitFor(() => expect(ids(conversation)).toHaveLength(50));
  // Has no effect while the conversation is shown, since messages would vanish under the reader.
  // Once the function that `show` returned was called, the same cut leaves 10.
  conversation.trim(10);
  expect(ids(conversation)).toHaveLength(50);
  hide();
  conversation.trim(10);
  expect(ids(conversation)).toHaveLength(10);
});

test('refreshes asked for while one runs share the next', async () => {
  const { service, conversation } = await openPlain(3);
  await conversation.load();
  service.messagesApi.getMessages.mockClear();
  // The first call starts a read. The other nine cannot rely on it, as it may have begun before
  // the change they ask about, so they share one further read. That makes two requests for ten
  // calls.
  await Promise.all(minutes(1, 10).map(() => conversation.refresh()));
  expect(service.messagesApi.getMessages).toHaveBeenCalledTimes(2);
});

test('a failed first load is no empty chat, and a later one shows the messages', async () => {
  const { service, conversation } = await openPlain(3);
  service.messagesApi.getMessages.mockRejectedValueOnce(new Error('offline'));
  await conversation.load();
  // `loaded` has to stay false after the failure, because true with an empty list would look like
  // a chat without messages. The next successful load also clears the error.
  expect(conversation.state.getState()).toMatchObject({ loaded: false, messagesLoading: false });
  expect(conversation.state.getState().messagesError).toBeTruthy();
  await conversation.load();
  expect(conversation.state.getState()).toMatchObject({ loaded: true, messagesError: null });
});

test('a chat that becomes protected while its plain page loads shows nothing of it', async () => {
  const { service, conversation } = await openPlain(3);
  await conversation.load();
  service.history = [row(9)];
  const release = service.hold();
  const refreshing = conversation.refresh();
  // The first call was that of the load, so the second shows that the refresh is on its way. Only
  // then does the chat change its mode, while the plain page is still held.
  await vi.waitFor(() => expect(service.messagesApi.getMessages).toHaveBeenCalledTimes(2));
  service.chats = [listed('chat', 'e2ee_required')];
  const listing = service.list.refresh();
  release();
  await listing;
  conversation.followMode();
  await refreshing;
  // The messages loaded before have to go, and the late page must not bring them back, although it
  // was answered successfully.
  expect(ids(conversation)).toEqual([]);
  // An event of the plain chat that comes after the change must be without effect too. Only
  // message 9 of the protected history may be shown afterwards.
  arrive(conversation, 4);
  await conversation.load();
  expect(ids(conversation)).toEqual([9]);
});

test('a chat that is opened before the list opens with it, though the service leaves the question about it unanswered', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = minutes(1, 3).map((minute) => row(minute));
  // This promise never settles. The conversation is shown first and the list is read after it, so
  // waiting for the answer about this single chat would leave it empty for good.
  service.chatsApi.getChat.mockReturnValue(new Promise(() => {}));
  const conversation = new AccountConversation('chat', service.services);
  conversation.show();
  await service.list.refresh();
  await vi.waitFor(() => expect(ids(conversation)).toEqual([1, 2, 3]));
});

test('a chat that was opened before the saved ones are known is read with them', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = [row(9)];
  // The question about the chat fails once, so opening it ends in an error. When the list is known
  // later, `followMode` has to start a new load without the user doing anything.
  service.chatsApi.getChat.mockRejectedValueOnce(new Error('offline'));
  const conversation = new AccountConversation('chat', service.services);
  conversation.show();
  await vi.waitFor(() => expect(conversation.state.getState().messagesError).toBeTruthy());
  await service.list.refresh();
  conversation.followMode();
  await vi.waitFor(() => expect(ids(conversation)).toEqual([9]));
});

test('rows of a protected history that did not change stay the same objects, and quotes follow', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  const attachment = { id: 'none', originalName: 'words that were never said' };
  // The quote in the row claims a text, a sender and an attachment that m1 does not have. What is
  // shown must come from m1 itself, so none of the three may appear.
  const reply = { messageId: 'm1', quote: { id: 'm1', text: 'stale', senderId: 'forged', attachment } };
  const rows = [row(1), row(2), row(3, { reply })];
  service.history = rows;
  const conversation = await service.open('chat');
  await conversation.load();
  const before = conversation.state.getState().messages;
  service.history = [{ ...rows[0]!, textSource: 'edited' }, rows[1]!, rows[2]!, row(4)];
  await conversation.refresh();
  const after = conversation.state.getState().messages;
  // The first message has a new text and the second is untouched. The third has the same row as
  // before, but it quotes the first, so it needs a new object as well. The fourth did not exist.
  expect(after.map((message, index) => message === before[index])).toEqual([false, true, false, false]);
  expect(after[2]?.replyQuote).toMatchObject({ text: 'edited', senderId: 'other' });
  expect(after[2]?.replyQuote?.attachment).toBeUndefined();
  // A new array with the same rows. The list of messages has to remain the same object, so the
  // comparison must look at the rows and not at the array around them.
  service.history = [...service.history];
  await conversation.refresh();
  expect(conversation.state.getState().messages).toBe(after);
});

test('a message that is pinned in a protected chat appears among the pins, though its row stays the same', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = [row(1), row(2)];
  const conversation = await service.open('chat');
  await conversation.load();
  const pinned = { userId: 'other', createdAt: timeOf(3) };
  // The rows differ from the last ones only in `pinned`. Pins of a protected chat are taken from
  // its rows, so a check for changes that looks at the content alone would leave the list of pins
  // as it was, here and when the pin is gone again.
  service.history = [row(1, { pinned }), row(2)];
  await conversation.refresh();
  const pins = () => conversation.state.getState().pinnedMessages.map(({ messageId }) => messageId);
  expect(pins()).toEqual(['m1']);
  service.history = [row(1), row(2)];
  await conversation.refresh();
  expect(pins()).toEqual([]);
});

test('what somebody else has read in a chat that was left takes no newer message out of the list', async () => {
  const service = new PlayedService(listed('a', 'e2ee_required'));
  service.history = [row(1, { senderUserId: userId })];
  const conversation = await service.open('a');
  await conversation.load();
  const newest = { lastMessagePreview: 'Сборка упала', lastMessageAt: timeOf(2) };
  service.list.setLocalHistory('a', newest);
  // The conversation holds nothing newer than m1, while the list knows of a message of minute 2.
  // Marking m1 as read must not write the conversation's older preview and time over those of the
  // list.
  conversation.history.readByOther(timeOf(2));
  expect(service.list.find('a')).toMatchObject(newest);
  expect(conversation.find('m1')?.status).toBe('read');
});

test('the newest messages of a long history are shown first, and stay the same with the rest', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = minutes(1, 400).map((minute) => row(minute));
  const conversation = await service.open('chat');
  const lists: number[] = [];
  let first: unknown;
  // Notes the length of each new list and keeps the newest message of the first one. State changes
  // that leave the array alone are skipped, so loading flags do not count as lists.
  conversation.state.subscribe(({ messages }, before) => {
    if (messages === before.messages) return;
    lists.push(messages.length);
    first ??= messages.at(-1);
  });
  // The full reads return copies, so equal rows are different objects. The newest message must be
  // recognised by its content and keep its object when the list grows from 100 to 400.
  const whole = structuredClone(service.history);
  service.protectedChats.localHistory.mockResolvedValue(whole);
  service.protectedChats.history.mockResolvedValue(whole);
  await conversation.load();
  // Two lists and not three: the device and the service both return the whole history, and the
  // second answer changes nothing, so it must not produce another list.
  expect(lists).toEqual([100, 400]);
  expect(conversation.state.getState().messages.at(-1)).toBe(first);
});

test('a protected history on this device is there before the service responds', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = [row(1)];
  const conversation = await service.open('chat');
  const release = service.hold();
  const loading = conversation.load();
  // The service is still held at this point, so message 1 can only come from what the device
  // keeps.
  await vi.waitFor(() => expect(ids(conversation)).toEqual([1]));
  service.protectedChats.history.mockRejectedValueOnce(new Error('offline'));
  release();
  // Nothing is expected afterwards. The wait makes sure that the load settles without rejecting
  // before the test ends.
  await loading;
});

test('a reaction shows at once; a failed one is taken back, and what came meanwhile stays', async () => {
  const { service, conversation } = await openPlain(2);
  conversation.show();
  await conversation.load();
  // Stays an empty function until the request is made and hands out its `reject`. Calling it
  // earlier would do nothing and leave the reaction unanswered forever.
  let fail = (_: Error) => {};
  service.chatsApi.addReaction.mockReturnValueOnce(
    new Promise((_, reject) => {
      fail = reject;
    }),
  );
  const reacting = conversation.toggleReaction('m1', '🔥');
  expect(conversation.find('m1')?.reactions).toMatchObject([{ emoji: '🔥', count: 1, me: true }]);
  // Changes the text while the reaction is unanswered. The failure may take back only the
  // reaction; restoring the message as it was before the click would lose 'edited'.
  conversation.plain!.edited('m1', { text: 'edited' });
  await vi.waitFor(() => expect(service.chatsApi.addReaction).toHaveBeenCalled());
  fail(new Error('refused'));
  await reacting;
  expect(conversation.find('m1')).toMatchObject({ text: 'edited', reactions: [] });
  expect(conversation.state.getState().actionError).toBeTruthy();
});

test('votes with the same emoji are counted together, however it was chosen', async () => {
  const { service, conversation } = await openPlain(2);
  conversation.show();
  await conversation.load();
  const boris = { id: 'boris', displayName: 'Борис', avatarUrl: null };
  const vote = (emoji: string) => [{ emoji, count: 1, me: false, users: [boris] }];
  conversation.plain!.edited('m1', { reactions: vote('👎\ufe0f') });
  await conversation.toggleReaction('m1', '👎');
  await conversation.toggleReaction('m2', '👍\ufe0f');
  expect(service.chatsApi.addReaction.mock.calls.map(([, ...vote]) => vote)).toEqual([
    ['m1', '👎\ufe0f'],
    ['m2', '👍'],
  ]);
});

test('the failure of a reaction is forgotten once it is there, was clicked again, or its chat was left', async () => {
  const { service, conversation } = await openPlain(2);
  const leave = conversation.show();
  await conversation.load();
  const error = () => conversation.state.getState().actionError;
  const { addReaction } = service.chatsApi;
  addReaction.mockRejectedValue(new Error('offline'));
  await conversation.toggleReaction('m1', '🔥');
  // An event about another message must not clear the error of m1. The event below does so,
  // because it shows the user's own reaction on m1: the request failed here, yet the service has
  // it.
  conversation.plain!.edited('m2', { text: 'edited' });
  expect(error()).toBeTruthy();
  const own = { id: userId, displayName: 'Анна', avatarUrl: null };
  conversation.plain!.edited('m1', { reactions: [{ emoji: '🔥', count: 1, me: true, users: [own] }] });
  expect(error()).toBeNull();

  // The second click takes the reaction back before the first has failed. The failure then
  // concerns nothing that the user still wants, so no error may remain.
  await Promise.all([conversation.toggleReaction('m2', '🔥'), conversation.toggleReaction('m2', '🔥')]);
  expect(error()).toBeNull();

  const reacting = conversation.toggleReaction('m2', '🔥');
  // Leaves before the request has failed. The error would otherwise wait in the chat and greet the
  // user on their return.
  leave();
  await reacting;
  expect(error()).toBeNull();
});

test('a reaction that waits for its turn is not sent once the user has taken back what is on its way', async () => {
  const { service, conversation } = await openPlain(1);
  await conversation.load();
  let answer = () => {};
  const earlier = new Promise<void>((resolve) => (answer = resolve));
  // Occupies the order of m1 with work that is not finished, so the reaction below is shown but
  // cannot be sent yet.
  void conversation.inOrder('m1', () => earlier);
  const reacting = conversation.toggleReaction('m1', '🔥');
  // The cancellation comes while the reaction still waits. Its turn comes afterwards, and it has
  // to notice then that it is no longer wanted: no request goes out and the reaction disappears
  // from the message.
  conversation.noteCancellation();
  answer();
  await reacting;
  expect(service.chatsApi.addReaction).not.toHaveBeenCalled();
  expect(conversation.find('m1')?.reactions ?? []).toEqual([]);
});

test('messages that could not be deleted come back', async () => {
  const { service, conversation } = await openPlain(5);
  await conversation.load();
  service.chatsApi.deleteMessage.mockImplementation(async (...input: unknown[]) => {
    if (input[1] === 'm2' || input[1] === 'm4') throw new Error('refused');
    return {};
  });
  // The id m5 is given twice, which must not disturb the result. The failed ids come back in the
  // order in which they were given, and the number in the title counts these two and not all that
  // were asked for.
  const failed = await conversation.deleteMessages(['m1', 'm2', 'm3', 'm4', 'm5', 'm5']);
  expect(failed).toEqual(['m2', 'm4']);
  const { messages, actionError } = conversation.state.getState();
  expect(messages.filter(({ isDeleted }) => !isDeleted).map(({ text }) => text)).toEqual([
    'text 2',
    'text 4',
  ]);
  expect(actionError?.title).toBe('Не удалось удалить сообщения (2)');
});

test.each(['legacy_plain', 'e2ee_required'] as const)(
  'deleting twenty messages over a dead connection ends after one time limit: %s',
  async (mode) => {
    vi.useFakeTimers();
    const service = new PlayedService(listed('chat', mode));
    service.records = minutes(1, 20).map((minute) => record(minute));
    service.history = minutes(1, 20).map((minute) => row(minute));
    // Makes a request that hangs for `ms` and then fails. The timer starts with each call, so
    // twenty requests sent one after another would need 20 × 30 = 600 seconds.
    const failAfter = (ms: number, error: Error) => () =>
      new Promise<never>((_, reject) => setTimeout(() => reject(error), ms));
    service.chatsApi.deleteMessage.mockImplementation(failAfter(30_000, new RequestTimeoutError()));
    service.protectedChats.action.mockImplementation(failAfter(30_000, cryptoNetworkError()));
    const conversation = await service.open('chat');
    await conversation.load();
    const done = vi.fn();
    // The dialog covers the window until then.
    void conversation.deleteMessages(ids(conversation).map((id) => `m${id}`)).then(done);
    // One second more than a single limit of 30 seconds and far less than two. `done` is called by
    // now only if no message waits for the limit of another to pass first.
    await vi.advanceTimersByTimeAsync(31_000);
    // Set back before the expectations, so that one that fails does not leave stopped time to the
    // tests after it.
    vi.useRealTimers();
    expect(done.mock.calls[0]?.[0]).toHaveLength(20);
    const { messages, actionError } = conversation.state.getState();
    expect(messages.some(({ isDeleted }) => isDeleted)).toBe(false);
    expect(actionError?.title).toBe('Не удалось удалить сообщения (20)');
  },
);

test.each(['deletion', 'forward'])(
  'a %s that is still being prepared is not sent once its user has taken it back',
  async (kind) => {
    const service = new PlayedService(listed('chat', 'e2ee_required'), listed('other', 'e2ee_required'));
    service.history = [row(1)];
    const conversation = await service.open('chat');
    // A deletion is taken back in its own chat, a forward in the chat that it goes to. The
    // cancellation has to be noted there, though the work was started from `conversation`.
    const target = kind === 'deletion' ? conversation : await service.open('other');
    await conversation.load();
    const send = vi.fn();
    // Plays a preparation during which the user cancels. `isWanted` is asked only after that, so
    // an answer fixed at the start would be wrong. If the conversation passed no such function,
    // `send` would be called and the test would fail.
    const prepare = async (isWanted?: () => Promise<boolean>) => {
      target.noteCancellation();
      if ((await isWanted?.()) === false) throw new Error('cancelled');
      send();
    };
    // The question is the fifth argument of `action`, while `forward` takes it inside the object
    // that is its sixth.
    const action = (...[, , , , isWanted]: Parameters<ProtectedChats['action']>) => prepare(isWanted);
    const forward = (...[, , , , , data]: Parameters<ProtectedChats['forward']>) => prepare(data?.isWanted);
    Object.assign(service.protectedChats, { action, forward });
    if (kind === 'deletion') expect(await conversation.deleteMessages(['m1'])).toEqual([]);
    else await conversation.forward(['m1'], 'other', () => 'Борис');
    // Being cancelled is neither success nor failure: no id is reported as failed, no error is
    // shown, and the message that was to be deleted is there as before.
    expect(conversation.state.getState().actionError).toBeNull();
    expect(send).not.toHaveBeenCalled();
    expect(conversation.find('m1')?.isDeleted).toBe(false);
  },
);

async function openProtected() {
  const service = new PlayedService(listed('chat', 'e2ee_required'), listed('other', 'e2ee_required'));
  service.history = [row(1), row(2)];
  const pendingStatus = vi.fn(async () => ({ pending: false }));
  Object.assign(service.protectedChats, { pendingStatus });
  const [conversation, other] = [await service.open('chat'), await service.open('other')];
  await Promise.all([conversation.load(), other.load()]);
  // Asks anew before it reads the state, because `pendingSendActive` tells only what the last
  // check found. `pendingStatus` answers that nothing is pending unless a test says otherwise, so
  // a true comes from what the conversation itself knows.
  const canCancel = async (one = conversation) => {
    await one.checkPendingSend();
    return one.state.getState().pendingSendActive;
  };
  return { service, conversation, other, pendingStatus, canCancel };
}

test.each(['deletion', 'forward'])(
  'a %s can be cancelled before anything of it is on its way',
  async (kind) => {
    const { service, conversation, other, canCancel } = await openProtected();
    let goOn = () => {};
    const preparing = new Promise<void>((resolve) => (goOn = resolve));
    // Both actions stop at the same open promise, as if they were still being prepared.
    // `pendingStatus` knows nothing of them yet, and still the chat concerned must offer to
    // cancel.
    Object.assign(service.protectedChats, { action: () => preparing, forward: () => preparing });
    const isDeletion = kind === 'deletion';
    const work = isDeletion
      ? conversation.deleteMessages(['m1', 'm2'])
      : conversation.forward(['m1', 'm2'], 'other', () => 'Борис');
    const target = isDeletion ? conversation : other;
    expect(await canCancel(target)).toBe(true);
    goOn();
    await work;
    // The offer has to go once the work is done, or the user could cancel something that has
    // already been sent.
    expect(await canCancel(target)).toBe(false);
  },
);

test('a forward that has failed cannot be cancelled, though its user has not read that yet', async () => {
  const { service, conversation, other, canCancel } = await openProtected();
  Object.assign(service.protectedChats, { forward: () => Promise.reject(new Error('refused')) });
  await expect(conversation.forward(['m1'], 'other', () => 'Борис')).rejects.toThrow('refused');
  expect(conversation.state.getState().actionError).not.toBeNull();
  // The error stays in the chat the message was forwarded from, but the forward is over. The chat
  // it was meant for must not count it as work that can still be stopped.
  expect(await canCancel(other)).toBe(false);
});

test('texts that wait for others can be cancelled also between two of them', async () => {
  const { service, conversation, pendingStatus, canCancel } = await openProtected();
  const { unsent } = service.services as { unsent: object };
  const showOutbox = (state: 'waiting' | 'accepted') => {
    const outbox = { id: 'text', state, error: '', durable: true };
    // Gives each message of the chat the same outbox state. Replacing `merge` changes nothing on
    // screen by itself, which is why `publish` is called after it.
    const merge = (_: string, messages: Message[]) => messages.map((one) => ({ ...one, outbox }));
    Object.assign(unsent, { merge });
    conversation.publish();
  };
  showOutbox('waiting');
  expect(await canCancel(), 'a single text is out before anybody could').toBe(false);
  // True for this one question only. The check after it gets `pending: false` again and must still
  // say yes, because a text is waiting: between two texts nothing is pending for a moment, and the
  // offer must not flicker away.
  pendingStatus.mockResolvedValueOnce({ pending: true });
  expect(await canCancel()).toBe(true);
  expect(await canCancel()).toBe(true);
  // Now nothing is waiting and nothing is pending, so what was remembered from the earlier check
  // has to be dropped.
  showOutbox('accepted');
  expect(await canCancel()).toBe(false);
});

test('a deletion that has arrived late is not told as failed in a chat that nobody has opened yet', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = [row(1, { deletedAt: timeOf(2) })];
  const pendingStatus = vi.fn(async () => ({ pending: false }));
  Object.assign(service.protectedChats, { pendingStatus });
  // The error says that the deletion may still be on its way, so it is no failure yet. The history
  // already has the message as deleted, but this chat was never loaded and has to find that out
  // first.
  service.protectedChats.action.mockRejectedValueOnce(onItsWay(new Error('offline')));
  const conversation = await service.open('chat');
  await conversation.deleteMessages(['m1']);
  // The status is asked for some time after the action was rejected. The limit of three seconds
  // replaces the one second after which `vi.waitFor` would give up.
  await vi.waitFor(() => expect(pendingStatus).toHaveBeenCalled(), 3_000);
  // The conversation counts as in use while it follows the deletion up. If it went on asking or
  // never settled, it would stay so.
  await vi.waitFor(() => expect(conversation.isInUse).toBe(false));
});

test('whoever signs out can wait for what is being forwarded and deleted, but not for what has failed', async () => {
  const { service, conversation } = await openPlain(3);
  service.chats.push(listed('target', 'legacy_plain'));
  await service.list.refresh();
  await conversation.load();
  const answers: (() => void)[] = [];
  const held = () => new Promise<object>((resolve) => answers.push(() => resolve({})));
  const { forwardMessage, deleteMessage } = service.chatsApi;
  // The first forward hangs until the test answers it and the second is refused. Only the first
  // and the deletion below may hold up `allDone`.
  forwardMessage.mockImplementationOnce(held).mockRejectedValueOnce(new Error('offline'));
  deleteMessage.mockImplementationOnce(held);
  void conversation.forward(['m1'], 'target', () => 'Борис');
  await expect(conversation.forward(['m2'], 'target', () => 'Борис')).rejects.toThrow('offline');
  void conversation.deleteMessages(['m3']);
  const done = vi.fn();
  // Taken after all three actions have begun, so the promise covers them. The failed one is over
  // by now.
  void conversation.allDone.then(done);
  await vi.waitFor(() => expect(answers).toHaveLength(2));
  // Before each answer `done` must not have been called, so one answer of two is not enough. The
  // timer lets the promises that follow from an answer run before the next look.
  for (const answer of answers) {
    expect(done).not.toHaveBeenCalled();
    answer();
    await new Promise((resolve) => setTimeout(resolve));
  }
  expect(done).toHaveBeenCalled();
});

test('a reaction that is never answered keeps no other message from being deleted or forwarded', async () => {
  const { service, conversation } = await openPlain(2);
  service.chats.push(listed('target', 'legacy_plain'));
  await service.list.refresh();
  await conversation.load();
  // The reaction to m1 never gets an answer and keeps its place in the order for good. Order is
  // kept for each message by itself, so the forward and the deletion of m2 must go out all the
  // same.
  service.chatsApi.addReaction.mockReturnValue(new Promise(() => {}));
  void conversation.toggleReaction('m1', '👍');
  void conversation.forward(['m2'], 'target', () => 'Борис');
  void conversation.deleteMessages(['m2']);
  const { forwardMessage, deleteMessage } = service.chatsApi;
  await vi.waitFor(() =>
    expect([forwardMessage, deleteMessage].map(({ mock }) => mock.calls.length)).toEqual([1, 1]),
  );
});

test('a repeated forward sends only what has not gone out, under the same id', async () => {
  const { service, conversation } = await openPlain(3);
  service.chats.push(listed('target', 'legacy_plain'));
  await service.list.refresh();
  await conversation.load();
  for (const id of ['m1', 'm2', 'm3']) conversation.toggleSelection(id);
  const { forwardMessage } = service.chatsApi;
  // m1 goes out and m2 is refused, which ends the first attempt before m3 is tried. Later calls
  // use the usual answer of the played service.
  forwardMessage.mockResolvedValueOnce({}).mockRejectedValueOnce(new Error('offline'));
  const forward = () =>
    conversation.forward(conversation.state.getState().selectedMessageIds, 'target', () => 'Борис');
  await expect(forward()).rejects.toThrow('offline');
  // What went out leaves the selection, so repeating the forward with the current selection cannot
  // send m1 twice.
  expect(conversation.state.getState().selectedMessageIds).toEqual(['m2', 'm3']);
  await forward();
  const calls = forwardMessage.mock.calls as unknown as string[][];
  expect(calls.map(([, id]) => id)).toEqual(['m1', 'm2', 'm2', 'm3']);
  // The fourth argument is the client id. Both attempts for m2 carry the same one, by which the
  // service can recognise the repetition if the first had arrived after all. The four calls thus
  // have three different ids.
  expect(calls[1]?.[3]).toBe(calls[2]?.[3]);
  expect(new Set(calls.map(([, , , clientId]) => clientId)).size).toBe(3);
});

test('a correction that the user sees already is forwarded with it, though nobody has answered it yet', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'), listed('target', 'e2ee_required'));
  service.history = [row(1), row(2)];
  const conversation = await service.open('chat');
  await conversation.load();
  // Shows the correction at once and returns the function that undoes it. No request is involved
  // here, so the forward has to take the text from what is on screen.
  const takeBack = conversation.change('m1', { text: 'the bridge', isEdited: true });
  await conversation.forward(['m1', 'm2'], 'target', () => 'Борис');
  takeBack();
  await conversation.forward(['m1'], 'target', () => 'Борис');
  const texts = service.protectedChats.forward.mock.calls.map((call: unknown[]) => call[5]);
  const corrected = { textSource: 'the bridge', contentFormat: 'plain' };
  // One entry for each forwarded message: m1 with its correction, m2 without one, and m1 again
  // after the correction was taken back. An old correction must not stick to the message.
  expect(texts).toMatchObject([{ corrected }, { corrected: undefined }, { corrected: undefined }]);
});

test('a correction reaches the service before what its author does to the message next', async () => {
  const { service, conversation } = await openPlain(1);
  service.chats.push(listed('target', 'legacy_plain'));
  await service.list.refresh();
  await conversation.load();
  const { forwardMessage, deleteMessage } = service.chatsApi;
  const heard: string[] = [];
  forwardMessage.mockImplementation(async () => heard.push('forward'));
  deleteMessage.mockImplementation(async () => heard.push('delete'));
  // Answers only after 20 ms. A forward or a deletion that did not wait for the correction would
  // be heard before it.
  const editMessage = async () => {
    await new Promise((resolve) => setTimeout(resolve, 20));
    heard.push('correct');
    return { editedAt: timeOf(2) };
  };
  const services = {
    chatsApi: { editMessage },
    modes: service.list,
    drafts: { store: () => undefined },
    messages: () => conversation,
  };
  const corrections = new Corrections('chat', services as never, () => {});
  const message = conversation.find('m1')!;
  corrections.start(message);
  corrections.write(corrections.current!, { ...writtenIn(message), text: 'the bridge' });
  // Not awaited on purpose, so that the forward and the deletion are asked for while the
  // correction is still on its way.
  void corrections.save(corrections.current!);
  const forwarding = conversation.forward(['m1'], 'target', () => 'Борис');
  await Promise.all([forwarding, conversation.deleteMessages(['m1'])]);
  // Only the first place is fixed. Whether the forward or the deletion comes next is left open;
  // the length proves that both were made.
  expect(heard[0]).toBe('correct');
  expect(heard).toHaveLength(3);
});

test('a correction that its author takes back while it waits for a connection is there when they edit the message again', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = [row(1, { senderUserId: userId })];
  const conversation = await service.open('chat');
  await conversation.load();
  Object.assign(service.protectedChats, { pendingStatus: async () => ({ pending: false }) });
  // The correction fails as one that may still arrive, so it stays on screen and waits instead of
  // being taken back at once.
  service.protectedChats.action.mockRejectedValueOnce(onItsWay(cryptoNetworkError()));
  let kept = emptyDraftValue();
  // A small store for the draft that keeps the last value written to it. The text has to survive
  // here, because the message itself returns to 'text 1'.
  const store = { value: () => kept, edit: (_: string, value: typeof kept) => (kept = value) };
  const services = {
    protectedChats: service.protectedChats,
    modes: service.list,
    drafts: { store: () => store },
    messages: () => conversation,
    refreshChat: () => {},
  };
  const corrections = new Corrections('chat', services as never, () => {});
  const message = conversation.find('m1')!;
  corrections.start(message);
  corrections.write(corrections.current!, { ...writtenIn(message), text: 'the bridge' });
  await corrections.save(corrections.current!);
  conversation.noteCancellation();
  await vi.waitFor(() => expect(conversation.find('m1')?.text).toBe('text 1'), 3_000);
  // Gives what follows the taking back one more turn, so that the written text is put aside before
  // the message is edited again.
  await new Promise((resolve) => setTimeout(resolve));
  corrections.start(message);
  // Editing begins with the text the author had written, not with the 'text 1' that the message
  // shows again.
  expect(corrections.current?.written.text).toBe('the bridge');
});

// Each row pairs the error of the protected chat with the text that the user has to read. The raw
// error must not come through, nor a promise that the message is kept and will go out later.
test.each<[string, Error, string]>([
  ['keys', new ChatWaitingError(enrollmentKeyWaiting), chatNotReadyText],
  ['a new code', new Error('SECURITY_CONTACT_IDENTITY_CHANGED: …'), newCodeWaiting],
])('nobody reads that a forwarded message or a deletion is kept: waiting for %s', async (_, error, text) => {
  const service = new PlayedService(listed('chat', 'e2ee_required'), listed('target', 'e2ee_required'));
  service.history = [row(1)];
  const conversation = await service.open('chat');
  await conversation.load();
  service.protectedChats.forward.mockRejectedValue(error);
  await expect(conversation.forward(['m1'], 'target', () => 'Борис')).rejects.toThrow(text);
  service.protectedChats.action.mockRejectedValue(error);
  // A forward tells of its failure by rejecting, a deletion by the action error in the state. Both
  // have to give the same text.
  await conversation.deleteMessages(['m1']);
  expect(conversation.state.getState().actionError?.reason).toBe(text);
});

test('a deleted message leaves the selection, and its quotes show nothing of it', async () => {
  const { service, conversation } = await openPlain(1);
  const replyQuote = { id: 'm1', senderId: 'other', text: 'text 1', isDeleted: false };
  service.records.push(record(2, { senderId: userId, replyQuote }));
  await conversation.load();
  conversation.toggleSelection('m1');
  // The quote in m2 has its own copy of the text. No event tells of m2, so deleting m1 must empty
  // that copy as well, and m1 can no longer stay selected.
  conversation.plain!.deleted('m1');
  expect(conversation.state.getState().selectedMessageIds).toEqual([]);
  expect(conversation.find('m2')?.replyQuote).toMatchObject({ text: null, isDeleted: true });
});

test('of two jumps the last one counts, however late the page of the first comes', async () => {
  const { service, conversation } = await openPlain(400);
  await conversation.load();
  const release = service.hold();
  const first = conversation.jumpTo('m100');
  await vi.waitFor(() => expect(service.messagesApi.getMessages).toHaveBeenCalledTimes(2));
  // m390 lies in the newest page, 351 to 400, so this jump needs no request and ends while the
  // page for m100 is still held. When that page comes, its jump has to give up and leave the
  // target alone.
  await conversation.jumpTo('m390');
  release();
  expect(await first).toBe(false);
  expect(conversation.state.getState().jumpTargetMessageId).toBe('m390');
});

test('whoever has left before a far message was found is not led to it when they come back', async () => {
  const { service, conversation } = await openPlain(400);
  const leave = conversation.show();
  await conversation.load();
  const release = service.hold();
  const jump = conversation.jumpTo('m100');
  await vi.waitFor(() => expect(service.messagesApi.getMessages).toHaveBeenCalledTimes(2));
  // Leaves while the page around m100 is still held. The jump then answers false and sets no
  // target, which would otherwise move the chat on the next visit.
  leave();
  release();
  expect(await jump).toBe(false);
  expect(conversation.state.getState().jumpTargetMessageId).toBeNull();
});

test('pins that changed without a connection are there when the chat is opened again', async () => {
  const { service, conversation } = await openPlain(3);
  await conversation.load();
  // The pins change after the load and no event tells of it. Showing a chat that is loaded already
  // must therefore read them again.
  service.chatsApi.getPinnedMessages.mockImplementation(
    async () => ({ pinnedMessages: [{ messageId: 'm3' }] }) as never,
  );
  conversation.show();
  await vi.waitFor(() =>
    expect(conversation.state.getState().pinnedMessages).toMatchObject([{ messageId: 'm3' }]),
  );
});

test('a message that is unpinned while the pins are read stays unpinned', async () => {
  const { service, conversation } = await openPlain(3);
  await conversation.load();
  const answers = [[{ messageId: 'm1' }], []];
  service.chatsApi.getPinnedMessages.mockImplementation(async () => {
    const pinnedMessages = answers.shift() as never[];
    // The first answer still lists m1, but the event that it was unpinned comes before the answer
    // does. That answer is out of date and has to be read again. Only two answers are prepared, so
    // a third read would fail.
    if (pinnedMessages.length > 0) conversation.plain!.unpinned('m1');
    return { pinnedMessages };
  });
  await conversation.readPins();
  expect(conversation.state.getState().pinnedMessages).toEqual([]);
});

test('a message that is deleted before the service has answered that it is pinned is not pinned', async () => {
  const { service, conversation } = await openPlain(1);
  await conversation.load();
  const pin = { messageId: 'm1', pinnedAt: timeOf(1), createdAt: timeOf(1), attachments: [] };
  const pinMessage = async () => {
    // The deletion is awaited inside the request that pins. If it had to wait for the pin to be
    // answered, neither would end. The answer then brings a pin for a deleted message, which must
    // be ignored without an error.
    await conversation.deleteMessages(['m1']);
    return { pinnedMessage: pin };
  };
  Object.assign(service.chatsApi, { pinMessage });
  await conversation.togglePin('m1');
  expect(conversation.state.getState()).toMatchObject({ pinnedMessages: [], actionError: null });
});

test('two messages are unpinned one right after the other', async () => {
  const service = new PlayedService(listed('chat', 'e2ee_required'));
  service.history = minutes(1, 2).map((minute) =>
    row(minute, { pinned: { userId: 'other', createdAt: timeOf(minute) } }),
  );
  const conversation = await service.open('chat');
  conversation.show();
  await conversation.load();
  const { action } = service.protectedChats;
  // All three are asked for at once. Work on m1 must not block m2, while the second click on m2
  // comes during the first and is dropped, so two actions go out and not three.
  await Promise.all(['m1', 'm2', 'm2'].map((id) => conversation.togglePin(id)));
  expect(action.mock.calls.map((call: unknown[]) => call.slice(1, 3))).toEqual([
    ['unpin', 'm1'],
    ['unpin', 'm2'],
  ]);
  expect(conversation.state.getState().pinBusyMessageId).toBeNull();
});

test('whoever opens a chat learns of new messages that this device can never open, though the others are read meanwhile', async () => {
  const chat = { ...listed('chat', 'e2ee_required'), unreadCount: 1 };
  const service = new PlayedService(chat);
  service.history = [row(1)];
  const conversation = await service.open('chat');
  // With `isAll` the service forgets the unread message, so a later read of the chats returns 0.
  // The badge in the list is cleared as well, and the only trace of the message that cannot be
  // opened would be lost.
  vi.mocked(service.services.markRead).mockImplementation(async (chatId, _id, isAll) => {
    if (isAll) service.chats = [{ ...chat, unreadCount: 0 }];
    service.list.setRead(chatId);
    return true;
  });
  // Marks as read on each change of state, as soon as there is something to mark. This makes the
  // reading overtake the answer about the chats.
  conversation.state.subscribe(() => void conversation.markRead());
  const read = service.chatsApi.getChats.getMockImplementation()!;
  let answer = () => {};
  const isAnswered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Holds each read of the chats back until `answer` is called. The usual answer is worked out
  // only then, so it already shows the chat as read. The notice has to rest on the count known
  // when the chat was opened.
  service.chatsApi.getChats.mockImplementation(() => isAnswered.then(read));
  const leave = conversation.show();
  await vi.waitFor(() => expect(conversation.state.getState().isCaughtUp).toBe(true));
  answer();
  const notice = 'Часть новых сообщений здесь не открыть';
  await vi.waitFor(() => expect(conversation.state.getState().actionError?.title).toBe(notice));
  // The badge is gone, so nothing would lead back to them.
  leave();
  conversation.show();
  expect(conversation.state.getState().actionError?.title).toBe(notice);
});

test('a phone that wakes up with a badge says of no message that it can never be opened before it has looked', async () => {
  const chat = listed('chat', 'e2ee_required');
  const service = new PlayedService(chat);
  service.history = [row(1)];
  const conversation = await service.open('chat');
  const { markRead } = service.services;
  // The service gives up its badge only when m2 is marked as read. Marking m1 again would leave
  // the count at 1 there.
  vi.mocked(markRead).mockImplementation(async (_chatId, id) => {
    if (id === 'm2') service.chats = [chat];
    service.list.setRead('chat');
    return true;
  });
  const titles: unknown[] = [];
  // Collects each title that appears, even for a moment. Looking at the state at the end would
  // miss a notice that was shown and then taken back.
  conversation.state.subscribe(({ actionError }) => {
    if (actionError) titles.push(actionError.title);
    void conversation.markRead();
  });
  conversation.show();
  await vi.waitFor(() => expect(conversation.state.getState().isCaughtUp).toBe(true));

  // No event tells of it: the connection has died unnoticed, and the list is the first to be read again.
  service.history = [row(1), row(2)];
  service.chats = [{ ...chat, unreadCount: 1 }];
  await service.list.refresh();
  // The list already says 1 unread, while the conversation still ends with m1 and believes itself
  // up to date. From that alone it must not conclude that the message cannot be opened; it has to
  // read the history first, which brings m2.
  await conversation.markRead();
  // Leaves time for the reading that `markRead` sets off, and for a wrong notice to appear.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect(titles).toEqual([]);
  expect(ids(conversation)).toEqual([1, 2]);
  expect(service.list.find('chat')?.unreadCount).toBe(0);
});

test('calls that are read at last do not hide that newer messages are missing', async () => {
  const service = new PlayedService({ ...listed('chat', 'e2ee_required'), type: 'direct' });
  service.history = [row(1)];
  const conversation = await service.open('chat');
  const { getCalls } = service.messagesApi;
  getCalls.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await conversation.load();
  const error = () => conversation.state.getState().backgroundHistoryError;
  await vi.waitFor(() => expect(error()).toMatch(/историю звонков/));
  let answer = () => {};
  const calls = { messages: [], hasMore: false, nextCursor: null };
  // The next read of the calls stays open until `answer` is called, so it ends after the newer
  // failure below.
  getCalls.mockImplementationOnce(() => new Promise((resolve) => (answer = () => resolve(calls))));
  await conversation.refresh();
  service.protectedChats.incrementalHistory.mockRejectedValueOnce(cryptoNetworkError());
  await conversation.refresh();
  // The failure to read new messages has taken the place of the error about the calls. Both share
  // `backgroundHistoryError`.
  const missing = error();
  expect(missing).toMatch(/связаться с сервером/);
  answer();
  await new Promise((resolve) => setTimeout(resolve));
  // The calls were read successfully, but they may clear only their own error. Clearing this one
  // would make the history look complete although newer messages are missing.
  expect(error()).toBe(missing);
});
