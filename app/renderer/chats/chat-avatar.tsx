/*
 * Draws the picture of a chat in one of two ways: a direct chat with a known partner gets that
 * user's avatar with the online state, any other chat a letter avatar under its own id. Both get
 * the same title and picture address.
 */
import type { Chat } from '@nadri/api-client';
import { API_ORIGIN } from '@nadri/shared/configuration';
import { useStore } from 'zustand';
import { profileAvatarUrl } from '../content/profile-links';
import { usePeople } from '../people/people-context';
import { LetterAvatar, UserAvatar } from '../ui/user-avatar';
import { chatTitle } from './list/entry-texts';

const graphemes = new Intl.Segmenter('ru', { granularity: 'grapheme' });

/** The partner of a direct chat with the online dot, or the group's picture or letter. */
export function ChatAvatar({ chat, className }: { chat: Chat; className?: string }) {
  const online = useStore(usePeople().state, ({ onlineUserIds }) =>
    onlineUserIds.has(chat.directUserId ?? ''),
  );
  const avatarUrl = profileAvatarUrl({ baseUrl: API_ORIGIN }, chat.avatarUrl);
  const title = chatTitle(chat);
  if (chat.type === 'direct' && chat.directUserId) {
    return (
      <UserAvatar
        userId={chat.directUserId}
        avatarUrl={avatarUrl}
        label={title}
        online={online}
        className={className}
      />
    );
  }
  // Split by grapheme and not by code unit, so a title that begins with an emoji of several code
  // points keeps it whole. An empty title has no first segment.
  const [first] = graphemes.segment(title);
  return (
    <LetterAvatar
      id={chat.id}
      letters={first?.segment.toLocaleUpperCase() ?? ''}
      avatarUrl={avatarUrl}
      label={title}
      className={className}
    />
  );
}
