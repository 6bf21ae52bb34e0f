/*
 * Drives the telemetry from registration to leaving, with fake timers, a fake `fetch` and
 * statistics that the tests grow by hand. Requests are recorded in the order they are made, and
 * the tests judge by their paths and bodies alone. The shared variables `respond`, `stats` and
 * `token` are read at the moment of use, so a test can change the answers, the figures or the
 * sign-in halfway through.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AccountStreamingTelemetry } from './account-streaming-telemetry';

interface Batch {
  batchSequence: number;
  timeline: { metrics: Record<string, unknown> }[];
  events: { eventName: string; details: Record<string, unknown>; sequence: number }[];
  resources: object[];
}

const requests: { path: string; body: Batch }[] = [];
let respond: (path: string) => Response | Promise<Response>;
let stats: Record<string, unknown>[];
let token: string | null;

const track = {
  mediaStreamTrack: { id: 'capture', getSettings: () => ({ width: 1280, height: 720, frameRate: 30 }) },
  // Built anew for each call, so a sample sees the statistics that `grow` set last.
  getRTCStatsReport: async () => new Map(stats.map((entry) => [entry['id'], entry])),
} as never;

const telemetry = () =>
  new AccountStreamingTelemetry({
    baseUrl: 'https://service.test',
    platform: {
      // Rejects on purpose: the tests pass only if missing diagnostics don't stop the measuring.
      getTelemetryDiagnostics: () => Promise.reject(new Error('The host is gone')),
      getResourceMetrics: async () => ({ process_cpu_percent: 7 }),
    },
    account: {
      get accessToken() {
        // A getter, so that signing out and in again takes effect on a running stream.
        return token;
      },
      fetch: async (url, init) => {
        const path = url.replace('https://service.test/streaming-telemetry/', '');
        // Recorded before the answer is made, so refused and unanswered requests count too.
        requests.push({ path, body: JSON.parse(String(init?.body)) });
        return respond(path);
      },
    },
  });

const viewer = {
  channelId: 'channel',
  voiceSessionId: 'session',
  senderUserId: 'anna',
  trackSid: 'TR_1',
  track,
  requestedLayer: 'auto',
  selectedLayer: 'auto',
};
const batches = () => requests.filter(({ path }) => path.endsWith('/batches')).map(({ body }) => body);
/**
 * Events of a failed batch appear again with the batch that repeats them.
 */
const events = () => batches().flatMap((batch) => batch.events.map(({ eventName }) => eventName));

/** Statistics that grow by this much each second. */
function grow(frames: number, more: Record<string, unknown> = {}) {
  // Continues from the last total, as real counters do. After 60 and another 60 the count is 120,
  // and the rate is 60 frames per second.
  const before = stats[0]?.['framesDecoded'] as number | undefined;
  const count = (before ?? 0) + frames;
  const counters = { framesReceived: count, framesDecoded: count, framesRendered: count };
  stats = [{ id: 'in', type: 'inbound-rtp', kind: 'video', ...counters, ...more }];
}

async function watch(seconds: number, frames: number, more?: Record<string, unknown>) {
  for (let second = 0; second < seconds; second += 1) {
    grow(frames, more);
    // The statistics grow first, so the sample taken within this second sees the new totals.
    await vi.advanceTimersByTimeAsync(1000);
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  // Emptied in place, because the array is a constant that the helpers share.
  requests.length = 0;
  stats = [];
  token = 'token';
  // The same answer serves every path. The slash in the session id shows whether ids are escaped
  // in paths.
  respond = () => Response.json({ streamSessionId: 's/1', participantId: 'p' });
});
afterEach(() => vi.useRealTimers());

