import { afterEach, expect, test, vi } from 'vitest';
import {
  cryptoCoordination,
  deviceProofNow,
  type Flight,
  joinFlight,
  observeServerClock,
  type Queue,
  runInOrder,
  setContactMarker,
  subscribeContactMarkers,
  Turn,
} from './coordination';

afterEach(() => void vi.useRealTimers());

test('steps of one key run in order, a failure reaches only its own caller, and nothing is left behind', async () => {
  const queue: Queue = new Map();
  const events: string[] = [];
  const step = (name: string, fails = false) =>
    runInOrder(queue, 'key', async () => {
      events.push(`${name} begins`);
      await new Promise((resolve) => setTimeout(resolve, 1));
      events.push(`${name} ends`);
      if (fails) throw new Error(name);
      return name;
    });
  const results = await Promise.allSettled([step('a', true), step('b'), step('c')]);
  expect(events).toEqual(['a begins', 'a ends', 'b begins', 'b ends', 'c begins', 'c ends']);
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'fulfilled', 'fulfilled']);
  expect(queue.size).toBe(0);
});

test('a step that waits long leaves its turn to others, and takes it again for the rest', async () => {
  vi.useFakeTimers();
  const queue: Queue = new Map();
  const events: string[] = [];
  const note = (event: string) => async () => void events.push(event);
  const enter = (step: () => Promise<void>) => runInOrder(queue, 'key', step);
  let answer = (_: string) => {};
  const waiting = Turn.take(enter, async (turn) => {
    const request = new Promise<string>((resolve) => {
      answer = resolve;
    });
    events.push(await turn.giveWay(request, note('leaves'), note('comes back')));
  });
  const next = Turn.take(enter, note('next'));
  await vi.advanceTimersByTimeAsync(1_000);
  expect(events).toEqual([]);
  await vi.advanceTimersByTimeAsync(1_000);
  await next;
  answer('answer');
  await waiting;
  expect(events).toEqual(['leaves', 'next', 'comes back', 'answer']);
});

test('a run is shared until it has read what later callers wait for; they share the next one', async () => {
  const flights = new Map<string, Flight<number>>();
  const runs: { close: () => void; end: (result: number) => void }[] = [];
  const join = () =>
    joinFlight(flights, 'chat', (close) => new Promise<number>((end) => void runs.push({ close, end })));
  const early = [join(), join()];
  await vi.waitFor(() => expect(runs).toHaveLength(1));
  runs[0]!.close();
  const late = [join(), join()];
  runs[0]!.end(1);
  expect(await Promise.all(early)).toEqual([1, 1]);
  await vi.waitFor(() => expect(runs).toHaveLength(2));
  late.push(join());
  runs[1]!.end(2);
  expect(await Promise.all(late)).toEqual([2, 2, 2]);
  expect(runs).toHaveLength(2);
  expect(flights.size).toBe(0);
});

test('a registry of an earlier version of the page gets the maps that it lacks', () => {
  const sync: Queue = new Map();
  const scope = { __nadriCryptoCoordination: { sync } };
  const coordination = cryptoCoordination(scope);
  expect(coordination.sync).toBe(sync);
  expect(coordination.selfSyncFlights).toBeInstanceOf(Map);
  expect(cryptoCoordination(scope)).toBe(coordination);
});

const LOCAL = Date.parse('2026-03-01T12:00:00Z');
const SERVER = Date.parse('2026-03-01T15:00:00Z');

test.each([
  ['a wrong local clock is corrected for a minute', {}, 200, 60_000, SERVER + 500 + 100 + 60_000],
  ['an old observation is ignored', {}, 200, 60_001, LOCAL + 200 + 60_001],
  ['a slow answer says nothing', {}, 10_001, 0, LOCAL + 10_001],
  ['nor does a cached one', { Age: '3' }, 0, 0, LOCAL],
  ['but a cache may have been passed', { Age: '0' }, 0, 0, SERVER + 500],
])('%s', (_, headers, roundTrip, age, expected) => {
  vi.useFakeTimers({ now: LOCAL });
  const origin = `https://${crypto.randomUUID()}.example`;
  const startedAt = performance.now();
  vi.advanceTimersByTime(roundTrip);
  const response = new Response('', { headers: { Date: new Date(SERVER).toUTCString(), ...headers } });
  Object.defineProperty(response, 'url', { value: `${origin}/crypto/devices` });
  observeServerClock(origin, response, startedAt);
  vi.advanceTimersByTime(age);
  expect(deviceProofNow(origin)).toBe(expected);
  expect(deviceProofNow(origin.replace('https', 'http'))).toBe(LOCAL + roundTrip + age);
});

test('listeners hear of a changed marker, not of its first value, and only while they listen', () => {
  const runtime = {};
  const listener = vi.fn();
  const set = (value: string) => setContactMarker(runtime, 'anna', 'contact:boris', value);
  set('before anybody listens');
  const unsubscribe = subscribeContactMarkers(runtime, 'anna', listener);
  set('first');
  set('first');
  expect(listener).not.toHaveBeenCalled();
  set('second');
  setContactMarker(runtime, 'clara', 'contact:boris', 'third');
  expect(listener).toHaveBeenCalledTimes(1);
  unsubscribe();
  set('third');
  expect(listener).toHaveBeenCalledTimes(1);
});
