import { expect, test } from 'vitest';
import { fitWithin, fixAudioFileType, fixVideoFileType, webpFileName } from './media-files';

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
