/*
 * Turns a chat into the words that its entry shows and that a screen reader hears. `entryLabel`
 * joins the title with the states, taking the mute text from `notificationMuteLabel`, while
 * `entryPreview` and `entryTime` fill the visible preview and time. These are plain functions of
 * their arguments, except that a mute is judged by the clock when no `now` is given.
 */
import type { Chat } from '@nadri/api-client';
import type { ChatListState } from './chat-list';
import { isChatMuted } from './muting';

type LocalHistoryState = ChatListState['localHistoryStates'][string];

const muteEnd = new Intl.DateTimeFormat('ru-RU', {
  day: '2-digit',
  month: '2-digit',
  hour: '2-digit',
  minute: '2-digit',
});
const timeOfDay = new Intl.DateTimeFormat('ru-RU', { hour: '2-digit', minute: '2-digit' });
const dayOfYear = new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'short' });
const fullDay = new Intl.DateTimeFormat('ru-RU', { day: '2-digit', month: '2-digit', year: '2-digit' });

export function chatTitle({ id, title }: Pick<Chat, 'id' | 'title'>): string {
  // An empty title counts as none: the id "3f2a9c1e-77" gives "Чат 3f2a9c1e".
  return title || `Чат ${id.slice(0, 8)}`;
}

export function typingLabel(names: readonly string[]): string | null {
  const [first, second] = names;
  if (first === undefined) return null;
  if (second === undefined) return `${first} печатает…`;
  if (names.length === 2) return `${first} и ${second} печатают…`;
  return `${first}, ${second} и ещё ${names.length - 2} печатают…`;
}

/** Null when the chat is not muted. */
export function notificationMuteLabel(chat: Partial<Chat>, now?: number): string | null {
  if (!isChatMuted(chat, now)) return null;
  // A mute without end is named first, so a `mutedUntil` set beside it is not mentioned.
  if (chat.muteIndefinitely) return 'уведомления выключены навсегда';
  if (chat.mutedUntil) return `уведомления выключены до ${muteEnd.format(new Date(chat.mutedUntil))}`;
  return 'уведомления выключены';
}

/** What the entry shows by its looks, in words. */
export function entryLabel(chat: Chat, now?: number): string {
  // States that don't apply leave false, null or undefined, which the filter drops before joining.
  return [
    chatTitle(chat),
    chat.scrollPinnedAt && 'зафиксирован',
    chat.pinnedAt && 'закреплён',
    notificationMuteLabel(chat, now),
    chat.unreadCount > 0 && `непрочитанных сообщений: ${chat.unreadCount}`,
  ]
    .filter(Boolean)
    .join(', ');
}

export function entryPreview(chat: Chat, localHistory: LocalHistoryState | undefined): string {
  if (chat.lastMessagePreview) return chat.lastMessagePreview;
  if (chat.cryptoMode && chat.cryptoMode !== 'legacy_plain') {
    // Only a history known to be empty says so; "ready", "locked" and a state not yet known share
    // the other text.
    return localHistory === 'empty' ? 'Нет сообщений' : 'Зашифрованная история';
  }
  // A time without a preview means that a message exists but can't be shown.
  return chat.lastMessageAt ? 'Сообщение недоступно' : 'Нет сообщений';
}

/** The time today, "Вчера", or the day. */
export function entryTime(at: string | null, now: number): string {
  // NaN makes an invalid date and so an empty text; passing null itself would give 1970.
  const time = new Date(at ?? Number.NaN);
  if (Number.isNaN(time.getTime())) return '';
  const today = new Date(now);
  // Counts by calendar day and not by 24 hours, so clock changes do no harm. On the 1st, day 0
  // becomes the last day of the month before.
  const yesterday = new Date(today.getFullYear(), today.getMonth(), today.getDate() - 1);
  if (time.toDateString() === today.toDateString()) return timeOfDay.format(time);
  if (time.toDateString() === yesterday.toDateString()) return 'Вчера';
  // The year is shown only when it differs: "3 февр." this year, "31.12.25" for the last one.
  return (time.getFullYear() === today.getFullYear() ? dayOfYear : fullDay).format(time);
}
