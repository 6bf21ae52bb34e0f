// Sets up, checks, builds and runs every test. Further arguments go to Vitest, for example: npm test -- sign-in
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, statfsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buildAll } from './build.mjs';
import { checkAll } from './check.mjs';
import { ensureNodeModules, ensureSystemPackages, root } from './setup.mjs';

if (process.platform !== 'linux') {
  console.error('Для тестов нужен Linux.');
  process.exit(1);
}

const selection = process.argv.slice(2);
const cache = join(root, '.cache');
mkdirSync(cache, { recursive: true });
const totals = { passed: 0, failed: 0, skipped: 0 };
const failures = [];
let runs = 0;

/** Whatever tests store they also flush to the disk, which takes no time in memory. */
function findTemporaryFolder() {
  const memory = '/dev/shm';
  if (!existsSync(memory)) return tmpdir();
  const { bavail, bsize } = statfsSync(memory);
  return bavail * bsize > 4 * 1024 ** 3 ? memory : tmpdir();
}
const temporary = mkdtempSync(join(findTemporaryFolder(), 'nadri-tests-'));
process.on('SIGINT', () => process.exit(130));
process.on('exit', () => {
  try {
    rmSync(temporary, { recursive: true, force: true });
  } catch {
    // Some process still writes there.
  }
});

const projects = (...names) => names.flatMap((name) => ['--project', name]);

async function run(...args) {
  const summary = join(cache, `test-summary-${++runs}.json`);
  rmSync(summary, { force: true });
  const reporters = ['--reporter=default', `--reporter=${join(root, 'scripts/test-summary.ts')}`];
  const vitest = spawn(join(root, 'node_modules/.bin/vitest'), ['run', ...reporters, ...args], {
    cwd: root,
    // Two may run side by side, and on a terminal each would write over the other's lines.
    stdio: ['inherit', selection.length > 0 ? 'inherit' : 'pipe', 'inherit'],
    env: {
      ...process.env,
      // Building the pages has set it to "production" for this process.
      NODE_ENV: 'test',
      TMPDIR: temporary,
      NADRI_TEST_SUMMARY: summary,
      ...(selection.length === 0 && { NADRI_TEST_WHOLE_SUITE: '1' }),
    },
  });
  vitest.stdout?.pipe(process.stdout, { end: false });
  const [code] = await once(vitest, 'close');
  const result = existsSync(summary)
    ? JSON.parse(readFileSync(summary, 'utf8'))
    : { failures: [`Vitest left no summary: ${args.join(' ')}`] };
  for (const name of Object.keys(totals)) totals[name] += result[name] ?? 0;
  failures.push(...result.failures);
  if (code !== 0 && result.failures.length === 0)
    failures.push(`Vitest ended with ${code}: ${args.join(' ')}`);
}

const systemPackages = ensureSystemPackages({ tests: true });
const nativePackages = ensureNodeModules();

// Page engines that are busy at the same time slow one another down: with fewer all end sooner.
const half = '--maxWorkers=50%';

if (selection.length > 0) {
  await buildAll();
  await Promise.all([systemPackages, nativePackages]);
  await run(half, ...selection);
} else {
  if (!(await checkAll())) process.exit(1);
  await buildAll();
  // Packages are still being installed and compiled: what needs none comes first, and leaves the compiler room.
  await Promise.all([
    run('--maxWorkers=3', ...projects('unit', 'page')),
    systemPackages.then(() => run(half, ...projects('desktop', 'host'))),
  ]);
  await nativePackages;
  await run(half, ...projects('running'));
  await run(...projects('e2e', 'devices', 'service'));
}

// Once more at the end: of a long log often only that is kept.
for (const failure of failures) console.log(`FAILED ${failure}\n`);
console.log(`${totals.passed} passed, ${totals.failed} failed, ${totals.skipped} skipped`);
process.exit(failures.length === 0 && totals.passed > 0 ? 0 : 1);
