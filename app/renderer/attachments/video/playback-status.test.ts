/*
 * Drives the polling with fake timers and a fake `fetch`, noting when requests are made and which
 * statuses reach the callback. It also checks which addresses count as the service's attachments,
 * and that refreshing several videos ends although one of them never gets a response.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { isServiceAttachment, pollPlaybackStatus, refreshVideos } from './playback-status';

const URL = 'http://127.0.0.1:3000/attachments/1';
const respond = (body: object, ok = true) => ({ ok, json: async () => body }) as Response;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a video in preparation is asked about ever more slowly, and not for ever', async () => {
  const times: number[] = [];
  const begin = Date.now();
  const fetch = vi.fn(async () => {
    times.push(Math.round((Date.now() - begin) / 100) / 10);
    // Every fifth request fails, which must neither end the polling nor change its rhythm.
    if (times.length % 5 === 0) throw new TypeError('offline');
    return respond({ status: 'processing' });
  });
  pollPlaybackStatus(URL, { fetch }, () => {});
  await vi.advanceTimersByTimeAsync(3_600_000);
  expect(times.slice(0, 3)).toEqual([0, 1.5, 3]);
  // The wait grows after eight polls: after the ninth it is 1.5 s times ceil(9 / 8), so 3 seconds.
  expect(times[9]! - times[8]!).toBe(3);
  // After poll 239 the product would be 45 seconds, but the wait is capped at 10. The simulated
  // hour is longer than all 240 polls take.
  expect([times.length, times[239]! - times[238]!]).toEqual([240, 10]);
});

test('ends with the final status, or when it is stopped', async () => {
  const fetch = vi.fn(async () => respond({ status: 'ready', width: 5 }));
  const onStatus = vi.fn();
  pollPlaybackStatus(URL, { fetch }, onStatus);
  // Stopped at once, when its request has already gone out: the answer still arrives but is
  // dropped, so the callback runs once in total.
  pollPlaybackStatus(URL, { fetch }, onStatus)();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(onStatus.mock.calls).toEqual([[{ status: 'ready', width: 5 }]]);
});

test('the token goes to attachments of the service only', () => {
  // In turn: a path outside the attachments, credentials in the address, and another origin.
  const others = [
    'http://127.0.0.1:3000/x/1',
    'http://a:b@127.0.0.1:3000/attachments/1',
    'https://x.example/attachments/1',
  ];
  expect([URL, ...others, undefined].map(isServiceAttachment)).toEqual([true, false, false, false, false]);
});

test('a video without a response delays no click', async () => {
  // `AbortSignal.timeout` runs on the platform's own clock, which fake timers don't advance.
  vi.useRealTimers();
  const never = (_: string, { signal }: RequestInit) =>
    new Promise<Response>((_resolve, reject) =>
      signal?.addEventListener('abort', () => reject(signal.reason)),
    );
  const fetch = (url: string, init: RequestInit) =>
    url.includes('/2/')
      ? respondSoon({ status: 'ready', playbackUrl: '/attachments/2/new' })
      : never(url, init);
  const respondSoon = async (body: object) => respond(body);
  const images = ['1', '2', '3'].map((id) => ({
    id,
    kind: 'video' as const,
    url: `http://127.0.0.1:3000/attachments/${id}`,
    playbackUrl: 'old',
    alt: '',
  }));
  // Video 1 is active and isn't asked. Video 2 gets its new address made absolute, and video 3
  // keeps the old one when the time limit aborts its request.
  await refreshVideos({ images, activeIndex: 0 }, { fetch });
  expect(images.map(({ playbackUrl }) => playbackUrl)).toEqual([
    'old',
    'http://127.0.0.1:3000/attachments/2/new',
    'old',
  ]);
});
