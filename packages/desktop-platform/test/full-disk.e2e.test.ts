/*
 * Checks that a value in localStorage outlives a platform start on a completely filled disk. Each
 * start opens a window, evaluates one expression and stops the platform, so the value can reach
 * the last start only through the user folder on the small mounted disk.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { inPage, startPlatform } from './start';

const disk = mkdtempSync(join(tmpdir(), 'nadri-disk-'));
/** Only the system's administrator may mount a small disk. */
const canMount = spawnSync('mount', ['-t', 'tmpfs', '-o', 'size=60m', 'tmpfs', disk]).status === 0;

afterAll(() => {
  // Comes before the removal, because a mount point cannot be deleted; -l detaches the disk even
  // while something still uses it.
  if (canMount) spawnSync('umount', ['-l', disk]);
  rmSync(disk, { recursive: true, force: true });
});

async function inStartedPage(expression: string): Promise<unknown> {
  const platform = await startPlatform({ userDataPath: join(disk, 'user') });
  const window = platform.windows.create({
    width: 500,
    height: 400,
    backgroundColor: '#000000',
    show: true,
    titleBar: 'none',
    bridgeScript: '',
  });
  await window.loadPage('index.html');
  const value = await inPage(window, expression);
  await platform.stop();
  return value;
}

test.runIf(canMount)('a start on a full disk leaves what pages have stored alone', async () => {
  await inStartedPage("localStorage.setItem('previews', 'hidden')");
  // An application's pages leave this much there; those of the tests are tiny.
  const cache = join(disk, 'user/browser/Default/Cache');
  mkdirSync(cache, { recursive: true });
  writeFileSync(join(cache, 'pages'), Buffer.alloc(3_500_000));
  const filler = join(disk, 'filler');
  // Without a count, dd writes until no space is left, so its failure is expected and not checked.
  spawnSync('dd', ['if=/dev/zero', `of=${filler}`, 'bs=4k']);
  // The expression does nothing; the start itself is what might harm the stored value.
  await inStartedPage('0');
  rmSync(filler);
  expect(await inStartedPage("localStorage.getItem('previews')")).toBe('hidden');
});
