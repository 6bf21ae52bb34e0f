export interface PictureSize {
  width: number;
  height: number;
}

/** Cameras put a thumbnail and colour tables before the dimensions. */
export const PICTURE_HEAD_LENGTH = 256 * 1024;

/**
 * The size at which a browser shows the picture, read from the beginning of its file; null if it can't be found there.
 */
export function pictureSize(head: Buffer): PictureSize | null {
  try {
    const size = sizeByFormat(head);
    return size && size.width > 0 && size.height > 0 ? size : null;
  } catch (error) {
    // The file ends before its dimensions.
    if (error instanceof RangeError) return null;
    throw error;
  }
}

function sizeByFormat(head: Buffer): PictureSize | null {
  const text = (start: number, end: number) => head.toString('latin1', start, end);
  if (text(1, 4) === 'PNG') return { width: head.readUInt32BE(16), height: head.readUInt32BE(20) };
  if (text(0, 3) === 'GIF') return { width: head.readUInt16LE(6), height: head.readUInt16LE(8) };
  if (text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP') return webpSize(head, text(12, 16));
  return head.readUInt16BE(0) === 0xffd8 ? jpegSize(head) : null;
}

function webpSize(head: Buffer, form: string): PictureSize | null {
  if (form === 'VP8X') return { width: head.readUIntLE(24, 3) + 1, height: head.readUIntLE(27, 3) + 1 };
  if (form === 'VP8 ') {
    return { width: head.readUInt16LE(26) & 0x3fff, height: head.readUInt16LE(28) & 0x3fff };
  }
  if (form !== 'VP8L') return null;
  const bits = head.readUInt32LE(21);
  return { width: (bits & 0x3fff) + 1, height: ((bits >> 14) & 0x3fff) + 1 };
}

function jpegSize(head: Buffer): PictureSize | null {
  let isTurned = false;
  for (let at = 2; head.readUInt8(at) === 0xff; at += 2 + head.readUInt16BE(at + 2)) {
    const marker = head.readUInt8(at + 1);
    if (marker === 0xe1) isTurned ||= isTurnedByExif(head.subarray(at + 4));
    const isFrame = marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
    if (!isFrame) continue;
    const [height, width] = [head.readUInt16BE(at + 5), head.readUInt16BE(at + 7)];
    return isTurned ? { width: height, height: width } : { width, height };
  }
  return null;
}

const ORIENTATION = 0x0112;

/** A phone held upright stores its pictures in landscape format, with an orientation tag. */
function isTurnedByExif(segment: Buffer): boolean {
  if (segment.toString('latin1', 0, 4) !== 'Exif') return false;
  const data = segment.subarray(6);
  const isLittle = data.toString('latin1', 0, 2) === 'II';
  const short = (at: number) => (isLittle ? data.readUInt16LE(at) : data.readUInt16BE(at));
  const directory = isLittle ? data.readUInt32LE(4) : data.readUInt32BE(4);
  for (let entry = 0; entry < short(directory); entry++) {
    const at = directory + 2 + entry * 12;
    if (short(at) === ORIENTATION) return short(at + 8) >= 5;
  }
  return false;
}
