/*
 * Runs the purge against the browser's real storage, first failing and then succeeding, and checks
 * the marker and the remaining keys after each run.
 */
import { beforeEach, expect, test } from 'vitest';
import { guardedLocalStorage } from '../core/guarded-storage';
import { isLegacyHistoryPurged, legacyPurgeMarkerKey, runLegacyHistoryPurge } from './legacy-history-purge';

beforeEach(() => localStorage.clear());

test('the purge removes the drafts of one account, also those written meanwhile', async () => {
  // The prefix ends with a colon, so u2:1 does not count as a draft of u.
  for (const key of ['u:1', 'u:2', 'u:3', 'u2:1']) localStorage.setItem(`nadri:draft:v1:${key}`, '{}');
  expect(isLegacyHistoryPurged(localStorage, 'u')).toBe(false);
  const failing = () => Promise.reject(new Error('busy'));
  await expect(runLegacyHistoryPurge(localStorage, 'u', failing)).rejects.toThrow('busy');
  expect(localStorage.getItem(legacyPurgeMarkerKey('u'))).toBe('pending');

  // This draft appears after the first sweep, so only the sweep after the resources can remove it.
  await runLegacyHistoryPurge(localStorage, 'u', async () =>
    localStorage.setItem('nadri:draft:v1:u:4', '{}'),
  );
  expect(Object.keys(localStorage).sort()).toEqual(['nadri:draft:v1:u2:1', legacyPurgeMarkerKey('u')]);
  expect(localStorage.getItem(legacyPurgeMarkerKey('u'))).toBe('complete');
  expect(() => guardedLocalStorage.clear()).toThrow('Global storage clearing is not permitted');
});
