/*
 * Checks initials with quotation marks and a name of punctuation only.
 */
import { expect, test } from 'vitest';
import { communityInitials } from './community-texts';

test.each([
  ['Хор «Лира»', 'ХЛ'],
  ['«Лира»', 'Л'],
  ['!!!', '!'],
])('the picture of %s shows %s', (name, letters) => {
  expect(communityInitials(name)).toBe(letters);
});
