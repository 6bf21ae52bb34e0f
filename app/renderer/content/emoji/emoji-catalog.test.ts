/*
 * Runs the emoji catalogue against a scripted service and a map in place of the page's storage,
 * then checks search, pictures and recent emoji. The catalogue tests follow its sources in turn:
 * the service's answer, the stored copy and the list shipped with the application.
 */
import type { EmojiCatalog as Answer } from '@nadri/api-client';
import { expect, test, vi } from 'vitest';
import { EmojiCatalog, type EmojiCatalogEntry, searchEmojiCatalog } from './emoji-catalog';
import { emojiIconFor, emojiIconKey, loadEmojiIconSet } from './emoji-pictures';
import { insertEmojiAt, normalizeRecentEmojis, quickReactionList } from './recent-emojis';

const KEY = 'nadri.emoji-catalog.v2';
const entry = (emoji: string, nameRu = 'имя'): EmojiCatalogEntry => ({
  emoji,
  nameEn: 'Name',
  nameRu,
  sortOrder: 1,
});

/**
 * Answers are used up in order, and after the last one each request fails as offline. Passing on
 * `stored` lets a second catalogue act as the next run.
 */
function start(answers: (Answer | Error)[], stored = new Map<string, string>()) {
  const getEmojis = vi.fn(async (_etag?: string) => {
    const answer = answers.shift() ?? new Error('offline');
    if (answer instanceof Error) throw answer;
    return answer;
  });
  const storage = { getItem: (key: string) => stored.get(key) ?? null, setItem: stored.set.bind(stored) };
  return { catalog: new EmojiCatalog({ getEmojis }, storage as unknown as Storage), getEmojis, stored };
}

test('a catalogue is asked for once, kept, and only renewed in the next run', async () => {
  const first = start([{ emojis: [entry('a')], etag: 'one' }]);
  const heard = vi.fn();
  first.catalog.subscribe(heard);
  const loading = first.catalog.load();
  // Even a forced call joins the request that is already under way.
  expect(first.catalog.load({ force: true })).toBe(loading);
  expect(await loading).toEqual([entry('a')]);
  await first.catalog.load();
  expect(first.getEmojis.mock.calls).toEqual([[undefined]]);
  expect(heard).toHaveBeenCalledTimes(1);

  // The first answer confirms the stored list. The second names the same emoji twice and is
  // refused, so the old list and its tag remain.
  const second = start(
    [{ emojis: [], notModified: true }, { emojis: [entry('b'), entry('b')] }],
    first.stored,
  );
  expect(second.catalog.cached).toEqual([entry('a')]);
  await second.catalog.load();
  await second.catalog.load({ force: true });
  expect(second.getEmojis.mock.calls).toEqual([['one'], ['one']]);
  expect(second.catalog.cached).toEqual([entry('a')]);
  expect(JSON.parse(second.stored.get(KEY)!)).toMatchObject({ cacheVersion: 2, etag: 'one' });
});

test('without a service and a stored catalogue, the shipped one serves', async () => {
  // An empty name makes the stored list invalid, so "not modified" has nothing to refer to and
  // loading fails.
  const broken = JSON.stringify({ cacheVersion: 2, emojis: [entry('a', '')] });
  const { catalog } = start([{ emojis: [], notModified: true }], new Map([[KEY, broken]]));
  await expect(catalog.load()).rejects.toThrow('unavailable for a 304');
  const shipped = await catalog.ensure();
  expect(shipped.length).toBeGreaterThan(1_500);
  expect(searchEmojiCatalog(shipped, ' ОГОНЬ ').map(({ emoji }) => emoji)).toContain('🔥');
  expect(searchEmojiCatalog(shipped, '🍕').map(({ emoji }) => emoji)).toEqual(['🍕']);
  // A blank query returns the very same array, not a copy.
  expect(searchEmojiCatalog(shipped, ' ')).toBe(shipped);

  const set = await loadEmojiIconSet();
  // Every shipped emoji must have a picture.
  expect(shipped.filter(({ emoji }) => !emojiIconFor(set, emoji))).toEqual([]);
  // The variation selector U+FE0F is not part of the key, so both spellings of the heart find one
  // picture.
  expect(emojiIconKey('\u2764\ufe0f')).toBe('2764');
  expect(emojiIconFor(set, '\u2764')).toBe(emojiIconFor(set, '\u2764\ufe0f'));
});

test('recent emoji have one form, and lead the quick reactions', () => {
  expect(normalizeRecentEmojis(['😀', '', 5, '😀', '👍'])).toEqual(['😀', '👍']);
  expect(normalizeRecentEmojis({})).toEqual([]);
  // Recent emoji come first and the defaults fill up to eight. The heart isn't repeated in its
  // other spelling, and 🎉 no longer fits.
  expect(quickReactionList(['\u2764', '😀'], [...'👍😂😮😢😡🔥🎉', '\u2764\ufe0f'])).toEqual([
    '\u2764',
    ...'😀👍😂😮😢😡🔥',
  ]);
  // Positions 1 to 4 cover "[b]". The emoji takes two UTF-16 units, which puts the caret at 3.
  expect(insertEmojiAt('a[b]c', '😀', 1, 4)).toEqual({ text: 'a😀c', caret: 3 });
});
