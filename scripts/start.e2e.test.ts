import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer as createHttpServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';

/**
 * Takes the place of the application and the service: both are built elsewhere. SIGUSR2 stands for a saved source of
 * the service, SIGHUP for one of the host and its bridge scripts at once.
 */
const BUILD = `
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beginBuild, serviceFolder } from './build-folders.mjs';
export async function buildAll() {
  const folder = beginBuild();
  mkdirSync(serviceFolder(folder), { recursive: true });
  writeFileSync(join(folder, 'main.js'), \`process.on('disconnect', () => process.exit());
    const { appendFileSync } = require('fs');
    appendFileSync(process.env.NADRI_DESKTOP_USER_DATA_DIR + '/windows', process.pid + ' ');\`);
  writeFileSync(join(serviceFolder(folder), 'cli.js'), \`
    if (require('fs').existsSync('mistake-' + process.ppid)) throw new Error('a mistake in the source');
    const option = (name) => process.argv[process.argv.indexOf(name) + 1];
    if (!process.argv.includes('--quiet')) console.log('the logins');
    process.on('disconnect', () => process.exit());
    const health = JSON.stringify({ dataFolder: option('--data'), startedBy: process.ppid });
    require('http').createServer((_, answer) => answer.end(health)).listen(option('--port'), '127.0.0.1');\`);
  return folder;
}
export function watchAll(onRebuilt) {
  process.on('SIGUSR2', () => onRebuilt('service'));
  process.on('SIGHUP', () => ['host', 'bridges'].forEach(onRebuilt));
  return buildAll();
}
`;
/**
 * The root is the folder above the scripts, here the temporary project, so service data and
 * profiles stay inside it.
 */
const SETUP = `
import { dirname } from 'node:path';
export const root = dirname(import.meta.dirname);
export const ensureSystemPackages = async () => {};
export const ensureNodeModules = async () => {};
`;

let root: string;
let port: number;
const starts: ChildProcess[] = [];
let printed: string;

beforeEach(async () => {
  printed = '';
  root = mkdtempSync(join(tmpdir(), 'nadri-starts-'));
  mkdirSync(join(root, 'scripts'));
  mkdirSync(join(root, 'app'));
  // Port 0 lets the system choose a free port. The probe is closed again, since the service has to
  // listen there itself.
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
  // Emptying the list while going through it keeps the next test from ending the same starts
  // again.
  for (const one of starts.splice(0)) one.kill();
  rmSync(root, { recursive: true });
});

function start(profile: string, ...options: string[]): ChildProcess {
  // With this variable set, a start would treat the service as somebody else's and never run one.
  const { NADRI_API_ORIGIN: _, ...env } = process.env;
  const script = join(root, 'scripts/start.mjs');
  const child = spawn(process.execPath, [script, '--headless', '--profile', profile, ...options], { env });
  child.stdout.on('data', (text) => (printed += text));
  starts.push(child);
  return child;
}

/** The start whose service answers. */
const server = () =>
  fetch(`http://127.0.0.1:${port}/health`).then(
    async (response) => ((await response.json()) as { startedBy: number }).startedBy,
    () => null,
  );
/** The process ids of the profile's applications, one after the other. */
function windows(profile: string): number[] {
  // Each application appends its process id and a space, so "12 15 " gives [12, 15], and the
  // length tells how often the host has started.
  const file = join(root, '.run/profiles', profile, 'windows');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split(' ').map(Number) : [];
}

/** Serves until the returned function is called. */
async function serveElsewhere(respond: (response: ServerResponse) => void): Promise<() => void> {
  const service = createHttpServer((_, response) => respond(response)).listen(port, '127.0.0.1');
  await once(service, 'listening');
  return () => {
    service.close();
    // Closing only refuses new connections; those that a start's fetch keeps alive have to be
    // ended too.
    service.closeAllConnections();
  };
}

test('when the first window closes, the second start takes over the service without a word', async () => {
  const first = start('anna');
  await expect.poll(server).toBe(first.pid);
  const second = start('boris');
  await expect.poll(() => windows('boris')).toHaveLength(1);
  expect(await server()).toBe(first.pid);

  // The start ends with its host and takes its service along. The second start then finds the
  // service absent and the process that ran it gone, which allows the replacement.
  process.kill(windows('anna')[0]!);
  await once(first, 'exit');
  await expect.poll(server).toBe(second.pid);
  // The service that takes over is run with --quiet, as its start is already past its beginning,
  // so the logins appear once.
  expect(printed).toBe('the logins\n');

  second.kill('SIGINT');
  await once(second, 'exit');
  expect(await server()).toBeNull();
});

test("another clone's service is used, but not replaced by one with other accounts", async () => {
  // The foreign data folder is what forbids the replacement; the start remembers it from the last
  // answer.
  const close = await serveElsewhere((response) => response.end('{"dataFolder":"/elsewhere"}'));
  start('anna');
  await expect.poll(() => windows('anna')).toHaveLength(1);
  close();
  // A start looks about once a second, so this leaves time for several chances to replace the
  // service wrongly.
  await pause(3000);
  expect(await server()).toBeNull();
});

test('a start that waits for the demonstration data of another one makes them itself when that one ends', async () => {
  // Status 503 counts as preparing. After each such answer the service may be absent for 50 rounds
  // of 100 ms, so the waiting start runs its own only some five seconds after the close.
  const close = await serveElsewhere((response) => response.writeHead(503).end());
  const waiting = start('anna');
  await expect.poll(() => printed).toContain('ждём');
  close();
  await expect.poll(server).toBe(waiting.pid);
});

test('the service under development stays with its start, also after a mistake, and the host starts once', async () => {
  const developing = start('anna', '--watch');
  await expect.poll(() => windows('anna')).toHaveLength(1);
  start('boris');
  await expect.poll(() => windows('boris')).toHaveLength(1);
  // The service looks for a file with the process id of its parent, so the mistake breaks this
  // start's service alone. One run by the other start would answer and be noticed.
  const mistake = join(root, `mistake-${developing.pid}`);
  writeFileSync(mistake, '');
  developing.kill('SIGUSR2');
  await expect.poll(server).toBeNull();
  // Meanwhile the other start could take over, and this one's next try fails.
  await pause(3000);
  // The mistake has to go before the signal: a failed service is tried again only after the next
  // build.
  rmSync(mistake);
  developing.kill('SIGUSR2');
  await expect.poll(server).toBe(developing.pid);

  // The signal reports host and bridges one after the other. The second report finds a restart
  // under way and is ignored.
  developing.kill('SIGHUP');
  await expect.poll(() => windows('anna').length).toBeGreaterThan(1);
  // Leaves time for a surplus third application to show itself, as the poll above is content with
  // two.
  await pause(500);
  expect(windows('anna')).toHaveLength(2);
});
