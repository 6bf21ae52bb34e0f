/*
 * Checks `ConnectionTelemetry` from recording through the stored buffer to the upload, and the
 * release channel read from a version. `create` builds an instance with a mocked `fetch` and a
 * `sleep` that ends at once, on the page's localStorage unless a test passes its own. Building a
 * second instance plays a page reload: memory is new, storage stays. Events are numbered through
 * `stats_sample_index`, so that a test can tell which of them are left.
 */
import { isValidCallTelemetryEvent } from '@nadri/shared/telemetry/connection-event';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  ConnectionTelemetry,
  type ConnectionTelemetryConfig,
  defaultConnectionTelemetryConfig,
} from './connection-telemetry';
import { releaseChannelOf } from './release-channel';

/**
 * The key under which the class stores its buffer; tests read and spoil the stored text through
 * it.
 */
const KEY = 'nadri.connection-telemetry.v1';

let telemetry: ConnectionTelemetry;
const send = vi.fn<(url: unknown, init?: RequestInit) => Promise<Response>>();
/**
 * Resolves at once, so retries cost no time, and the calls still show the pauses asked for.
 */
const sleep = vi.fn(async (_milliseconds: number) => {});

function create(
  config: Partial<ConnectionTelemetryConfig> = {},
  storage: Pick<Storage, 'getItem' | 'setItem'> = localStorage,
) {
  telemetry = new ConnectionTelemetry(
    'https://api.test',
    { ...defaultConnectionTelemetryConfig, ...config },
    { fetch: send as typeof fetch, sleep, storage },
  );
  return telemetry;
}

const answer = (status: number) => Promise.resolve(new Response(null, { status }));

function recordMany(count: number) {
  const trace = telemetry.startTrace('direct_call', 'outgoing');
  // Counts from 1 in every call, so a later `recordMany(1)` adds another event with the number 1.
  for (let index = 1; index <= count; index += 1) {
    telemetry.record(trace, { event_name: 'media_connection_started', stats_sample_index: index });
  }
}

const samples = () => telemetry.getBufferedEvents().map((event) => event.stats_sample_index);

beforeEach(() => {
  localStorage.clear();
  send.mockReset().mockImplementation(() => answer(202));
  sleep.mockClear();
});
afterEach(() => telemetry.dispose());

// The last two rows have all three names, but one gives the attempt as text and the other puts
// markup into an id.
test.each([
  null,
  {},
  'trace',
  { connection_trace_id: 'a', connection_attempt_id: 'b', attempt_number: '1' },
  { connection_trace_id: '<b>', connection_attempt_id: 'b', attempt_number: 1 },
])('a trace that a caller made up is not taken: %j', (foreign) => {
  create();
  telemetry.startTrace('direct_call', 'incoming', foreign);
  // A new trace is at attempt 1, and this moves it to 2; a number taken from the foreign data
  // would show here.
  telemetry.recordSignaling('reconnect_attempt_started', { attempt: true });
  const [event] = telemetry.getBufferedEvents();
  expect(isValidCallTelemetryEvent(event)).toBe(true);
  expect(event).toMatchObject({ attempt_number: 2 });
});

test('an event that cannot be written costs neither its caller nor the others', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  create();
  const trace = telemetry.startTrace('direct_call', 'outgoing');
  // `JSON.stringify` throws on a BigInt, so this event fails when its text is made.
  const unwritable = { event_name: 'media_connection_started', bytes_received: 1n as never } as const;
  expect(telemetry.record(trace, unwritable)).toBeUndefined();
  recordMany(1);
  expect(samples()).toEqual([1]);
});

test('a trace that goes on elsewhere keeps its names', () => {
  create();
  const here = telemetry.startTrace('direct_call', 'outgoing').snapshot();
  const there = telemetry.startTrace('direct_call', 'incoming', { ...here, more: 'x' });
  // The extra key `more` is dropped, while ids and attempt number stay the same.
  expect(there.snapshot()).toEqual(here);
});

test('a recorded event is valid, complete and outlives the page', () => {
  create();
  const trace = telemetry.startTrace('direct_call', 'outgoing');
  const event = telemetry.record(trace, {
    event_name: 'session_failed',
    level: 'error',
    call_id: '',
    error: new DOMException('private words', 'NotAllowedError'),
    remote_track_muted: false,
  });
  expect(isValidCallTelemetryEvent(event)).toBe(true);
  expect(event).toMatchObject({ source_error_code: 'NotAllowedError', remote_track_muted: false });
  // The first four keys are version, time, name and level. An empty `call_id` left in the event
  // would stand between `attempt_number` and `scenario` and break this list.
  expect(Object.keys(event!).slice(4, 9)).toEqual([
    'connection_trace_id',
    'connection_attempt_id',
    'attempt_number',
    'scenario',
    'direction',
  ]);

  // The stored list gets one entry that is no event; loading must drop it and keep the rest.
  localStorage.setItem(KEY, JSON.stringify([...JSON.parse(localStorage.getItem(KEY)!), { bad: true }]));
  create().initialize();
  expect(telemetry.getBufferedEvents()).toEqual([event]);
});

