/*
 * Checks with fake timers that `AttachmentBlobCache` repeats a failed load by itself while the
 * address is held, and that a 404 ends the attempts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { AttachmentBlobCache } from './attachment-blob-cache';

afterEach(() => void vi.useRealTimers());

test('a picture on the screen comes by itself after a failed request, though nobody lost the connection', async () => {
  vi.useFakeTimers();
  vi.spyOn(URL, 'createObjectURL').mockReturnValue('blob:1');
  const load = vi.fn(async () => new Blob(['a'])).mockRejectedValueOnce(new TypeError('Failed to fetch'));
  const cache = new AttachmentBlobCache({ load });
  cache.hold('/a', () => {});
  await vi.advanceTimersByTimeAsync(0);
  expect(cache.peek('/a')?.error).toBe(true);
  // The first pause is 5 seconds, so the second attempt falls within these 30 and succeeds.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(cache.peek('/a')).toEqual({ blobUrl: 'blob:1', error: false });

  // What is gone isn't asked for again and again.
  load.mockRejectedValue(new Error('Attachment download 404'));
  cache.hold('/gone', () => {});
  await vi.advanceTimersByTimeAsync(600_000);
  // Two calls for `/a`, the failure and its repetition, and one for `/gone`.
  expect(load).toHaveBeenCalledTimes(3);
});
