import { expect, test, vi } from 'vitest';
import type { RealtimeEventName } from '../core/realtime-events';
import { People } from './people';

function connection(listed: Promise<{ onlineUserIds: string[] }>) {
  const listeners = new Map<RealtimeEventName, (payload: never) => void>();
  const realtime = {
    connected: true,
    presenceList: vi.fn(() => listed),
    on: (event: RealtimeEventName, listener: (payload: never) => void) => void listeners.set(event, listener),
    off: (event: RealtimeEventName) => void listeners.delete(event),
  };
  const fire = (event: RealtimeEventName, payload?: object) => listeners.get(event)?.(payload as never);
  return { realtime, fire, listeners };
}

test('who comes or goes while the list is on its way is newer than the list', async () => {
  let answer: (list: { onlineUserIds: string[] }) => void = () => {};
  const { realtime, fire, listeners } = connection(new Promise((resolve) => (answer = resolve)));
  const people = new People({ userId: 'me', realtime });
  const stop = people.start();
  fire('presence:user_offline', { userId: 'anna' });
  fire('presence:user_online', { userId: 'boris' });
  answer({ onlineUserIds: ['anna', 'clara'] });
  await vi.waitFor(() => expect([...people.state.getState().onlineUserIds]).toEqual(['clara', 'boris']));
  stop();
  expect(listeners.size).toBe(0);
  expect(people.state.getState().onlineUserIds.size).toBe(0);
});

test('typing ends with a stop, with going offline, and with the connection', () => {
  const { realtime, fire } = connection(Promise.reject(new Error('down')));
  const people = new People({ userId: 'me', realtime });
  people.start();
  const typing = () => people.state.getState().typingUsers;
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
