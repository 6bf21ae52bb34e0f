/*
 * Checks that cryptoCoordination completes a partial registry found on the scope: a queue already
 * there keeps its identity, and a later call returns the same object.
 */
import { expect, test } from 'vitest';
import { cryptoCoordination } from './coordination';
import type { Queue } from './queues';

test('a registry of an earlier version of the page gets the maps that it lacks', () => {
  const sync: Queue = new Map();
  const scope = { __nadriCryptoCoordination: { sync } };
  const coordination = cryptoCoordination(scope);
  expect(coordination.sync).toBe(sync);
  expect(coordination.selfSyncFlights).toBeInstanceOf(Map);
  expect(cryptoCoordination(scope)).toBe(coordination);
});
