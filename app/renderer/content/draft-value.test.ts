/*
 * Checks the comparison of drafts and the limits of a valid one.
 */
import { expect, test } from 'vitest';
import { emptyDraftValue, isValidDraftValue, sameDraftValue } from './draft-value';

test('draft values are compared by content', () => {
  const value = emptyDraftValue();
  // Reversing the entries changes only the order of the members.
  expect(sameDraftValue(value, Object.fromEntries(Object.entries(value).reverse()))).toBe(true);
  // Undefined equals only itself; null is a value of its own.
  expect([sameDraftValue(undefined, undefined), sameDraftValue(undefined, null)]).toEqual([true, false]);
  expect(isValidDraftValue({ ...value, text: 'x'.repeat(100_000) })).toBe(true);
  expect(isValidDraftValue({ ...value, text: 'x'.repeat(100_001) })).toBe(false);
  expect(isValidDraftValue({ ...value, contentFormat: 'html' })).toBe(false);
});
