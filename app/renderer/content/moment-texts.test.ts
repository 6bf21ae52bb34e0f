/*
 * Compares the Russian labels for message times and last visits with a fixed present just after
 * midnight, where a few minutes can already mean another day.
 */
import { expect, test } from 'vitest';
import { formatLastSeen, formatMessageTimeLabel } from './moment-texts';

/**
 * Months count from 0, so this is 30 March.
 */
const now = new Date(2026, 2, 30, 0, 30);
/**
 * Parts are taken as local time, so the expected clock times hold in any time zone.
 */
const at = (...parts: [number, number, number, number, number]) => new Date(...parts).toISOString();

test.each([
  ['the same night', at(2026, 2, 30, 0, 10), 'Сегодня 00:10'],
  ['the day before, which had 23 hours in some places', at(2026, 2, 29, 0, 5), 'Вчера 00:05'],
  ['earlier this year', at(2026, 0, 5, 18, 40), '5 янв. 18:40'],
  ['another year', at(2025, 11, 31, 23, 59), '31 дек. 2025 23:59'],
  ['no time', 'soon', ''],
])('%s', (_name, time, label) => expect(formatMessageTimeLabel(time, now)).toBe(label));

test.each([
  [null, 'Не в сети'],
  [{ kind: 'recent' as const }, 'Был(а) недавно'],
  [{ kind: 'exact' as const, at: at(2026, 2, 30, 0, 10) }, 'Был(а) в сети сегодня в 00:10'],
  [{ kind: 'exact' as const, at: at(2025, 4, 9, 8, 5) }, 'Был(а) в сети 9 мая 2025 в 08:05'],
  [{ kind: 'exact' as const, at: 'soon' }, 'Не в сети'],
])('%j', (lastSeen, text) => expect(formatLastSeen(lastSeen, now)).toBe(text));
