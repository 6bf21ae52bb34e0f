import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';

/** Takes the place of the application and the service: both are built elsewhere. */
const BUILD = `
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beginBuild, serviceFolder } from './build-folders.mjs';
export async function buildAll() {
  const folder = beginBuild();
  mkdirSync(serviceFolder(folder), { recursive: true });
  writeFileSync(join(folder, 'main.js'), \`process.on('disconnect', () => process.exit());
    require('fs').writeFileSync(process.env.NADRI_DESKTOP_USER_DATA_DIR + '/pid', String(process.pid));\`);
  writeFileSync(join(serviceFolder(folder), 'cli.js'), \`
    const port = process.argv[process.argv.indexOf('--port') + 1];
    if (!process.argv.includes('--quiet')) console.log('the logins');
    process.on('disconnect', () => process.exit());
    const data = process.argv[process.argv.indexOf('--data') + 1];
    require('fs').mkdirSync(data, { recursive: true });
    require('fs').writeFileSync(data + '/owner', String(process.ppid));
    require('http').createServer((_, answer) => answer.end(String(process.ppid))).listen(port, '127.0.0.1');\`);
  return folder;
}
export const watchAll = buildAll;
`;
const SETUP = `
import { dirname } from 'node:path';
export const root = dirname(import.meta.dirname);
export const ensureSystemPackages = async () => {};
export const ensureNodeModules = async () => {};
`;

let root: string;
let port: number;
const starts: ChildProcess[] = [];
let printed = '';

beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'nadri-starts-'));
  mkdirSync(join(root, 'scripts'));
  mkdirSync(join(root, 'app'));
  const probe = createServer().listen(0, '127.0.0.1');
  await once(probe, 'listening');
  ({ port } = probe.address() as AddressInfo);
  probe.close();
  const start = readFileSync(join(import.meta.dirname, 'start.mjs'), 'utf8');
  writeFileSync(join(root, 'scripts/start.mjs'), start.replace(':3000', `:${port}`));
  writeFileSync(join(root, 'scripts/build.mjs'), BUILD);
  writeFileSync(join(root, 'scripts/setup.mjs'), SETUP);
  cpSync(join(import.meta.dirname, 'build-folders.mjs'), join(root, 'scripts/build-folders.mjs'));
});

afterEach(() => {
  for (const start of starts) start.kill();
  rmSync(root, { recursive: true });
});

function start(profile: string): ChildProcess {
  const { NADRI_API_ORIGIN: _, ...env } = process.env;
  const options = ['--headless', '--profile', profile];
  const child = spawn(process.execPath, [join(root, 'scripts/start.mjs'), ...options], { env });
  child.stdout.on('data', (text) => (printed += text));
  starts.push(child);
  return child;
}

/** The start whose service answers. */
const server = () =>
  fetch(`http://127.0.0.1:${port}/health`).then(
    async (answer) => Number(await answer.text()),
    () => null,
  );
const window = (profile: string) => Number(readFileSync(join(root, '.run/profiles', profile, 'pid'), 'utf8'));

test('when the first window closes, the second start takes over the service without a word', async () => {
  const first = start('anna');
  await expect.poll(server).toBe(first.pid);
  const second = start('boris');
  await expect.poll(() => window('boris')).toBeGreaterThan(0);
  expect(await server()).toBe(first.pid);

  process.kill(window('anna'));
  await once(first, 'exit');
  await expect.poll(server).toBe(second.pid);
  expect(printed).toBe('the logins\n');

  second.kill('SIGINT');
  await once(second, 'exit');
  expect(await server()).toBeNull();
});

test("another clone's service is used, but not replaced by one with other accounts", async () => {
  const foreign = createHttpServer((_, answer) => answer.end('0')).listen(port, '127.0.0.1');
  await once(foreign, 'listening');
  start('anna');
  await expect.poll(() => window('anna')).toBeGreaterThan(0);
  await pause(1500);
  foreign.closeAllConnections();
  foreign.close();
  await pause(3000);
  expect(await server()).toBeNull();
}, 15_000);

test('a start that waits for the demonstration data of another one makes them itself when that one ends', async () => {
  const filling = createHttpServer((_, answer) => answer.writeHead(503).end()).listen(port, '127.0.0.1');
  await once(filling, 'listening');
  const waiting = start('anna');
  await pause(1500);
  filling.closeAllConnections();
  filling.close();
  await expect.poll(server, { timeout: 10_000 }).toBe(waiting.pid);
}, 15_000);
