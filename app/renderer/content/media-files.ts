/** Kinds and sizes of picked files, and how pictures are re-encoded before they are sent as media. */

interface Dimensions {
  width: number;
  height: number;
}

const AUDIO_TYPES: Readonly<Record<string, string>> = {
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  opus: 'audio/opus',
  wav: 'audio/wav',
  flac: 'audio/flac',
  weba: 'audio/webm',
};

const VIDEO_TYPES: Readonly<Record<string, string>> = {
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  avi: 'video/x-msvideo',
  mkv: 'video/x-matroska',
};

const IMAGE_TYPES = ['image/jpeg', 'image/png', 'image/webp', 'image/gif'];
/**
 * GIF is left out because a canvas holds a single frame, so re-encoding would lose an animation.
 */
const RE_ENCODED_TYPES = ['image/jpeg', 'image/png', 'image/webp'];
const LONGEST_SIDE = 1920;
const WEBP_QUALITY = 0.95;

/**
 * Filled by compressImageToWebp and read by imageDimensions, which saves decoding the picture
 * again. Keys are weak, so an entry doesn't keep its file in memory.
 */
const reEncodedDimensions = new WeakMap<Blob, Dimensions>();

/**
 * A name without a dot is returned whole, in lower case. The assertion holds because split gives
 * at least one part.
 */
const fileExtension = (name: string): string => name.split('.').at(-1)!.toLowerCase();

const typeOf = (types: Readonly<Record<string, string>>, name: string): string | undefined => {
  const extension = fileExtension(name);
  // The own-property check keeps names such as "constructor" from finding what the table inherits
  // from Object.prototype.
  return Object.hasOwn(types, extension) ? types[extension] : undefined;
};

/**
 * The type of a File can't be changed, so a new one is made around the same content. Without
 * lastModified it would get the current time.
 */
const withType = (file: File, type: string): File =>
  new File([file], file.name, { type, lastModified: file.lastModified });

export const isImageMimeType = (type: string): boolean => IMAGE_TYPES.includes(type.toLowerCase());

/** Shown with a player in the message. */
export const isInlineAudio = (type: string, displayMode: string | undefined): boolean =>
  displayMode !== 'file' && type.toLowerCase().startsWith('audio/');

/**
 * Stricter than the rule for audio: without a display mode, audio is inline and video isn't.
 */
export const isInlineVideo = (type: string, displayMode: string | undefined): boolean =>
  displayMode === 'media' && type.startsWith('video/');

export const isAudioFile = (file: File): boolean =>
  file.type.startsWith('audio/') || typeOf(AUDIO_TYPES, file.name) !== undefined;

export const isVideoFile = (file: File): boolean =>
  file.type.startsWith('video/') || typeOf(VIDEO_TYPES, file.name) !== undefined;

export function fixAudioFileType(file: File): File {
  const type = typeOf(AUDIO_TYPES, file.name);
  // Only an empty type is filled in: song.mp3 reported as application/octet-stream stays so.
  return type && !file.type ? withType(file, type) : file;
}

export function fixVideoFileType(file: File): File {
  const type = typeOf(VIDEO_TYPES, file.name);
  // Here a known extension wins over the reported type: clip.mov reported as video/mp4 becomes
  // video/quicktime.
  return type && file.type !== type ? withType(file, type) : file;
}

const IMAGE_TYPES_BY_EXTENSION: Readonly<Record<string, string>> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
};

/** Some systems don't know the type of a picked file, or a wrong one. */
export function fixFileType(file: File): File {
  const fixed = fixVideoFileType(fixAudioFileType(file));
  // The picture's extension is consulted only if the type is still empty after both steps, so it
  // doesn't replace a reported one.
  const type = fixed.type ? undefined : typeOf(IMAGE_TYPES_BY_EXTENSION, file.name);
  return type ? withType(file, type) : fixed;
}

/** Can be shown or played in the message. */
export const isMediaType = (type: string): boolean =>
  isImageMimeType(type) || /^(?:audio|video)\//i.test(type);

/**
 * Cuts from the last dot on, unless a slash follows it: "a.b.png" becomes "a.b.webp" and
 * "v1.2/photo" keeps its dot. Nothing is left of ".png", hence the fallback "image".
 */