test.each([
  ['an unknown key', { extra: 1 }],
  ['attempt 0', { attempt_number: 0 }],
  ['a level above 1', { audio_level: 1.5 }],
  ['a long time', { timestamp_utc: `2026-01-01T00:00:00.000Z${' '.repeat(9)}` }],
])('an event with %s is invalid', (_name, change) => {
  create();
  // A participant's volume of 2 is valid, whereas an `audio_level` above 1 is not.
  const event = telemetry.record(telemetry.startTrace('voice_channel'), {
    event_name: 'call_ended',
    participant_volume: 2,
  });
  expect(isValidCallTelemetryEvent(event)).toBe(true);
  expect(isValidCallTelemetryEvent({ ...event, ...change })).toBe(false);
});

test('levels and outcomes decide what is recorded', () => {
  // Switched off, the client still records errors, as `alwaysLogErrors` is true by default.
  create({ clientEnabled: false });
  const trace = telemetry.startTrace('direct_call');
  expect(telemetry.record(trace, { event_name: 'call_ended' })).toBeUndefined();
  expect(telemetry.record(trace, { event_name: 'call_ended', level: 'error' })).toBeDefined();
  create({ logSuccesses: false });
  // 'debug' lies below the default detail level 'info'.
  expect(telemetry.record(trace, { event_name: 'call_ended', level: 'debug' })).toBeUndefined();
  expect(telemetry.record(trace, { event_name: 'call_ended', outcome: 'success' })).toBeUndefined();
});

test('the oldest events make room', () => {
  create({ maxBufferEvents: 3 });
  recordMany(4);
  expect(samples()).toEqual([2, 3, 4]);

  // 2048 lies above the floor of 1024 that the class applies, so this limit itself is tested.
  create({ maxBufferBytes: 2048 });
  recordMany(10);
  const stored = localStorage.getItem(KEY)!;
  expect(stored.length).toBeLessThanOrEqual(2048);
  // The stored text must equal the plain JSON of the buffer, though the class joins it from
  // pieces.
  expect(stored).toBe(JSON.stringify(telemetry.getBufferedEvents()));
  expect(samples().at(-1)).toBe(10);
});

test('full storage keeps the newer half', () => {
  let room = Number.POSITIVE_INFINITY;
  create(
    { maxBufferEvents: 8 },
    {
      getItem: () => null,
      setItem: (_key, text) => {
        if (text.length > room) throw new DOMException('full', 'QuotaExceededError');
      },
    },
  );
  recordMany(6);
  // Room for exactly six events, so the seventh no longer fits and `setItem` throws.
  room = JSON.stringify(telemetry.getBufferedEvents()).length;
  recordMany(1);
  // Half of 8 is 4, so the newest four of seven stay: 4, 5, 6 and the new 1.
  expect(samples()).toEqual([4, 5, 6, 1]);
});

test('an accepted batch goes, whatever was recorded or trimmed meanwhile', async () => {
  create({ batchSize: 2, maxBufferEvents: 3 });
  recordMany(3);
  telemetry.authorize('token');
  // The batch is events 1 and 2. The event recorded during the request pushes 1 out of the full
  // buffer, and acceptance then removes 2. Dropping two from the front by count would lose 3 as
  // well.
  send.mockImplementationOnce(() => {
    recordMany(1);
    return answer(200);
  });
  await telemetry.flush();
  expect(samples()).toEqual([3, 1]);
  expect(send.mock.calls[0]?.[1]?.headers).toMatchObject({ Authorization: 'Bearer token' });
});

// 413 drops the batch, 404 keeps it without another try, and 503 is tried once and again after
// each of three pauses.
test.each([
  [413, 1, 0],
  [404, 1, 2],
  [503, 4, 2],
])('an answer %i: %i attempts, %i events left', async (status, attempts, left) => {
  create();
  recordMany(2);
  telemetry.authorize('token');
  send.mockImplementation(() => answer(status));
  await telemetry.flush();
  expect([send.mock.calls.length, telemetry.getBufferedEvents().length]).toEqual([attempts, left]);
  if (attempts === 4) expect(sleep.mock.calls.flat()).toEqual([1000, 3000, 10_000]);
});

test('nothing goes up under the token of a session that ended during the pause', async () => {
  create();
  recordMany(1);
  telemetry.authorize('token');
  send.mockImplementation(() => answer(503));
  // The sign-out falls into the first pause, so the loop finds no token and ends after one
  // request.
  sleep.mockImplementationOnce(async () => telemetry.authorize(null));
  await telemetry.flush();
  expect(send).toHaveBeenCalledTimes(1);
});

test('a reconnection moves every open trace to its next attempt', () => {
  create();
  telemetry.recordSignaling('signaling_connected');
  expect(telemetry.getBufferedEvents()).toEqual([]);
  const trace = telemetry.startTrace('voice_channel');
  // A finished trace gets no signaling events, which leaves one event from the open trace.
  telemetry.finishTrace(telemetry.startTrace('direct_call'));
  telemetry.recordSignaling('reconnect_attempt_started', { attempt: true });
  const [event, ...others] = telemetry.getBufferedEvents();
  expect(others).toEqual([]);
  expect(event).toMatchObject({ ...trace.snapshot(), attempt_number: 2 });
});

// Names are lowercased, and one without a label of its own, like 'rc1', serves as its label.
// 'beta+7' counts as stable.
test.each([
  ['1.3.12', 'stable', 'Стабильный'],
  ['2.0.0-beta.1', 'beta', 'Beta'],
  ['2.0.0-RC', 'rc', 'Release candidate'],
  ['2.0.0-rc1', 'rc1', 'rc1'],
  ['2.0.0-beta+7', 'stable', 'Стабильный'],
])('the release channel of %s', (version, id, label) => {
  expect(releaseChannelOf(version)).toEqual({ id, label });
});
