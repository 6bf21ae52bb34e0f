export interface Size {
  readonly width: number;
  readonly height: number;
}

export interface MaybeSize {
  readonly width?: number | null | undefined;
  readonly height?: number | null | undefined;
}

/** Sizes of chosen pictures and videos, known once they have been shown. */
export const fileSizes = new WeakMap<File, Size>();

const LARGEST_PICTURE = 500;
export const DEFAULT_VIDEO_SIZE: Size = { width: 16, height: 9 };
const VIDEO_TILE_MAX_WIDTH = 500;
export const VIDEO_TILE_MAX_HEIGHT = 560;

/** Null for a missing or impossible size. */
export function validMediaSize({ width, height }: MaybeSize): Size | null {
  const isValid = [width, height].every((side) => Number.isFinite(side) && Number(side) > 0);
  return isValid ? { width: Number(width), height: Number(height) } : null;
}

/** How large a picture is in a message: never larger than it is. */
export function fitPreviewSize({ width, height }: Size): Size {
  const scale = Math.min(1, LARGEST_PICTURE / width, LARGEST_PICTURE / height);
  return { width: width * scale, height: height * scale };
}

export function videoDisplayWidth({ width, height }: Size): number {
  return Math.min(VIDEO_TILE_MAX_WIDTH, (VIDEO_TILE_MAX_HEIGHT * width) / height);
}
