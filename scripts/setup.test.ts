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
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test('packages are installed from a new list once another program has finished with its own', async () => {
  const done = join(folder, 'done');
  const aptGet = `#!/bin/sh
if [ ! -e ${done} ]; then
  : > ${done}
  echo 'E: Could not get lock /var/lib/apt/lists/lock. It is held by process 7 (apt-get)' >&2
  exit 100
fi
echo "$2" >> ${done}
`;
  writeFileSync(join(folder, 'apt-get'), aptGet, { mode: 0o755 });
  const { ensureSystemPackages } = await import(pathToFileURL(join(import.meta.dirname, 'setup.mjs')).href);
  await ensureSystemPackages();
  expect(readFileSync(done, 'utf8')).toBe('update\ninstall\n');
});
