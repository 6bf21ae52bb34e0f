// Types of both worlds and the linter, side by side.
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { ensureNodeModules, root } from './setup.mjs';

ensureNodeModules();
const tool = (name) => join(root, 'node_modules/.bin', name);
const checks = [
  [tool('tsc'), '-p', 'tsconfig.json'],
  [tool('tsc'), '-p', 'tsconfig.page.json'],
  // Tests that run pages and hosts in one process.
  [tool('tsc'), '-p', 'tsconfig.devices.json'],
  [tool('biome'), 'check', '.'],
];
const codes = await Promise.all(
  checks.map(
    ([program, ...args]) =>
      new Promise((resolve) => spawn(program, args, { cwd: root, stdio: 'inherit' }).on('exit', resolve)),
  ),
);
process.exit(codes.some((code) => code !== 0) ? 1 : 0);
