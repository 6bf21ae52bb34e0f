import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { emojiData } from '../scripts/emoji-data.ts';
import { rnnoiseAsset } from '../scripts/rnnoise-asset.ts';

const pages = join(import.meta.dirname, 'renderer');

/** Set by a release build; without them the origins come from the host at run time. */
function releaseOrigins(): Record<string, string> {
  const { NADRI_RELEASE_API_ORIGIN: api, NADRI_RELEASE_WEB_ORIGIN: web } = process.env;
  return api && web
    ? { __NADRI_API_ORIGIN__: JSON.stringify(api), __NADRI_WEB_ORIGIN__: JSON.stringify(web) }
    : {};
}

export default defineConfig({
  root: pages,
  publicDir: false,
  plugins: [react(), emojiData(), rnnoiseAsset()],
  define: { ...releaseOrigins(), __NADRI_BUILD_ID__: JSON.stringify(`desktop:${randomUUID()}`) },
  build: {
    outDir: join(import.meta.dirname, 'dist'),
    emptyOutDir: false,
    target: 'chrome120',
    chunkSizeWarningLimit: 2000,
    rollupOptions: {
      input: ['index.html', 'image-viewer.html', 'stream-viewer.html'].map((page) => join(pages, page)),
    },
  },
});
