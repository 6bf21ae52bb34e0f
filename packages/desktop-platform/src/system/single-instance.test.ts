import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { SocketInstanceLock } from './single-instance';

let folder: string;
const locks: SocketInstanceLock[] = [];
const children: ChildProcess[] = [];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'instance-'));
});
afterEach(async () => {
  await Promise.all(locks.splice(0).map((lock) => lock.close()));
  for (const child of children.splice(0)) child.kill('SIGKILL');
  rmSync(folder, { recursive: true, force: true });
});

function newLock(path = folder): SocketInstanceLock {
  const lock = new SocketInstanceLock(() => path);
  locks.push(lock);
  return lock;
}

/**
 * A real second process that tells whether it got the lock and then keeps running. It can't write a byte into any file,
 * as on a full disk.
 */
async function startProcess(): Promise<{ child: ChildProcess; isFirst: boolean }> {
  const module = join(import.meta.dirname, 'single-instance.ts');
  const script = `
    import { SocketInstanceLock } from ${JSON.stringify(module)};
    console.log(await new SocketInstanceLock(() => ${JSON.stringify(folder)}).request(['app'], '/'));
    setInterval(() => {}, 1000);`;
  const command = [process.execPath, '--import', 'tsx', '--input-type=module', '-e', script];
  const child = spawn('sh', ['-c', 'ulimit -f 0; exec "$0" "$@"', ...command], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  children.push(child);
  const [line] = await once(createInterface(child.stdout), 'line');
  return { child, isFirst: line === 'true' };
}

test('a second start hands over its command line, also in a folder with a very long name', async () => {
  const long = join(folder, 'п'.repeat(100), 'q'.repeat(100));
  const first = newLock(long);
  const received: unknown[] = [];
  first.onSecondInstance((argv, workingDirectory) => received.push([argv, workingDirectory]) > 0);
  expect(await first.request(['app'], '/')).toBe(true);
  const argv = ['app', 'nadri://invite/ключ\n'];
  expect(await newLock(long).request(argv, '/home')).toBe(false);
  expect(received).toEqual([[argv, '/home']]);

  await first.close();
  expect(readdirSync(long)).toEqual([]);
  expect(await newLock(long).request(['app'], '/')).toBe(true);
});

test('after a crash exactly one of several starters takes the lock over', async () => {
  const crashed = await startProcess();
  expect(crashed.isFirst).toBe(true);
  crashed.child.kill('SIGKILL');
  await once(crashed.child, 'exit');
  expect(existsSync(join(folder, 'instance.sock'))).toBe(true);

  const started = await Promise.all([1, 2, 3, 4].map(startProcess));
  expect(started.filter(({ isFirst }) => isFirst)).toHaveLength(1);
});

test('a start during the end of the first waits for it, however long that takes, and then takes over', async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  const asked = Date.now();
  const first = newLock();
  first.onSecondInstance(() => {
    // An update is being installed, and the page engine hangs.
    vi.setSystemTime(asked + 80_000);
    return false;
  });
  await first.request(['app'], '/');
  const second = newLock().request(['app'], '/');
  await new Promise((resolve) => setTimeout(resolve, 200));
  await first.close();
  expect(await second).toBe(true);
});
