/*
 * Checks the update state machine on its own, with a clock the tests move by hand and a list that
 * collects each emitted state. The cases cover how long a check must wait after the last one, how
 * changes are numbered, and how errors are reduced to a category and a loggable code.
 */
import { beforeEach, describe, expect, test } from 'vitest';
import type { DesktopUpdateState, UpdateCheckReason } from '../bridge/types';
import { networkError, UpdateError } from './update-feed';
import { categorizeUpdaterError, safeUpdaterErrorCode, UpdaterLifecycle } from './updater-lifecycle';

const MINUTE = 60_000;
let now: number;
let emitted: DesktopUpdateState[];
const create = (suppressAutomaticUi = false) =>
  new UpdaterLifecycle({
    currentVersion: '1.0.0',
    suppressAutomaticUi,
    emit: (state) => emitted.push(state),
    // Reads the variable at each call, so adding to `now` moves the time for a lifecycle that
    // already exists.
    now: () => now,
  });
beforeEach(() => {
  now = 1_000_000;
  emitted = [];
});

describe('when a check may begin', () => {
  // The waits include their boundary: after 'not-available' a foreground check is refused at
  // 1,799,999 ms and allowed at 1,800,000. After an error 30 seconds are enough, even for the
  // periodic check that otherwise waits 240 minutes.
  test.each<[after: 'not-available' | 'error', reason: UpdateCheckReason, elapsed: number, allowed: boolean]>(
    [
      ['not-available', 'foreground', 30 * MINUTE - 1, false],
      ['not-available', 'foreground', 30 * MINUTE, true],
      ['not-available', 'periodic', 240 * MINUTE - 1, false],
      ['not-available', 'periodic', 240 * MINUTE, true],
      ['not-available', 'manual', 0, true],
      ['not-available', 'startup', 0, true],
      ['error', 'foreground', 30_000 - 1, false],
      ['error', 'foreground', 30_000, true],
      ['error', 'periodic', 30_000, true],
    ],
  )('after %s, %s, %i ms later: %s', (outcome, reason, elapsed, allowed) => {
    const lifecycle = create();
    expect(lifecycle.beginCheck('foreground')).toBe(true);
    if (outcome === 'error') lifecycle.error('message');
    else lifecycle.notAvailable();
    now += elapsed;
    expect(lifecycle.beginCheck(reason)).toBe(allowed);
  });

  test('never during a check or a download; a manual one takes a silent check over', () => {
    const lifecycle = create(true);
    lifecycle.beginCheck('startup');
    expect(lifecycle.getState()).toMatchObject({ stage: 'checking', notificationSuppressed: true });
    // Refused, since a check is already running, yet the call has an effect: the running check
    // becomes manual and loses its suppression.
    expect(lifecycle.beginCheck('manual')).toBe(false);
    expect(lifecycle.getState()).toMatchObject({ checkReason: 'manual', notificationSuppressed: false });
    lifecycle.patch({ stage: 'downloading' });
    expect(lifecycle.beginCheck('manual')).toBe(false);
  });
});

test('every change is one revision, and what is absent is removed', () => {
  const lifecycle = create();
  lifecycle.available('1.1.0', 'Name', 'Notes');
  lifecycle.patch({ stage: 'downloading', percent: 50 });
  // The undefined name and notes must erase those of 1.1.0, and the percent of the download must
  // go as well.
  lifecycle.available('1.2.0', undefined, undefined);
  // Even an empty patch counts as a change and gets the fourth revision.
  lifecycle.patch({});
  expect(emitted.map(({ revision }) => revision)).toEqual([1, 2, 3, 4]);
  const state = { stage: 'available', currentVersion: '1.0.0', availableVersion: '1.2.0', revision: 4 };
  // toStrictEqual also fails on keys that are present but undefined, so the fields have to be
  // really gone.
  expect(lifecycle.getState()).toStrictEqual(state);
});

// Odd input must not throw: doubled spaces, a numeric code, an object as message and null. For the
// refused connection, networkError digs EPIPE out of the cause; 'terminated' has no code and
// becomes 'network: terminated'.
test.each([
  [{ code: 'ECONNREFUSED', message: '' }, 'network'],
  [{ message: 'Request timed  out' }, 'network'],
  [{ message: 'SHA512 mismatch' }, 'integrity'],
  [{ code: 'EACCES', message: 'open /opt/x' }, 'permission'],
  [{ message: 'feed answered 404' }, 'feed'],
  [{ code: 404, message: {} }, 'unknown'],
  [null, 'unknown'],
  // What Node says of a refused and of a cut connection.
  [
    networkError(new TypeError('fetch failed', { cause: Object.assign(new Error(''), { code: 'EPIPE' }) })),
    'network',
  ],
  [networkError(new TypeError('terminated')), 'network'],
])('%o is a failure of the kind %s', (error, category) => {
  expect(categorizeUpdaterError(error)).toBe(category);
});

test('only a plain code is logged', () => {
  expect(safeUpdaterErrorCode(new UpdateError('', 'ENOSPC'))).toBe('ENOSPC');
  // A code can hold any text, even an address, so one that is not plain is dropped.
  expect(safeUpdaterErrorCode({ code: 'https://feed.example/secret' })).toBeUndefined();
});
