/*
 * Pins the table of release notes and checks the two functions that work with versions. The
 * summary cases pass no notes of their own, so they run on the same table and depend on the
 * releases in it. A new release therefore needs new counts here, and maybe new cases.
 */
import { describe, expect, test } from 'vitest';
import { compareVersions, createPostUpdateSummary, DESKTOP_RELEASE_NOTES } from './release-notes';

test('the table is whole: every release in its place, with all its sections and items', () => {
  const sections = DESKTOP_RELEASE_NOTES.flatMap((release) => release.sections);
  const items = sections.flatMap((section) => section.items);
  expect([DESKTOP_RELEASE_NOTES.length, sections.length, items.length]).toEqual([28, 57, 143]);
  const counts = DESKTOP_RELEASE_NOTES.map(
    (release) =>
      `${release.version}: ${release.sections.length}, ${release.sections.flatMap((section) => section.items).length}`,
  );
  // The rows follow the order of the table, newest first, so a misplaced release fails as well.
  // '1.2.0: 3, 8' stands for three sections with eight items in all.
  expect(counts).toEqual([
    '1.3.12: 1, 4',
    '1.3.11: 1, 1',
    '1.3.10: 1, 2',
    '1.3.9: 1, 2',
    '1.3.4: 1, 1',
    '1.3.3: 1, 1',
    '1.3.2: 1, 1',
    '1.2.0: 3, 8',
    '1.1.1: 1, 1',
    '1.1.0: 3, 11',
    '1.0.14: 2, 6',
    '1.0.13: 2, 5',
    '1.0.12: 2, 4',
    '1.0.11: 1, 3',
    '1.0.10: 2, 5',
    '1.0.9: 4, 12',
    '1.0.8: 1, 3',
    '1.0.7: 3, 7',
    '1.0.6-beta.2: 1, 4',
    '1.0.5-beta.2: 3, 7',
    '1.0.4-beta.2: 3, 10',
    '1.0.3-beta.2: 3, 5',
    '1.0.2-beta.2: 1, 3',
    '1.0.1-beta.2: 3, 9',
    '1.0.0-beta.2: 3, 7',
    '1.0.0-beta.1: 3, 6',
    '0.1.10: 2, 6',
    '0.1.9: 4, 9',
  ]);
  for (const section of sections) expect(section.items.length).toBeLessThanOrEqual(5);
});

describe('the summary between two versions', () => {
  // The first version is left out and the last included. Both betas of 1.0.0 count as 1.0.0:
  // coming from 0.1.10 they tie and keep their table order, and between them there is no step up,
  // hence null.
  test.each([
    ['1.3.10', '1.3.12', ['1.3.11', '1.3.12']],
    ['1.3.4', '1.3.9', ['1.3.9']],
    ['1.2.0', '1.3.2', ['1.3.2']],
    ['0.1.10', '1.0.0-beta.2', ['1.0.0-beta.2', '1.0.0-beta.1']],
    ['1.0.0-beta.1', '1.0.0-beta.2', null],
    ['1.3.12', '1.3.11', null],
    ['1.3.5', '1.3.8', null],
  ])('from %s to %s', (from, to, versions) => {
    const summary = createPostUpdateSummary(from, to);
    expect(summary?.releases.map(({ version }) => version) ?? null).toEqual(versions);
  });
});

test('numbers are compared as numbers, anything else as text', () => {
  expect(compareVersions('1.10.0', '1.9.9')).toBeGreaterThan(0);
  expect(compareVersions('1.0.0+build', '1.0.0')).toBe(0);
  // The line break keeps the pattern from matching, so the two are compared as text.
  expect(compareVersions('1.0.0\n', '1.0.0')).not.toBe(0);
  expect(compareVersions('a', 'b')).toBeLessThan(0);
});
