/*
 * Checks on a fake clock which of several overlapping loads `useLoaded` shows. Each test starts an
 * eight-second load and asks for another before it ends, through a new version, `refresh` or
 * `reload`. The shared `stored` plays the value on the server and is set back before each test.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { useLoaded } from './use-loaded';

const LOAD_MS = 8_000;
let stored: string;

beforeEach(() => {
  vi.useFakeTimers();
  stored = 'first';
});
afterEach(() => {
  cleanup();
  vi.useRealTimers();
});

const load = async () => {
  // Read before the wait, so a load returns what was stored when it began, not when it ended.
  const value = stored;
  await new Promise((resolve) => setTimeout(resolve, LOAD_MS));
  return value;
};
const pass = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms));

it('shows something although there is always a newer version, and the newest one in the end', async () => {
  const { result, rerender } = renderHook(({ version }) => useLoaded(load, version), {
    initialProps: { version: 0 },
  });
  for (let version = 1; version < 40; version++) {
    await pass(500);
    // At 19.5 seconds the third load, begun at 16 with the old value, is under way; a fourth from
    // 24 to 32 brings 'last'.
    if (version === 39) stored = 'last';
    rerender({ version });
  }
  expect(result.current.value).toBe('first');
  await pass(2 * LOAD_MS);
  expect(result.current.value).toBe('last');
});

it('ends a load that takes longer than the time between two refreshes', async () => {
  const { result } = renderHook(() => useLoaded(load));
  const timer = setInterval(() => result.current.refresh(), LOAD_MS - 1_000);
  await pass(LOAD_MS);
  clearInterval(timer);
  expect(result.current.value).toBe('first');
});

it('shows what was stored last, although an older load ends later', async () => {
  const { result } = renderHook(() => useLoaded(load));
  await pass(LOAD_MS - 1_000);
  stored = 'changed';
  let isReloaded = false;
  void result.current.reload().then((isDone) => {
    isReloaded = isDone;
  });
  await pass(1_000);
  // The first load ends at 8 seconds but no longer counts; the second runs from 7 to 15.
  expect(result.current.value).toBeNull();
  await pass(LOAD_MS);
  expect([result.current.value, isReloaded]).toEqual(['changed', true]);
});
