// Sets up, checks, builds and runs every test. Further arguments go to Vitest, for example: npm test -- sign-in
import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join, relative } from 'node:path';
import { PassThrough } from 'node:stream';
import { ensureNodeModules, ensureSystemPackages, root } from './setup.mjs';

ensureSystemPackages({ tests: true });
ensureNodeModules();

const selection = process.argv.slice(2);
if (selection.length === 0) {
  const check = spawnSync(process.execPath, [join(root, 'scripts/check.mjs')], { stdio: 'inherit' });
  if (check.status !== 0) process.exit(1);
}

const { buildAll } = await import('./build.mjs');
await buildAll();

/** Run side by side: what mostly computes, and what mostly waits for started applications. */
const parts = [
  ['unit', 'page', 'devices'],
  ['running', 'e2e'],
];
mkdirSync(join(root, '.cache'), { recursive: true });

function run(projects, index) {
  const report = join(root, `.cache/test-report-${index}.json`);
  rmSync(report, { force: true });
  const vitest = spawn(
    join(root, 'node_modules/.bin/vitest'),
    [
      'run',
      '--reporter=default',
      '--reporter=json',
      `--outputFile.json=${report}`,
      ...projects.flatMap((name) => ['--project', name]),
      ...selection,
    ],
    {
      cwd: root,
      stdio: ['inherit', 'pipe', 'pipe'],
      env: {
        ...process.env,
        // Building the pages has set it to "production" for this process.
        NODE_ENV: 'test',
        ...(process.stdout.isTTY && { FORCE_COLOR: '1' }),
      },
    },
  );
  const output = new PassThrough({ highWaterMark: Number.MAX_SAFE_INTEGER });
  vitest.stdout.pipe(output, { end: false });
  vitest.stderr.pipe(output, { end: false });
  const ended = once(vitest, 'close').then(([code]) => {
    output.end();
    return code === 0;
  });
  return { report, output, ended };
}

const runs = (selection.length > 0 ? [[]] : parts).map(run);
const totals = { passed: 0, failed: 0, skipped: 0 };
const failures = [];
let isGood = true;
// One after another, so that they can be read.
for (const { report, output, ended } of runs) {
  for await (const text of output) process.stdout.write(text);
  if (!(await ended)) isGood = false;
  if (!existsSync(report)) {
    console.error('Vitest left no report.');
    isGood = false;
    continue;
  }
  const counts = JSON.parse(readFileSync(report, 'utf8'));
  totals.passed += counts.numPassedTests;
  totals.failed += counts.numFailedTests;
  totals.skipped += counts.numPendingTests;
  for (const file of counts.testResults) {
    const failed = file.assertionResults.filter(({ status }) => status === 'failed');
    const name = relative(root, file.name);
    failures.push(...failed.map((test) => `${name} > ${test.fullName}\n${test.failureMessages.join('\n')}`));
    if (file.status === 'failed' && failed.length === 0) failures.push(`${name}\n${file.message}`);
  }
}
// Once more at the end: a long log is read from there, or kept from there only.
for (const failure of failures) console.log(`FAILED ${failure}\n`);
console.log(`${totals.passed} passed, ${totals.failed} failed, ${totals.skipped} skipped`);
process.exit(isGood && totals.passed > 0 ? 0 : 1);
