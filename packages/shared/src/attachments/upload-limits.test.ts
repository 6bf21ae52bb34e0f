/*
 * Checks the size limit and the choice of multipart upload together, for sizes exactly at a limit
 * and one byte above it.
 */
import { expect, test } from 'vitest';
import { exceedsAttachmentSizeLimit, usesMultipartUpload } from './upload-limits';

// Limits are inclusive; above 25 MiB audio goes in parts.
test.each([
  // type, size, too large, in parts
  ['VIDEO/MP4', 1_073_741_824, false, true],
  ['video/mp4', 1_073_741_825, true, true],
  ['audio/ogg', 26_214_400, false, false],
  ['Audio/ogg', 26_214_401, false, true],
  ['audio/ogg', 104_857_601, true, true],
  ['', 26_214_400, false, false],
  ['image/png', 26_214_401, true, false],
])('%s of %i bytes', (type, size, tooLarge, inParts) => {
  expect(exceedsAttachmentSizeLimit({ type, size })).toBe(tooLarge);
  expect(usesMultipartUpload({ type, size })).toBe(inParts);
});
