/*
 * Runs the real system setup against a shell script that plays apt-get in a temporary folder. That
 * folder is the whole PATH and the user id reads as 0, so the setup finds programs missing and
 * takes the branch that installs them.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'nadri-setup-'));
  vi.stubEnv('PATH', folder);
  vi.spyOn(process, 'getuid').mockReturnValue(0);
  vi.spyOn(console, 'log').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

/** Sets up a system whose apt-get does this. */
async function setUp(aptGet: string): Promise<void> {
  writeFileSync(join(folder, 'apt-get'), `#!/bin/sh\n${aptGet}`, { mode: 0o755 });
  const { ensureSystemPackages } = await import(pathToFileURL(join(import.meta.dirname, 'setup.mjs')).href);
  await ensureSystemPackages();
}

test.each([
  ['lists/lock. It is held by process 7 (apt-get)'],
  ['lists/lock - open (11: Resource temporarily unavailable)'],
])(
  'packages are installed from a new list once another program has finished with its own: %s',
  async (lock) => {
    const done = join(folder, 'done');
    // The first call leaves an empty file and fails as locked, so update is tried again. As -qq
    // comes first, $2 is the command.
    await setUp(`
if [ ! -e ${done} ]; then
  : > ${done}
  echo 'E: Could not get lock /var/lib/apt/${lock}' >&2
  exit 100
fi
echo "$2" >> ${done}`);
    expect(readFileSync(done, 'utf8')).toBe('update\ninstall\n');
    expect(console.log).toHaveBeenCalledWith(expect.stringContaining(lock));
  },
);

test('a service that a package starts does not hold up the setup, and what its package says is shown', async () => {
  // The background loop inherits the error output and holds it open, so only the exit event can
  // end the wait. It stops once the folder is removed.
  await setUp(`
[ "$2" = update ] && exit
echo 'W: no keyring' >&2
while [ -e ${folder} ]; do /bin/sleep 1; done &`);
  expect(console.error).toHaveBeenCalledWith('W: no keyring');
}, 20_000);
