/*
 * Checks that misread UTF-8 names are repaired, names with real accents stay, and direction marks
 * are removed.
 */
import { expect, test } from 'vitest';
import { shownFileName } from './file-name';

test.each([
  [String.fromCharCode(...new TextEncoder().encode('Проверка.csv')), 'Проверка.csv'],
  ['Ñandú.txt', 'Ñandú.txt'],
  ['Âge – été.pdf', 'Âge – été.pdf'],
  ['счёт\u202efdp.exe', 'счётfdp.exe'],
])('%j is shown as %j', (name, shown) => expect(shownFileName(name)).toBe(shown));
