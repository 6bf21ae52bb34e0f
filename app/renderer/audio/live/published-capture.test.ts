/*
 * Checks that ending a capture frees a caller whose publication never settles, and that the
 * capture stops before its published track is stopped and withdrawn.
 */
import type { LocalTrack } from 'livekit-client';
import { expect, test } from 'vitest';
import { PublishedCapture } from './published-capture';

test('ends at once while a lost room still publishes', async () => {
  const done: string[] = [];
  const stream = { getTracks: () => [{ stop: () => done.push('capture stopped') }] };
  const capture = new PublishedCapture(stream as unknown as MediaStream, {
    publishTrack: () => new Promise(() => {}),
    unpublishTrack: async () => {
      done.push('unpublished');
      return undefined;
    },
  });
  const track = { stop: () => done.push('track stopped') } as unknown as LocalTrack;
  const publishing = capture.publish(track, {});
  capture.end();
  await expect(publishing).rejects.toThrow();
  // `end` records these three synchronously, before the rejection is awaited, so the order is
  // fixed.
  expect(done).toEqual(['capture stopped', 'track stopped', 'unpublished']);
});