export const webpFileName = (name: string): string => `${name.replace(/\.[^./\\]*$/, '') || 'image'}.webp`;

/** A re-encoded picture keeps its name in a protected chat, but other programs refuse a JPEG that is none. */
export const savedFileName = ({ type }: Blob, name: string): string =>
  type === 'image/webp' && !/\.webp$/i.test(name) ? webpFileName(name) : name;

export function fitWithin(width: number, height: number, longestSide = LONGEST_SIDE): Dimensions {
  // Capped at 1 so that small pictures aren't enlarged. For 4000 by 3000 the scale is 1920 / 4000
  // = 0.48, which gives 1920 by 1440.
  const scale = Math.min(1, longestSide / Math.max(width, height));
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

export function drawOnCanvas(source: CanvasImageSource, { width, height }: Dimensions): HTMLCanvasElement {
  const canvas = document.createElement('canvas');
  canvas.width = width;
  canvas.height = height;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Canvas 2D context is unavailable');
  context.drawImage(source, 0, 0, width, height);
  return canvas;
}

/**
 * A failed encoding resolves to null instead of rejecting, so callers have to check the result.
 */
export const encodeCanvas = (
  canvas: HTMLCanvasElement,
  type: string,
  quality: number,
): Promise<Blob | null> => new Promise((resolve) => canvas.toBlob(resolve, type, quality));

/**
 * Applies the rotation stored in the file, as the canvas output doesn't carry that metadata.
 * Re-encoding and measuring both decode this way, so their sizes agree.
 */
const decodeUpright = (file: Blob) => createImageBitmap(file, { imageOrientation: 'from-image' });

export async function compressImageToWebp(file: File): Promise<File> {
  if (!RE_ENCODED_TYPES.includes(file.type.toLowerCase())) return file;
  const bitmap = await decodeUpright(file);
  try {
    const size = fitWithin(bitmap.width, bitmap.height);
    const blob = await encodeCanvas(drawOnCanvas(bitmap, size), 'image/webp', WEBP_QUALITY);
    if (!blob) throw new Error('WebP encoding failed');
    const { lastModified } = file;
    const encoded = new File([blob], webpFileName(file.name), { type: 'image/webp', lastModified });
    // Recorded for this File object only; a copy of it would be decoded by imageDimensions.
    reEncodedDimensions.set(encoded, size);
    return encoded;
  } finally {
    // Releases the pixels also when drawing or encoding throws.
    bitmap.close();
  }
}

export async function imageDimensions(file: Blob): Promise<Dimensions | undefined> {
  const known = reEncodedDimensions.get(file);
  if (known) return known;
  try {
    const bitmap = await decodeUpright(file);
    // Read before close, which sets both to 0.
    const { width, height } = bitmap;
    bitmap.close();
    return width > 0 && height > 0 ? { width, height } : undefined;
  } catch {
    return undefined;
  }
}

/** "m:ss", or "h:mm:ss" from an hour on. */
export function formatMediaDuration(duration: number): string {
  // Media elements report NaN before their metadata is loaded and Infinity for endless streams;
  // both are shown as 0:00, as are negative values.
  const whole = Number.isFinite(duration) ? Math.max(0, Math.floor(duration)) : 0;
  const hours = Math.floor(whole / 3600);
  const minutes = String(Math.floor((whole % 3600) / 60));
  const seconds = String(whole % 60).padStart(2, '0');
  return hours > 0 ? `${hours}:${minutes.padStart(2, '0')}:${seconds}` : `${minutes}:${seconds}`;
}

/** Moves a file among those of its group, whose places in the list are given in the group's order. */
export function reorderWithinGroup<Item>(
  list: readonly Item[],
  source: number,
  target: number,
  group: readonly number[],
): readonly Item[] {
  // From here on, positions are those within the group, not within the list.
  const from = group.indexOf(source);
  const to = group.indexOf(target);
  if (from < 0 || to < 0 || from === to) return list;
  const members = group.map((place) => list[place]!);
  // The inner splice runs first, so "to" counts in the shortened array: a, b, c with 0 to 2
  // becomes b, c and then b, c, a.
  members.splice(to, 0, ...members.splice(from, 1));
  const reordered = [...list];
  // Only the group's places are written, so the other items stay where they are.
  for (const [index, place] of group.entries()) reordered[place] = members[index]!;
  return reordered;
}
