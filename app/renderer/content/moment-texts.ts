/*
 * Puts message times and last visits into Russian words. Both formatters go by calendar days in
 * the local time zone, not by elapsed hours, and name the year only if it differs from that of
 * now.
 */
import type { LastSeen } from '@nadri/api-client';

export const timeOfDay = new Intl.DateTimeFormat('ru-RU', { hour: '2-digit', minute: '2-digit' });
const shortDay = new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'short' });
const longDay = new Intl.DateTimeFormat('ru-RU', { day: 'numeric', month: 'long' });

/**
 * Local midnight, so 23:59 and 00:10 the next night are one day apart.
 */
const startOfDay = (time: Date) => new Date(time.getFullYear(), time.getMonth(), time.getDate()).getTime();

/** Rounded, as a day has 23 or 25 hours when the clocks change. */
const daysBetween = (earlier: Date, later: Date) =>
  Math.round((startOfDay(later) - startOfDay(earlier)) / (24 * 60 * 60 * 1000));

/** When a message was written; empty for an invalid time. */
export function formatMessageTimeLabel(createdAt: string, now = new Date()): string {
  const time = new Date(createdAt);
  // Has to come before formatting, as Intl.DateTimeFormat throws on an invalid date.
  if (Number.isNaN(time.getTime())) return '';
  const days = daysBetween(time, now);
  const clock = timeOfDay.format(time);
  if (days === 0) return `Сегодня ${clock}`;
  if (days === 1) return `Вчера ${clock}`;
  const year = time.getFullYear() === now.getFullYear() ? '' : ` ${time.getFullYear()}`;
  return `${shortDay.format(time)}${year} ${clock}`;
}

export function formatLastSeen(lastSeen: LastSeen | null | undefined, now = new Date()): string {
  if (lastSeen?.kind === 'recent') return 'Был(а) недавно';
  if (lastSeen?.kind === 'long_ago') return 'Был(а) давно';
  // NaN makes an invalid date, so a missing time ends in the same branch as an unreadable one.
  const time = new Date(lastSeen?.at ?? Number.NaN);
  if (lastSeen?.kind !== 'exact' || Number.isNaN(time.getTime())) return 'Не в сети';
  const clock = timeOfDay.format(time);
  if (daysBetween(time, now) === 0) return `Был(а) в сети сегодня в ${clock}`;
  const year = time.getFullYear() === now.getFullYear() ? '' : ` ${time.getFullYear()}`;
  return `Был(а) в сети ${longDay.format(time)}${year} в ${clock}`;
}
