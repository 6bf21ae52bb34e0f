import { isPlainRecord } from '@nadri/shared/values';
import type { ChannelMention, ChatDirectory, ChatRow } from './chat-directory';
import type { Mention } from './message-store';

const GROUP_MENTIONS = ['everyone', 'here', 'all'] as const;

/** The mentions that occur in the text and that the sender may use in this chat. */
export function readMentions(
  value: unknown,
  text: string,
  senderId: string,
  chat: ChatRow,
  chats: ChatDirectory,
): Mention[] {
  if (!Array.isArray(value)) return [];
  const byPosition = value
    .filter(isPlainRecord)
    .sort((first, second) => Number(first['start']) - Number(second['start']));
  const readers = new Set(chats.readers(chat.id));
  const readTarget = (
    mention: Record<string, unknown>,
  ): Omit<Mention, 'start' | 'length' | 'displayText'> | null => {
    const { type, userId, roleId, channelId, username } = mention;
    if (type === 'user') {
      if (typeof userId !== 'string' || !readers.has(userId)) return null;
      return { type, userId, ...(typeof username === 'string' ? { username } : {}) };
    }
    const groupType = GROUP_MENTIONS.find((one) => one === type);
    if (groupType && chat.type !== 'channel') return { type: groupType };
    let target: ChannelMention | null = null;
    if (groupType) target = { type: groupType };
    else if (type === 'role' && typeof roleId === 'string') target = { type, roleId };
    else if (type === 'channel' && typeof channelId === 'string') target = { type, channelId };
    return target && chats.channels.mayMention(senderId, chat.id, target) ? target : null;
  };
  const mentions: Mention[] = [];
  let end = 0;
  for (const mention of byPosition) {
    const { start, length, sourceText } = mention;
    if (!Number.isSafeInteger(start) || !Number.isSafeInteger(length)) continue;
    const [from, size] = [start as number, length as number];
    if (from < end || size <= 0 || from + size > text.length) continue;

    const target = readTarget(mention);
    if (!target) continue;
    end = from + size;
    mentions.push({
      ...target,
      start: from,
      length: size,
      displayText: text.slice(from, end),
      ...(typeof sourceText === 'string' ? { sourceText } : {}),
    });
  }
  return mentions;
}

/** All mentioned users who want a notification and can be reached, without duplicates. */
export function mentionedUsers(
  mentions: readonly Mention[],
  chat: ChatRow,
  chats: ChatDirectory,
  isReachable: (userId: string) => boolean,
): Set<string> {
  const { channels } = chats;
  const called = ({ type, userId, roleId }: Mention): string[] => {
    if (type === 'user') return userId ? [userId] : [];
    if (type === 'role') return roleId ? channels.roleHolders(chat.id, roleId) : [];
    if (type === 'channel') return [];
    return chats.readers(chat.id);
  };
  // Only users who can read the chat can be notified.
  const isNotified = (userId: string, { type }: Mention) =>
    isReachable(userId) && (chat.type !== 'channel' || channels.announcesMention(userId, chat.id, type));
  return new Set(
    mentions.flatMap((mention) => called(mention).filter((userId) => isNotified(userId, mention))),
  );
}
