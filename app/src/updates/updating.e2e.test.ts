/*
 * Runs real installs on disk, in a temporary folder that holds `versions` and a `current` link to
 * the version in use. The first test builds the host as two versions, starts the old one and
 * updates it through its page, first with a damaged archive and then with a whole one. The second
 * kills an installer process at spread moments and starts `current` after each kill. Both build
 * their versions with `writeVersion` and `pack` inside `root`, which is made anew for each test.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { build, type Plugin } from 'esbuild';
import { create } from 'tar';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connectToMainPage, debuggingAddress, hostFolder, waitUntil } from '../../test/support/application';
import { InstalledVersions } from './installed-versions';
import { TestFeed } from './test-feed';

/** Below the repository, where the installed packages are found. */
const cache = join(import.meta.dirname, '../../.cache');
/**
 * With 10,000 bytes in each file, a version weighs about 4 MB. The start script counts the files,
 * so a partly unpacked version gives itself away.
 */
const FILES = 400;
let root: string;

beforeEach(() => {
  mkdirSync(cache, { recursive: true });
  root = mkdtempSync(join(cache, 'updating-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/** Makes a version's folder; `launcher` is what a start of it runs. */
function writeVersion(folder: string, version: string, launcher: string): void {
  mkdirSync(join(folder, 'dist/bridge'), { recursive: true });
  // The bundle is built as ES modules, so Node needs the `type` field to load its .js files. The
  // second test also compares this exact text.
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ version, type: 'module' }));
  writeFileSync(join(folder, 'nadri'), `#!/bin/sh\n${launcher}\n`);
  chmodSync(join(folder, 'nadri'), 0o755);
}

/**
 * Packs the entries of the folder rather than the folder itself, so `package.json` lies at the top
 * of the archive. The archive is written beside the folder, which keeps it out of its own
 * contents.
 */
async function pack(folder: string): Promise<string> {
  const archive = `${folder}.tgz`;
  await create({ gzip: true, file: archive, cwd: folder }, readdirSync(folder));
  return archive;
}

const installedPackagesOutside: Plugin = {
  name: 'installed-packages-outside',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^[^./#]/ }, ({ path, kind }) =>
      kind === 'entry-point' || path.startsWith('@nadri/') ? undefined : { path, external: true },
    ),
};

const leftovers = () => readdirSync(root).filter((name) => name.endsWith('.tmp'));

test('the user updates the running application, also after a download that was broken', async () => {
  const feed = new TestFeed();
  await feed.start();
  // Each line of the log is one start: the first word is read as the version, the second as the
  // process id.
  const starts = () =>
    readFileSync(join(root, 'log'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => line.split(' '));
  try {
    const versions = join(root, 'versions');
    // `readlink -f` follows `current` to the real version folder, so a process keeps running its
    // own version's code after the link moves. `exec` replaces the shell, so the spawned process
    // is the host itself and its exit is the host's exit.
    const launcher = `exec '${process.execPath}' "$(dirname "$(readlink -f "$0")")/dist/test-host.js"`;
    // The new version is built outside `versions`, so it can get there only by being installed.
    for (const [version, folder] of [
      ['1.3.10', join(versions, '1.3.10')],
      ['1.3.12', join(root, 'new')],
    ] as const) {
      writeVersion(folder, version, launcher);
      cpSync(hostFolder, join(folder, 'dist'), { recursive: true });
      await build({
        entryPoints: [join(import.meta.dirname, 'test-host.ts')],
        outdir: join(folder, 'dist'),
        bundle: true,
        platform: 'node',
        format: 'esm',
        target: 'node20',
        plugins: [installedPackagesOutside],
      });
    }
    symlinkSync('versions/1.3.10', join(root, 'current'));
    const archive = readFileSync(await pack(join(root, 'new')));
    feed.offer(archive, { version: '1.3.12' });
    // The offer was made from the whole archive; only the served file is damaged. This copy has
    // one bit flipped in its middle byte, so its length is unchanged and only its content differs.
    // `Buffer.from` copies, which keeps `archive` whole for the second attempt.
    const broken = Buffer.from(archive);
    broken[archive.length >> 1]! ^= 1;
    feed.files.set('/package.tgz', broken);
    writeFileSync(join(root, 'feed.json'), JSON.stringify(feed.settings));

    const first = spawn(join(root, 'current/nadri'), { stdio: 'ignore' });
    // The listener is attached right after the spawn, because `once` would wait forever for an
    // exit that had already happened.
    const ended = once(first, 'exit');
    const data = join(root, 'data');
    const address = await waitUntil('the old version runs', () => debuggingAddress(data));
    const old = await connectToMainPage(address);
    await old.page.getByText('Стало лучше.').waitFor();
    await old.page.getByRole('button', { name: 'Скачать и установить' }).click();
    await old.page.getByRole('dialog', { name: 'Не удалось обновить Nadri' }).waitFor();
    expect(leftovers()).toEqual([]);
    feed.files.set('/package.tgz', archive);
    await old.page.getByRole('button', { name: 'Повторить' }).click();
    // Nothing in the test stops the old process; it has to quit by itself after the install.
    await ended;
    await old.browser.close();

    // Both versions use the same data folder, so the old address may still be found there for a
    // while. Only a different one counts as the new version.
    const newAddress = await waitUntil('the new version runs', () => {
      const found = debuggingAddress(data);
      return found !== address && found;
    });
    const { browser, page } = await connectToMainPage(newAddress);
    await page.getByText('Nadri обновлён с версии 1.3.10 до 1.3.12.').waitFor();
    await browser.close();
    // The page is there before its start is on record.
    await vi.waitFor(() => expect(starts().map(([version]) => version)).toEqual(['1.3.10', '1.3.12']));
    expect(readlinkSync(join(root, 'current'))).toBe('versions/1.3.12');
    expect(readdirSync(versions).sort()).toEqual(['1.3.10', '1.3.12']);
    expect(leftovers()).toEqual([]);
  } finally {
    feed.stop();
    // After a pass the last start is the new version, and after an early failure it may be the old
    // one. Either way, that process must be gone before `afterEach` removes the folder.
    const pid = starts().at(-1)![1];
    const isRunning = () => existsSync(`/proc/${pid}/exe`);
    if (isRunning()) process.kill(Number(pid));
    // It still writes to its folder while it ends.
    await vi.waitFor(() => expect(isRunning()).toBe(false));
  }
});

test('an install that is killed at any moment leaves a whole version that starts', async () => {
  // Prints `package.json`, which has no line break at its end, and then the number of files. A
  // whole 1.1.0 therefore prints its JSON directly followed by 400, which is what `whole` builds.
  const launcher = `cd "$(dirname "$(readlink -f "$0")")" && cat package.json && ls files | wc -l`;
  for (const [version, folder] of [
    ['1.0.0', 'versions/1.0.0'],
    ['1.1.0', 'new'],
  ] as const) {
    writeVersion(join(root, folder), version, launcher);
    mkdirSync(join(root, folder, 'files'));
    for (let index = 0; index < FILES; index++)
      writeFileSync(join(root, folder, 'files', `${index}`), 'x'.repeat(10_000));
  }
  symlinkSync('versions/1.0.0', join(root, 'current'));
  const archive = await pack(join(root, 'new'));
  // A script that exits with an error makes `execFileSync` throw, so a version that does not start
  // fails the test as well.
  const start = () => execFileSync(join(root, 'current/nadri'), { encoding: 'utf8' }).trim();
  const whole = (version: string) => `{"version":"${version}","type":"module"}${FILES}`;

  // The script lies in `root`, two folders below the app folder, which is what makes its
  // "../../src" import resolve.
  const installer = join(root, 'install.ts');
  writeFileSync(
    installer,
    `import { InstalledVersions } from '../../src/updates/installed-versions';
     process.stdin.once('data', async () => {
       const found = InstalledVersions.find(${JSON.stringify(join(root, 'versions/1.0.0'))});
       await found!.install('1.1.0', ${JSON.stringify(archive)});
       process.exit();
     });
     console.log('ready');`,
  );
  // Waits for "ready" before it sends the go, so the time to start Node and load the modules is
  // neither measured nor hit by the kill. Returns how long the install ran, in milliseconds.
  const install = async (killAfter?: number) => {
    const child = spawn(process.execPath, ['--import', 'tsx', installer], {
      stdio: ['pipe', 'pipe', 'inherit'],
    });
    await once(createInterface(child.stdout), 'line');
    const started = Date.now();
    child.stdin.write('go\n');
    const timer = killAfter === undefined ? undefined : setTimeout(() => child.kill('SIGKILL'), killAfter);
    await once(child, 'exit');
    clearTimeout(timer);
    return Date.now() - started;
  };
  const duration = await install();
  expect(start()).toBe(whole('1.1.0'));
  // The eight kills are spread evenly from the start to the full measured time: for 700 ms they
  // come at 0, 100 and so on up to 700. Each round points `current` back to 1.0.0 but keeps
  // whatever earlier rounds left in `versions`. Both versions are accepted, as a kill may land
  // before or after the switch.
  for (let kill = 0; kill < 8; kill++) {
    rmSync(join(root, 'current'));
    symlinkSync('versions/1.0.0', join(root, 'current'));
    await install((duration * kill) / 7);
    expect([whole('1.0.0'), whole('1.1.0')]).toContain(start());
  }
  // An undisturbed install must still succeed on top of what the killed ones left.
  await install();
  expect(start()).toBe(whole('1.1.0'));
  // The same inode after another install shows that the folder of a version already present was
  // kept, not made again.
  const installed = statSync(join(root, 'versions/1.1.0'));
  await install();
  expect(statSync(join(root, 'versions/1.1.0')).ino).toBe(installed.ino);

  // What the killed installs left is removed at the next start, which keeps the version before.
  mkdirSync(join(root, 'versions/1.2.0.0.tmp'));
  mkdirSync(join(root, 'versions/0.9.0'));
  InstalledVersions.find(join(root, 'versions/1.1.0'))!.cleanUp();
  // At least four entries stood here before: 0.9.0, 1.0.0, 1.1.0 and the temporary folder.
  expect(readdirSync(join(root, 'versions'))).toHaveLength(2);
});
