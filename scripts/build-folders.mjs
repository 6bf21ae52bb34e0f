// Each build has a folder of its own: applications that run load some files late, by the names that their build gave
// them. `app/dist` leads to the newest complete one.
import { createHash } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { root } from './setup.mjs';

const app = join(root, 'app');
const newest = join(app, 'dist');
const NOT_BUILT = /^(node_modules|dist|target|test|benchmarks)\b|\.test\.tsx?$/;

/** The service finds its packages and media only from there. */
export const serviceFolder = (build) => join(root, 'packages/local-service/dist', basename(build));

/** Goes by what the sources hold: another branch may bring older ones, and a deleted one has no time. */
export function describeSources() {
  const hash = createHash('sha256');
  const add = (path) => hash.update(`${path}\0`).update(readFileSync(join(root, path)));
  const addFolder = (folder) => {
    for (const entry of readdirSync(join(root, folder), { withFileTypes: true })) {
      if (NOT_BUILT.test(entry.name)) continue;
      const path = `${folder}/${entry.name}`;
      if (entry.isDirectory()) addFolder(path);
      else if (entry.isFile()) add(path);
    }
  };
  for (const file of ['package.json', 'package-lock.json', 'tsconfig.base.json']) add(file);
  for (const folder of ['app', 'packages', 'scripts']) addFolder(folder);
  const settings = Object.entries(process.env).filter(([name]) => name.startsWith('NADRI_RELEASE_'));
  return hash.update(JSON.stringify(settings)).digest('hex');
}

/** The newest build's folder, if it was made from these sources. */
export function findBuild(sources) {
  const description = join(newest, 'sources');
  if (!existsSync(description) || readFileSync(description, 'utf8') !== sources) return null;
  const folder = realpathSync(newest);
  keep(folder);
  return folder;
}

export function beginBuild() {
  // Builds that fail or watch are never complete, and would fill the disk.
  removeUnused();
  const folder = join(app, `dist-${Date.now()}-${process.pid}`);
  mkdirSync(join(folder, 'users'), { recursive: true });
  keep(folder);
  return folder;
}

export function completeBuild(folder, sources) {
  writeFileSync(join(folder, 'sources'), sources);
  const link = `${folder}-link`;
  symlinkSync(basename(folder), link, 'junction');
  rmSync(newest, { recursive: true, force: true });
  renameSync(link, newest);
  removeUnused();
}

/** A build stays while a process that uses it runs. */
const keep = (folder) => writeFileSync(join(folder, 'users', String(process.pid)), '');

function removeUnused() {
  const complete = existsSync(newest) && realpathSync(newest);
  for (const name of readdirSync(app)) {
    const folder = join(app, name);
    const users = join(folder, 'users');
    if (!name.startsWith('dist-') || folder === complete || !existsSync(users)) continue;
    const pids = readdirSync(users);
    // This process's own id comes from an earlier one: in a new container the same script often gets the same.
    const isUsed = pids.some((pid) => Number(pid) !== process.pid && isRunning(pid));
    if (pids.length === 0 || isUsed) continue;
    rmSync(serviceFolder(folder), { recursive: true, force: true });
    rmSync(folder, { recursive: true, force: true });
  }
}

export function isRunning(pid) {
  try {
    process.kill(Number(pid), 0);
    // In many containers nobody collects processes that have ended. They keep their ids, but have no command line.
    return process.platform !== 'linux' || readFileSync(`/proc/${pid}/cmdline`).length > 0;
  } catch (error) {
    return error.code === 'EPERM';
  }
}
