import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type BuildOptions, build } from 'vite';

const app = join(import.meta.dirname, '../..');

/** Builds the browser edition once more, as a version of its own. Returns the folder. */
export async function buildPages(options?: BuildOptions): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'nadri-pages-'));
  const { NODE_ENV } = process.env;
  await build({
    configFile: join(app, 'vite.web.config.ts'),
    logLevel: 'error',
    build: { outDir, ...options },
  });
  // Building has set it to "production".
  if (NODE_ENV === undefined) delete process.env['NODE_ENV'];
  else process.env['NODE_ENV'] = NODE_ENV;
  return outDir;
}

/** The same with the tests' own module, and further ones, as "assets/….js". */
export function buildTestPages(modules: readonly string[] = []): Promise<string> {
  return buildPages({
    rollupOptions: {
      input: [join(app, 'test/running-devices/page-entry.ts'), ...modules],
      output: { entryFileNames: 'assets/[name].js' },
    },
  });
}
