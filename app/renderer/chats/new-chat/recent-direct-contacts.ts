/*
 * Turns a chat list into a short list of people to suggest, newest talk first, with at most ten
 * entries.
 */
import type { Chat, PublicProfile } from '@nadri/api-client';

const MAX_CONTACTS = 10;

/** What a list of people shows of them. */
export type Person = Pick<PublicProfile, 'id' | 'displayName' | 'avatarUrl' | 'username'> &
  Partial<Pick<PublicProfile, 'email' | 'phone' | 'canAddToGroup'>>;

const timeOf = ({ lastMessageAt }: Chat) => Date.parse(lastMessageAt ?? '') || 0;

/** With whom the user has talked last, each once. */
export function recentDirectContacts(chats: readonly Chat[], currentUserId: string): Person[] {
  const people = new Map<string, Person>();
  const talks = chats.filter(({ type, lastMessageAt }) => type === 'direct' && lastMessageAt);
  // The filter has made a new array, so sorting in place leaves the caller's list as it was. With
  // the newest first, a person's latest chat supplies the name and avatar, and older ones are
  // skipped.
  for (const chat of talks.sort((one, other) => timeOf(other) - timeOf(one))) {
    const id = chat.directUserId;
    if (!id || id === currentUserId || people.has(id)) continue;
    people.set(id, {
      id,
      displayName: chat.title || 'Пользователь Nadri',
      avatarUrl: chat.avatarUrl,
      username: null,
      canAddToGroup: chat.canAddToGroup ?? true,
    });
  }
  return [...people.values()].slice(0, MAX_CONTACTS);
}
