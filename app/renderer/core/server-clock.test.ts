/*
 * Tests the server clock under fake timers, which move Date and performance.now together. The
 * first table passes a response through observeServerClock and reads deviceProofNow; the second
 * plants an observation directly and reads serverNow.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { deviceProofNow, observeServerClock, serverNow } from './server-clock';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const HOUR = 3_600_000;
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
  // Observations live in a page-wide map keyed by origin, so a fresh origin keeps one case from
  // seeing another's.
  const origin = `https://${crypto.randomUUID()}.example`;
  const startedAt = performance.now();
  vi.advanceTimersByTime(roundTrip);
  const response = new Response('', { headers: { Date: new Date(SERVER).toUTCString(), ...headers } });
  // A constructed Response has an empty, read-only url, and the observation requires its origin to
  // match.
  Object.defineProperty(response, 'url', { value: `${origin}/crypto/devices` });
  observeServerClock(origin, response, startedAt);
  vi.advanceTimersByTime(age);
  expect(deviceProofNow(origin)).toBe(expected);
  // Plain http has no observation, so the local time comes back.
  expect(deviceProofNow(origin.replace('https', 'http'))).toBe(LOCAL + roundTrip + age);
});

test.each([
  ['is wrong', -3, 0, 0],
  ['was three hours behind and has been set right', -3, 3, 0],
  ['was three hours ahead and has been set right', 3, -3, 0],
  ['is wrong, and the computer has slept', -3, 0, 8],
])('the time of the server is known when the clock %s', (_, offset, correction, sleep) => {
  vi.useFakeTimers({ now: SERVER + offset * HOUR });
  const seen = { serverTime: SERVER, observedAt: performance.now(), localTime: Date.now() };
  vi.stubGlobal('__nadriDeviceProofClocks', new Map([['', seen]]));
  vi.advanceTimersByTime(HOUR);
  // Moves Date but not performance.now. In the sleep case Date ends at SERVER + 6 h and the steady
  // estimate at SERVER + 1 h; they disagree, so the original 3 h offset is added, giving SERVER +
  // 9 h.
  vi.setSystemTime(Date.now() + (correction + sleep) * HOUR);
  expect(serverNow()).toBe(SERVER + (1 + sleep) * HOUR);
});
