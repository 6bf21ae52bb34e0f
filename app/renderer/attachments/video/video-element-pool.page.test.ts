/*
 * Checks which elements VideoElementPool hands out again and when it drops them. Fake timers let
 * the tests step over the expiry time, and the elements' pause and load are mocks.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { VideoElementPool } from './video-element-pool';

function createElement(): HTMLVideoElement {
  const element = document.createElement('video');
  return Object.assign(element, { pause: vi.fn(), load: vi.fn() });
}

/**
 * A media element's error is a getter without a setter, so a plain assignment wouldn't work; an
 * own property hides it.
 */
const fail = (element: HTMLVideoElement) => Object.defineProperty(element, 'error', { value: { code: 2 } });

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a video opens again as it was left, unless it failed or is shown elsewhere', () => {
  const pool = new VideoElementPool({ createElement, ttlMs: 100 });
  const first = pool.acquire('/a');
  expect(pool.acquire('/a').element).not.toBe(first.element);
  first.release();
  const again = pool.acquire('/a');
  expect(again.element).toBe(first.element);

  fail(again.element);
  again.release();
  expect(pool.acquire('/a').element).not.toBe(again.element);
});

test('keeps a few videos for a while, and those on the screen', () => {
  const pool = new VideoElementPool({ createElement, ttlMs: 100, maxEntries: 2 });
  const videos = ['/a', '/b', '/c'].map((source) => pool.acquire(source));
  expect(pool.size).toBe(3);
  // Three videos exceed the limit of two, so the only free one goes at once and loses its source.
  videos[1]?.release();
  expect([pool.size, videos[1]?.element.hasAttribute('src')]).toEqual([2, false]);
  videos[0]?.release();
  // The released "/a" expires here, while "/c" stays because it is in use.
  vi.advanceTimersByTime(100);
  expect(pool.size).toBe(1);
  pool.clear((source) => source === '/c');
  expect(pool.size).toBe(1);
  pool.clear();
  // Releasing a video that was already evicted must not bring it back.
  videos[2]?.release();
  expect(pool.size).toBe(0);
});
