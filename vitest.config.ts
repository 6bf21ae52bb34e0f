import { defineConfig } from 'vitest/config';

/**
 * unit: beside the code, in Node. page: components and page modules, in jsdom (*.page.test.ts[x]).
 * devices: several installations in protected chats; each starts many processes, so only a few files at once.
 * running: several started applications in protected chats.
 * e2e: the running application or service; one file after another, since windows and timing share the machine.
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
          name: 'devices',
          include: ['app/test/protected-chats/*.e2e.test.ts', 'app/src/e2ee/*.e2e.test.ts'],
          environment: 'node',
          maxWorkers: 4,
          sequence: { groupOrder: 1 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: 'running',
          include: ['app/test/running-devices/*.e2e.test.ts'],
          environment: 'node',
          maxWorkers: 2,
          sequence: { groupOrder: 2 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
      {
        test: {
          name: 'e2e',
          include: ['packages/**/*.e2e.test.ts', 'app/**/*.e2e.test.ts'],
          exclude: ['**/node_modules/**', 'app/test/{protected-chats,running-devices}/**', 'app/src/e2ee/**'],
          environment: 'node',
          fileParallelism: false,
          sequence: { groupOrder: 3 },
          testTimeout: 60_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
});
