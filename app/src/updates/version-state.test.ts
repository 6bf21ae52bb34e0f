/*
 * Tests the version file through real files in a temporary folder: which summary a start gets, and
 * what is on disk afterwards. Each test gets its own `VersionStateFile` and plays successive
 * starts by calling `beginVersion` with different versions. The last tests cover a damaged file, a
 * missing one and one that cannot be written.
 */
import { linkSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { VersionStateFile } from './version-state';

let root: string;
let folder: string;
let state: VersionStateFile;
const file = () => readFileSync(join(folder, 'version-state.json'), 'utf8');
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'version-'));
  // Neither "new" nor "folder" exists yet, so the first write has to create both.
  folder = join(root, 'new', 'folder');
  state = new VersionStateFile(folder);
});
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(root, { recursive: true, force: true });
});

test('a summary comes back until it was seen, and grows with the next update', () => {
  expect(state.beginVersion('1.3.10')).toBeNull();
  expect(file()).toBe('{"lastVersion":"1.3.10"}');
  expect(state.beginVersion('1.3.11')).toMatchObject({ fromVersion: '1.3.10', toVersion: '1.3.11' });
  expect(file()).toBe('{"lastVersion":"1.3.11","pendingSummaryFromVersion":"1.3.10"}');
  // The summary for 1.3.11 was not seen, so the stored 1.3.10 remains the starting point and the
  // summary spans both updates.
  expect(state.beginVersion('1.3.12')).toMatchObject({ fromVersion: '1.3.10', toVersion: '1.3.12' });
  state.markSummarySeen('1.3.12');
  expect(state.beginVersion('1.3.12')).toBeNull();
  // Going back from 1.3.12 to 1.3.11 gives no summary, yet the older version is recorded as the
  // last one.
  expect(state.beginVersion('1.3.11')).toBeNull();
  expect(file()).toBe('{"lastVersion":"1.3.11"}');
});

test('the old file stays whole until the new one has been written', () => {
  state.beginVersion('1.3.11');
  // A hard link shares the contents of the file. Writing in place would change "old" too, while
  // putting a new file under the name leaves it as it was.
  linkSync(join(folder, 'version-state.json'), join(root, 'old'));
  state.beginVersion('1.3.12');
  expect(readFileSync(join(root, 'old'), 'utf8')).toBe('{"lastVersion":"1.3.11"}');
});

test('a damaged file is replaced', () => {
  state.beginVersion('1.3.11');
  writeFileSync(join(folder, 'version-state.json'), '{"lastVersion":"1.3.');
  expect(state.beginVersion('1.3.12')).toBeNull();
  expect(file()).toBe('{"lastVersion":"1.3.12"}');
});

test('the first version that keeps the file shows its notes to users of the one before', () => {
  // This call is here to create the folder. The state file is then removed and `session.bin`
  // stands as the sign of an earlier run.
  state.markSummarySeen('');
  rmSync(join(folder, 'version-state.json'));
  writeFileSync(join(folder, 'session.bin'), '');
  expect(state.beginVersion('0.1.9')).toMatchObject({
    fromVersion: '0.1.8',
    releases: [{ version: '0.1.9' }],
  });
});

test('a failed write is reported and hurts nobody', () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // A plain file stands where the parent folder should be, so the folder cannot be made and the
  // write throws.
  writeFileSync(join(root, 'new'), 'a file in the way');
  expect(state.beginVersion('1.3.12')).toBeNull();
  expect(warn).toHaveBeenCalledWith('[Updater] Failed to persist desktop version state', expect.any(Error));
});
