// Builds what runs: the host, its bridge scripts, the pages, the local service and the MLS core program.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { buildCore } from '../packages/e2ee-crypto/build.mjs';
import { beginBuild, completeBuild, describeSources, findBuild, serviceFolder } from './build-folders.mjs';
import { ensureNodeModules, root } from './setup.mjs';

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
function configurations(folder, hostOptions = {}) {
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
      outdir: serviceFolder(folder),
    },
  };
}

const vitePages = (configuration, outDir, watch) => ({
  configFile: join(root, 'app', configuration),
  logLevel: 'warn',
  build: { outDir, watch },
});
const pages = (folder, watch) => vitePages('vite.config.ts', folder, watch);
const webPages = (folder, watch) => vitePages('vite.web.config.ts', folder, watch);

/** Builds a release's host, bridge scripts and pages into the folder; answers what esbuild tells of the host. */
export async function buildRelease(folder, hostOptions) {
  const esbuild = await import('esbuild');
  const vite = await import('vite');
  const { host, bridges } = configurations(folder, { sourcemap: false, metafile: true, ...hostOptions });
  const [{ metafile }] = await Promise.all([
    esbuild.build(host),
    esbuild.build(bridges),
    vite.build(pages(folder)),
  ]);
  return metafile;
}

/** Builds the browser edition into the folder. */
export async function buildWeb(folder) {
  const vite = await import('vite');
  await vite.build(webPages(folder));
}

/** Builds unless nothing has changed; returns the build's folder, which stays while this process runs. */
export async function buildAll() {
  const sources = describeSources();
  const present = findBuild(sources);
  if (present) return present;
  const esbuild = await import('esbuild');
  const vite = await import('vite');
  const folder = beginBuild();
  await Promise.all([
    ...Object.values(configurations(folder)).map((configuration) => esbuild.build(configuration)),
    vite.build(pages(folder)),
    vite.build(webPages(join(folder, 'web'))),
    buildCore(join(folder, 'core')),
  ]);
  completeBuild(folder, sources);
  return folder;
}

/**
 * Builds once and again on every change, in the returned folder. Tells what was built again: "host", "bridges",
 * "service" or "pages".
 */
export async function watchAll(onRebuilt) {
  const esbuild = await import('esbuild');
  const vite = await import('vite');
  const folder = beginBuild();
  /** Resolves with the first build. */
  const watch = (name, begin) =>
    new Promise((resolve, reject) => {
      let isBuilt = false;
      const onBuilt = () => {
        if (isBuilt) onRebuilt(name);
        isBuilt = true;
        resolve();
      };
      begin(onBuilt).catch(reject);
    });
  const bundles = Object.entries(configurations(folder)).map(([name, configuration]) =>
    watch(name, async (onBuilt) => {
      const notify = {
        name: 'notify',
        setup: (build) => build.onEnd(({ errors }) => void (errors.length === 0 && onBuilt())),
      };
      const plugins = [...(configuration.plugins ?? []), notify];
      await (await esbuild.context({ ...configuration, plugins })).watch();
    }),
  );
  const windows = watch('pages', async (onBuilt) => {
    const watcher = await vite.build(pages(folder, {}));
    watcher.on('event', ({ code }) => code === 'END' && onBuilt());
  });
  await Promise.all([buildCore(join(folder, 'core')), ...bundles, windows]);
  // A browser is reloaded by hand.
  await vite.build(webPages(join(folder, 'web'), {}));
  return folder;
}

if (process.argv[1] && import.meta.url === pathToFileURL(process.argv[1]).href) {
  await ensureNodeModules();
  await buildAll();
}
