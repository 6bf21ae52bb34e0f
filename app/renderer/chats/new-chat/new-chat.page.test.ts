/*
 * Checks the two helpers behind starting a chat: choosing recent direct contacts from a chat list,
 * and keeping a request id while the making of a group is pending.
 */
import { expect, test } from 'vitest';
import { aChat } from '../testing/fake-chat-list';
import { forgetPendingGroup, pendingGroupRequestId } from './pending-group-creation';
import { recentDirectContacts } from './recent-direct-contacts';

test('recent people come newest first, each once, and never the user', () => {
  const talk = (id: string, directUserId: string, day: number | null) =>
    aChat({ id, directUserId, title: id, lastMessageAt: day ? `2026-05-0${day}T10:00:00Z` : null });
  const chats = [
    talk('Анна раньше', 'anna', 1),
    talk('Борис', 'boris', 2),
    talk('Анна', 'anna', 3),
    talk('Я', 'me', 4),
    talk('Без сообщений', 'vera', null),
    aChat({ id: 'group', type: 'group', lastMessageAt: '2026-05-05T10:00:00Z' }),
  ];
  // Anna's chat of 3 May gives the name and that of 1 May is a repeat; the user's own chat and the
  // group drop out although they are the newest.
  expect(recentDirectContacts(chats, 'me').map(({ displayName }) => displayName)).toEqual(['Анна', 'Борис']);
});

test('the same group keeps its request id until it is made, another one gets its own', () => {
  const first = pendingGroupRequestId('me', 'Клуб', ['anna', 'boris']);
  expect(pendingGroupRequestId('me', 'Клуб', ['anna', 'boris'])).toBe(first);
  expect(pendingGroupRequestId('me', 'Клуб', ['anna'])).not.toBe(first);
  // One record is kept per user, so this id replaces the one stored for the previous title.
  const last = pendingGroupRequestId('me', 'Кружок', ['anna']);
  forgetPendingGroup('me');
  expect(pendingGroupRequestId('me', 'Кружок', ['anna'])).not.toBe(last);
  localStorage.setItem('nadri-pending-group-create:me', '{broken');
  expect(pendingGroupRequestId('me', 'Клуб', ['anna'])).toMatch(/^[\da-f-]{36}$/);
});
