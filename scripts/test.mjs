// Sets up, checks, builds and runs every test. Further arguments go to Vitest, for example: npm test -- rosters
import { spawnSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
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

const report = join(root, '.cache/test-report.json');
mkdirSync(join(root, '.cache'), { recursive: true });
rmSync(report, { force: true });
const run = spawnSync(
  join(root, 'node_modules/.bin/vitest'),
  ['run', '--reporter=default', '--reporter=json', `--outputFile.json=${report}`, ...selection],
  {
    cwd: root,
    stdio: 'inherit',
    // Building the pages has set it to "production" for this process.
    env: { ...process.env, NODE_ENV: 'test' },
  },
);
let counts = { numPassedTests: 0, numFailedTests: 0, numPendingTests: 0 };
try {
  counts = JSON.parse(readFileSync(report, 'utf8'));
} catch {
  console.error('Vitest left no report.');
}
console.log(
  `${counts.numPassedTests} passed, ${counts.numFailedTests} failed, ${counts.numPendingTests} skipped`,
);
process.exit(run.status === 0 && counts.numPassedTests > 0 ? 0 : 1);
