/*
 * Checks the ordering functions and the drop targets of the sidebar on one small community. Moves
 * are compared as strings of channel ids sorted by position, with null for a move that changes
 * nothing. The drop tests lay the same channels out as boxes in pixels and compare the place found
 * for a pointer height, so the ids in both halves must agree.
 */
import type { CommunityChannel } from '@nadri/api-client';
import { expect, it } from 'vitest';
import { groupChannels, withCategoryMoved, withChannelMoved } from './channel-order';
import { dropTarget, type SectionBox } from './sidebar/channel-drop';

const channel = (id: string, categoryId: string | null, position: number) =>
  ({ id, name: id, type: 'text', categoryId, position }) as CommunityChannel;

/** p is pinned. */
const community = {
  categories: [
    { id: 'work', name: 'Работа', position: 0 },
    { id: 'rest', name: 'Отдых', position: 1 },
  ],
  channels: [
    channel('p', 'work', 0),
    channel('a', 'work', 1),
    channel('b', 'work', 2),
    channel('c', 'work', 3),
    channel('free', null, 0),
  ],
};

type Structure = typeof community;
/**
 * Sorts by position because a move renumbers the channels without reordering their array.
 */
const orderIn = ({ channels }: Structure, categoryId: string | null) =>
  channels
    .filter((one) => one.categoryId === categoryId)
    .sort((one, other) => one.position - other.position)
    .map(({ id }) => id)
    .join('');

// For the first row, "a" is taken out, which leaves p, b, c; "b" is then at 1, so "a" goes in at 2
// and gives "pbac".
it.each([
  [
    'after its neighbour',
    'a',
    { categoryId: 'work', beside: { channelId: 'b', placement: 'after' } },
    'pbac',
  ],
  ['before another', 'c', { categoryId: 'work', beside: { channelId: 'a', placement: 'before' } }, 'pcab'],
  ['to the end', 'p', { categoryId: 'work' }, 'abcp'],
  ['out of the category', 'b', { categoryId: null }, 'pac'],
  ['where it is', 'b', { categoryId: 'work', beside: { channelId: 'a', placement: 'after' } }, null],
  ['beside itself', 'b', { categoryId: 'work', beside: { channelId: 'b', placement: 'after' } }, null],
] as const)('a channel moves %s', (_, id, place, expected) => {
  const moved = withChannelMoved(community, id, place);
  expect(moved && orderIn(moved, 'work')).toBe(expected);
});

// The pinned id "gone" has no channel and must leave no trace. The query is given with spaces and
// in capitals to show that neither matters.
it('shows pinned channels first and only there, and empty categories unless somebody searches', () => {
  const shown = (query?: string) =>
    groupChannels(community, ['p', 'gone'], query).map(
      ({ id, channels }) => `${id}:${channels.map((one) => one.id)}`,
    );
  expect(shown()).toEqual(['pinned:p', 'uncategorized:free', 'work:a,b,c', 'rest:']);
  expect(shown(' FREE ')).toEqual(['uncategorized:free']);
});

it('a category takes the place of another', () => {
  const moved = withCategoryMoved(community, 'work', 'rest', 'after');
  expect(moved?.categories.map(({ id }) => id)).toEqual(['rest', 'work']);
});

const box = (top: number, bottom: number) => ({ left: 0, right: 200, top, bottom });
const row = (channelId: string, top: number) => ({ channelId, ...box(top, top + 20) });
/**
 * Rows are 20 high. The gaps at 20–30, 50–60 and 140–150 belong to no section.
 */
const sections: SectionBox[] = [
  { id: 'pinned', kind: 'pinned', header: null, ...box(0, 20), rows: [row('p', 0)] },
  { id: 'uncategorized', kind: 'uncategorized', header: null, ...box(30, 50), rows: [row('free', 30)] },
  {
    id: 'work',
    kind: 'category',
    header: box(60, 80),
    ...box(60, 140),
    rows: [row('a', 80), row('b', 100), row('c', 120)],
  },
  { id: 'rest', kind: 'category', header: box(150, 170), ...box(150, 170), rows: [] },
];

// Row "a" spans 80–100, so 85 is in its upper half. At 105 the pointer is in the upper half of
// "b", which means before "b", where "a" already is, hence null.
it.each([
  [
    'the upper half of a row',
    'free',
    85,
    { categoryId: 'work', beside: { channelId: 'a', placement: 'before' } },
  ],
  ['between two rows', 'a', 115, { categoryId: 'work', beside: { channelId: 'b', placement: 'after' } }],
  ['the lower half of the last row: out of the category', 'a', 135, { categoryId: null }],
  ['the gap between two categories', 'a', 144, { categoryId: null }],
  ['the name of an empty category', 'a', 160, { categoryId: 'rest' }],
  ['its own place', 'a', 105, null],
  ['a pinned row', 'a', 10, null],
  ['far below', 'a', 300, null],
] as const)('a channel dropped on %s', (_, id, y, expected) => {
  const target = dropTarget(community, ['p'], sections, { kind: 'channel', id }, 50, y);
  expect(target?.drop ?? null).toEqual(expected && { kind: 'channel', place: expected });
});

// At 110 the pointer is on "b", the one channel in the list of those allowed; 90 is on "a" and 70
// on the category's name.
it('somebody in a voice channel can be dropped only on a channel that they may join', () => {
  const drop = (y: number) =>
    dropTarget(community, [], sections, { kind: 'person', id: 'vera' }, 50, y, ['b'])?.drop ?? null;
  expect(drop(110)).toEqual({ kind: 'person', channelId: 'b' });
  expect(drop(90)).toBeNull();
  expect(drop(70)).toBeNull();
});
