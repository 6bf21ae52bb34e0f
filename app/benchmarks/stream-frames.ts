// Prints how fast the pictures of a stream reach its window. Run it after `npm run build` with
// `npx tsx app/benchmarks/stream-frames.ts`.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { createDesktopPlatform, type PlatformWindow } from '@nadri/desktop-platform';
import { startApplication } from '../src/application';
import { createHostServices } from '../src/create-host-services';
import { hostFolder } from '../test/support/application';

const FRAMES = 50;
const PICTURE_BYTES = 200_000;

/** Not through a debugging client, which would copy every picture to itself. */
const inPage = <T>(window: PlatformWindow, script: string) =>
  (window as unknown as { evaluate(script: string): Promise<T> }).evaluate(script);

const userDataPath = mkdtempSync(join(tmpdir(), 'nadri-frames-'));
const resourcesFolder = join(hostFolder, '../resources');
/**
 * The platform needs its exit callback when it is created. A promise runs its function at once, so
 * onExit is already the resolver by then.
 */
let onExit = () => {};
const ended = new Promise<void>((resolve) => {
  onExit = resolve;
});
const platform = createDesktopPlatform({
  appName: 'Nadri',
  userDataPath,
  resourcesPath: resourcesFolder,
  isPackaged: false,
  argv: ['node', 'main.js'],
  headless: true,
  devSecretKeyFile: join(userDataPath, 'secret.key'),
  exit: onExit,
});
await startApplication({
  platform,
  environment: {},
  hostFolder,
  resourcesFolder,
  apiOrigin: 'http://127.0.0.1:9',
  createServices: createHostServices,
});
const [main] = platform.windows.all();
if (!main) throw new Error('There is no main window');
// The page has to be loaded before a script in it can use desktopApi.
await new Promise<void>((resolve) => main.on('load-finish', resolve));
await inPage(main, `desktopApi.openStreamViewer({ streamId: 's', title: 'Stream', channelName: 'Channel' })`);
/**
 * Takes the last window of the list as the viewer that the call above has opened.
 */
const viewer = platform.windows.all().at(-1) as PlatformWindow;
await new Promise<void>((resolve) => viewer.on('load-finish', resolve));
// The listener has to be there before the first picture leaves, or arrivals would lack it. Adding
// timeOrigin turns each page's own clock into time since the epoch, so that times from two windows
// can be compared. The closing 0 gives the script a plain number as its result.
await inPage(
  viewer,
  `globalThis.arrivals = [];
   streamViewer.onFrame(() => arrivals.push(performance.timeOrigin + performance.now())); 0`,
);

/**
 * Each wait aims at a moment counted from the beginning, not from the last picture, so a late
 * timer does not delay all that follow. After picture 3 the loop waits until 300 ms after the
 * beginning; if that has passed, the next one leaves without a pause.
 */
const departures = await inPage<number[]>(
  main,
  `(async () => {
    const departures = [];
    const begin = performance.now();
    for (let number = 1; number <= ${FRAMES}; number++) {
      departures.push(performance.timeOrigin + performance.now());
      desktopApi.sendStreamViewerFrame('s', new Uint8Array(${PICTURE_BYTES}));
      await new Promise((resolve) => setTimeout(resolve, begin + number * 100 - performance.now()));
    }
    return departures;
  })()`,
);
// Gives the last pictures time to arrive before the list is read.
await sleep(1000);
const arrivals = await inPage<number[]>(viewer, 'arrivals');

/**
 * Between n times lie n - 1 intervals: 50 pictures over 4900 ms make 49 × 1000 / 4900 = 10 a
 * second.
 */
const rate = (times: number[]) => ((times.length - 1) * 1000) / (times.at(-1)! - times[0]!);
/**
 * Pairs arrivals with departures by their place in the list, which presumes that the pictures come
 * in order and without gaps.
 */
const delays = arrivals.map((time, index) => time - departures[index]!).sort((one, other) => one - other);
console.log(`sent     ${departures.length} pictures, ${rate(departures).toFixed(1)} a second`);
console.log(`arrived  ${arrivals.length} pictures, ${rate(arrivals).toFixed(1)} a second (wanted: 10)`);
console.log(
  `delay    median ${delays[delays.length >> 1]?.toFixed(1)} ms, longest ${delays.at(-1)?.toFixed(1)} ms`,
);

// The folder may go only once the platform has called its exit callback, as the application uses
// it until then.
platform.app.quit();
await ended;
rmSync(userDataPath, { recursive: true, force: true, maxRetries: 10 });
process.exit();
