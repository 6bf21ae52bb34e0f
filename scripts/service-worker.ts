import { join } from 'node:path';
import { build } from 'esbuild';
import type { Plugin } from 'vite';

/** Sounds and what only a call needs are loaded when they are needed. */
const KEPT = /^assets\/.+\.(?:js|css|woff2)$/;

/** Builds the browser edition's service worker, which keeps the pages of the same build for use without a network. */
export function serviceWorker(buildId: string): Plugin {
  return {
    name: 'service-worker',
    async writeBundle({ dir }, bundle) {
      const assets = Object.keys(bundle).filter((name) => KEPT.test(name));
      const pageScript = Object.values(bundle).find(
        (file) => file.type === 'chunk' && file.isEntry && file.facadeModuleId?.endsWith('web/index.html'),
      )?.fileName;
      if (!pageScript) throw new Error('The build has no main page');
      await build({
        entryPoints: [join(import.meta.dirname, '../app/renderer/web/service-worker/worker.ts')],
        outfile: join(dir!, 'sw.js'),
        bundle: true,
        minify: true,
        target: 'chrome120',
        logLevel: 'warning',
        define: {
          __NADRI_BUILD_ID__: JSON.stringify(buildId),
          // While files are being changed, every reload must show the newest.
          __NADRI_KEPT_PAGES__: JSON.stringify(this.meta.watchMode ? null : { pageScript, assets }),
        },
      });
    },
  };
}
