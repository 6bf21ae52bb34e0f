/*
 * Paints PNG pictures from formulas instead of stored images. A painter supplies a function from a
 * position to a colour, and one shared loop calls it for each pixel and encodes the result.
 * Positions are fractions of the width and height, with y growing downwards, so a scene does not
 * depend on the pixel size.
 */
import { PNG } from 'pngjs';

type Colour = readonly [red: number, green: number, blue: number];

/**
 * A part of 0 gives the first colour and 1 the second; 0.25 between 100 and 200 gives 125. The
 * part is not clamped here, so callers keep it between 0 and 1.
 */
const mix = (from: Colour, to: Colour, part: number) =>
  from.map((value, index) => value + ((to[index] ?? 0) - value) * part) as unknown as Colour;

function paint(width: number, height: number, colourAt: (x: number, y: number) => Colour): Buffer {
  const picture = new PNG({ width, height });
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      picture.data.set([...colourAt(x / width, y / height).map(Math.round), 255], (y * width + x) * 4);
    }
  }
  return PNG.sync.write(picture);
}

export interface Landscape {
  sky: Colour;
  horizon: Colour;
  hills: Colour;
  /** Where the sun stands, from the left and from above. */
  sun: readonly [number, number];
  hasLake?: boolean;
}

export interface PictureShape {
  width: number;
  height: number;
}

/** Hills under a low sun, perhaps with a lake that mirrors them. */
export function paintLandscape(
  { sky, horizon, hills, sun, hasLake }: Landscape,
  { width, height }: PictureShape = { width: 960, height: 640 },
): Buffer {
  const [sunX, sunY] = sun;
  // A higher layer number lies lower in the picture and so looks nearer.
  const ridge = (x: number, layer: number) =>
    0.5 +
    layer * 0.07 +
    0.06 * Math.sin(x * 5 + layer * 2.1 + sunX * 9) +
    0.025 * Math.sin(x * 17 + layer * 5.3);
  const shore = 0.78;
  const view = (x: number, y: number): Colour => {
    // Nearest layer first, because the first ridge above the point decides. The share of horizon
    // colour grows from 0.04 in front to 0.6 at the back, like haze.
    for (const layer of [2, 1, 0]) if (y > ridge(x, layer)) return mix(hills, horizon, 0.6 - layer * 0.28);
    // Scaling x by the aspect ratio keeps the sun round in a wide picture.
    const distance = Math.hypot(((x - sunX) * width) / height, y - sunY);
    const air = mix(sky, horizon, Math.min(1, y * 1.9));
    return distance < 0.05 ? [255, 244, 214] : mix(air, [255, 226, 170], Math.max(0, 0.5 - distance) * 0.9);
  };
  return paint(width, height, (x, y) => {
    if (!hasLake || y < shore) return view(x, y);
    // Shifts the mirrored point sideways by at most 0.006 of the width. The mirror is compressed:
    // the bottom edge, y = 1, shows the view at 0.78 - 0.22 * 1.9 = 0.362.
    const ripple = 0.006 * Math.sin(y * 260 + 6 * Math.sin(x * 9));
    return mix(view(x + ripple, shore - (y - shore) * 1.9), sky, 0.35);
  });
}

/** A round of soft colours, different for everybody. */
export function paintAvatar(first: Colour, second: Colour): Buffer {
  return paint(256, 256, (x, y) => {
    const wave = 0.5 + 0.5 * Math.sin(x * 4 + y * 5 + 2 * Math.sin(y * 4));
    return mix(first, second, wave);
  });
}
