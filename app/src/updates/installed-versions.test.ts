/*
 * Tries the clean-up of an installation on a real folder tree with a real process. A copy of
 * /bin/sleep plays the other application, because owners are recognised by the path of their
 * program in /proc. The clean-up runs twice, while that process lives and after its end.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { InstalledVersions } from './installed-versions';

test('an application of another user data folder keeps its files and its half-done update', async () => {
  const root = mkdtempSync(join(tmpdir(), 'nadri-versions-'));
  const versions = join(root, 'versions');
  for (const version of ['1.0.0', '1.1.0', '1.2.0', '1.3.0']) {
    mkdirSync(join(versions, version), { recursive: true });
    // An installed application brings the program that runs it.
    copyFileSync('/bin/sleep', join(versions, version, 'node'));
    // Their ages tell which one was there before.
    await sleep(20);
  }
  symlinkSync('versions/1.3.0', join(root, 'current'));
  const other = spawn(join(versions, '1.0.0/node'), ['600'], { stdio: 'ignore' });
  try {
    await once(other, 'spawn');
    // The ending that an application with this process number would give to its half-done work.
    const own = `${other.pid}.tmp`;
    mkdirSync(join(root, `download.${own}`));
    mkdirSync(join(versions, `1.3.0.${own}`));
    const installation = InstalledVersions.find(join(versions, '1.3.0'))!;
    installation.cleanUp();
    // Only 1.1.0 goes: 1.3.0 runs and is current, 1.0.0 is in use, and 1.2.0 is the youngest of
    // the rest.
    expect(readdirSync(versions).sort()).toEqual(['1.0.0', '1.2.0', '1.3.0', `1.3.0.${own}`]);
    expect(readdirSync(root).sort()).toEqual(['current', `download.${own}`, 'versions']);

    other.kill();
    // Until the process has ended, the second clean-up could still find it in /proc and spare its
    // files.
    await once(other, 'exit');
    installation.cleanUp();
    expect(readdirSync(versions).sort()).toEqual(['1.2.0', '1.3.0']);
    expect(readdirSync(root).sort()).toEqual(['current', 'versions']);
  } finally {
    other.kill();
    rmSync(root, { recursive: true, force: true });
  }
});
