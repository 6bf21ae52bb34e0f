import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';

/**
 * SIGUSR2 stands for a saved source of the service, which needs a second until it answers; SIGHUP for a source of the
 * host and one of its bridge scripts at once.
 */
const BUILD = `
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beginBuild, serviceFolder } from './build-folders.mjs';
export async function buildAll() {
  const folder = beginBuild();
  mkdirSync(serviceFolder(folder), { recursive: true });
  writeFileSync(join(folder, 'main.js'), \`process.on('disconnect', () => process.exit());
    process.on('SIGTERM', () => setTimeout(() => process.exit(), 500));
    require('fs').appendFileSync('hosts', '.');\`);
  writeFileSync(join(serviceFolder(folder), 'cli.js'), \`
    const port = process.argv[process.argv.indexOf('--port') + 1];
    process.on('disconnect', () => process.exit());
    const data = process.argv[process.argv.indexOf('--data') + 1];
    require('fs').mkdirSync(data, { recursive: true });
    require('fs').writeFileSync(data + '/owner', String(process.ppid));
    if (require('fs').existsSync('broken')) throw new Error('a slip of the pen');
    setTimeout(() => require('http').createServer((_, answer) => answer.end(String(process.ppid))).listen(port, '127.0.0.1'), 1000);\`);
  return folder;
}
export async function watchAll(onRebuilt) {
  process.on('SIGUSR2', () => onRebuilt('service'));
  process.on('SIGHUP', () => ['host', 'bridges'].forEach(onRebuilt));
  return buildAll();
}
`;
/**
 * Takes the temporary project as root, and installs nothing.
 */
const SETUP = `
import { dirname } from 'node:path';
export const root = dirname(import.meta.dirname);
export const ensureSystemPackages = async () => {};
export const ensureNodeModules = async () => {};
`;

let root: string;
let port: number;
let dev: ChildProcess;
/**
 * Every process begun by `start`, so that the cleanup also ends those that a test began beside
 * `dev`.
 */
const starts: ChildProcess[] = [];

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'nadri-dev-'));
  mkdirSync(join(root, 'scripts'));
  mkdirSync(join(root, 'app'));
  // Port 0 lets the system choose a free port. The probe is closed again, so that the service can
  // listen there.
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  ({ port } = probe.address() as AddressInfo);
  probe.close();
  const script = readFileSync(join(import.meta.dirname, 'start.mjs'), 'utf8');
  // Only the first ":3000" in the script is replaced, as the pattern is a string.
  writeFileSync(join(root, 'scripts/start.mjs'), script.replace(':3000', `:${port}`));
  writeFileSync(join(root, 'scripts/build.mjs'), BUILD);
  writeFileSync(join(root, 'scripts/setup.mjs'), SETUP);
  cpSync(join(import.meta.dirname, 'build-folders.mjs'), join(root, 'scripts/build-folders.mjs'));
  dev = start('--watch');
  // Each test begins with a service that answers and belongs to `dev`.
  await expect.poll(server, { timeout: 10_000 }).toBe(dev.pid);
  await pause(1500);
});

afterEach(async () => {
  // `splice(0)` empties the list and hands over its content, so the next test begins without old
  // processes.
  for (const one of starts.splice(0)) {
    one.kill();
    await once(one, 'exit');
  }
  // Comes after the exits, since a start that still runs could be using the folder.
  rmSync(root, { recursive: true });
});

function start(...options: string[]): ChildProcess {
  // Takes this variable out of the inherited environment, so that a developer's own setting
  // doesn't reach the script.
  const { NADRI_API_ORIGIN: _, ...env } = process.env;
  const script = join(root, 'scripts/start.mjs');
  const child = spawn(process.execPath, [script, '--headless', ...options], { env, stdio: 'ignore' });
  starts.push(child);
  return child;
}

/** The start whose service answers. */
const server = () =>
  fetch(`http://127.0.0.1:${port}/health`).then(
    async (answer) => Number(await answer.text()),
    () => null,
  );

test('the service comes back after two sources that were saved one shortly after the other', async () => {
  dev.kill('SIGUSR2');
  await expect.poll(server).toBeNull();
  // Counted from the moment the service was seen to be gone, this puts the second save shortly
  // after the new service, with its second of delay, can begin to listen.
  await pause(1300);
  dev.kill('SIGUSR2');
  await pause(1000);
  await expect.poll(server, { timeout: 15_000, interval: 200 }).toBe(dev.pid);
}, 40_000);

test('the service comes back when what kept it from starting is mended at once', async () => {
  // The service throws before it listens as long as this file exists.
  writeFileSync(join(root, 'broken'), '');
  dev.kill('SIGUSR2');
  await expect.poll(server).toBeNull();
  await pause(3000);
  rmSync(join(root, 'broken'));
  dev.kill('SIGUSR2');
  await expect.poll(server, { timeout: 15_000, interval: 200 }).toBe(dev.pid);
}, 40_000);

test('a start beside it leaves the service to the one that builds it anew', async () => {
  // This start has no `--watch`. It must not end up with the service while `dev` replaces it.
  start('--profile', 'boris');
  await pause(2500);
  for (let save = 0; save < 5; save++) {
    dev.kill('SIGUSR2');
    await expect.poll(server).toBeNull();
    await expect.poll(server, { timeout: 15_000 }).not.toBeNull();
    // The first service to answer after the gap has to be a child of `dev`, not of the other
    // start.
    expect(await server()).toBe(dev.pid);
    // The pauses grow from 1200 to 1720 ms, so that the saves fall at different moments of
    // whatever the other start does at intervals.
    await pause(1200 + save * 130);
  }
}, 60_000);

test('the host starts once when it and its bridge scripts were built anew', async () => {
  // Each start of the host appends one dot, so the length of the file is the number of starts.
  const hosts = () => readFileSync(join(root, 'hosts'), 'utf8').length;
  expect(hosts()).toBe(1);
  // Reports "host" and "bridges" directly after each other. Two restarts would leave three dots
  // instead of two.
  dev.kill('SIGHUP');
  // Leaves room for the old host, which lives on for half a second after SIGTERM, and for a second
  // restart that would be wrong.
  await pause(2000);
  expect(hosts()).toBe(2);
});
