import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defaultClientConditions, defineConfig, type Plugin } from 'vite';
import { PAGE_SECURITY_POLICY } from '../packages/shared/src/page-policy.ts';
import { emojiData } from '../scripts/emoji-data.ts';
import { rnnoiseAsset } from '../scripts/rnnoise-asset.ts';
import { serviceWorker } from '../scripts/service-worker.ts';
import { releaseSettings } from './release-settings.ts';

/** In the page itself, so that it holds wherever the files are served. */
const pagePolicy: Plugin = {
  name: 'page-policy',
  transformIndexHtml: () => [
    {
      tag: 'meta',
      attrs: { 'http-equiv': 'Content-Security-Policy', content: PAGE_SECURITY_POLICY },
      injectTo: 'head-prepend',
    },
  ],
};

const pages = join(import.meta.dirname, 'renderer/web');
const buildId = `web:${randomUUID()}`;

/** The browser edition. Unless it is a release, the service that serves it is the one it talks to. */
export default defineConfig({
  root: pages,
  plugins: [react(), emojiData(), rnnoiseAsset(), pagePolicy, serviceWorker(buildId)],
  resolve: { conditions: ['nadri-browser', ...defaultClientConditions] },
  define: {
    __NADRI_API_ORIGIN__: 'location.origin',
    ...releaseSettings(),
    __NADRI_BUILD_ID__: JSON.stringify(buildId),
  },
  worker: { format: 'es' },
  build: {
    emptyOutDir: true,
    chunkSizeWarningLimit: 3500,
    rollupOptions: { input: [join(pages, 'index.html'), join(pages, 'meeting.html')] },
  },
});
