/*
 * Checks the short texts that chats show: previews, counts with Russian word forms, typists, and
 * whether a mute still holds. The functions are called directly, and only the last test replaces
 * clocks.
 */
import { messagePreviewText, notificationBodyText } from '@nadri/shared/chat/message-content';
import { expect, onTestFinished, test, vi } from 'vitest';
import { participantCountLabel } from '../content/participant-count';
import { unreadBadgeText } from '../ui/unread-count-badge';
import { typingLabel } from './list/entry-texts';
import { isChatMuted } from './list/muting';

const HOUR_MS = 3_600_000;

test('previews of texts and attachments', () => {
  const image = { mimeType: 'IMAGE/png', displayMode: 'media', type: 'image' } as const;
  expect(messagePreviewText('\n\n  первая\r\nвторая')).toBe('первая');
  expect(messagePreviewText('```js\n\nconst a = 1;\n```')).toBe('const a = 1;');
  // A fence that closes within its line is plain text, unlike the block above, whose first line of
  // code is shown.
  expect(messagePreviewText('```раз``` и два')).toBe('```раз``` и два');
  expect(messagePreviewText('', [image])).toBe('Изображение');
  expect(messagePreviewText(null, [{ ...image, missingAt: 'x' }])).toBe('Вложение недоступно');
  expect(messagePreviewText(null, [{ ...image, displayMode: 'file' }])).toBe('Файл');
  expect(messagePreviewText(null)).toBe('Новое сообщение');
  // Empty lines are left out before the cut to three lines.
  expect(notificationBodyText('1\n\n3\n4\n5')).toBe('1\n3\n4');
});

test.each([
  [1, 'участник'],
  [21, 'участник'],
  [22, 'участника'],
  [11, 'участников'],
  [111, 'участников'],
  [1000, 'участников'],
])('%i %s', (count, word) => {
  // The word is taken after the last white space, so the number's own grouping doesn't matter.
  expect(participantCountLabel(count).split(/\s/).at(-1)).toBe(word);
});

test('labels of counts, typists and mutes', () => {
  expect([100, 99, -3].map(unreadBadgeText)).toEqual(['99+', '99', '0']);
  expect([[], ['А'], ['А', 'Б'], ['А', 'Б', 'В', 'Г', 'Д']].map(typingLabel)).toEqual([
    null,
    'А печатает…',
    'А и Б печатают…',
    'А, Б и ещё 3 печатают…',
  ]);
  // The end has passed, so it outweighs the flag; without an end the flag decides.
  expect(isChatMuted({ mutedUntil: '2020-01-01T00:00:00.000Z', muted: true })).toBe(false);
  expect(isChatMuted({ mutedUntil: null, muted: true })).toBe(true);
});

test('a chat that was muted for an hour stays so on a computer whose clock is three hours ahead', () => {
  const now = Date.now();
  // Long ago, a hidden window has asked the service for nothing since.
  const observedAt = performance.now() - 2 * HOUR_MS;
  // Two hours ago the service's clock showed now - 2 h and the computer's now + 1 h. Adding the
  // two hours since then to the service's time gives now, an hour before the mute ends, while
  // Date.now() below is already two hours past it.
  const seen = { serverTime: now - 2 * HOUR_MS, observedAt, localTime: now + HOUR_MS };
  const serviceClock = new Map([['', seen]]);
  vi.stubGlobal('__nadriDeviceProofClocks', serviceClock);
  vi.spyOn(Date, 'now').mockReturnValue(now + 3 * HOUR_MS);
  onTestFinished(() => {
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
  expect(isChatMuted({ mutedUntil: new Date(now + HOUR_MS).toISOString() })).toBe(true);
});
