export interface AlbumItem {
  id: string;
  /** Natural size; without one the medium counts as a square. */
  width?: number | null | undefined;
  height?: number | null | undefined;
}

export interface AlbumLayoutOptions {
  availableWidth: number;
  maxHeight: number;
  gap: number;
  /** No tile gets lower or, if there is room, narrower than this, even if the album then exceeds `maxHeight`. */
  minTileSize?: number;
}

export interface AlbumTile {
  index: number;
  x: number;
  y: number;
  width: number;
  height: number;
  /** Which of its corners are corners of the whole album. */
  corners: { topLeft: boolean; topRight: boolean; bottomLeft: boolean; bottomRight: boolean };
}

export interface AlbumLayout {
  width: number;
  height: number;
  rows: number;
  tiles: AlbumTile[];
}

interface ScoredPlan {
  rows: { height: number; widths: number[] }[];
  /** Lower is better. */
  score: number;
}

const MAX_PER_ROW = 3;
const NARROW_TILE = 112;
const CLAMP = { min: 0.55, max: 2.2 };
const NEARLY_SQUARE = { min: 0.8, max: 1.25 };

const held = (value: number, min: number, max: number) => Math.min(max, Math.max(min, value));
const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0);

function aspectRatioOf({ width, height }: AlbumItem): number {
  const isKnown = [width, height].every((side) => Number.isFinite(side) && Number(side) > 0);
  return isKnown ? Number(width) / Number(height) : 1;
}

/** Both as fractions of the album's width. */
function heightsFor(count: number): { largestRow: number; target: number } {
  const largestRow = count <= 2 ? 0.72 : count <= 4 ? 0.6 : 0.44;
  const target = count <= 2 ? 1 : count === 3 ? 0.9 : count <= 6 ? 0.82 : 1.06;
  return { largestRow, target };
}

/** How well rows of these many items suit the pictures: little cropping, no narrow tile, a pleasant height. */
export function scoreAlbumRows(
  plan: readonly number[],
  aspectRatios: readonly number[],
  width: number,
  gap: number,
): ScoredPlan {
  const { largestRow, target } = heightsFor(aspectRatios.length);
  const smallest = Math.min(108, 0.28 * width);
  let first = 0;
  let distortion = 0;
  let narrowness = 0;
  const rows = plan.map((count) => {
    const ratios = aspectRatios.slice(first, first + count);
    first += count;
    const clamped = ratios.map((ratio) => held(ratio, CLAMP.min, CLAMP.max));
    const usable = Math.max(1, width - gap * (count - 1));
    const height = held(usable / sum(clamped), smallest, largestRow * width);
    const widths = clamped.map((ratio) => (usable * ratio) / sum(clamped));
    for (const [index, tileWidth] of widths.entries()) {
      distortion += Math.abs(Math.log(tileWidth / height / ratios[index]!));
      narrowness += Math.max(0, NARROW_TILE - tileWidth) * 0.8;
    }
    return { height, widths };
  });
  const total = sum(rows.map(({ height }) => height)) + gap * (rows.length - 1);
  return { rows, score: distortion * 200 + narrowness + Math.abs(total - target * width) * 0.5 };
}

function rowCountsFor(aspectRatios: readonly number[]): number[] {
  const count = aspectRatios.length;
  if (count <= 1) return [1];
  if (count === 2) return [1, 2];
  if (count === 3) {
    return aspectRatios.every((ratio) => ratio >= NEARLY_SQUARE.min && ratio <= NEARLY_SQUARE.max)
      ? [1]
      : [2];
  }
  if (count <= 5) return [2];
  if (count === 6) return [2, 3];
  return [Math.max(3, Math.ceil(count / MAX_PER_ROW))];
}

/** Every way to put the items into that many rows, those with short first rows first. */
function plansOf(items: number, rows: number): number[][] {
  if (rows === 0) return items === 0 ? [[]] : [];
  if (items < rows || items > rows * MAX_PER_ROW) return [];
  return [1, 2, 3].flatMap((first) => plansOf(items - first, rows - 1).map((rest) => [first, ...rest]));
}

/** Gives narrow tiles the least width, at the cost of those that have more. */
function widened(widths: readonly number[], least: number): readonly number[] {
  const missing = sum(widths.map((width) => Math.max(0, least - width)));
  const spare = sum(widths.map((width) => Math.max(0, width - least)));
  if (missing === 0 || missing > spare) return widths;
  return widths.map((width) => (width < least ? least : width - ((width - least) * missing) / spare));
}

/** Justified rows: each fills the width exactly, and together they are no higher than allowed. */
export function layoutImageAlbum(items: readonly AlbumItem[], options: AlbumLayoutOptions): AlbumLayout {
  if (items.length === 0) return { width: 0, height: 0, rows: 0, tiles: [] };
  const width = Math.max(1, options.availableWidth);
  const gap = Math.max(0, options.gap);
  const maxHeight = Math.max(1, options.maxHeight);
  const ratios = items.map(aspectRatioOf);
  const { rows } = rowCountsFor(ratios)
    .flatMap((count) => plansOf(items.length, count))
    .map((plan) => scoreAlbumRows(plan, ratios, width, gap))
    .reduce((best, plan) => (plan.score < best.score ? plan : best));

  const gaps = gap * (rows.length - 1);
  const heights = sum(rows.map(({ height }) => height));
  const scale = heights + gaps > maxHeight ? Math.max(0, (maxHeight - gaps) / heights) : 1;
  const { minTileSize = 0 } = options;
  const tiles: AlbumTile[] = [];
  let y = 0;
  for (const [row, { height: wantedHeight, widths }] of rows.entries()) {
    const height = Math.max(wantedHeight * scale, minTileSize);
    const isTop = row === 0;
    const isBottom = row === rows.length - 1;
    let x = 0;
    for (const [column, tileWidth] of widened(widths, minTileSize).entries()) {
      const isLeft = column === 0;
      const isRight = column === widths.length - 1;
      tiles.push({
        index: tiles.length,
        x,
        y,
        width: tileWidth,
        height,
        corners: {
          topLeft: isTop && isLeft,
          topRight: isTop && isRight,
          bottomLeft: isBottom && isLeft,
          bottomRight: isBottom && isRight,
        },
      });
      x += tileWidth + gap;
    }
    y += height + (isBottom ? 0 : gap);
  }
  return { width, height: minTileSize > 0 ? y : Math.min(maxHeight, y), rows: rows.length, tiles };
}
