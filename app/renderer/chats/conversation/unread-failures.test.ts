/*
 * Checks that deletions and forwards which fail, or are cut off when their page ends, are told to
 * the user or tried again, and that a forward is neither doubled nor sent after it was taken back.
 * play() sets up one service, one disk and one set of locks; each openPage() puts a new cache and
 * new BegunChanges on top of them, so a later page knows of earlier changes only through what
 * these share. A test ends a page with close(), opens the next one and calls its connect() to let
 * it take up what was left.
 */
import { ApiError } from '@nadri/api-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ChatHistoryCache } from '../chat-history-cache';
import { PlayedDisk, playLocks } from '../composer/testing/played-window';
import { listed, minutes, PlayedService, record, userId } from '../testing/played-chats';
import { AccountConversation } from './account-conversation';
import { BegunChanges } from './begun-changes';

beforeEach(() => {
  // setTimeout stays real, because aMoment() waits on it; dates and intervals move only when a
  // test moves them.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  for (const name of ['warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});
const aMoment = () => new Promise((resolve) => setTimeout(resolve, 20));
/**
 * For a request that is still open when its page ends.
 */
const noAnswer = () => new Promise<never>(() => {});

async function play() {
  const service = new PlayedService(listed('jury', 'legacy_plain'), listed('show', 'legacy_plain'));
  service.records = minutes(1, 3).map((minute) => record(minute));
  await service.list.refresh();
  const disk = new PlayedDisk();
  const locks = playLocks();
  const openPage = async () => {
    // Replaced as soon as `changes` registers its listener. The page returns a function that looks
    // the variable up when called, since the value itself could still be this empty one.
    let connect = () => {};
    const changes: BegunChanges = new BegunChanges({
      userId,
      runtime: disk.store,
      locks,
      realtime: {
        on: (_: string, listener: () => void) => (connect = listener),
        off: () => {},
        connected: true,
      } as never,
      protectedChats: { unsentMessages: async () => [] },
      goOn: (change, done) => cache.get(change.chatId).goOn(change, done),
    });
    const services = {
      ...service.services,
      begin: changes.begin.bind(changes),
      forwardsCancelled: changes.forwardsCancelled.bind(changes),
    };
    // The cache and `changes` need each other: `goOn` above looks the cache up only when it is
    // called, so the cache has to exist before start() below.
    const cache = new ChatHistoryCache((id) => new AccountConversation(id, services), Date.now);
    const close = changes.start();
    await aMoment();
    return { cache, close, connect: () => connect() };
  };
  return { service, openPage, disk };
}

test('a forward that fails after its user has looked into other chats is told in its chat', async () => {
  const { service, openPage } = await play();
  const { cache } = await openPage();
  const jury = cache.get('jury');
  const leave = jury.show();
  await aMoment();
  // Set when the request is made, so a test has to wait a moment before it calls this.
  let fail = (_: Error) => {};
  service.chatsApi.forwardMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  const forwarding = jury
    .forward(['m1'], 'show', () => 'Борис')
    .catch((error) => jury.showActionError('Не удалось переслать сообщение', error));
  await aMoment();
  leave();
  // Thirteen more chats enter the cache while nobody looks at the first one and its forward is
  // still open; its error must be there all the same when it is asked for again.
  for (let count = 0; count < 13; count += 1) cache.get(`other${count}`);
  fail(new ApiError('Not allowed', 403));
  await forwarding;
  expect(cache.get('jury').state.getState().actionError?.title).toBe('Не удалось переслать сообщение');
});

test.each(['delete', 'forward'])(
  'what the next page cannot do (%s) is told, however late its user looks',
  async (kind) => {
    const { service, openPage } = await play();
    const { deleteMessage, forwardMessage } = service.chatsApi;
    const call = kind === 'delete' ? deleteMessage : forwardMessage;
    const first = await openPage();
    const jury = first.cache.get('jury');
    await jury.load();
    // Only the first page's request stays open. From the second page on, the service refuses with
    // 403.
    call.mockImplementationOnce(noAnswer);
    void (kind === 'delete' ? jury.deleteMessages(['m1']) : jury.forward(['m1'], 'show', () => 'Борис'));
    await aMoment();
    first.close();
    call.mockRejectedValue(new ApiError('Not allowed', 403));
    // Its user doesn't look into that chat in this run.
    const second = await openPage();
    second.connect();
    await aMoment();
    expect(second.cache.get('jury').state.getState().actionError).not.toBeNull();
    second.close();
    // The second page was told of the refusal, but nobody looked at the chat there, so the third
    // has to tell it again.
    const third = await openPage();
    third.connect();
    await aMoment();
    expect(third.cache.get('jury').state.getState().actionError).not.toBeNull();
  },
);

test('a forward that failed unread is not forgotten with the page', async () => {
  const { service, openPage } = await play();
  const { forwardMessage } = service.chatsApi;
  const first = await openPage();
  const jury = first.cache.get('jury');
  const leave = jury.show();
  await aMoment();
  let fail = (_: Error) => {};
  forwardMessage.mockImplementationOnce(() => new Promise((_, reject) => (fail = reject)));
  const forwarding = jury
    .forward(['m1'], 'show', () => 'Борис')
    .catch((error) => jury.showActionError('Не удалось переслать сообщение', error));
  await aMoment();
  leave();
  // Unlike a refusal, a lost connection leaves open whether the message was forwarded, so the next
  // page tries once more: two calls in all.
  fail(new TypeError('Failed to fetch'));
  await forwarding;
  await aMoment();
  first.close();
  (await openPage()).connect();
  await aMoment();
  expect(forwardMessage).toHaveBeenCalledTimes(2);
});

test.each([1, 2])(
  'what its user takes back in the other chat while page %i forwards it is sent by no later one',
  async (pages) => {
    const { service, openPage } = await play();
    const { forwardMessage } = service.chatsApi;
    let fail = (_: Error) => {};
    // Each call sets `fail` anew, so it rejects the request of the page that is open now.
    forwardMessage.mockImplementation(() => new Promise((_, reject) => (fail = reject)));
    let page = await openPage();
    await page.cache.get('jury').load();
    const forwarding = page.cache.get('jury').forward(['m1', 'm2'], 'show', () => 'Борис');
    forwarding.catch(() => {});
    await aMoment();
    if (pages === 2) {
      page.close();
      page = await openPage();
      page.connect();
      await aMoment();
    }
    // Noted in the chat that receives the forward, not in the one it comes from, and while the
    // request is still open.
    page.cache.get('show').noteCancellation();
    fail(new TypeError('Failed to fetch'));
    await aMoment();
    page.close();
    (await openPage()).connect();
    await aMoment();
    // With one page, its own call is the only one. With two, the second page repeats it once, and
    // the page after the cancellation adds none.
    expect(forwardMessage).toHaveBeenCalledTimes(pages);
  },
);

test('whoever forwards anew what a page that has ended was forwarding sends no second copy', async () => {
  const { service, openPage } = await play();
  const { forwardMessage } = service.chatsApi;
  const first = await openPage();
  await first.cache.get('jury').load();
  forwardMessage.mockImplementationOnce(noAnswer);
  void first.cache.get('jury').forward(['m1'], 'show', () => 'Борис');
  await aMoment();
  first.close();
  // The service is busy for a moment when the application starts again.
  forwardMessage.mockRejectedValueOnce(new ApiError('Bad gateway', 502));
  const second = await openPage();
  second.connect();
  await aMoment();
  const jury = second.cache.get('jury');
  await jury.load();
  // Its user sees nothing in the other chat.
  await jury.forward(['m1'], 'show', () => 'Борис');
  // Moves the intervals on by a minute without waiting for it, so that what is repeated on an
  // interval gets its turn.
  vi.advanceTimersByTime(60_000);
  await vi.waitFor(() => expect(forwardMessage).toHaveBeenCalledTimes(4));
  // The fourth argument is the id by which the service recognises a forward it already has. Four
  // calls with one id therefore make a single copy: the unanswered one, the one refused with 502,
  // and the two after them.
  const copies = forwardMessage.mock.calls.map((call: unknown[]) => call[3]);
  expect(new Set(copies).size).toBe(1);
});

test('a message that seemed not to be forwarded last week goes out again when its user wants it there once more', async () => {
  const { service, openPage } = await play();
  const { forwardMessage } = service.chatsApi;
  const { cache } = await openPage();
  const jury = cache.get('jury');
  jury.show();
  await aMoment();
  const forward = () => jury.forward(['m1'], 'show', () => 'Борис');
  // It has arrived, but the response is lost.
  forwardMessage.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  await expect(forward()).rejects.toThrow();
  // Moves the date on by seven days, 604,800,000 ms, without running any interval in between.
  vi.setSystemTime(Date.now() + 7 * 24 * 3_600_000);
  await forward();
  const [first, second] = forwardMessage.mock.calls.map((call: unknown[]) => call[3]);
  // With the same id, the service would take it for the first one.
  expect(second).not.toBe(first);
});
