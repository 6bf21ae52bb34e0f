/*
 * Exercises the helpers for file types, picture sizes and names, durations and group moves with
 * plain values, so no picture is decoded here.
 */
import { expect, test } from 'vitest';
import {
  fitWithin,
  fixAudioFileType,
  fixVideoFileType,
  formatMediaDuration,
  reorderWithinGroup,
  webpFileName,
} from './media-files';

// "constructor" has no dot, so the whole name counts as its extension; it must not find the member
// that every object inherits.
test.each([
  ['Песня.OPUS', '', 'audio/opus'],
  ['song.mp3', 'application/octet-stream', 'application/octet-stream'],
  ['clip.mov', 'video/mp4', 'video/quicktime'],
  ['constructor', '', ''],
])('%s of type "%s" is sent as "%s"', (name, type, expected) => {
  const file = new File(['x'], name, { type, lastModified: 5 });
  const fixed = fixVideoFileType(fixAudioFileType(file));
  expect(fixed.type).toBe(expected);
  expect([fixed.name, fixed.lastModified]).toEqual([name, 5]);
});

test('pictures keep their shape and name when they are re-encoded', () => {
  expect(fitWithin(4000, 3000)).toEqual({ width: 1920, height: 1440 });
  expect(fitWithin(1000, 800)).toEqual({ width: 1000, height: 800 });
  expect(['a.b.png', '.png', 'v1.2/photo'].map(webpFileName)).toEqual([
    'a.b.webp',
    'image.webp',
    'v1.2/photo.webp',
  ]);
});

test.each([
  [59.9, '0:59'],
  [3599, '59:59'],
  [3600, '1:00:00'],
  [Number.NaN, '0:00'],
  [-5, '0:00'],
  [Number.POSITIVE_INFINITY, '0:00'],
])('%d seconds are %s', (seconds, text) => expect(formatMediaDuration(seconds)).toBe(text));

test('a file moves only among those of its group', () => {
  const files = ['a', 'x', 'b', 'c'];
  // The group holds a, b and c; moving a to the end gives b, c, a in places 0, 2 and 3, while x
  // stays.
  expect(reorderWithinGroup(files, 0, 3, [0, 2, 3])).toEqual(['b', 'x', 'c', 'a']);
  // Place 1 is outside the group, so the very same array comes back.
  expect(reorderWithinGroup(files, 0, 1, [0, 2, 3])).toBe(files);
});
