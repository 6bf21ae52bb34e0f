import { isPlainRecord } from '@nadri/shared/values';
import type { Realtime } from '../core/realtime';
import type { ChatDirectory, ChatRow } from './chat-directory';
import type { Mention } from './message-store';

const GROUP_MENTIONS: readonly unknown[] = ['everyone', 'here', 'all'];

/** The mentions that really are in the text and name somebody or something of this chat. */
export function readMentions(value: unknown, text: string, chat: ChatRow, chats: ChatDirectory): Mention[] {
  if (!Array.isArray(value)) return [];
  const byPosition = value
    .filter(isPlainRecord)
    .sort((first, second) => Number(first['start']) - Number(second['start']));
  const readers = new Set(chats.readers(chat.id));
  const mentions: Mention[] = [];
  let end = 0;
  for (const mention of byPosition) {
    const { type, start, length, userId, roleId, channelId, username, sourceText } = mention;
    if (!Number.isSafeInteger(start) || !Number.isSafeInteger(length)) continue;
    const [from, size] = [start as number, length as number];
    if (from < end || size <= 0 || from + size > text.length) continue;

    const target =
      type === 'user' && typeof userId === 'string' && readers.has(userId)
        ? { type, userId, ...(typeof username === 'string' ? { username } : {}) }
        : type === 'role' && typeof roleId === 'string' && chats.channels.roleHolders(chat.id, roleId)
          ? { type, roleId }
          : type === 'channel' &&
              typeof channelId === 'string' &&
              chats.channels.hasChannel(chat.id, channelId)
            ? { type, channelId }
            : GROUP_MENTIONS.includes(type)
              ? { type: type as Mention['type'] }
              : null;
    if (!target) continue;
    end = from + size;
    mentions.push({
      ...(target as Pick<Mention, 'type'>),
      start: from,
      length: size,
      displayText: text.slice(from, end),
      ...(typeof sourceText === 'string' ? { sourceText } : {}),
    });
  }
  return mentions;
}

/** Everybody whom the mentions call, each once. */
export function mentionedUsers(
  mentions: readonly Mention[],
  chat: ChatRow,
  chats: ChatDirectory,
  realtime: Realtime,
): Set<string> {
  const called = mentions.flatMap(({ type, userId, roleId }) => {
    if (type === 'user') return userId ? [userId] : [];
    if (type === 'role') return (roleId && chats.channels.roleHolders(chat.id, roleId)) || [];
    if (type === 'channel') return [];
    const readers = chats.readers(chat.id);
    return type === 'here' ? readers.filter((id) => realtime.isUserConnected(id)) : readers;
  });
  return new Set(called);
}
