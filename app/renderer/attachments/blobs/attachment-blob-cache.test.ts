/*
 * Tests how the cache shares, keeps, retries and drops downloaded pictures. A view calls `hold`,
 * reads the state with `peek` and calls the returned function when it no longer shows the picture;
 * the cache then decides when the entry goes. Timers are fake, so lifetimes, pauses between
 * retries and time limits pass when a test advances the clock. `load` is a spy in most tests,
 * which shows what was downloaded and how often.
 */
import { RequestTimeoutError } from '@nadri/api-client';
import { slowResponse } from '@nadri/api-client/testing/slow-response';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { readAttachmentBlob, type ServiceFetch } from '../../content/fetch-attachment-blob';
import { AttachmentBlobCache } from './attachment-blob-cache';

const nothing = () => {};
/**
 * Lets finished promises and timers that are already due run, without moving the clock.
 */
const settled = () => vi.advanceTimersByTimeAsync(0);

function makeCache(changes: Partial<ConstructorParameters<typeof AttachmentBlobCache>[0]> = {}) {
  // Resolves with 10 bytes by default, which the test of `maxBytes` counts on.
  const load = vi.fn(
    async (_url: string, _signal: AbortSignal, _silenceMs?: number) => new Blob(['1234567890']),
  );
  return { load, cache: new AttachmentBlobCache({ load, ...changes }) };
}

