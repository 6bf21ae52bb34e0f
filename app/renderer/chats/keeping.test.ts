/*
 * Checks what outlives a moment of use or of connection: read receipts, cached conversations,
 * their errors, and the passes of the idle refresh. Most cases hold a fake request open or make it
 * fail, change the surroundings meanwhile (a newer value, a closed chat, a stopped account), then
 * let the request end and look at what was sent or kept. Time is moved by fake timers or by a
 * clock passed in, so hours cost nothing, while the refresh cases run on real timers and step on
 * with zero-length timeouts.
 */
import { ApiError } from '@nadri/api-client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { finishBeforeClosing } from '../core/closing';
import { ChatHistoryCache, chatHistoryCacheLimits } from './chat-history-cache';
import { AccountConversation } from './conversation/account-conversation';
import { IdleRefresh } from './idle-refresh';
import { LatestValueQueue } from './latest-value-queue';
import { ReadReceipts } from './read-receipts';
import { listed, minutes, PlayedService, record } from './testing/played-chats';

// Each run stays open until its entry in finish is called, so the test decides when a value counts
// as brought out and what is enqueued before that.
test('of several receipts only the newest goes out, and none is left behind by a failure', async () => {
  const queue = new LatestValueQueue<string>();
  const sent: string[] = [];
  const finish: ((error?: Error) => void)[] = [];
  const run = (value: string) => {
    sent.push(value);
    return new Promise<void>((resolve, reject) => {
      finish.push((error) => (error ? reject(error) : resolve()));
    });
  };
  const first = queue.enqueue('chat', 'm1', run);
  await vi.waitFor(() => expect(sent).toEqual(['m1']));
  // While m1 runs, the key has a single waiting slot: m2 goes into it and m3 replaces it, so m2 is
  // not sent at all.
  void queue.enqueue('chat', 'm2', run);
  void queue.enqueue('chat', 'm3', run);
  finish[0]?.();
  await vi.waitFor(() => expect(sent).toEqual(['m1', 'm3']));
  finish[1]?.();
  // The first promise covers the whole drain, so it resolves after m3, not after m1. The next
  // enqueue of m3 then equals the last completed value and resolves without a run.
  await first;
  await queue.enqueue('chat', 'm3', run);
  expect(sent).toEqual(['m1', 'm3']);

  const failing = queue.enqueue('chat', 'm4', run);
  await vi.waitFor(() => expect(sent).toHaveLength(3));
  // This returns the same promise as the failing m4, so it rejects too and needs its own catch.
  // The value m5 stays waiting, because the drain stops at the error before taking it.
  void queue.enqueue('chat', 'm5', run).catch(() => {});
  finish[2]?.(new Error('offline'));
  await expect(failing).rejects.toThrow('offline');
  // The failed drain has given up its place among the running ones, so this call starts a new
  // drain instead of joining a rejected one.
  void queue.enqueue('chat', 'm5', run);
  await vi.waitFor(() => expect(sent.at(-1)).toBe('m5'));
});

test('what was read just before the application closes is reported first', async () => {
  vi.useFakeTimers();
  const markChatAsRead = vi.fn(async () => ({}) as never);
  const list = { find: () => undefined, setRead: () => {}, refresh: async () => {} };
  const receipts = new ReadReceipts({ chatsApi: { markChatAsRead }, list });
  const stop = receipts.start();
  await receipts.mark('chat', 'm1', false);
  // Not awaited, and the fake clock is not moved on: if m2 is held back by a timer, only
  // finishBeforeClosing can bring it out in time.
  void receipts.mark('chat', 'm2', false);
  await finishBeforeClosing();
  expect(markChatAsRead).toHaveBeenLastCalledWith('chat', 'm2');
  stop();
  vi.useRealTimers();
});

test('what was read without a connection is reported once there is one, also after the chat was left', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const markChatAsRead = vi.fn(async () => ({}) as never);
  const list = { find: () => undefined, setRead: () => {}, refresh: async () => {} };
  const receipts = new ReadReceipts({ chatsApi: { markChatAsRead }, list });
  // Each refusal applies to one call, the next one, so it has to be set right before the mark that
  // is meant to fail.
  const refuse = (error: Error) => markChatAsRead.mockRejectedValueOnce(error);
  refuse(new TypeError('Failed to fetch'));
  await receipts.mark('tram', 'm1', false);
  // An answer from the service that the chat does not exist is final, unlike a failed fetch, so
  // this receipt must not appear among the resent ones.
  refuse(new ApiError('Чат не найден', 404));
  await receipts.mark('gone', 'm1', false);
  refuse(new TypeError('Failed to fetch'));
  await receipts.mark('missed call', 'c1', true);
  // Forgets the three first attempts, so that the comparison below sees the resends alone.
  markChatAsRead.mockClear();
  refuse(new TypeError('Failed to fetch'));
  for (let pass = 0; pass < 3; pass++) {
    const resent = receipts.resend();
    // Under fake timers a wait inside resend would not end by itself, so the timers are run
    // between starting it and awaiting it.
    await vi.runAllTimersAsync();
    await resent;
  }
  // The first pass fails and the second succeeds, which makes two calls for tram; the third pass
  // has nothing left to send.
  expect(markChatAsRead.mock.calls).toEqual([
    ['tram', 'm1'],
    ['tram', 'm1'],
  ]);
});

