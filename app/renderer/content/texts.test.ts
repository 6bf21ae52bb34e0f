/*
 * Checks how message texts are divided into emoji, mentions and profile links, and which link of a
 * text gets a preview. The cases concentrate on the borders: where a run ends, which mentions no
 * longer fit, and which characters may stand next to an address.
 */
import type { Mention } from '@nadri/api-client';
import { PUBLIC_WEB_ORIGIN } from '@nadri/shared/configuration';
import { expect, test } from 'vitest';
import { isEmojiOnlyText, segmentEmojiRuns } from './emoji/emoji-text';
import { firstPreviewUrl } from './first-preview-url';
import { splitMentionSegments } from './mention-segments';
import { splitProfileLinks } from './profile-links';

const PROFILE = `${PUBLIC_WEB_ORIGIN}/u/`;

test('emoji of several code points are one run each', () => {
  expect(segmentEmojiRuns('да👍🏽👨‍👩‍👧1️⃣!')).toEqual([
    { text: 'да', emoji: false },
    { text: '👍🏽', emoji: true },
    { text: '👨‍👩‍👧', emoji: true },
    { text: '1️⃣', emoji: true },
    { text: '!', emoji: false },
  ]);
  // Spaces beside an emoji are allowed, but spaces alone do not make an emoji text.
  expect(['🙂 ', '🙂а', ' ', ''].map(isEmojiOnlyText)).toEqual([true, false, false, false]);
});

test('mentions whose text has changed, or that overlap, are plain text', () => {
  const mention = (start: number, displayText: string, more: Partial<Mention> = {}): Mention => ({
    type: 'role',
    start,
    length: displayText.length,
    displayText,
    ...more,
  });
  const channel = mention(8, '#общий', { type: 'channel', channelId: 'c' });
  const segments = splitMentionSegments(
    '@anna и #общий @роль @x',
    [
      mention(15, '@нет!'),
      channel,
      mention(0, '@anna', { type: 'user', userId: 'u' }),
      mention(2, 'nna'),
      mention(21, '@x..'),
    ],
    new Map([['u', 'Анна']]),
  );
  expect(segments).toEqual([
    { text: '@Анна', mention: true },
    { text: ' и ', mention: false },
    { text: '#общий', mention: true, entity: channel },
    { text: ' @роль @x', mention: false },
  ]);
});

// A name has 3 to 32 characters: 'ab' is one short, and 'abc.' with 29 more letters is 33. That
// long name must not be cut down to 'abc' either. Letter case is kept here;
// collectProfileLinkUsernames lowers it.
test.each([
  ['a sentence', `(${PROFILE}anna.b).`, ['anna.b']],
  ['other case', `${PROFILE.toUpperCase()}Anna/`, ['Anna']],
  ['a name too short', `${PROFILE}ab`, []],
  ['a name too long', `${PROFILE}abc.${'d'.repeat(29)}`, []],
  ['something before it', `x${PROFILE}anna`, []],
  ['a query', `${PROFILE}anna?a`, []],
  ['a question', `${PROFILE}anna?`, ['anna']],
])('profile links: %s', (_name, text, usernames) => {
  const segments = splitProfileLinks(text);
  expect(segments.flatMap((segment) => (segment.kind === 'profile' ? [segment.username] : []))).toEqual(
    usernames,
  );
  // The segments cover the text without gaps or overlaps.
  expect(segments.map(({ start, end }) => text.slice(start, end)).join('')).toBe(text);
});

test.each([
  ['plain', '(см. https://a.test/x).', 'https://a.test/x'],
  ['plain', `${PROFILE}anna`, null],
  ['plain', `${PROFILE}anna http://b.test`, 'http://b.test'],
  ['markdown', '`https://a.test` и [b](https://b.test/(x))', 'https://b.test/(x)'],
  ['markdown', '```\nhttps://a.test\n```\n- > https://b.test.', 'https://b.test'],
  ['markdown', `[https://a.test](${PROFILE}anna)`, null],
  ['markdown', '[a](javascript:x)', null],
] as const)('the previewed link of %s text: %s', (format, text, url) => {
  // Profile links and addresses in code are passed over in favour of a later link. In markdown the
  // target of a link decides, not its label.
  expect(firstPreviewUrl(text, format)).toBe(url);
});
