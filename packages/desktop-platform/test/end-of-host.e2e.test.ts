/*
 * Runs a host in a process of its own, ends it with a signal and searches /proc for processes
 * whose command line names its data folder. Setup makes a fresh folder for each test and starts a
 * host on it; calling startHost again puts a second host on that same folder and replaces the
 * shared handle.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

let userDataPath: string;
let host: ChildProcess;

/** Every process that works on the host's user data folder. */
function enginesLeft(): string[] {
  return readdirSync('/proc').filter((pid) => {
    if (!/^\d+$/.test(pid) || Number(pid) === host.pid) return false;
    try {
      return readFileSync(`/proc/${pid}/cmdline`, 'utf8').includes(userDataPath);
    } catch {
      // A process may end between the listing and this read, and then it no longer counts.
      return false;
    }
  });
}

async function startHost(): Promise<void> {
  host = spawn(process.execPath, ['--import', 'tsx', join(import.meta.dirname, 'host.ts'), userDataPath], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await once(createInterface(host.stdout!), 'line');
}

beforeEach(async () => {
  userDataPath = mkdtempSync(join(tmpdir(), 'nadri-host-'));
  await startHost();
});
afterEach(() => {
  host.kill('SIGKILL');
  rmSync(userDataPath, { recursive: true, force: true, maxRetries: 5 });
});

test('a killed host leaves no engine behind, and the next one starts on the same folder at once', async () => {
  // Proves that the search finds engines at all; without it the empty list below would mean
  // nothing.
  expect(enginesLeft().length).toBeGreaterThan(1);
  host.kill('SIGKILL');
  await once(host, 'exit');
  await startHost();
  host.kill('SIGKILL');
  await vi.waitFor(() => expect(enginesLeft()).toEqual([]));
});

test('a terminated host quits in order', async () => {
  host.kill('SIGTERM');
  // Exit code 0 and no signal: a host that the signal itself had ended would give [null,
  // 'SIGTERM'].
  expect(await once(host, 'exit')).toEqual([0, null]);
  // Its page processes notice the end a moment later.
  await vi.waitFor(() => expect(enginesLeft()).toEqual([]));
});
