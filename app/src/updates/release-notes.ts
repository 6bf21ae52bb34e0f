/*
 * Compares versions and picks the notes to show after an update. The summary relies on one
 * comparison for all its steps: whether the version rose at all, which notes lie in the range, and
 * how they are ordered.
 */
import type { DesktopReleaseNote, PostUpdateSummary } from '../bridge/types';
import { DESKTOP_RELEASE_NOTES } from './desktop-release-notes';

export { DESKTOP_RELEASE_NOTES };

/**
 * null unless the whole text fits; whatever follows "-" or "+" is matched and dropped.
 */
function semverParts(version: string): [number, number, number] | null {
  const parts = /^(\d+)\.(\d+)\.(\d+)(?:[-+].*)?$/s.exec(version);
  return parts && [Number(parts[1]), Number(parts[2]), Number(parts[3])];
}

/** Pre-releases count as the release itself. */
export function compareVersions(first: string, second: string): number {
  const one = semverParts(first);
  const other = semverParts(second);
  if (!one || !other) return first.localeCompare(second, 'ru');
  // The first difference that is not zero decides: 1.10.0 against 1.9.9 gives 0, then 1.
  return one[0] - other[0] || one[1] - other[1] || one[2] - other[2];
}

/** What changed after `fromVersion`, oldest first; null when there is nothing to show. */
export function createPostUpdateSummary(
  fromVersion: string,
  toVersion: string,
  notes: readonly DesktopReleaseNote[] = DESKTOP_RELEASE_NOTES,
): PostUpdateSummary | null {
  if (compareVersions(fromVersion, toVersion) >= 0) return null;
  // `filter` makes a new array, so sorting leaves the shared table as it was.
  const releases = notes
    .filter(
      ({ version }) => compareVersions(version, fromVersion) > 0 && compareVersions(version, toVersion) <= 0,
    )
    .sort((one, other) => compareVersions(one.version, other.version));
  return releases.length > 0 ? { fromVersion, toVersion, releases } : null;
}
