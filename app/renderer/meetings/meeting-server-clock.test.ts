/*
 * Checks the estimate against hand-computed numbers. The clock is shared by the whole module, so
 * the order of calls matters: each rejected answer must leave the first estimate standing.
 */
import { expect, test } from 'vitest';
import { readMeetingServerClock, recordMeetingServerClock } from './meeting-server-clock';

test('the clock is estimated from answers that came soon enough', () => {
  const date = (ms: number) => new Date(ms).toUTCString();
  recordMeetingServerClock(date(10_000), 1000, 3000);
  const estimate = { offsetMs: 8500, uncertaintyMs: 1500, measuredAtUtc: '1970-01-01T00:00:03.000Z' };
  expect(readMeetingServerClock()).toEqual(estimate);
  recordMeetingServerClock(null, 1000, 3000);
  recordMeetingServerClock('soon', 1000, 3000);
  // This took 10,001 ms, one too many; at exactly 10,000 ms an answer still counts.
  recordMeetingServerClock(date(50_000), 1000, 11_001);
  expect(readMeetingServerClock()).toEqual(estimate);
  recordMeetingServerClock(date(50_000), 1000, 11_000);
  expect(readMeetingServerClock()?.uncertaintyMs).toBe(5500);
});
