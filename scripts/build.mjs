// Builds what runs: the host, its bridge scripts, the pages, the local service and the MLS core program.
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { ensureNodeModules, root } from './setup.mjs';

const distribution = join(root, 'app/dist');
const KEPT_MS = 24 * 60 * 60 * 1000;

/** Our own packages are bundled from source; installed ones stay outside and are loaded by Node. */
const installedPackagesOutside = {
  name: 'installed-packages-outside',
  setup(build) {
    build.onResolve({ filter: /^[^./#]/ }, (args) =>
      args.path.startsWith('@nadri/') || args.kind === 'entry-point'
        ? undefined
        : { path: args.path, external: true },
    );
  },
};

const nodeBundle = {
  bundle: true,
  platform: 'node',
  format: 'esm',
  target: 'node20',
  sourcemap: true,
  logLevel: 'warning',
  plugins: [installedPackagesOutside],
};

/** `hostOptions` are a release's own. */
function configurations(folder = distribution, hostOptions = {}) {
  const bridges = readdirSync(join(root, 'app/src/bridge'))
    .filter((name) => name.endsWith('.bridge.ts'))
    .map((name) => join(root, 'app/src/bridge', name));
  return {
    host: { ...nodeBundle, entryPoints: [join(root, 'app/src/main.ts')], outdir: folder, ...hostOptions },
    bridges: {
      bundle: true,
      platform: 'browser',
      format: 'esm',
      target: 'chrome120',
      logLevel: 'warning',
      entryPoints: bridges,
      outdir: join(folder, 'bridge'),
    },
    service: {
      ...nodeBundle,
      entryPoints: [join(root, 'packages/local-service/src/cli.ts')],
      outdir: join(root, 'packages/local-service/dist'),
    },
  };
}

async function buildCore() {
  const script = join(root, 'packages/e2ee-crypto/build.mjs');
  if (existsSync(script)) await (await import(pathToFileURL(script).href)).buildCore();
}

const webPages = { configFile: join(root, 'app/vite.web.config.ts'), logLevel: 'warn' };

/** Builds a release's host, bridge scripts and pages into the folder; answers what esbuild tells of the host. */
export async function buildRelease(folder, hostOptions) {
  const esbuild = await import('esbuild');
  const vite = await import('vite');
  const { host, bridges } = configurations(folder, { sourcemap: false, metafile: true, ...hostOptions });
  const pages = { configFile: join(root, 'app/vite.config.ts'), logLevel: 'warn', build: { outDir: folder } };
  const [{ metafile }] = await Promise.all([esbuild.build(host), esbuild.build(bridges), vite.build(pages)]);
  return metafile;
}

/** Builds the browser edition into the folder. */
export async function buildWeb(folder) {
  const vite = await import('vite');
  await vite.build({ ...webPages, build: { outDir: folder } });
}

/** Applications that already run load some files late, by the names that their own build gave them. */
function removeOldFiles() {
  if (!existsSync(distribution)) return;
  for (const entry of readdirSync(distribution, { recursive: true, withFileTypes: true })) {
    const path = join(entry.parentPath, entry.name);
    if (entry.isFile() && Date.now() - statSync(path).mtimeMs > KEPT_MS) rmSync(path);
  }
}

export async function buildAll() {
  const esbuild = await import('esbuild');
  const vite = await import('vite');
  removeOldFiles();
  await Promise.all([
    ...Object.values(configurations()).map((configuration) => esbuild.build(configuration)),
    vite.build({ configFile: join(root, 'app/vite.config.ts'), logLevel: 'warn' }),
    vite.build(webPages),
    buildCore(),
  ]);
}

/** Rebuilds on every change and tells what was rebuilt: "host", "bridges", "service" or "pages". */
export async function watchAll(onRebuilt) {
  const esbuild = await import('esbuild');
  const vite = await import('vite');
  await buildCore();
  for (const [name, configuration] of Object.entries(configurations())) {
    const notify = {
      name: 'notify',
      setup: (build) => build.onEnd((result) => result.errors.length === 0 && onRebuilt(name)),
    };
    const context = await esbuild.context({
      ...configuration,
      plugins: [...(configuration.plugins ?? []), notify],
    });
    await context.watch();
  }
  const watcher = await vite.build({
    configFile: join(root, 'app/vite.config.ts'),
    logLevel: 'warn',
    build: { watch: {} },
  });
  watcher.on('event', (event) => event.code === 'END' && onRebuilt('pages'));
  // A browser is reloaded by hand.
  await vite.build({ ...webPages, build: { watch: {} } });
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await ensureNodeModules();
  await buildAll();
}
