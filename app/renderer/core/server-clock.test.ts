import { afterEach, expect, test, vi } from 'vitest';
import { deviceProofNow, observeServerClock } from './server-clock';

afterEach(() => void vi.useRealTimers());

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
