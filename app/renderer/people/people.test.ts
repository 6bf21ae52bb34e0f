/*
 * Checks People through its public state, with a hand-made realtime client and a small chat list
 * store. connection builds these around one presence answer chosen by the test; fire then plays
 * the service's events, and start has to come first, as it registers the listeners. The tests
 * cover changes that overtake the presence list, new chats, failed requests and the end of typing.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { RealtimeEventName } from '../core/realtime-events';
import { People } from './people';

function connection(listed: Promise<{ onlineUserIds: string[] }>) {
  // Holds one listener for each event, so an empty map after stop shows that everything was
  // unsubscribed.
  const listeners = new Map<RealtimeEventName, (payload: never) => void>();
  const realtime = {
    connected: true,
    presenceList: vi.fn(() => listed),
    on: (event: RealtimeEventName, listener: (payload: never) => void) => void listeners.set(event, listener),
    off: (event: RealtimeEventName) => void listeners.delete(event),
  };
  const fire = (event: RealtimeEventName, payload?: object) => listeners.get(event)?.(payload as never);
  const list = createStore<{ chats: { directUserId?: string }[] }>(() => ({ chats: [] }));
  const people = new People({ userId: 'me', realtime, list });
  return { people, realtime, list, fire, listeners };
}

test('who comes or goes while the list is on its way is newer than the list', async () => {
  let answer: (list: { onlineUserIds: string[] }) => void = () => {};
  // The promise runs its executor at once, so answer is already the real resolver when start asks
  // for the list.
  const { people, fire, listeners } = connection(new Promise((resolve) => (answer = resolve)));
  const stop = people.start();
  fire('presence:user_offline', { userId: 'anna' });
  fire('presence:user_online', { userId: 'boris' });
  // The list says anna and clara. The changes noted meanwhile then remove anna and add boris,
  // which leaves clara, boris in this order.
  answer({ onlineUserIds: ['anna', 'clara'] });
  await vi.waitFor(() => expect([...people.state.getState().onlineUserIds]).toEqual(['clara', 'boris']));
  stop();
  expect(listeners.size).toBe(0);
  expect(people.state.getState().onlineUserIds.size).toBe(0);
});

test('somebody who begins a conversation is shown as present', async () => {
  const listed = { onlineUserIds: [] as string[] };
  const { people, list } = connection(Promise.resolve(listed));
  const { onlineUserIds: before } = people.state.getState();
  people.start();
  // Even an empty answer creates a new set, so a changed identity shows that the first request is
  // over. Without this wait, that request could deliver anna and hide a missing second one.
  await vi.waitFor(() => expect(people.state.getState().onlineUserIds).not.toBe(before));
  listed.onlineUserIds = ['anna'];
  list.setState({ chats: [{ directUserId: 'anna' }] });
  await vi.waitFor(() => expect([...people.state.getState().onlineUserIds]).toEqual(['anna']));
});

test('one lost list does not make everybody look absent, and nobody asks for it once the account is closed', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { people, realtime } = connection(Promise.resolve({ onlineUserIds: ['anna'] }));
  realtime.presenceList.mockRejectedValueOnce(new Error('operation has timed out'));
  const stop = people.start();
  // The request at 0 s fails and the one at 15 s succeeds; after that no timer is left.
  await vi.advanceTimersByTimeAsync(60_000);
  expect([...people.state.getState().onlineUserIds]).toEqual(['anna']);
  expect(realtime.presenceList).toHaveBeenCalledTimes(2);
  stop();

  realtime.presenceList.mockRejectedValue(new Error('operation has timed out'));
  const stopAgain = people.start();
  // Lets the rejection arrive, so the next try is already scheduled when stopAgain has to cancel
  // it.
  await vi.advanceTimersByTimeAsync(1_000);
  stopAgain();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(realtime.presenceList).toHaveBeenCalledTimes(3);
});

test('typing ends with a stop, with going offline, and with the connection', () => {
  const { people, fire } = connection(Promise.reject(new Error('down')));
  people.start();
  const typing = () => people.state.getState().typingUsers;
  // The user's own typing is ignored, and the second event for anna changes nothing.
  for (const userId of ['me', 'anna', 'anna', 'boris']) fire('typing:start', { chatId: 'c', userId });
  expect(typing()).toEqual({ c: ['anna', 'boris'] });
  fire('presence:user_offline', { userId: 'anna' });
  expect(typing()).toEqual({ c: ['boris'] });
  fire('typing:stop', { chatId: 'c', userId: 'boris' });
  expect(typing()).toEqual({});
  fire('typing:start', { chatId: 'd', userId: 'anna' });
  fire('disconnect', { reason: 'transport close' });
  expect(typing()).toEqual({});
});
