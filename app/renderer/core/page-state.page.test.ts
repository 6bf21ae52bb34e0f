/*
 * Exercises small helpers around browser storage, loading, time and the DOM, with no real service
 * behind them. Each test begins with an empty localStorage, and afterwards real timers and the
 * spied functions come back, so no test depends on another's leftovers there. The tests about time
 * step a fake clock forward instead of waiting, so they can look at the state on either side of a
 * limit.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { setCodeRecognitionEnabled } from './code-recognition';
import { useComposerLinkPreview } from './composer-link-preview';
import { emptyDraftValue, isValidDraftValue, sameDraftValue } from './draft-value';
import { HistoryLoadCoalescer } from './history-load-coalescer';
import {
  guardedLocalStorage,
  isLegacyHistoryPurged,
  legacyPurgeMarkerKey,
  runLegacyHistoryPurge,
} from './legacy-history-purge';
import { useServerHealth } from './server-health';
import {
  readTransitionPreferences,
  rememberTransitionChoice,
  resolveActiveSessionKind,
  waitUntil,
} from './session-transition';
import { isSwipeExcludedTarget } from './swipe-target';

beforeEach(() => localStorage.clear());
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the purge removes the drafts of one account, also those written meanwhile', async () => {
  // Account u2 begins with the same letter as u. Its draft must survive, so a purge that matched
  // the account without the colon after it would fail here.
  for (const key of ['u:1', 'u:2', 'u:3', 'u2:1']) localStorage.setItem(`nadri:draft:v1:${key}`, '{}');
  expect(isLegacyHistoryPurged(localStorage, 'u')).toBe(false);
  // The step handed to the purge fails: the caller gets that error, and the marker stays at
  // pending, so the account does not pass for purged.
  const failing = () => Promise.reject(new Error('busy'));
  await expect(runLegacyHistoryPurge(localStorage, 'u', failing)).rejects.toThrow('busy');
  expect(localStorage.getItem(legacyPurgeMarkerKey('u'))).toBe('pending');

  // This draft appears while the purge is already running. It is gone at the end as well, so
  // removing drafts only before the step would not be enough.
  await runLegacyHistoryPurge(localStorage, 'u', async () =>
    localStorage.setItem('nadri:draft:v1:u:4', '{}'),
  );
  expect(Object.keys(localStorage).sort()).toEqual(['nadri:draft:v1:u2:1', legacyPurgeMarkerKey('u')]);
  expect(localStorage.getItem(legacyPurgeMarkerKey('u'))).toBe('complete');
  expect(() => guardedLocalStorage.clear()).toThrow('Global storage clearing is not permitted');
});

test('two refreshes behind one load share the next', async () => {
  const coalescer = new HistoryLoadCoalescer<string>();
  // The running load is held open through its reject function, so the refreshes below are certain
  // to meet a load that has not ended.
  let fail: (error: Error) => void = () => {};
  const first = coalescer.start('chat', () => new Promise((_resolve, reject) => (fail = reject)));
  const load = vi.fn(async () => 'fresh');
  // With true as the third argument the refresh joins the running load and returns the very same
  // promise. Without it, a refresh waits for a load that begins later.
  expect(coalescer.refresh('chat', load, true)).toBe(first);
  const waiting = [coalescer.refresh('chat', load), coalescer.refresh('chat', load)];
  // The failure reaches only those who hold the first load. Both waiting refreshes still get their
  // value, from one call of load.
  fail(new Error('lost'));
  await expect(first).rejects.toThrow('lost');
  expect(await Promise.all(waiting)).toEqual(['fresh', 'fresh']);
  expect(load).toHaveBeenCalledTimes(1);
});

test('draft values are compared by content', () => {
  const value = emptyDraftValue();
  // The same fields in reverse order count as equal, which a comparison of JSON texts would get
  // wrong.
  expect(sameDraftValue(value, Object.fromEntries(Object.entries(value).reverse()))).toBe(true);
  expect([sameDraftValue(undefined, undefined), sameDraftValue(undefined, null)]).toEqual([true, false]);
  // The limit is inclusive: 100,000 characters pass, one more does not.
  expect(isValidDraftValue({ ...value, text: 'x'.repeat(100_000) })).toBe(true);
  expect(isValidDraftValue({ ...value, text: 'x'.repeat(100_001) })).toBe(false);
  expect(isValidDraftValue({ ...value, contentFormat: 'html' })).toBe(false);
});

test('the composer preview follows a pause in typing and the setting', () => {
  vi.useFakeTimers();
  const { result, rerender } = renderHook(({ text }) => useComposerLinkPreview(text, 'markdown'), {
    initialProps: { text: 'const a = 1;' },
  });
  const pause = (milliseconds: number) => act(() => vi.advanceTimersByTime(milliseconds));
  pause(179);
  expect(result.current).toBeNull();
  // New text starts the pause afresh: 179 ms after it there is still no preview, although 358 ms
  // have passed since the first render. The 180th millisecond brings it.
  rerender({ text: 'const a = "https://a.test";' });
  pause(179);
  expect(result.current).toBeNull();
  pause(1);
  expect(result.current?.url).toBe('https://a.test');
  // Changing the setting drops the shown preview at once, and the new one needs a full pause
  // again. The text then counts as code, so its address is no longer offered as a link.
  act(() => setCodeRecognitionEnabled(true));
  expect(result.current).toBeNull();
  pause(180);
  expect(result.current).toMatchObject({
    url: null,
    text: '```javascript\nconst a = "https://a.test";\n```',
  });
});

test('the sign-in screen learns of the service after three tries, and of its return', async () => {
  vi.useFakeTimers();
  const request = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('down'));
  const { result, unmount } = renderHook(() => useServerHealth());
  expect(result.current.status).toBe('checking');
  // All three failed tries fit into these 1.5 seconds; the status changes only with them.
  await act(() => vi.advanceTimersByTimeAsync(1500));
  expect([result.current.status, request.mock.calls.length]).toEqual(['disconnected', 3]);
  request.mockResolvedValue(new Response());
  // The online event alone triggers the fourth request, as the clock does not move here.
  await act(async () => void window.dispatchEvent(new Event('online')));
  expect(result.current.status).toBe('connected');
  unmount();
  // A minute after unmounting the count is still four, so no timer of the hook lives on.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(request).toHaveBeenCalledTimes(4);
});

test('a remembered switch is not asked about again', () => {
  rememberTransitionChoice(null, 'start_call_from_voice_channel');
  expect(localStorage).toHaveLength(0);
  // The slash and the colon of the ID are percent-encoded, so they cannot be confused with the
  // separators of the key.
  rememberTransitionChoice('a/b:c', 'start_call_from_voice_channel');
  expect(Object.entries(localStorage)).toEqual([
    [
      'nadri.voice-session-transitions.v1:a%2Fb%3Ac',
      JSON.stringify({
        accept_call_from_voice_channel: false,
        start_call_from_voice_channel: true,
        join_voice_channel_from_call: false,
      }),
    ],
  ]);
  // The text null is valid JSON but holds no preferences; reading it must yield the defaults and
  // not throw.
  localStorage.setItem('nadri.voice-session-transitions.v1:x', 'null');
  expect(readTransitionPreferences('x').start_call_from_voice_channel).toBe(false);
  expect(resolveActiveSessionKind({ voiceJoined: true, directCallStatus: 'connected' })).toBe(
    'voice-channel',
  );
  // A call that only rings is not yet a session that one would have to leave.
  expect(resolveActiveSessionKind({ voiceJoined: false, directCallStatus: 'incoming' })).toBeNull();
});

test('waiting for a session to end: cancelled quietly, out of time with a text', async () => {
  vi.useFakeTimers();
  const cancellation = new AbortController();
  const cancelled = waitUntil(() => false, cancellation.signal, 5000);
  // The handler is attached right away, because the rejection comes while the clock is being
  // advanced, before anybody awaits this promise.
  const late = waitUntil(() => false, new AbortController().signal, 5000).catch((error) => error.message);
  cancellation.abort();
  // An abort is noticed within 25 ms, long before the limit of 5000, and ends the wait without an
  // error.
  await vi.advanceTimersByTimeAsync(25);
  await expect(cancelled).resolves.toBeUndefined();
  await vi.advanceTimersByTimeAsync(5000);
  expect(await late).toBe('Не удалось полностью покинуть голосовой канал');
});

// The nearest ancestor that matters decides: a button that is itself the gesture surface allows
// the swipe, while a button inside such a surface excludes it.
test.each([
  ['<p><i>x</i></p>', false],
  ['<a href="#"><i>x</i></a>', true],
  ['<div role="slider"><i>x</i></div>', true],
  ['<button data-message-gesture-surface><i>x</i></button>', false],
  ['<div data-message-gesture-surface><button><i>x</i></button></div>', true],
])('a swipe that starts within %s', (html, excluded) => {
  document.body.innerHTML = html;
  expect(isSwipeExcludedTarget(document.querySelector('i')!)).toBe(excluded);
});
