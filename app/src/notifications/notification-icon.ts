/*
 * Draws a small picture for a kind of notification and hands out its raw pixels. The kind picks an
 * SVG fragment, which is set into a rounded coloured square, rendered by resvg and brought back to
 * plain colours. The result is kept per kind, so later requests cost no drawing.
 */
import { Resvg } from '@resvg/resvg-js';
import type { DesktopNotificationPayload } from '../bridge/types';

type NotificationKind = DesktopNotificationPayload['kind'];

const SIZE = 64;

/**
 * The shapes use the 24 × 24 coordinates of the view box in draw and inherit its white stroke and
 * empty fill unless they set their own.
 */
const GLYPHS: Record<NotificationKind, string> = {
  image: `
    <rect x="5" y="6" width="14" height="12" rx="2"/>
    <circle cx="9" cy="10" r="1.2" fill="#fff" stroke="none"/>
    <path d="m6 16.5 4-3.5 2.5 2 3-3.5 3 3.5"/>`,
  file: `
    <path d="M13.5 4.5h-5a2 2 0 0 0-2 2v11a2 2 0 0 0 2 2h7a2 2 0 0 0 2-2v-9z"/>
    <path d="M13.5 4.5v4h4M10 12.5h4M10 15.8h4"/>`,
  call: `
    <path d="M18.5 15.6v1.9a1.5 1.5 0 0 1-1.7 1.5A13.6 13.6 0 0 1 5 7.2a1.5 1.5 0 0 1 1.5-1.7h1.9
      a1.5 1.5 0 0 1 1.5 1.3l.4 1.8a1.5 1.5 0 0 1-.4 1.4l-.8.8a11 11 0 0 0 4.1 4.1l.8-.8
      a1.5 1.5 0 0 1 1.4-.4l1.8.4a1.5 1.5 0 0 1 1.3 1.5z"/>`,
  stream: `
    <rect x="4" y="4.5" width="16" height="12" rx="2.5"/>
    <path d="m10.5 8 4 2.5-4 2.5z" fill="#fff" stroke-width="1"/>
    <path d="M9 19.5h6"/>`,
  message: `
    <path d="M7.5 5h9a2.5 2.5 0 0 1 2.5 2.5v5.5a2.5 2.5 0 0 1-2.5 2.5H10l-4 3.5v-3.7
      a2.5 2.5 0 0 1-1-2.3V7.5A2.5 2.5 0 0 1 7.5 5z"/>
    <path d="M9 8.8h6M9 11.8h4"/>`,
};

const drawn = new Map<NotificationKind, Uint8Array>();

/** The picture of a notification's kind: 64 × 64 pixels, each of red, green, blue and opacity. */
export function notificationIcon(kind: unknown): Uint8Array {
  // Own properties only: 'constructor' would otherwise be found on Object.prototype and taken for
  // a glyph.
  const known = Object.hasOwn(GLYPHS, String(kind)) ? (kind as NotificationKind) : 'message';
  const pixels = drawn.get(known) ?? draw(GLYPHS[known]);
  drawn.set(known, pixels);
  // Callers share this array, so a change to it would show in later notifications of the kind.
  return pixels;
}

function draw(glyph: string): Uint8Array {
  const picture = `
    <svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24">
      <rect width="24" height="24" rx="7" fill="#5865f2"/>
      <g fill="none" stroke="#fff" stroke-width="2" stroke-linecap="round" stroke-linejoin="round">${glyph}</g>
    </svg>`;
  return withPlainColors(new Resvg(picture, { fitTo: { mode: 'width', value: SIZE } }).render().pixels);
}

/** The renderer multiplies colours by their opacity, which nobody who shows them expects. */
function withPlainColors(pixels: Uint8Array): Uint8Array {
  return pixels.map((value, index) => {
    // The opacity is the last of a pixel's four bytes: indexes 4, 5 and 6 all lead to 7.
    const opacity = pixels[index | 3] ?? 0;
    // At opacity 128 a stored 64 becomes 64 * 255 / 128 = 127.5, rounded to 128. Opacity 0 would
    // divide by zero, so such pixels stay as they are.
    return index % 4 === 3 || opacity === 0 ? value : Math.min(255, Math.round((value * 255) / opacity));
  });
}
