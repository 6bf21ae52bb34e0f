/*
 * Checks the search on a small set of data in which one word occurs in all five kinds of result.
 */
import { expect, it } from 'vitest';
import { searchWorkspace } from './workspace-search';

/**
 * The untitled chat is there for the last check: its null must not be found as the word "null".
 */
const chats = [
  { id: '1', title: 'Клуб чтения' },
  { id: '2', title: null },
];
const communities = [
  {
    id: 'a',
    name: 'Соседи',
    description: 'Наш клуб',
    categories: [{ id: 'b', name: 'Клубное' }],
    channels: [
      { id: 'c', name: 'клуб', type: 'voice' },
      { id: 'd', name: 'клуб', type: 'announcement' },
    ],
  },
];

// Community `a` matches through its description alone, and the announcement channel `d` counts as
// a text channel.
it('finds names and descriptions whatever their case, each kind by itself', () => {
  const found = searchWorkspace(' КЛУБ ', chats, communities).map(({ id, results }) => [
    id,
    ...results.map((result) => result.id),
  ]);
  expect(found).toEqual([
    ['chats', 'chat:1'],
    ['communities', 'community:a'],
    ['categories', 'category:b'],
    ['text-channels', 'channel:d'],
    ['voice-channels', 'channel:c'],
  ]);
  expect(searchWorkspace('  ', chats, communities)).toEqual([]);
  expect(searchWorkspace('null', chats, communities)).toEqual([]);
});
