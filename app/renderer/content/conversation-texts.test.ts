/*
 * Checks how file sizes are written and which search result a step leads to.
 */
import { expect, test } from 'vitest';
import { nextSearchResult } from './search-results';
import { formatMaterialSize } from './shared-material';

test.each([
  [1023, '1023 Б'],
  [1536, '1.5 КБ'],
  [10 * 1024 ** 2, '10 МБ'],
  [5000 * 1024 ** 3, '5000 ГБ'],
])('%d bytes are %s', (bytes, text) => expect(formatMaterialSize(bytes)).toBe(text));

// Results count from 0, so with two loaded, a step on from 1 leads to 2, which must be loaded
// first. Undefined means there is nowhere to go.
test.each([
  [-1, 2, 'next', false, { index: 0, loadMore: false }],
  [1, 2, 'next', false, undefined],
  [1, 2, 'next', true, { index: 2, loadMore: true }],
  [2, 2, 'next', true, undefined],
  [1, 2, 'previous', false, { index: 0, loadMore: false }],
  [0, 2, 'previous', true, undefined],
] as const)('from result %d of %d to the %s one', (current, loaded, direction, more, step) => {
  expect(nextSearchResult(current, loaded, direction, more)).toEqual(step);
});
