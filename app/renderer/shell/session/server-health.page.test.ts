/*
 * Drives the health hook with a mocked fetch and fake timers, so that each status can be tied to a
 * number of requests and a stretch of time.
 */
import { act, renderHook } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { useServerHealth } from './server-health';

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('the sign-in screen learns of the service after three tries, and of its return', async () => {
  vi.useFakeTimers();
  const request = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('down'));
  const { result, unmount } = renderHook(() => useServerHealth());
  expect(result.current.status).toBe('checking');
  // The tries come at 0, 500 and 1500 ms: the pauses of 500 and 1000 ms add up to exactly this.
  await act(() => vi.advanceTimersByTimeAsync(1500));
  expect([result.current.status, request.mock.calls.length]).toEqual(['disconnected', 3]);
  request.mockResolvedValue(new Response());
  await act(async () => void window.dispatchEvent(new Event('online')));
  expect(result.current.status).toBe('connected');
  unmount();
  // Twice the interval of a connected screen: a timer that survived the unmount would add a fifth
  // request.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(request).toHaveBeenCalledTimes(4);
});

test('a service that starts later than the application is noticed within two seconds', async () => {
  vi.useFakeTimers();
  const request = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new TypeError('down'));
  const { result } = renderHook(() => useServerHealth());
  await act(() => vi.advanceTimersByTimeAsync(10_000));
  expect(result.current.status).toBe('disconnected');
  request.mockResolvedValue(new Response());
  // The search runs every 1.5 seconds, so one falls into these two whatever its phase.
  await act(() => vi.advanceTimersByTimeAsync(2_000));
  expect(result.current.status).toBe('connected');
});
