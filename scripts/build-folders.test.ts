/*
 * Runs the real build folder script inside a small temporary project, made anew for each test. The
 * tests build, change sources or end processes, and then look at which build is found again and
 * which folders are left. Nothing is compiled: a build here is just its folder, its description of
 * the sources and its link.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { afterEach, beforeEach, expect, test } from 'vitest';

let root: string;
let folders: {
  describeSources(): string;
  findBuild(sources: string): string | null;
  beginBuild(): string;
  completeBuild(folder: string, sources: string): void;
  isRunning(pid: number): boolean;
};
let user: ChildProcess | undefined;
const source = () => join(root, 'app/src/main.ts');
const script = () => join(root, 'scripts/build-folders.mjs');

function build(): string {
  const folder = folders.beginBuild();
  folders.completeBuild(folder, folders.describeSources());
  return folder;
}

// `describeSources` reads the three package files and walks `app`, `packages` and `scripts`, so
// all of them have to exist before a test calls it.
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'nadri-builds-'));
  for (const folder of ['app/src', 'packages', 'scripts']) mkdirSync(join(root, folder), { recursive: true });
  for (const name of ['package.json', 'package-lock.json', 'tsconfig.base.json', 'app/src/main.ts'])
    writeFileSync(join(root, name), '{}');
  writeFileSync(join(root, 'app/src/other.ts'), '');
  for (const name of ['build-folders.mjs', 'setup.mjs'])
    cpSync(join(import.meta.dirname, name), join(root, 'scripts', name));
  // The path differs for each test, so the import loads a fresh module instead of one cached for
  // an earlier project.
  folders = await import(pathToFileURL(script()).href);
});

afterEach(() => {
  user?.kill();
  rmSync(root, { recursive: true });
});

test.each([
  [
    'a source is an older one',
    () => {
      writeFileSync(source(), '{ }');
      // With a time of 1970 the changed file looks older than the build, so only a comparison of
      // contents can notice it.
      utimesSync(source(), 0, 0);
    },
  ],
  ['a source is gone', () => rmSync(join(root, 'app/src/other.ts'))],
  ['packages have changed', () => writeFileSync(join(root, 'package-lock.json'), '[]')],
  ['the way to build has changed', () => writeFileSync(join(root, 'scripts/build.mjs'), '')],
])('a build is used again until %s', (_, change) => {
  const first = build();
  // Names ending in `.test.ts` are skipped by the description, so this new file must not cause a
  // new build.
  writeFileSync(join(root, 'app/src/main.test.ts'), 'tests are in no build');
  expect(folders.findBuild(folders.describeSources())).toBe(first);
  change();
  expect(folders.findBuild(folders.describeSources())).toBeNull();
});

test('an interrupted build counts for nothing', () => {
  const first = build();
  // Kept for the end: once the source has its old content again, this description fits the first
  // build, to which `app/dist` still leads.
  const sources = folders.describeSources();
  writeFileSync(source(), '{ }');
  folders.beginBuild();
  expect(folders.findBuild(folders.describeSources())).toBeNull();
  writeFileSync(source(), '{}');
  expect(folders.findBuild(sources)).toBe(first);
});

test('a build stays as long as an application runs from it', async () => {
  const code = `import(${JSON.stringify(pathToFileURL(script()).href)}).then((folders) => {
    process.send(folders.findBuild(folders.describeSources()));
    setInterval(() => {}, 1000);
  })`;
  const used = folders.beginBuild();
  // As if the process that built it had ended.
  rmSync(join(used, 'users', String(process.pid)));
  folders.completeBuild(used, folders.describeSources());
  // The child marks the build as used when it finds it, so it has to start after `completeBuild`.
  // Its timer keeps it alive, and the `ipc` channel gives it `process.send`.
  user = spawn(process.execPath, ['-e', code], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  expect((await once(user, 'message'))[0]).toBe(used);

  build();
  expect(existsSync(used)).toBe(true);
  user.kill();
  // Once the exit is reported, the process id no longer answers, and the next build may remove the
  // folder.
  await once(user, 'exit');
  build();
  expect(existsSync(used)).toBe(false);
});

test('an interrupted build is removed by the next one', async () => {
  const complete = build();
  const interrupted = folders.beginBuild();
  // Their names hold the time.
  await pause(5);
  folders.beginBuild();
  // The complete build stays because `app/dist` leads to it. The interrupted one bears only this
  // process's own id, which doesn't count as use.
  expect([complete, interrupted].map(existsSync)).toEqual([true, false]);
});

test('a process that has ended does not count as running, although nobody has collected it', async () => {
  // The shell starts a short sleep, prints its id and then becomes a long sleep itself. That
  // program never waits for its child, so the ended child stays in the process table.
  user = spawn('sh', ['-c', 'sleep 0.1 & echo $!; exec sleep 60'], { stdio: ['ignore', 'pipe', 'inherit'] });
  const [text] = await once(user.stdout!, 'data');
  // For a moment, while the shell becomes the other program, it has no command line.
  await expect.poll(() => folders.isRunning(user!.pid!)).toBe(true);
  await expect.poll(() => folders.isRunning(Number(text))).toBe(false);
  // Shows that the id is still taken, so the answer came from the empty command line and not from
  // a missing process.
  expect(existsSync(`/proc/${Number(text)}`)).toBe(true);
});
