/*
 * Builds the three HTML pages of the desktop renderer without emptying the output folder first,
 * and gives each run a new random build id.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import react from '@vitejs/plugin-react';
import { defineConfig } from 'vite';
import { emojiData } from '../scripts/emoji-data.ts';
import { rnnoiseAsset } from '../scripts/rnnoise-asset.ts';
import { releaseSettings } from './release-settings.ts';

/**
 * Serves both as Vite's root and as the base of the entry paths.
 */
const pages = join(import.meta.dirname, 'renderer');

export default defineConfig({
  root: pages,
  publicDir: false,
  plugins: [react(), emojiData(), rnnoiseAsset()],
  define: { ...releaseSettings(), __NADRI_BUILD_ID__: JSON.stringify(`desktop:${randomUUID()}`) },
  build: {
    emptyOutDir: false,
    target: 'chrome120',
    chunkSizeWarningLimit: 3500,
    rollupOptions: {
      input: ['index.html', 'image-viewer.html', 'stream-viewer.html'].map((page) => join(pages, page)),
    },
  },
});
