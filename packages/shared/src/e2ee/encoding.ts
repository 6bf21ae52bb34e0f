export type Bytes = Uint8Array<ArrayBuffer>;

const ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/';
const PADDING = 0x3d;

const encoder = new TextEncoder();
const decoder = new TextDecoder();

export const utf8 = (text: string): Bytes => encoder.encode(text) as Bytes;

const digits = utf8(ALPHABET);

/** `btoa` takes seconds for a few dozen megabytes in Node. */
export function b64(bytes: Uint8Array): string {
  const text = new Uint8Array(Math.ceil(bytes.length / 3) * 4);
  for (let from = 0, to = 0; from < bytes.length; from += 3, to += 4) {
    const group = (bytes[from]! << 16) | ((bytes[from + 1] ?? 0) << 8) | (bytes[from + 2] ?? 0);
    text[to] = digits[group >> 18]!;
    text[to + 1] = digits[(group >> 12) & 63]!;
    text[to + 2] = digits[(group >> 6) & 63]!;
    text[to + 3] = digits[group & 63]!;
  }
  const missing = (3 - (bytes.length % 3)) % 3;
  text.fill(PADDING, text.length - missing);
  return decoder.decode(text);
}

/** For addresses and headers. */
export const b64url = (bytes: Uint8Array): string =>
  b64(bytes).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');

/**
 * Accepts white space and missing padding. For signed or compared texts, also check that the result encodes to the same
 * text.
 */
export function unb64(text: string): Bytes {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
  return bytes;
}

export function hex(bytes: Uint8Array): string {
  let text = '';
  for (const byte of bytes) text += byte.toString(16).padStart(2, '0');
  return text;
}

/** Expects an even number of hexadecimal digits. */
export function unhex(text: string): Bytes {
  const bytes = new Uint8Array(text.length / 2);
  for (let index = 0; index < bytes.length; index++) {
    bytes[index] = Number.parseInt(text.slice(index * 2, index * 2 + 2), 16);
  }
  return bytes;
}

/** SHA-256 in lower-case hexadecimal digits. */
export async function sha(value: string | Uint8Array): Promise<string> {
  const bytes = typeof value === 'string' ? utf8(value) : (value as Bytes);
  return hex(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));
}

export const randomBytes = (length: number): Bytes => crypto.getRandomValues(new Uint8Array(length));

/** A value as the base64 of its JSON text. */
export const encodeJson = (value: unknown): string => b64(utf8(JSON.stringify(value)));

/** Undefined if the text isn't base64 of JSON. */
export function decodeJson(text: unknown): unknown {
  try {
    return JSON.parse(decoder.decode(unb64(text as string)));
  } catch {
    return undefined;
  }
}
