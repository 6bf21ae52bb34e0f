/*
 * Collects the limits, timings and small pure helpers behind chat summaries: unread totals,
 * Russian labels for typing and participants, and the test for a mute.
 */
import type { Chat } from '@nadri/api-client';

/**
 * The lifetime comes to 1,800,000 ms, which is half an hour.
 */
export const chatHistoryCacheLimits = {
  maxChats: 12,
  maxMessagesPerChat: 500,
  ttlMs: 30 * 60 * 1000,
} as const;

/** While the user types, the others are told again at most this often. */
export const TYPING_START_RESEND_MS = 1_000;
export const TYPING_IDLE_STOP_MS = 2_000;

/** The first one is preselected. */
export const muteDurationOptions = [
  { hours: 2, label: '2 часа' },
  { hours: 4, label: '4 часа' },
  { hours: 8, label: '8 часов' },
  { hours: 12, label: '12 часов' },
  { hours: 24, label: '1 день' },
  { hours: 72, label: '3 дня' },
  { hours: 168, label: '7 дней' },
] as const;

export function totalUnreadCount(chats: readonly Pick<Chat, 'unreadCount'>[]): number {
  // A negative count adds nothing instead of lowering the total: 3, -1 and 2 give 5.
  return chats.reduce((total, { unreadCount }) => total + Math.max(0, unreadCount), 0);
}

export function unreadAriaLabel(label: string, count: number): string {
  return count > 0 ? `${label}, непрочитанных сообщений: ${count}` : label;
}

export function typingLabel(names: readonly string[]): string | null {
  const [first, second] = names;
  if (first === undefined) return null;
  if (second === undefined) return `${first} печатает…`;
  if (names.length === 2) return `${first} и ${second} печатают…`;
  // Two names are spelled out and the rest counted: five people give two names and "ещё 3".
  return `${first}, ${second} и ещё ${names.length - 2} печатают…`;
}

export function participantCountLabel(count: number): string {
  return `${count.toLocaleString('ru-RU')} ${participantsWord(count)}`;
}

function participantsWord(count: number): string {
  const lastTwo = count % 100;
  const last = count % 10;
  // Has to come before the look at the last digit: 12 takes "участников" although it ends in 2,
  // while 22 takes "участника" and 21 "участник".
  if (lastTwo >= 11 && lastTwo <= 14) return 'участников';
  if (last === 1) return 'участник';
  return last >= 2 && last <= 4 ? 'участника' : 'участников';
}

export function chatSubtitle(type: string, participantCount: number): string | null {
  return type === 'group' ? participantCountLabel(participantCount) : null;
}

/** A set end of the mute decides alone: `muted` may be older than it. */
export function isChatMuted(
  chat: Partial<Pick<Chat, 'muted' | 'mutedUntil' | 'muteIndefinitely'>>,
  now = Date.now(),
): boolean {
  if (chat.muteIndefinitely) return true;
  // An end that has passed gives false even if `muted` is still true, and so does a date that
  // can't be parsed.
  if (chat.mutedUntil) return Date.parse(chat.mutedUntil) > now;
  return chat.muted === true;
}
