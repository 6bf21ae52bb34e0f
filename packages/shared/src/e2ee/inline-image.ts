import { b64 } from './encoding';

/** The largest picture that a preview may contain. */
export const PREVIEW_IMAGE_LIMIT = 131_072;

/** Limit of the picture's data URL: enough for the largest picture in base64 and the prefix. */
export const MAX_INLINE_IMAGE_LENGTH = 175_000;
const INLINE_IMAGE = /^data:image\/(?:jpeg|png|webp|gif);base64,[A-Za-z0-9+/]+=*$/;
const PICTURE_TYPES = ['image/jpeg', 'image/png', 'image/webp', 'image/gif'];

export function isInlineImage(value: unknown): value is string {
  return typeof value === 'string' && value.length <= MAX_INLINE_IMAGE_LENGTH && INLINE_IMAGE.test(value);
}

export function isPictureType(mediaType: string): boolean {
  return PICTURE_TYPES.includes(mediaType);
}

/** Undefined for an empty picture, which `isInlineImage` refuses. */
export function inlineImage(mediaType: string, bytes: Uint8Array): string | undefined {
  if (bytes.byteLength === 0) return undefined;
  return `data:${mediaType};base64,${b64(bytes)}`;
}

interface Previews {
  linkPreview?: { imageUrl?: string } | null;
  nadriLinkPreview?: { avatar?: string | null } | null;
}

/** For where a message has little room: its previews then show words only. */
export function withoutPictures<Payload extends Previews>(payload: Payload): Payload {
  const { linkPreview, nadriLinkPreview } = payload;
  return {
    ...payload,
    ...(linkPreview && { linkPreview: { ...linkPreview, imageUrl: undefined } }),
    ...(nadriLinkPreview && { nadriLinkPreview: { ...nadriLinkPreview, avatar: undefined } }),
  };
}