beforeEach(() => {
  vi.useFakeTimers();
  // Object URLs are numbered in the order they are made, so 'blob:1' is the first picture of a
  // test.
  let count = 0;
  vi.spyOn(URL, 'createObjectURL').mockImplementation(() => `blob:${++count}`);
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation(nothing);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('one download serves all who show a picture, and those who show it again soon', async () => {
  const { cache, load } = makeCache({ ttlMs: 1000 });
  const changed = vi.fn();
  const release = cache.hold('/a', changed);
  const releaseOther = cache.hold('/a', changed);
  await settled();
  expect(cache.peek('/a')).toEqual({ blobUrl: 'blob:1', error: false });
  // One download, but each of the two holders is told.
  expect(changed).toHaveBeenCalledTimes(2);

  release();
  // A second call of the same release must not count for the other holder, so the picture is still
  // there after 5000 ms.
  release();
  await vi.advanceTimersByTimeAsync(5000);
  expect(cache.peek('/a')?.blobUrl).toBe('blob:1');
  releaseOther();
  await vi.advanceTimersByTimeAsync(900);
  // Shown again and released 900 ms into its lifetime, the picture gets the full 1000 ms anew.
  // Without that it would be gone 100 ms later.
  cache.hold('/a', nothing)();
  await vi.advanceTimersByTimeAsync(999);
  expect(cache.size).toBe(1);
  await vi.advanceTimersByTimeAsync(1);
  expect([cache.size, load.mock.calls.length]).toEqual([0, 1]);
  expect(URL.revokeObjectURL).toHaveBeenCalledWith('blob:1');
});

test('a picture that this device has sent is shown without a download, and forgotten like the others', async () => {
  const { cache, load } = makeCache({ ttlMs: 1000 });
  // Puts the picture in without a holder. While it is held it outlives the 1000 ms, which begin
  // with the release.
  cache.keep('/a', new Blob(['own']));
  const release = cache.hold('/a', nothing);
  await vi.advanceTimersByTimeAsync(5000);
  expect(cache.peek('/a')).toEqual({ blobUrl: 'blob:1', error: false });
  release();
  await vi.advanceTimersByTimeAsync(1000);
  expect([cache.size, load.mock.calls.length]).toEqual([0, 0]);
});

test('a failed picture is loaded again for all who show it, on request or when the connection is back', async () => {
  const { cache, load } = makeCache();
  load.mockRejectedValueOnce(new Error('offline')).mockRejectedValueOnce(new Error('offline'));
  const changed = vi.fn();
  cache.hold('/a', changed);
  await settled();
  expect(cache.peek('/a')?.error).toBe(true);
  // A new holder of a failed picture starts a second attempt at once, which uses up the second
  // rejection.
  cache.hold('/a', nothing);
  await settled();
  expect(cache.peek('/a')?.error).toBe(true);
  cache.retryFailed();
  await settled();
  expect(cache.peek('/a')?.blobUrl).toBe('blob:1');
  // Nothing has failed by now, so this adds no fourth call.
  cache.retryFailed();
  expect(load).toHaveBeenCalledTimes(3);
});

// The first picture takes three calls: a network error, a 401 and the success. The 404 is final,
// so ten more minutes add just one call, four in all.
test('a picture on the screen is tried again by itself, unless it is gone', async () => {
  const { cache, load } = makeCache();
  load.mockRejectedValueOnce(new TypeError('Failed to fetch'));
  // The viewer's window learns of a new token only by trying.
  load.mockRejectedValueOnce(new Error('Attachment download 401'));
  cache.hold('/a', nothing);
  await vi.advanceTimersByTimeAsync(25_000);
  expect(cache.peek('/a')?.blobUrl).toBe('blob:1');

  load.mockRejectedValue(new Error('Attachment download 404'));
  cache.hold('/gone', nothing);
  await vi.advanceTimersByTimeAsync(600_000);
  expect(load).toHaveBeenCalledTimes(4);
});

test('limits evict what was released longest ago, never what is on the screen', async () => {
  const { cache } = makeCache({ maxEntries: 2 });
  const releases = ['/a', '/b', '/c'].map((url) => cache.hold(url, nothing));
  await settled();
  // All three are held, so the limit of 2 is exceeded rather than a visible picture dropped.
  expect(cache.size).toBe(3);
  // With three entries there is one too many, so this goes as soon as it is released.
  releases[1]?.();
  expect(cache.peek('/b')).toBeUndefined();
  releases[2]?.();
  releases[0]?.();
  // The third entry again exceeds the limit. '/c' was released before '/a' and has to go.
  cache.hold('/d', nothing);
  await settled();
  expect(cache.peek('/c')).toBeUndefined();
  expect(cache.peek('/a')).toBeDefined();

  // Two pictures of 10 bytes exceed the 15, and the first is no longer held.
  const { cache: heavy } = makeCache({ maxBytes: 15 });
  heavy.hold('/a', nothing)();
  heavy.hold('/b', nothing);
  await settled();
  expect([heavy.peek('/a'), heavy.peek('/b')?.blobUrl]).toEqual([undefined, expect.any(String)]);
});

test('a download ends soon after its picture was scrolled away, and leaves nothing behind', async () => {
  const { cache, load } = makeCache({ abandonMs: 100 });
  let finish = (_: Blob) => {};
  load.mockImplementation(() => new Promise((resolve) => (finish = resolve)));
  cache.hold('/a', nothing)();
  await vi.advanceTimersByTimeAsync(100);
  expect(load.mock.calls[0]?.[1].aborted).toBe(true);
  // The download finishes although it was aborted. Its late result must create neither an entry
  // nor an object URL, which nobody would revoke.
  finish(new Blob());
  await settled();
  expect([cache.size, vi.mocked(URL.createObjectURL).mock.calls.length]).toEqual([0, 0]);
});

test('encrypted pictures stay when the plain chats go', async () => {
  const { cache } = makeCache();
  const encrypted = 'http://api/crypto/chats/a1/attachments/b2';
  cache.hold(encrypted, nothing);
  cache.hold('/attachments/1', nothing);
  await settled();
  expect(cache.isEncryptedSource(cache.peek(encrypted)?.blobUrl ?? '')).toBe(true);
  expect(cache.isEncryptedSource(cache.peek('/attachments/1')?.blobUrl ?? '')).toBe(false);
  // Drops the plain picture even though it is still held; the encrypted one keeps its entry.
  cache.clearLegacy();
  expect([cache.peek(encrypted)?.error, cache.size]).toEqual([false, 1]);
});

test('two pictures are loaded at a time, and none that nobody waits for any more', async () => {
  const { cache, load } = makeCache({ abandonMs: 100 });
  const finish: (() => void)[] = [];
  load.mockImplementation(() => new Promise((resolve) => finish.push(() => resolve(new Blob()))));
  // '/a' and '/b' take both places. '/c' is released while it waits and is dropped after 100 ms,
  // so the place that '/a' leaves goes to '/d'.
  const [, , release] = ['/a', '/b', '/c', '/d'].map((url) => cache.hold(url, nothing));
  const loaded = () => load.mock.calls.map(([url]) => url);
  expect(loaded()).toEqual(['/a', '/b']);
  release?.();
  await vi.advanceTimersByTimeAsync(100);
  finish[0]?.();
  await settled();
  expect(loaded()).toEqual(['/a', '/b', '/d']);
});

test('pictures that never come keep the others waiting for a moment only, and have failed at last', async () => {
  const piece = 'x'.repeat(100_000);
  const pictures: Record<string, (string | undefined)[]> = {
    '/silent': [undefined],
    '/broken': [piece, undefined],
    '/slow': Array(30).fill(piece),
  };
  const fetch: ServiceFetch = async (url, { signal }) => slowResponse(pictures[url] ?? [], 10_000, signal);
  const cache = new AttachmentBlobCache({
    // The real reader gets the `silenceMs` of the cache, so the cache's own limit on silence is at
    // work here.
    load: (url, signal, silenceMs) => readAttachmentBlob(url, fetch, signal, silenceMs),
  });
  const views = () => Object.keys(pictures).map((url) => cache.peek(url));
  // '/other' comes last, behind three slow pictures with two places between them, and must still
  // be there within 30 seconds.
  for (const url of [...Object.keys(pictures), '/other']) cache.hold(url, nothing);
  await vi.advanceTimersByTimeAsync(30_000);
  expect(cache.peek('/other')?.blobUrl).toBeTruthy();
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  // The first two have failed for good, while the slow one is left to finish because its pieces
  // keep coming.
  expect(views().map((view) => view?.error)).toEqual([true, true, false]);
  expect(cache.peek('/slow')?.blobUrl).toBeTruthy();
});

test('pictures that hang are tried again one at a time, so that there is a place for the next', async () => {
  const { cache, load } = makeCache();
  load.mockImplementation(async (url, _signal, silenceMs) => {
    if (!url.startsWith('/silent')) return new Blob();
    // Hangs for as long as the cache allows and then fails with a timeout.
    await new Promise((resolve) => setTimeout(resolve, silenceMs));
    throw new RequestTimeoutError();
  });
  for (const url of ['/silent', '/silent-too']) cache.hold(url, nothing);
  await vi.advanceTimersByTimeAsync(15_000);
  // The first two had taken both places. Since their retries use one at a time, '/next' loads
  // without the clock moving on.
  cache.hold('/next', nothing);
  await settled();
  expect(cache.peek('/next')?.blobUrl).toBeTruthy();
});
