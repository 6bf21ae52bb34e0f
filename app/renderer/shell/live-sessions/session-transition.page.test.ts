/*
 * Covers the stored choices, which session counts as active, and how waitUntil ends. Storage is
 * cleared before each test, and real timers return after it.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  readTransitionPreferences,
  rememberTransitionChoice,
  resolveActiveSessionKind,
  waitUntil,
} from './session-transition';

beforeEach(() => localStorage.clear());
afterEach(() => vi.useRealTimers());

test('a remembered switch is not asked about again', () => {
  rememberTransitionChoice(null, 'start_call_from_voice_channel');
  expect(localStorage).toHaveLength(0);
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
  // Valid JSON, but reading a property of null throws, so the reader falls back to its defaults.
  localStorage.setItem('nadri.voice-session-transitions.v1:x', 'null');
  expect(readTransitionPreferences('x').start_call_from_voice_channel).toBe(false);
  expect(resolveActiveSessionKind({ voiceJoined: true, directCallStatus: 'connected' })).toBe(
    'voice-channel',
  );
  expect(resolveActiveSessionKind({ voiceJoined: false, directCallStatus: 'incoming' })).toBeNull();
});

test('waiting for a session to end: cancelled quietly, out of time with a text', async () => {
  vi.useFakeTimers();
  const cancellation = new AbortController();
  const cancelled = waitUntil(() => false, cancellation.signal, 5000);
  // The catch is attached at once, so the rejection is already handled when the clock moves on.
  const late = waitUntil(() => false, new AbortController().signal, 5000).catch((error) => error.message);
  cancellation.abort();
  await vi.advanceTimersByTimeAsync(25);
  await expect(cancelled).resolves.toBeUndefined();
  // With the 25 ms above this makes 5025: the check at exactly 5000 isn't past the deadline yet,
  // and the next one throws.
  await vi.advanceTimersByTimeAsync(5000);
  expect(await late).toBe('Не удалось полностью покинуть голосовой канал');
});
