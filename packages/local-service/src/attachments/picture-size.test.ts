/*
 * Checks pictureSize against small file heads of each supported format, all 32 × 20, and against
 * input that has no readable size.
 */
import { expect, test } from 'vitest';
import { pictureSize } from './picture-size';

const bytes = (base64: string) => Buffer.from(base64, 'base64');
const JPEG = bytes(
  '/9j/4AAQSkZJRgABAgAAAQABAAD//gAQTGF2YzU5LjM3LjEwMAD/2wBDAAgEBAQEBAUFBQUFBQYGBgYGBgYGBgYGBgYHBwcICAgHBwcGBgcHCAgICAkJCQgICAgJCQoKCgwMCwsODg4RERT/xABNAAEBAAAAAAAAAAAAAAAAAAAABgEBAQEAAAAAAAAAAAAAAAAAAAYHEAEAAAAAAAAAAAAAAAAAAAAAEQEAAAAAAAAAAAAAAAAAAAAA/8AAEQgAFAAgAwEiAAIRAAMRAP/aAAwDAQACEQMRAD8AiwEo38AAAAAB/9k=',
);
/** The orientation tag of a phone held upright: rotate by 90°. */
const TURNED = Buffer.from(
  'ffe1002245786966000049492a000800000001001201030001000000060000000000000000',
  'hex',
).subarray(0, 36);

test.each([
  ['JPEG', JPEG],
  ['WebP', bytes('UklGRkwAAABXRUJQVlA4IEAAAABQAwCdASogABQAPpFCnEolo6KhqAgAsBIJZQDG')],
  ['lossless WebP', bytes('UklGRhwAAABXRUJQVlA4TA8AAAAvH8AEAAcQ9Y/+ByKi/wEA')],
  ['GIF', bytes('R0lGODlhIAAUAPcfMQAAACQA')],
  ['PNG', bytes('iVBORw0KGgoAAAANSUhEUgAAACAAAAAUCAIAAAA=')],
])('tells the size of a %s, and of no half of one', (_name, picture) => {
  expect(pictureSize(picture)).toEqual({ width: 32, height: 20 });
  // Seven bytes end before the dimensions in each format, so the result must be null and not an
  // exception.
  expect(pictureSize(picture.subarray(0, 7))).toBeNull();
});

test('a photo of an upright phone is higher than wide', () => {
  // The tag goes directly after the two opening bytes, because jpegSize must meet it before the
  // frame that holds the dimensions.
  const photo = Buffer.concat([JPEG.subarray(0, 2), TURNED, JPEG.subarray(2)]);
  expect(pictureSize(photo)).toEqual({ width: 20, height: 32 });
  // Unknown bytes match no format; an empty buffer fails on its first numeric read.
  expect(pictureSize(Buffer.from('%PDF-1.7 and so on'))).toBeNull();
  expect(pictureSize(Buffer.alloc(0))).toBeNull();
});
