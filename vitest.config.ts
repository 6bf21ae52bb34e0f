import { defineConfig } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { emojiData } from './scripts/emoji-data.ts';
import { rnnoiseAsset } from './scripts/rnnoise-asset.ts';

/** What waits for something has its own limits; this one only ends what hangs. */
const limits = { testTimeout: 180_000, hookTimeout: 180_000, expect: { poll: { timeout: 60_000 } } };
/** Where whole applications start, ten times as slowly on a busy machine. */
const longLimits = { ...limits, testTimeout: 900_000, hookTimeout: 900_000 };
const notHere = ['**/node_modules/**', '**/dist/**'];
const setup = 'scripts/test-setup.ts';
/** Files that leave nothing running share a process: starting one for each takes longer than most of them. */
const sharedProcess = { isolate: false };
/**
 * In the whole suite each worker keeps to so many processors of its own; page engines sometimes hang with one alone.
 * Other runs may go side by side, and would all take the same ones.
 */
const onProcessors = (count: 1 | 2) =>
  process.env['NADRI_TEST_WHOLE_SUITE']
    ? { setupFiles: [setup, 'scripts/test-processors.ts'], env: { NADRI_TEST_PROCESSORS: String(count) } }
    : { setupFiles: [setup] };
const hostFiles = ['app/src/e2ee/*.e2e.test.ts'];
const desktopFiles = [
  'packages/{desktop-platform,e2ee-crypto}/**/*.e2e.test.ts',
  'app/src/updates/*.e2e.test.ts',
  'app/test/desktop/*.e2e.test.ts',
];

/** The projects by how long their files take. */
const LONGEST = ['running', 'desktop', 'host', 'e2e', 'devices', 'service', 'page', 'unit'];

/** Short files that wait for most of their time. */
const WAITING = /opening-windows/;

/** A long file that begins last keeps the machine waiting. */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ project, moduleId }: TestSpecification) =>
      WAITING.test(moduleId) ? -1 : LONGEST.indexOf(project.name);
    return (await super.sort(files)).sort((one, other) => place(one) - place(other));
  }
}

/**
 * unit: beside the code, in Node. page: components and page modules, in jsdom (*.page.test.ts[x]).
 * service: the same of the local service, whose database has to be compiled first.
 * devices: several installations in protected chats, played in the test's process.
 * running: several started applications in protected chats.
 * host: the host's files and programs, without any page.
 * desktop: the running application and its programs on this computer, without the local service.
 * e2e: the running application or service.
 */
export default defineConfig({
  test: {
    maxWorkers: '100%',
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        plugins: [emojiData(), rnnoiseAsset()],
        test: {
          name: 'unit',
          include: ['{packages,scripts,app/src,app/renderer}/**/*.test.ts'],
          exclude: [...notHere, '**/*.page.test.ts', '**/*.e2e.test.ts', 'packages/local-service/**'],
          environment: 'node',
          setupFiles: [setup],
          ...sharedProcess,
          ...limits,
        },
      },
      {
        test: {
          name: 'service',
          include: ['packages/local-service/**/*.test.ts'],
          exclude: [...notHere, '**/*.e2e.test.ts'],
          environment: 'node',
          ...onProcessors(1),
          ...sharedProcess,
          ...limits,
        },
      },
      {
        plugins: [emojiData(), rnnoiseAsset()],
        test: {
          name: 'page',
          include: ['app/renderer/**/*.page.test.ts', 'app/renderer/**/*.page.test.tsx'],
          environment: 'jsdom',
          setupFiles: [setup, 'app/renderer/testing/page-setup.ts'],
          ...sharedProcess,
          ...limits,
        },
      },
      {
        test: {
          name: 'devices',
          include: ['app/test/protected-chats/*.e2e.test.ts'],
          environment: 'node',
          ...onProcessors(1),
          ...sharedProcess,
          ...longLimits,
        },
      },
      {
        test: {
          name: 'running',
          include: ['app/test/{running-devices,browser}/*.e2e.test.ts'],
          environment: 'node',
          ...onProcessors(2),
          ...sharedProcess,
          ...longLimits,
        },
      },
      {
        test: {
          name: 'host',
          include: hostFiles,
          environment: 'node',
          ...onProcessors(2),
          ...longLimits,
        },
      },
      {
        test: {
          name: 'desktop',
          include: desktopFiles,
          environment: 'node',
          ...onProcessors(2),
          ...longLimits,
        },
      },
      {
        plugins: [emojiData(), rnnoiseAsset()],
        test: {
          name: 'e2e',
          include: ['{packages,scripts,app}/**/*.e2e.test.ts'],
          exclude: [
            ...notHere,
            ...hostFiles,
            ...desktopFiles,
            'app/test/{protected-chats,running-devices,browser}/**',
          ],
          environment: 'node',
          ...onProcessors(2),
          ...sharedProcess,
          ...longLimits,
        },
      },
    ],
  },
});
