/*
 * Tests the running of the core with small Node scripts in its place, each written to a temporary
 * folder and started as a real program. The scripts read the request from standard input, answer
 * on standard output, and some log their process id, which lets a test see which processes exist
 * and end them from outside. Every core opened through the helper is closed after its test, so
 * that no waiting process outlives it.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { CoreProcesses } from './core-processes';

/**
 * The same limit as in core-starter.ts; the replies below are measured against it to the byte.
 */
const MAX_REPLY_BYTES = 16 * 1024 * 1024;
let folder: string;
const opened: CoreProcesses[] = [];

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'nadri-core-'));
});
afterEach(() => {
  for (const core of opened.splice(0)) core.close();
});
afterAll(() => rm(folder, { recursive: true, force: true }));

async function runProgram(script: string): Promise<CoreProcesses> {
  const path = join(folder, `${crypto.randomUUID()}.cjs`);
  await writeFile(path, `#!/usr/bin/env node\nconst fs = require('node:fs');\n${script}`);
  await chmod(path, 0o755);
  const core = new CoreProcesses(path);
  opened.push(core);
  return core;
}

const isAlive = (pid: unknown) => {
  try {
    // Signal 0 is not delivered: the call returns true when the process exists and throws when it
    // doesn't.
    return process.kill(Number(pid), 0);
  } catch {
    return false;
  }
};

test('each request has a process of its own, also those started ahead', async () => {
  const log = join(folder, 'starts');
  const core = await runProgram(`
    fs.appendFileSync(${JSON.stringify(log)}, process.pid + '\\n');
    const request = JSON.parse(fs.readFileSync(0, 'utf8'));
    fs.writeFileSync(1, JSON.stringify({ request, pid: process.pid }));`);
  core.prepare();
  const replies = [];
  for (const op of ['sign', 'send', 'members', 'send', 'send']) {
    replies.push(await core.invokeBinary({ op, state: 'ключ', readOnly: 'no' }));
  }
  const pids = replies.map(({ pid }) => pid);
  expect(new Set(pids).size).toBe(5);
  // An answer is given only after its process has closed, so all five are gone by now.
  expect(pids.some(isAlive)).toBe(false);
  // The caller's 'no' is overwritten: sign counts as a reading operation and gets true. For send
  // the value is undefined, and JSON leaves the field out.
  expect(replies[0]?.request).toEqual({ op: 'sign', state: 'ключ', readOnly: true });
  expect(replies[1]?.request).toEqual({ op: 'send', state: 'ключ' });

  const started = async () => (await readFile(log, 'utf8')).trim().split('\n');
  // These were started ahead and still wait for a request; their log entries may take a moment to
  // appear.
  await expect.poll(async () => (await started()).filter(isAlive).length).toBeGreaterThan(0);
  core.close();
  await expect.poll(async () => (await started()).filter(isAlive)).toEqual([]);
});

test('a waiting process that has died is not used', async () => {
  const log = join(folder, 'dying');
  const core = await runProgram(`
    fs.writeFileSync(${JSON.stringify(log)}, String(process.pid));
    fs.readFileSync(0);
    fs.writeFileSync(1, '{}');`);
  core.prepare();
  // The script logs its id before it reads, so a filled log means that the process is up and
  // waiting.
  await expect.poll(() => readFile(log, 'utf8').catch(() => '')).not.toBe('');
  const pid = await readFile(log, 'utf8');
  process.kill(Number(pid), 'SIGKILL');
  // Another one is started as soon as the death has been noticed.
  await expect
    .poll(() => {
      // Does nothing while the dead process is still in the waiting list. Once its end has been
      // reported, a new one starts and overwrites the log with its own id.
      core.prepare();
      return readFile(log, 'utf8');
    })
    .not.toBe(pid);
  expect(await core.invokeBinary({ op: 'sign' })).toEqual({});
});

test('the death of what starts the processes fails one request and not the next', async () => {
  const core = await runProgram(`
    const { op } = JSON.parse(fs.readFileSync(0, 'utf8'));
    if (op === 'send') process.kill(process.ppid, 'SIGKILL');
    fs.writeFileSync(1, '{}');`);
  // The script's parent is the small starter process. Its exit fails the requests under way, and
  // the next start opens another starter.
  await expect(core.invokeBinary({ op: 'send' })).rejects.toThrow('Crypto core failed');
  expect(await core.invokeBinary({ op: 'sign' })).toEqual({});
});

test.each([
  ['a failing exit', 'process.exit(1)', 'Crypto core failed'],
  ['an end without reading', "fs.writeFileSync(1, '{}'); process.exit(3)", 'Crypto core failed'],
  ['a signal', "process.kill(process.pid, 'SIGKILL')", 'Crypto core failed'],
  ['no JSON', "fs.readFileSync(0); fs.writeFileSync(1, 'x')", 'Crypto core returned invalid response'],
  [
    'too long a reply',
    `fs.readFileSync(0); fs.writeFileSync(1, '"' + 'x'.repeat(${MAX_REPLY_BYTES - 1}) + '"')`,
    'Crypto core failed',
  ],
])('%s fails the request', async (_, script, text) => {
  const core = await runProgram(script);
  // The request is long enough that a program which ends without reading leaves part of it
  // unwritten. That write error is ignored, and the exit code decides.
  await expect(core.invokeBinary({ op: 'send', state: 'x'.repeat(1_000_000) })).rejects.toThrow(text);
});

test('the longest reply passes whole, in whatever pieces it comes', async () => {
  // 8,388,607 letters of two bytes each and two quotes make 16,777,216 bytes, exactly the limit.
  // The failing case above has one byte more.
  const letters = MAX_REPLY_BYTES / 2 - 1;
  const core = await runProgram(
    `fs.readFileSync(0); fs.writeFileSync(1, '"' + 'Ж'.repeat(${letters}) + '"')`,
  );
  const reply: unknown = await core.invokeBinary({ op: 'send' });
  // Compared outside of the matcher, so that a failure doesn't print millions of letters.
  expect(reply === 'Ж'.repeat(letters)).toBe(true);
});

test('a missing program is reported as the system does', async () => {
  const core = new CoreProcesses(join(folder, 'missing'));
  core.prepare();
  await expect(core.invokeBinary({ op: 'sign' })).rejects.toThrow('ENOENT');
  // Ending what could not start must not end us.
  core.prepare();
  core.close();
  // Leaves time for a wrongly aimed kill to arrive while the test is still running.
  await new Promise((resolve) => setTimeout(resolve, 500));
});
