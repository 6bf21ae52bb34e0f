/*
 * Checks which free-form details pass the sanitizer, and how trace metadata changes from one
 * attempt to the next.
 */
import { expect, test } from 'vitest';
import {
  newConnectionTraceMetadata,
  nextConnectionAttemptMetadata,
  sanitizeTelemetryFields,
} from './connection-telemetry';

test('only harmless details survive, in their order', () => {
  // `tip_count` and `ip_version` show that "ip" counts only as a whole part between underscores.
  // The text of 129 characters is one too long.
  const fields = {
    tip_count: 3,
    access_token: 'abc',
    sdpOffer: 'x',
    client_ip: 'x',
    ip_version: 4,
    IP: 1,
    error_message: 'x',
    state: 'ice:failed',
    spaced: 'two words',
    long: 'a'.repeat(129),
    empty: '',
    nested: {},
    broken: Number.NaN,
    online: false,
  };
  // Comparing entries instead of objects makes the order count as well.
  expect(Object.entries(sanitizeTelemetryFields(fields))).toEqual([
    ['tip_count', 3],
    ['state', 'ice:failed'],
    ['online', false],
  ]);
});

test('a further attempt stays in the trace under a new id', () => {
  const first = newConnectionTraceMetadata();
  const second = nextConnectionAttemptMetadata(first);
  expect(second.connection_trace_id).toBe(first.connection_trace_id);
  expect(second.connection_attempt_id).not.toBe(first.connection_attempt_id);
  expect([first.attempt_number, second.attempt_number]).toEqual([1, 2]);
});
