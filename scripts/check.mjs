// Types of both worlds and the linter, side by side.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureNodeModules, root } from './setup.mjs';

const tool = (name) => join(root, 'node_modules/.bin', name);
const checks = [
  [tool('tsc'), '-p', 'tsconfig.json'],
  [tool('tsc'), '-p', 'tsconfig.page.json'],
  [tool('tsc'), '-p', 'tsconfig.worker.json'],
  // Tests that run pages and hosts in one process.
  [tool('tsc'), '-p', 'tsconfig.devices.json'],
  [tool('biome'), 'check', '.'],
];

/** Answers whether nothing was found. */
export async function checkAll() {
  const codes = await Promise.all(
    checks.map(
      ([program, ...args]) =>
        new Promise((resolve) => spawn(program, args, { cwd: root, stdio: 'inherit' }).on('exit', resolve)),
    ),
  );
  return codes.every((code) => code === 0);
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await ensureNodeModules();
  process.exit((await checkAll()) ? 0 : 1);
}