test('a conversation is kept while it is in use, and otherwise while it is among the last used', () => {
  let now = 0;
  const cache = new ChatHistoryCache(
    (id) => ({ id, isInUse: false as boolean, trim: vi.fn() }),
    () => now,
  );
  const shown = cache.get('shown');
  shown.isInUse = true;
  const first = cache.get('0');
  // Together with 0 this makes maxChats + 1 chats that are not in use, one too many, so the one
  // used longest ago has to go. Peek is used to check it, since get would create the chat again.
  for (let count = 1; count <= chatHistoryCacheLimits.maxChats; count++) cache.get(String(count));
  expect(cache.peek('0')).toBeUndefined();
  expect(cache.get('0')).not.toBe(first);
  // All entries were last fetched at time 0 and are equally old now. What sets 0 apart is that it
  // was fetched last, and shown is in use.
  now += chatHistoryCacheLimits.ttlMs;
  cache.tidy();
  expect(cache.values().map(({ id }) => id)).toEqual(['shown', '0']);
  expect(cache.get('shown')).toBe(shown);
  expect(shown.trim).not.toHaveBeenCalled();
});

test('what has failed in a chat is told there hours later', () => {
  let now = 0;
  const { services } = new PlayedService();
  const cache = new ChatHistoryCache(
    (id) => new AccountConversation(id, services),
    () => now,
  );
  const failed = cache.get('jury');
  failed.showActionError('Не удалось удалить сообщение');
  // Now jury is no longer the chat fetched last, so only its untold error can keep it past three
  // lifetimes.
  cache.get('show');
  now += 3 * chatHistoryCacheLimits.ttlMs;
  cache.tidy();
  expect(cache.get('jury')).toBe(failed);
  const close = failed.show();
  expect(failed.state.getState().actionError).not.toBeNull();
  close();
  // Once the error has been on show and the chat is closed, nothing holds the conversation any
  // more; otherwise it would stay in memory for good.
  expect(failed.isInUse).toBe(false);
});

test('what could not be read for a chat that nobody looks at any more is no news in it', async () => {
  const service = new PlayedService(listed('jury', 'legacy_plain'));
  service.records = minutes(1, 60).map((minute) => record(minute));
  const conversation = await service.open('jury');
  const close = conversation.show();
  await vi.waitFor(() => expect(conversation.state.getState().loaded).toBe(true));
  service.chatsApi.getPinnedMessages.mockRejectedValue(new TypeError('Failed to fetch'));
  service.messagesApi.getMessages.mockRejectedValue(new TypeError('Failed to fetch'));
  // Both reads start while the chat is shown, but their failures are handled only after the close
  // in the next line. They must also settle without rejecting, or awaiting them would fail the
  // test.
  const reading = [conversation.readPins(), conversation.loadOlder()];
  close();
  await Promise.all(reading);
  expect(conversation.state.getState().actionError).toBeNull();
});

/**
 * A page whose state the test flips by hand. Until start has subscribed, tell does nothing;
 * afterwards it runs a tick, and even after stop, since unsubscribing is empty here.
 */
function playSignals() {
  const page = { hidden: false, online: true, tell: () => {} };
  const signals = {
    isHidden: () => page.hidden,
    isOnline: () => page.online,
    onReturn(listener: () => void) {
      page.tell = listener;
      return () => {};
    },
  };
  return { page, signals };
}

test('the refresh behind the scenes comes in passes that never overlap, and stops with the account', async () => {
  const { page, signals } = playSignals();
  // The tick that start makes at once finds no connection and leaves without marking a pass as
  // running.
  page.online = false;
  let finish = () => {};
  const first = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        finish = resolve;
      }),
  );
  const last = vi.fn(async () => {});
  const stop = new IdleRefresh({
    signals,
    quiet: async () => {},
    isCalm: () => false,
    steps: [first, last],
  }).start();
  expect(first).not.toHaveBeenCalled();
  page.online = true;
  page.tell();
  // The first call has set isRunning before its first await, so this second one returns at once.
  page.tell();
  await vi.waitFor(() => expect(first).toHaveBeenCalled());
  finish();
  await vi.waitFor(() => expect(last).toHaveBeenCalledTimes(1));

  // Lets the pass end and reset isRunning; a return told before that would be dropped.
  await new Promise((resolve) => setTimeout(resolve));
  page.tell();
  await vi.waitFor(() => expect(first).toHaveBeenCalledTimes(2));
  // Stopped in the middle of the first step: that step may end, but the check before the next one
  // sees that the account is over, so the last step keeps its count of one.
  stop();
  finish();
  await new Promise((resolve) => setTimeout(resolve));
  expect(last).toHaveBeenCalledTimes(1);
});

test('the refresh behind the scenes ends where the window is hidden', async () => {
  const { page, signals } = playSignals();
  const second = vi.fn();
  const first = vi.fn(async () => {
    // Hidden during the first step, the page fails the check that precedes the second one.
    page.hidden = true;
  });
  const stop = new IdleRefresh({
    signals,
    quiet: async () => {},
    isCalm: () => false,
    steps: [first, second],
  }).start();
  await vi.waitFor(() => expect(first).toHaveBeenCalled());
  // Gives the pass time to get as far as the second step; without it the next expectation would
  // hold too early to prove anything.
  await new Promise((resolve) => setTimeout(resolve));
  expect(second).not.toHaveBeenCalled();
  stop();
});
