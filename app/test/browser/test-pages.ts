import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';

const app = join(import.meta.dirname, '../..');

/** Builds the browser edition with the tests' own module, and further ones, as "assets/….js". Returns the folder. */
export async function buildTestPages(modules: readonly string[] = []): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'nadri-pages-'));
  const { NODE_ENV } = process.env;
  await build({
    configFile: join(app, 'vite.web.config.ts'),
    logLevel: 'error',
    build: {
      outDir,
      minify: false,
      rollupOptions: {
        input: [join(app, 'test/running-devices/page-entry.ts'), ...modules],
        output: { entryFileNames: 'assets/[name].js' },
      },
    },
  });
  process.env['NODE_ENV'] = NODE_ENV;
  return outDir;
}
