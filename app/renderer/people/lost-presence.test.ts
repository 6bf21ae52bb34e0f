/*
 * Runs People against a fake realtime client on a fake clock to show that a failed presence
 * request is repeated after a pause, and that stopping ends the repeats.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { People } from './people';

beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

test('one lost answer does not make everybody look absent until the next connection', async () => {
  const presenceList = vi
    .fn(async () => ({ onlineUserIds: ['anna'] }))
    .mockRejectedValueOnce(new Error('operation has timed out'));
  const realtime = { connected: true, presenceList, on: () => {}, off: () => {} };
  const list = createStore<{ chats: { directUserId?: string }[] }>(() => ({
    chats: [{ directUserId: 'anna' }],
  }));
  const people = new People({ userId: 'me', realtime, list });
  const stop = people.start();
  await vi.advanceTimersByTimeAsync(60_000);
  expect([...people.state.getState().onlineUserIds]).toEqual(['anna']);
  expect(presenceList).toHaveBeenCalledTimes(2);
  // Nobody asks once the account is closed.
  presenceList.mockRejectedValue(new Error('operation has timed out'));
  stop();
  // Makes the third call and stops before its rejection arrives. refresh then finds
  // changedWhileListing cleared and returns without setting a timer.
  people.start()();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(presenceList).toHaveBeenCalledTimes(3);
});