test('tells once that frames come, are too few, and change their size', async () => {
  const streams = telemetry();
  streams.startViewer(viewer);
  // Moves no time, but lets the pending promises of the registration settle.
  await vi.advanceTimersByTimeAsync(0);
  await watch(3, 60, { frameWidth: 1280, frameHeight: 720 });
  // The rate falls and the size changes together, so both events are expected from this stretch.
  await watch(3, 10, { frameWidth: 640, frameHeight: 360 });
  // The recovery matters: only after it may the next drop be told as a second degradation. Three
  // slow seconds in a row give a single event.
  await watch(3, 60, { frameWidth: 640, frameHeight: 360 });
  await watch(3, 10, { frameWidth: 640, frameHeight: 360 });
  streams.updateViewerLayer('TR_1', {
    requestedLayer: 'HIGH',
    selectedLayer: 'HIGH',
    reason: 'view_request',
  });
  // Repeats the same layers, and only one `LAYER_CHANGED` is expected for both calls.
  streams.updateViewerLayer('TR_1', {
    requestedLayer: 'HIGH',
    selectedLayer: 'HIGH',
    reason: 'view_request',
  });
  streams.stopViewer('TR_1');
  await vi.advanceTimersByTimeAsync(0);
  expect(events()).toEqual([
    'VIEWER_JOINED',
    'TRACK_SUBSCRIBED',
    'FIRST_FRAME_RECEIVED',
    'FIRST_FRAME_DECODED',
    'FIRST_FRAME_RENDERED',
    'RESOLUTION_CHANGED',
    'SEVERE_FPS_DEGRADATION',
    'SEVERE_FPS_DEGRADATION',
    'LAYER_CHANGED',
    'VIEWER_LEFT',
    'TRACK_UNSUBSCRIBED',
  ]);
  expect(requests.at(-1)?.path).toBe('sessions/s%2F1/participants/p/leave');
  requests.length = 0;
  // Long enough for several uploads, so a timer left running would show up as a request.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(requests).toEqual([]);
});

test('sends the records of a failed batch first, and keeps only the latest 180', async () => {
  const streams = telemetry();
  streams.startViewer(viewer);
  await watch(4, 60);
  respond = () => new Response(null, { status: 503 });
  // Uploads come every 5 seconds. After the first 4, these 2 include the upload that fails, and
  // the next 5 include the one that repeats its records.
  await watch(2, 60);
  respond = () => Response.json({});
  await watch(5, 60);
  const [failed, next] = batches();
  expect(next?.batchSequence).toBe(1);
  expect(next?.timeline.slice(0, failed?.timeline.length)).toEqual(failed?.timeline);
  // The oldest event is still first, so the records were put back in front of the newer ones.
  expect(next?.events[0]?.eventName).toBe('VIEWER_JOINED');

  token = null;
  // Two records a second for 200 seconds make about 400, far above the limit, while nothing may be
  // sent.
  await watch(200, 60);
  token = 'new';
  requests.length = 0;
  await watch(5, 60);
  const { timeline, events: kept, resources } = batches()[0]!;
  expect(timeline.length + kept.length + resources.length).toBe(180);
  streams.stopViewer('TR_1');
});

test('sends the last events of a stream that stops during an upload', async () => {
  const streams = telemetry();
  streams.startViewer(viewer);
  await watch(4, 60);
  let finishUpload = () => {};
  // Leaves the request hanging until the test calls `finishUpload`.
  respond = () => new Promise((resolve) => (finishUpload = () => resolve(Response.json({}))));
  await watch(1, 60);
  respond = () => Response.json({});
  streams.stopViewer('TR_1');
  await vi.advanceTimersByTimeAsync(0);
  // The closing events have to wait, as the batch under way was built without them.
  expect(batches()).toHaveLength(1);
  finishUpload();
  await vi.advanceTimersByTimeAsync(0);
  expect(events().slice(-2)).toEqual(['VIEWER_LEFT', 'TRACK_UNSUBSCRIBED']);
  expect(requests.at(-1)?.path).toMatch(/leave$/);
});

test('ends a stream that was stopped while it was being registered', async () => {
  const streams = telemetry();
  streams.startSender({ ...viewer, trackSid: undefined, requested: {}, senderParameters: undefined });
  // Called before the registration is answered. The stream has no track id yet, so undefined is
  // what names it.
  streams.stopSender(undefined);
  await vi.advanceTimersByTimeAsync(10_000);
  // The events are still delivered in a single batch, and no sampling goes on in the remaining
  // seconds.
  expect(requests.map(({ path }) => path.split('/').at(-1))).toEqual(['sessions', 'batches', 'leave']);
  expect(events()).toEqual(['STREAM_STARTED', 'PUBLICATION_CHANGED', 'STREAM_STOPPED']);
});

test.each([
  { name: 'nobody is signed in', setUp: () => (token = null), sent: 0 },
  {
    name: 'the service refuses',
    setUp: () => (respond = () => new Response(null, { status: 500 })),
    sent: 1,
  },
  { name: 'the response has no ids', setUp: () => (respond = () => Response.json({})), sent: 1 },
])('measures nothing when $name', async ({ setUp, sent }) => {
  setUp();
  telemetry().startViewer(viewer);
  await vi.advanceTimersByTimeAsync(10_000);
  // A refused registration is the one request made, with no second try within 10 seconds. Without
  // a token there is not even that one.
  expect(requests).toHaveLength(sent);
});
