/*
 * Handles mentions at both ends of a message's life. When a message is written, the client's list
 * is reduced to mentions that fit the text, don't overlap and are allowed to the sender. Later the
 * stored list is read back to decide which readers the message calls. Channels have their own
 * rules about who may mention and who is notified, and both steps ask the channel directory for
 * them.
 */
import { isPlainRecord } from '@nadri/shared/values';
import type { ChannelMention, ChatDirectory, ChatRow } from './chat-directory';
import type { Mention, MessageRow } from './message-store';

const GROUP_MENTIONS = ['everyone', 'here', 'all'] as const;

/** The mentions that occur in the text and that the sender may use in this chat. */
export function readMentions(
  value: unknown,
  text: string,
  senderId: string,
  chat: ChatRow,
  chats: ChatDirectory,
): Mention[] {
  // Bad input is never an error: a value that is no list gives no mentions, and unusable entries
  // are skipped one by one.
  if (!Array.isArray(value)) return [];
  // Sorted by start, so comparing with the end of the last accepted mention is enough to find
  // overlaps.
  const byPosition = value.filter(isPlaced).sort((first, second) => first.start - second.start);
  const readers = new Set(chats.readers(chat.id));
  // Copies just the known fields into a new object, so extra properties from the client are not
  // stored. Null means that the mention is dropped.
  const readTarget = (
    mention: Record<string, unknown>,
  ): Omit<Mention, 'start' | 'length' | 'displayText'> | null => {
    const { type, userId, roleId, channelId, username } = mention;
    if (type === 'user') {
      if (typeof userId !== 'string' || !readers.has(userId)) return null;
      return { type, userId, ...(typeof username === 'string' ? { username } : {}) };
    }
    const groupType = GROUP_MENTIONS.find((one) => one === type);
    // Outside channels any sender may call the whole chat; in a channel the same words need the
    // permission checked below.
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
    // Since `end` begins at 0, this also refuses negative positions. After a mention at 0 with
    // length 5, one starting at 3 is skipped and one at 5 is accepted.
    if (start < end || length <= 0 || start + length > text.length) continue;

    const target = readTarget(mention);
    if (!target) continue;
    // Moves on only for an accepted mention, so a refused one doesn't block another that overlaps
    // it.
    end = start + length;
    mentions.push({
      ...target,
      start,
      length,
      displayText: text.slice(start, end),
      ...(typeof sourceText === 'string' ? { sourceText } : {}),
    });
  }
  return mentions;
}

const isPlaced = (mention: unknown): mention is Record<string, unknown> & { start: number; length: number } =>
  isPlainRecord(mention) && Number.isSafeInteger(mention['start']) && Number.isSafeInteger(mention['length']);

/** Whom a message concerns. */
export interface Audience {
  readonly readers: readonly string[];
  /** Whether the message mentions this reader, who wants a notification of that. */
  isMentioned(userId: string): boolean;
}

export function audienceOf(message: MessageRow, chat: ChatRow, chats: ChatDirectory): Audience {
  const { channels } = chats;
  const readers = chats.readers(chat.id);
  // Mentioning a channel calls nobody. The group types all call every reader, with no distinction
  // between them.
  const called = ({ type, userId, roleId }: Mention): readonly string[] => {
    if (type === 'user') return userId ? [userId] : [];
    if (type === 'role') return roleId ? channels.roleHolders(chat.id, roleId) : [];
    return type === 'channel' ? [] : readers;
  };
  const mentions = JSON.parse(message.mentions) as Mention[];
  // A text can call the same people thousands of times.
  const different = new Map(mentions.map((one) => [`${one.type}:${one.userId ?? one.roleId}`, one]));
  const calls = [...different.values()].map((mention) => ({
    type: mention.type,
    userIds: new Set(called(mention)),
  }));
  const isAnnounced = (userId: string, type: Mention['type']) =>
    chat.type !== 'channel' || channels.announcesMention(userId, chat.id, type);
  return {
    readers,
    // One call that the reader wants to hear of is enough. A reader who has silenced one type is
    // still notified when another type reaches them.
    isMentioned: (userId) =>
      calls.some(({ type, userIds }) => userIds.has(userId) && isAnnounced(userId, type)),
  };
}
