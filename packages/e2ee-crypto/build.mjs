// Builds the MLS core: the program that the host runs, and the module that the browser edition loads.
//   --release [NODE]   also a single executable that needs no installed Node. NODE is the Node binary to put
//                      the program into, another system's for example; without it, the one that runs this.
import { execFileSync } from 'node:child_process';
import { chmodSync, copyFileSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

const here = dirname(fileURLToPath(import.meta.url));
const defaultTarget = join(here, 'target');
const NAME = 'nadri-mls-native';
/** Node looks for the program of a single executable where this mark stands in its own binary. */
const SEA_FUSE = 'NODE_SEA_FUSE_fce680ab2cc467b6e072b8b5df1996b2';

const common = { bundle: true, minify: true, legalComments: 'none', logLevel: 'warning' };

const program = {
  ...common,
  entryPoints: [join(here, 'src/program.ts')],
  platform: 'node',
  format: 'cjs',
  target: 'node20',
};

/**
 * Leaves `debug/nadri-mls-native` and `browser/nadri-e2ee-crypto.js` in the target folder, and for tests that start
 * many applications `debug/core.cjs`, which answers inside the process that loads it.
 */
export async function buildCore(target = defaultTarget) {
  const esbuild = await import('esbuild');
  const debug = join(target, 'debug');
  mkdirSync(debug, { recursive: true });
  // Without an ending, Node goes by the nearest package.json, and ours says "module".
  writeFileSync(join(debug, 'package.json'), '{ "type": "commonjs" }\n');
  await Promise.all([
    esbuild.build({ ...program, outfile: join(debug, NAME), banner: { js: '#!/usr/bin/env node' } }),
    esbuild.build({ ...program, entryPoints: [join(here, 'src/node.ts')], outfile: join(debug, 'core.cjs') }),
    esbuild.build({
      ...common,
      entryPoints: [join(here, 'src/index.ts')],
      outfile: join(target, 'browser/nadri-e2ee-crypto.js'),
      platform: 'browser',
      format: 'esm',
      target: 'chrome110',
    }),
  ]);
  chmodSync(join(debug, NAME), 0o755);
}

export async function buildRelease(node = process.execPath) {
  const esbuild = await import('esbuild');
  const { inject } = await import('postject');
  const release = join(defaultTarget, 'release');
  mkdirSync(release, { recursive: true });
  const main = join(release, 'program.cjs');
  const blob = join(release, 'program.blob');
  const configuration = join(release, 'sea-config.json');
  await esbuild.build({ ...program, outfile: main });
  const settings = {
    main,
    output: blob,
    disableExperimentalSEAWarning: true,
    // Compiled code fits only the very binary that compiled it.
    useCodeCache: node === process.execPath,
  };
  writeFileSync(configuration, JSON.stringify(settings));
  execFileSync(process.execPath, ['--experimental-sea-config', configuration], { stdio: 'ignore' });

  const executable = join(release, node.endsWith('.exe') ? `${NAME}.exe` : NAME);
  rmSync(executable, { force: true });
  copyFileSync(node, executable);
  chmodSync(executable, 0o755);
  await inject(executable, 'NODE_SEA_BLOB', readFileSync(blob), { sentinelFuse: SEA_FUSE });
  for (const file of [main, blob, configuration]) rmSync(file);
  return executable;
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  const flags = process.argv.slice(2);
  await buildCore();
  if (flags[0] === '--release') console.log(await buildRelease(flags[1]));
}
