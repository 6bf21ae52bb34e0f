/*
 * Plays a user's deletions and forwards through pages that end, lose their connection or sign out
 * halfway, and checks what the next page still sends. `play` builds one service, one disk and one
 * set of locks, and each `openPage` puts a new `BegunChanges` and chat cache on top of them, so a
 * record left on the disk is all that one page passes on to the next. A test usually leaves a
 * request hanging, closes the page, opens another and calls its `connect`, which sets off the work
 * that was left. The mocks belong to the device, so their calls add up over its pages.
 */
import { ApiError, RequestTimeoutError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { onItsWay } from '../../e2ee/transport-errors';
import { ChatHistoryCache } from '../chat-history-cache';
import { PlayedDisk, playLocks } from '../composer/testing/played-window';
import { listed, minutes, PlayedService, record, userId } from '../testing/played-chats';
import { AccountConversation } from './account-conversation';
import { BegunChanges } from './begun-changes';

beforeEach(() => {
  // `setTimeout` stays real, so that `aMoment` really waits while `Date` and the 60-second
  // interval of `BegunChanges` move only when a test or `vi.waitFor` moves them.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Gives pending promises and writes to the played disk time to finish. It is also the wait before
 * checks that something has not happened, which `vi.waitFor` cannot prove.
 */
const aMoment = () => new Promise((resolve) => setTimeout(resolve, 20));
/**
 * Stands for a request that is still open when its page ends. Messages of one change go one after
 * another, so nothing behind it is sent either.
 */
const noAnswer = () => new Promise<never>(() => {});

/** One device with the chats "jury", which has three messages, and "show". */
async function play() {
  const service = new PlayedService(listed('jury', 'legacy_plain'), listed('show', 'legacy_plain'));
  service.records = minutes(1, 3).map((minute) => record(minute));
  await service.list.refresh();
  const disk = new PlayedDisk();
  const locks = playLocks();
  /** The copies that the protected store sends by itself. */
  const held: string[] = [];
  const openPage = async () => {
    // Replaced as soon as `start` subscribes. Calling it plays the `realtime:ready` event, which
    // is what makes a page go on with the changes it has taken over.
    let connect = () => {};
    // The three objects need each other: `goOn` looks into `cache`, which is declared further
    // down. That works because `goOn` runs only after a ready event or the interval, when `cache`
    // has long been set.
    const changes: BegunChanges = new BegunChanges({
      userId,
      runtime: disk.store,
      locks,
      realtime: {
        on: (_: string, listener: () => void) => (connect = listener),
        off: () => {},
        connected: true,
      } as never,
      protectedChats: { unsentMessages: async () => [...held] },
      goOn: (change, rest) => cache.get(change.chatId).goOn(change, rest),
    });
    const services = { ...service.services, begunChanges: changes };
    const cache = new ChatHistoryCache((id) => new AccountConversation(id, services), Date.now);
    const jury = () => cache.get('jury');
    await jury().load();
    const close = changes.start();
    // `start` takes over the records of ended pages at once, without a connection. Waiting here
    // means that this first look at the disk is over before the test goes on.
    await aMoment();
    return {
      cache,
      get conversation() {
        return jury();
      },
      close,
      // The page lets go of its records first and is then told of the sign-out, so requests that
      // fail later meet a page that is already signed out.
      signOut() {
        close();
        changes.signedOut();
      },
      connect: () => connect(),
      error: () => jury().state.getState().actionError,
      // `flatMap` drops the empty arrays, which leaves just the ids of the messages shown as
      // deleted.
      shownAsDeleted: () =>
        jury()
          .state.getState()
          .messages.flatMap(({ id, isDeleted }) => (isDeleted ? id : [])),
    };
  };
  const { deleteMessage, forwardMessage } = service.chatsApi;
  /** A page ends before the service has answered. */
  const endWhileDeleting = async (...messageIds: string[]) => {
    const page = await openPage();
    // Only the first deletion hangs. Later calls, also those of the next page, get the usual
    // answer of the mock unless the test sets another.
    deleteMessage.mockImplementationOnce(noAnswer);
    void page.conversation.deleteMessages(messageIds);
    // The record has to be on the disk before the page closes, or the next page would find nothing
    // to take over.
    await aMoment();
    page.close();
  };
  const deleted = () => deleteMessage.mock.calls.map((call: unknown[]) => call[1]);
  // Pairs the id of the message with the id of its copy. Two tries with the same copy id count as
  // one message for the service.
  const forwarded = () => forwardMessage.mock.calls.map((call: unknown[]) => [call[1], call[3]]);
  // A change is removed from the disk once none of its messages is left, so an empty store means
  // that no later page has anything to go on with.
  const isForgotten = () => Object.keys(disk.store.drafts.entries).length === 0;
  return {
    service,
    held,
    openPage,
    endWhileDeleting,
    deleteMessage,
    forwardMessage,
    deleted,
    forwarded,
    isForgotten,
  };
}

test('what is shown as deleted is deleted for everybody, though the page ends before', async () => {
  const { openPage, deleteMessage, deleted, isForgotten } = await play();
  const first = await openPage();
  // The first message is answered and the second hangs, so the page ends with m1 done, m2
  // uncertain and m3 not yet sent.
  deleteMessage.mockResolvedValueOnce({}).mockImplementationOnce(noAnswer);
  void first.conversation.deleteMessages(['m1', 'm2', 'm3']);
  // Checked in the same turn as the call, before any answer: all three are shown as deleted
  // although at most one request has gone out.
  expect(first.conversation.state.getState().messages.every(({ isDeleted }) => isDeleted)).toBe(true);
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm2']));
  await aMoment();
  // Another tab leaves it to the first one.
  const second = await openPage();
  second.connect();
  await aMoment();
  // The first page still holds its records, so the ready event of the second one finds nothing to
  // take over.
  expect(deleted()).toHaveLength(2);
  first.close();
  second.connect();
  // m1 is struck off the record and not repeated. m2 is sent twice because nobody knows whether
  // the first request arrived.
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm2', 'm2', 'm3']));
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
});

test('the rest of several chosen messages is forwarded by the next page, each once', async () => {
  const { openPage, forwardMessage, forwarded, isForgotten } = await play();
  const first = await openPage();
  forwardMessage.mockResolvedValueOnce({}).mockImplementationOnce(noAnswer);
  void first.conversation.forward(['m1', 'm2', 'm3'], 'show', () => 'Борис');
  await vi.waitFor(() => expect(forwarded()).toHaveLength(2));
  await aMoment();
  first.close();
  (await openPage()).connect();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  // Takes the copy id of the second call, the one for m2 that got no answer. The next page has to
  // send m2 with this id, while m3 may have any.
  const [, [, copyId] = []] = forwarded();
  expect(forwarded().slice(2)).toEqual([
    ['m2', copyId],
    ['m3', expect.any(String)],
  ]);
});

test('a copy that its user takes back after the restart is not sent anew', async () => {
  const { held, openPage, forwardMessage, forwarded, isForgotten } = await play();
  const first = await openPage();
  forwardMessage.mockImplementationOnce(noAnswer);
  void first.conversation.forward(['m1', 'm2'], 'show', () => 'Борис');
  await vi.waitFor(() => expect(forwarded()).toHaveLength(1));
  await aMoment();
  first.close();
  // It was going up when the application ended, and goes on by itself.
  held.push(String(forwarded()[0]![1]));
  const second = await openPage();
  // The user takes the copy back, so the store no longer holds it. If the page asked the store
  // only once it is connected, it would miss m1 there and send it anew.
  held.pop();
  second.connect();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  expect(forwarded().map(([id]) => id)).toEqual(['m1', 'm2']);
});

test('a message that cannot be deleted keeps no other waiting, and is given up after a day', async () => {
  const { openPage, endWhileDeleting, deleteMessage, deleted, isForgotten } = await play();
  await endWhileDeleting('m1', 'm2', 'm3');
  // Forgets the call made by the ended page, so that the lists below count only what the second
  // page sends.
  deleteMessage.mockClear();
  // One round meets all three cases: m1 fails in a way that is worth another try, m2 is refused
  // for good and told to the user, and m3 succeeds although it comes last.
  deleteMessage.mockImplementation(async (...[, id]: unknown[]) => {
    if (id === 'm1') throw new ApiError('Bad gateway', 502);
    if (id === 'm2') throw new ApiError('Not allowed', 403);
    return {};
  });
  const second = await openPage();
  second.connect();
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm2', 'm3']));
  await vi.waitFor(() => expect(second.error()?.title).toBe('Не удалось удалить сообщение'));
  second.conversation.clearActionError();
  await aMoment();
  // Its connection may hold for days.
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm2', 'm3', 'm1']));
  await aMoment();
  // The second failure of m1 falls within the day, so it is not told, and its record stays for the
  // next try.
  expect([second.error(), isForgotten()]).toEqual([null, false]);
  // Moves the clock without firing the interval, hence the `connect` below. 25 hours are more than
  // the 24 that `GIVE_UP_MS` allows, counted from the first failure, so this time the failure is
  // told and the record goes.
  vi.setSystemTime(Date.now() + 25 * 3_600_000);
  second.connect();
  await vi.waitFor(() => expect(second.error()?.title).toBe('Не удалось удалить сообщение'));
  second.conversation.clearActionError();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
});

test('a deletion that the service does not answer after a day takes no other with it', async () => {
  const { service, openPage, endWhileDeleting, deleteMessage, deleted } = await play();
  await endWhileDeleting('m1', 'm2');
  // With the connection gone, the failure of m1 ends the round before m2 is tried. It also sets
  // the time from which the day is counted.
  service.connected = false;
  deleteMessage.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const second = await openPage();
  second.connect();
  await aMoment();
  vi.setSystemTime(Date.now() + 25 * 3_600_000);
  deleteMessage.mockRejectedValueOnce(new RequestTimeoutError());
  second.connect();
  await vi.waitFor(() => expect(second.error()?.title).toBe('Не удалось удалить сообщение'));
  // The first m1 is from the ended page, the second failed without a connection, and the third
  // timed out after the day was over. Only m1 is given up then, and m2 still gets its turn.
  expect(deleted()).toEqual(['m1', 'm1', 'm1', 'm2']);
});

test('a failure that its user was not told of in time is no end', async () => {
  const { openPage, deleteMessage, deleted, isForgotten } = await play();
  const first = await openPage();
  // m1 fails while m2 keeps the change open, so the page closes before its user has heard of m1.
  // It must therefore still be on the record, and the next page tries both.
  deleteMessage.mockRejectedValueOnce(new ApiError('Bad gateway', 502)).mockImplementationOnce(noAnswer);
  void first.conversation.deleteMessages(['m1', 'm2']);
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm2']));
  await aMoment();
  first.close();
  (await openPage()).connect();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  expect(deleted()).toEqual(['m1', 'm2', 'm1', 'm2']);
});

test.each([
  ['given up once they have come back to read that it failed', true],
  ['tried again after a restart unless they have read that it failed', false],
])('a deletion in a chat that its user has left is %s', async (_, comesBack) => {
  const { openPage, deleteMessage, deleted, isForgotten } = await play();
  const first = await openPage();
  const leave = first.conversation.show();
  let fail = (_: Error) => {};
  // Keeps `reject` in `fail`, so that the test decides when the request fails, here after the user
  // has left the chat.
  deleteMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  const deleting = first.conversation.deleteMessages(['m1']);
  await vi.waitFor(() => expect(deleted()).toEqual(['m1']));
  leave();
  fail(new ApiError('Bad gateway', 502));
  await deleting;
  // The error waits in the state of the chat, but having it there is not enough: the record goes
  // only when the user is in the chat to read it.
  expect(first.error()?.title).toBe('Не удалось удалить сообщение');
  // The application may then end there.
  if (comesBack) first.conversation.show();
  await aMoment();
  expect(isForgotten()).toBe(comesBack);
  first.close();
  (await openPage()).connect();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  // Whoever came back has read the failure, so the next page sends nothing. Otherwise it makes a
  // second try, which the mock answers.
  expect(deleted()).toEqual(comesBack ? ['m1'] : ['m1', 'm1']);
});

test('of deletions that fail one after the other while their user is away, none is forgotten unread', async () => {
  const { openPage, deleteMessage, deleted } = await play();
  const first = await openPage();
  const leave = first.conversation.show();
  deleteMessage.mockRejectedValueOnce(new ApiError('Bad gateway', 502));
  deleteMessage.mockRejectedValueOnce(new ApiError('Bad gateway', 502));
  // Two calls make two changes with a record each, unlike one call with both ids. Their failures
  // come one after the other into the same chat, and neither may count as read because of the
  // other.
  const deleting = ['m1', 'm2'].map((id) => first.conversation.deleteMessages([id]));
  leave();
  await Promise.all(deleting);
  await aMoment();
  first.close();
  (await openPage()).connect();
  await vi.waitFor(() => expect(deleted()).toHaveLength(4));
  // Each change is gone on with in a run of its own, so the order of the two is not fixed and the
  // ids are sorted first.
  expect(deleted().slice(2).sort()).toEqual(['m1', 'm2']);
});

test('a message stays deleted on screen while its deletion is on its way, whatever becomes of others', async () => {
  const { service, openPage, endWhileDeleting, deleteMessage } = await play();
  Object.assign(service.protectedChats, { pendingStatus: async () => ({ pending: false }) });
  await endWhileDeleting('m1', 'm2');
  // m1 fails with an error marked as on its way, so it may still get through, while the refusal of
  // m2 is final. Only m2 may come back on screen when that is told.
  deleteMessage.mockRejectedValueOnce(onItsWay(new Error('offline')));
  deleteMessage.mockRejectedValueOnce(new ApiError('Not allowed', 403));
  const second = await openPage();
  second.connect();
  await vi.waitFor(() => expect(second.error()?.title).toBe('Не удалось удалить сообщение'));
  expect(second.shownAsDeleted()).toEqual(['m1']);
});

test('a deletion that a page has taken over is told when it has been on its way and failed after all', async () => {
  const { service, openPage, endWhileDeleting, deleteMessage } = await play();
  Object.assign(service.protectedChats, { pendingStatus: async () => ({ pending: false }) });
  await endWhileDeleting('m1');
  deleteMessage.mockRejectedValueOnce(onItsWay(new Error('offline')));
  const second = await openPage();
  second.connect();
  // Allows 3,000 ms instead of the usual 1,000, as this failure is not told straight after the
  // request but once the deletion turns out to be no longer pending.
  await vi.waitFor(() => expect(second.error()?.title).toBe('Не удалось удалить сообщение'), 3_000);
  expect(second.shownAsDeleted()).toEqual([]);
});

test('a deletion that its user takes back while the next page goes on with it is not tried again', async () => {
  const { openPage, endWhileDeleting, deleteMessage, deleted, isForgotten } = await play();
  await endWhileDeleting('m1');
  let fail = (_: Error) => {};
  deleteMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  const second = await openPage();
  second.connect();
  await vi.waitFor(() => expect(deleted()).toHaveLength(2));
  // Empties the change while its request is still open. When that fails, `goOn` finds nothing
  // under the id any more, so it neither writes the record again nor plans another try.
  second.conversation.noteCancellation();
  fail(new ApiError('Bad gateway', 502));
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  expect(second.error()).toBeNull();
});

test('a deletion that its user takes back while it waits for a connection is not made with the next one', async () => {
  const { service, openPage, endWhileDeleting, deleteMessage, deleted, isForgotten } = await play();
  await endWhileDeleting('m1', 'm2');
  service.connected = false;
  deleteMessage.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const second = await openPage();
  second.connect();
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm1']));
  await aMoment();
  // No request is open here: the change just waits on the record for a connection. Taking it back
  // has to remove m2 as well, which was never sent.
  second.conversation.noteCancellation();
  second.connect();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  expect(deleted()).toEqual(['m1', 'm1']);
});

test('a message whose deletion fails again and again does not come and go', async () => {
  const { openPage, endWhileDeleting, deleteMessage, deleted } = await play();
  await endWhileDeleting('m1');
  deleteMessage.mockRejectedValue(new ApiError('Bad gateway', 502));
  const second = await openPage();
  second.connect();
  await vi.waitFor(() => expect(deleted()).toHaveLength(2));
  await aMoment();
  const changed = vi.fn();
  // Subscribes only after the first failure has settled, so any call from here on would be a
  // flicker caused by the next try.
  second.conversation.state.subscribe(changed);
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(deleted()).toHaveLength(3));
  await aMoment();
  // The message stays visible during the retry: it is neither hidden when the request goes out nor
  // shown again when it fails, and the state does not change at all.
  expect([second.shownAsDeleted(), changed.mock.calls]).toEqual([[], []]);
});

test('what fails because the connection is lost again goes on with the next one', async () => {
  const { service, openPage, endWhileDeleting, deleteMessage, deleted, isForgotten } = await play();
  await endWhileDeleting('m1', 'm2');
  deleteMessage.mockClear();
  const second = await openPage();
  let fail = (_: Error) => {};
  deleteMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  second.connect();
  await vi.waitFor(() => expect(deleted()).toEqual(['m1']));
  // The new connection comes before the old request has failed.
  second.connect();
  await aMoment();
  service.connected = false;
  // Both ready events are over by now and the interval is not due, so no new signal will come. The
  // run asked for by the second event has to follow the failed one and send m1 and m2.
  fail(new TypeError('Failed to fetch'));
  await vi.waitFor(() => expect(deleted()).toEqual(['m1', 'm1', 'm2']));
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
});

test('what a sign-out cuts off is done after the next sign-in', async () => {
  const { openPage, deleteMessage, deleted, isForgotten } = await play();
  const first = await openPage();
  let fail = (_: Error) => {};
  deleteMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  const deleting = first.conversation.deleteMessages(['m1']);
  await vi.waitFor(() => expect(deleted()).toEqual(['m1']));
  await aMoment();
  first.signOut();
  // The request breaks off after the sign-out. This failure must not strike m1 off the record,
  // since the next sign-in is to find it there.
  fail(new DOMException('', 'AbortError'));
  await deleting;
  (await openPage()).connect();
  await vi.waitFor(() => expect(isForgotten()).toBe(true));
  expect(deleted()).toEqual(['m1', 'm1']);
});

test('a forward that fails after its user has looked into other chats is told in its chat, or tried again after a restart', async () => {
  const { openPage, forwardMessage, forwarded } = await play();
  // `conversation` is read once and stays the same object, whereas `error` asks the cache for the
  // chat each time. The check below thus looks at the chat its user would find on coming back.
  const { conversation, cache, error, close } = await openPage();
  const leave = conversation.show();
  let fail = (_: Error) => {};
  forwardMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  const forwarding = conversation.forward(['m1'], 'show', () => 'Борис');
  await aMoment();
  leave();
  for (let count = 0; count < 13; count += 1) cache.get(`other${count}`);
  fail(new TypeError('Failed to fetch'));
  // `forward` passes the failure on to its caller, and the chat has to show it too, as whoever
  // called may be gone by then.
  await expect(forwarding).rejects.toThrow();
  expect(error()?.title).toBe('Не удалось переслать сообщение');
  close();
  (await openPage()).connect();
  await vi.waitFor(() => expect(forwarded()).toHaveLength(2));
});

test.each(['delete', 'forward'])(
  'what the next page cannot do (%s) is told, however late its user looks',
  async (kind) => {
    const { openPage, deleteMessage, forwardMessage } = await play();
    const call = kind === 'delete' ? deleteMessage : forwardMessage;
    const { conversation, close } = await openPage();
    call.mockImplementationOnce(noAnswer);
    if (kind === 'delete') void conversation.deleteMessages(['m1']);
    else void conversation.forward(['m1'], 'show', () => 'Борис');
    await aMoment();
    close();
    call.mockRejectedValue(new ApiError('Not allowed', 403));
    // Nobody calls `show` in either run, so the failure is never read. The first of these pages
    // must therefore leave the record, or the second would have nothing to tell.
    for (const _ of ['a run in which its user looks elsewhere', 'the next one']) {
      const page = await openPage();
      page.connect();
      await vi.waitFor(() => expect(page.error()).not.toBeNull());
      await aMoment();
      page.close();
    }
  },
);

test.each([
  [1, 'arrives'],
  [1, 'fails'],
  [2, 'arrives'],
  [2, 'fails'],
] as const)(
  'what its user takes back in the other chat while page %i forwards it stays unsent, also when the first message %s',
  async (pages, end) => {
    const { openPage, forwardMessage, forwarded } = await play();
    let answer = () => {};
    const response = () =>
      new Promise<object>((arrive, fail) => {
        // Each request replaces `answer`, so it settles the latest one: that of the second page
        // where there are two.
        answer = () => (end === 'arrives' ? arrive({}) : fail(new TypeError('Failed to fetch')));
      });
    forwardMessage.mockImplementation(response);
    let page = await openPage();
    // The forward is rejected in the cases that fail. Without the `catch` that would be an
    // unhandled rejection and break the run.
    page.conversation.forward(['m1', 'm2'], 'show', () => 'Борис').catch(() => {});
    await aMoment();
    if (pages === 2) {
      page.close();
      page = await openPage();
      page.connect();
      await aMoment();
    }
    // Taken back in the chat that the copies go to, not in the one they come from: a forward
    // counts as a change of its target.
    page.cache.get('show').noteCancellation();
    answer();
    await aMoment();
    page.close();
    (await openPage()).connect();
    await aMoment();
    // One try of m1 for each page that was forwarding, so `['m1', 'm1']` for two. m2 appears
    // nowhere, not even from the page opened last.
    expect(forwarded().map(([id]) => id)).toEqual(Array(pages).fill('m1'));
  },
);

test('whoever forwards anew what a page that has ended was forwarding sends no second copy', async () => {
  const { openPage, forwardMessage, forwarded } = await play();
  const first = await openPage();
  forwardMessage.mockImplementationOnce(noAnswer);
  void first.conversation.forward(['m1'], 'show', () => 'Борис');
  await aMoment();
  first.close();
  // The service is busy for a moment when the application starts again.
  forwardMessage.mockRejectedValueOnce(new ApiError('Bad gateway', 502));
  const { conversation, connect } = await openPage();
  connect();
  await aMoment();
  // Its user sees nothing in the other chat.
  await conversation.forward(['m1'], 'show', () => 'Борис');
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(forwarded()).toHaveLength(4));
  // The four calls are the one without an answer, the one that failed with 502, the new one by the
  // user and the retry after a minute. A single copy id among them means that the service can tell
  // they are the same message.
  expect(new Set(forwarded().map(([, copyId]) => copyId)).size).toBe(1);
});

test('whoever forwards anew before the restarted application has its live connection sends no second copy when that comes', async () => {
  const { openPage, forwardMessage, forwarded } = await play();
  const first = await openPage();
  forwardMessage.mockImplementationOnce(noAnswer);
  void first.conversation.forward(['m1'], 'show', () => 'Борис');
  await aMoment();
  first.close();
  const { conversation, connect } = await openPage();
  // The old change is known already, because records are taken over before there is a connection.
  // That is how the new forward finds the copy id to use again.
  await conversation.forward(['m1'], 'show', () => 'Борис');
  // A company's network may keep it away until its user is home.
  connect();
  await vi.waitFor(() => expect(forwarded()).toHaveLength(3));
  expect(new Set(forwarded().map(([, copyId]) => copyId)).size).toBe(1);
});

test('a message that seemed not to be forwarded last week goes out again when its user wants it there once more', async () => {
  const { openPage, forwardMessage, forwarded } = await play();
  const { conversation } = await openPage();
  // With the user in the chat, the failure counts as read and the change is dropped. Were it still
  // kept, the next forward would take over its copy id.
  conversation.show();
  const forward = () => conversation.forward(['m1'], 'show', () => 'Борис');
  // It has arrived, but the response is lost.
  forwardMessage.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await expect(forward()).rejects.toThrow();
  vi.setSystemTime(Date.now() + 7 * 24 * 3_600_000);
  await forward();
  const [[, first], [, second]] = forwarded() as [unknown[], unknown[]];
  // With the same id, the service would take it for the first one.
  expect(second).not.toBe(first);
});
