/*
 * Checks the texts of an entry and the division into sections as pure functions, without
 * rendering. Times are measured against a fixed `now`, so the results don't depend on the day of
 * the run.
 */
import { expect, it } from 'vitest';
import { aChat } from '../testing/fake-chat-list';
import { chatSections } from './chat-sections';
import { entryLabel, entryPreview, entryTime } from './entry-texts';

/**
 * Noon on 30 March 2026 in local time; months count from 0.
 */
const now = new Date(2026, 2, 30, 12).getTime();
/**
 * Built from local parts as well, so the expected days hold in any time zone.
 */
const at = (...date: [number, number, number, number]) => new Date(...date).toISOString();

it('says in words what an entry shows', () => {
  const since = at(2026, 1, 1, 1);
  const everything = { scrollPinnedAt: since, pinnedAt: since, muteIndefinitely: true, unreadCount: 150 };
  expect(entryLabel(aChat({ id: '1', title: 'Клуб', ...everything }), now)).toBe(
    'Клуб, зафиксирован, закреплён, уведомления выключены навсегда, непрочитанных сообщений: 150',
  );
  // The title is empty, so the first eight characters of the id stand in. The mute ended in
  // February, so `muted: true` no longer counts.
  expect(entryLabel(aChat({ id: '3f2a9c1e-77', title: '', muted: true, mutedUntil: since }), now)).toBe(
    'Чат 3f2a9c1e',
  );
});

it.each([
  ['Привет', undefined, 'Привет', undefined],
  [null, 'e2ee_required', 'Зашифрованная история', 'locked'],
  [null, 'e2ee_required', 'Нет сообщений', 'empty'],
  [null, 'legacy_plain', 'Сообщение недоступно', undefined],
] as const)('preview %s of a chat that is %s: %s', (lastMessagePreview, cryptoMode, text, localHistory) => {
  const chat = aChat({ id: '1', lastMessagePreview, lastMessageAt: at(2026, 1, 1, 1) });
  // The mode is added only when the row has one.
  expect(entryPreview({ ...chat, ...(cryptoMode && { cryptoMode }) }, localHistory)).toBe(text);
});

it.each([
  [at(2026, 2, 30, 9), '09:00'],
  [at(2026, 2, 29, 0), 'Вчера'],
  [at(2026, 1, 3, 9), '3 февр.'],
  [at(2025, 11, 31, 9), '31.12.25'],
  [null, ''],
])('shows the time %s as %s', (time, text) => {
  // The row for "Вчера" is the very first hour of the previous day, less than two days back.
  expect(entryTime(time, now)).toBe(text);
});

it('finds chats by their names and keeps them in their sections', () => {
  const chats = [
    aChat({ id: 'regular', title: 'Анна' }),
    aChat({ id: 'pinned', title: 'Работа', searchAliases: ['anna@nadri.example', 'АННА'], pinnedAt: 'x' }),
    aChat({ id: 'fixed', title: 'Ханна', pinnedAt: 'x', scrollPinnedAt: 'x' }),
    aChat({ id: 'other', title: 'Борис' }),
  ];
  // Spaces around the query and letter case don't matter. Ханна matches in the middle of the
  // title, Работа through an alias.
  const { fixed, pinned, regular } = chatSections(chats, ' анна ');
  expect([fixed, pinned, regular].map((found) => found.map(({ id }) => id))).toEqual([
    ['fixed'],
    ['pinned'],
    ['regular'],
  ]);
});
