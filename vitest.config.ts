import { defineConfig } from 'vitest/config';

/**
 * unit: beside the code, in Node. page: components and page modules, in jsdom (*.page.test.ts[x]).
 * e2e: the running application or service; one file after another, since they share the machine.
 */
export default defineConfig({
  test: {
    projects: [
      {
        test: {
          name: 'unit',
          include: ['packages/**/*.test.ts', 'app/src/**/*.test.ts', 'app/renderer/**/*.test.ts'],
          exclude: ['**/node_modules/**', '**/dist/**', '**/*.page.test.ts', '**/*.e2e.test.ts'],
          environment: 'node',
        },
      },
      {
        test: {
          name: 'page',
          include: ['app/renderer/**/*.page.test.ts', 'app/renderer/**/*.page.test.tsx'],
          environment: 'jsdom',
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['packages/**/*.e2e.test.ts', 'app/**/*.e2e.test.ts'],
          environment: 'node',
          fileParallelism: false,
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
