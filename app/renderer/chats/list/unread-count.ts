/*
 * Sums the unread messages of chats, counting a negative number as zero, and words a count for
 * aria labels.
 */
import type { Chat } from '@nadri/api-client';

export function totalUnreadCount(chats: readonly Pick<Chat, 'unreadCount'>[]): number {
  return chats.reduce((total, { unreadCount }) => total + Math.max(0, unreadCount), 0);
}

export function unreadAriaLabel(label: string, count: number): string {
  return count > 0 ? `${label}, непрочитанных сообщений: ${count}` : label;
}
