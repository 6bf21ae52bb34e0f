/*
 * Runs a real test service with three connected users and follows one user's presence as the
 * others see it. Events are consumed in order, so each step relies on the ones before it.
 */
import { expect, it, vi } from 'vitest';
import { startTestService, TestClient } from '../testing/client';

it('shows who is there to those who may know, and forgives a short loss of connection', async () => {
  const running = await startTestService();
  const [anna, boris, stranger] = (await Promise.all(
    ['Анна', 'Борис', 'Чужой'].map((name) => TestClient.register(running.origin, name)),
  )) as [TestClient, TestClient, TestClient];
  // The shared group is what relates these two. The third user has no chat or contact with them
  // and must never learn anything.
  await anna.post('/chats/group', { title: 'Вдвоём', participantIds: [boris.id] });
  // The observers connect first, because online events only reach users who are already connected.
  await Promise.all([anna.connect(), stranger.connect()]);
  await boris.connect();
  expect(await anna.next('presence:user_online')).toEqual({ userId: boris.id });
  expect(await anna.ask('presence:list')).toEqual({ onlineUserIds: [boris.id] });
  expect(await stranger.ask('presence:list')).toEqual({ onlineUserIds: [] });

  // The client reconnects within the grace period, so neither an offline nor a second online event
  // may appear.
  running.service.realtime.cutConnections(boris.id);
  await boris.next('realtime:ready');
  expect(await anna.count('presence:user_online')).toBe(0);
  expect(await anna.count('presence:user_offline')).toBe(0);

  await boris.patch('/users/me/privacy', { lastSeenVisibility: 'nobody' });
  // The connection is still open here; only the permission to see it has changed.
  expect(await anna.next('presence:user_offline')).toEqual({ userId: boris.id });
  expect(await anna.ask('presence:list')).toEqual({ onlineUserIds: [] });
  await boris.patch('/users/me/privacy', { lastSeenVisibility: 'everyone' });
  expect(await anna.next('presence:user_online')).toEqual({ userId: boris.id });

  await boris.patch('/users/me/privacy', { lastSeenVisibility: 'contacts' });
  expect(await anna.next('presence:user_offline')).toEqual({ userId: boris.id });
  // With visibility for contacts, adding the observer as a contact reveals the user, and removing
  // the contact hides the user again.
  await boris.post(`/contacts/${anna.id}`);
  expect(await anna.next('presence:user_online')).toEqual({ userId: boris.id });
  await boris.delete(`/contacts/${anna.id}`);
  expect(await anna.next('presence:user_offline')).toEqual({ userId: boris.id });
  await boris.patch('/users/me/privacy', { lastSeenVisibility: 'everyone' });
  expect(await anna.next('presence:user_online')).toEqual({ userId: boris.id });

  boris.disconnect();
  await vi.waitFor(() => expect(anna.received.map(({ event }) => event)).toContain('presence:user_offline'));
  expect(await stranger.count('presence:user_offline')).toBe(0);
  for (const client of [anna, stranger]) client.disconnect();
  await running.close();
});
