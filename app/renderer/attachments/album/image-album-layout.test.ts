/*
 * Checks the album layout by its numbers: tile sizes for small sets of pictures, then the least
 * tile size, the corner flags and a height limit too small for the gaps. The cases go through one
 * helper with a width of 500 and a gap of 2, and a test overrides just the options it is about.
 */
import { expect, test } from 'vitest';
import { layoutImageAlbum } from './image-album-layout';

const square = [1, 1];
const options = { availableWidth: 500, maxHeight: 680, gap: 2 };
/**
 * The pairs are width and height, and the ids are simply the positions in the list.
 */
const layout = (sizes: readonly (readonly number[])[], changes = {}) =>
  layoutImageAlbum(
    sizes.map(([width, height], index) => ({ id: `${index}`, width, height })),
    { ...options, ...changes },
  );

// A lone portrait would be 888 high at full width, so it stops at 0.72 of 500, which is 360. Ten
// squares go into rows of 2, 2, 3 and 3; their heights and gaps add up to 776.67, so the heights
// shrink by 674 / 770.67 to fit into 680.
test.each([
  ['a landscape', [[16, 9]], ['500x281.25']],
  ['a portrait', [[9, 16]], ['500x360']],
  ['two squares', [square, square], ['249x249', '249x249']],
  ['three squares', [square, square, square], ['165.33x165.33', '165.33x165.33', '165.33x165.33']],
  ['three shapes', [[4, 3], [3, 4], square], ['500x300', '213.43x284.57', '284.57x284.57']],
  ['ten squares', Array(10).fill(square), [...Array(4).fill('249x192.4'), ...Array(6).fill('165.33x144.6')]],
  ['an unknown size', [[0, 20]], ['500x360']],
])('%s', (_name, sizes, expected) => {
  const round = (value: number) => Math.round(value * 100) / 100;
  const { tiles } = layout(sizes);
  expect(tiles.map(({ width, height }) => `${round(width)}x${round(height)}`)).toEqual(expected);
});

test('many pictures make the album higher before a row gets lower than its buttons', () => {
  // Ten rows of three squares would be scaled down to 46.2 each to fit into 480, so the least size
  // of 76 wins and the album ends up 778 high.
  const { tiles, height } = layout(Array(30).fill(square), { maxHeight: 480, minTileSize: 76 });
  expect(Math.min(...tiles.map((tile) => tile.height))).toBe(76);
  expect(height).toBe(10 * 76 + 9 * 2);
});

test('no picture is narrower than its buttons, and the row still fills the width', () => {
  const sizes = Array(9)
    .fill([
      [4, 1],
      [1, 4],
      [1, 4],
    ])
    .flat();
  // The ratios 4 and 1/4 are clamped to 2.2 and 0.55, which gives widths of 210.67, 52.67 and
  // 52.67. The narrow two are raised to 76 and the wide one pays for it, down to 164; with two
  // gaps that is 320 again.
  const { tiles } = layout(sizes, { availableWidth: 320, maxHeight: 480, minTileSize: 76 });
  expect(Math.min(...tiles.map(({ width }) => width))).toBeCloseTo(76);
  expect(Math.max(...tiles.map(({ x, width }) => x + width))).toBeCloseTo(320);
});

test('rows fill the width, tiles know the corners of the album, and no limit makes a height negative', () => {
  const { tiles, height } = layout([square, square, square, square, square]);
  // The digits stand for top left, top right, bottom left and bottom right. The rows hold two and
  // three tiles, so the fourth tile, in the middle of the lower row, touches no corner.
  expect(tiles.map(({ corners }) => Object.values(corners).map(Number).join(''))).toEqual([
    '1000',
    '0100',
    '0010',
    '0000',
    '0001',
  ]);
  const last = tiles.at(-1)!;
  expect(last.x + last.width).toBeCloseTo(500);
  expect(last.y + last.height).toBeCloseTo(height);
  // Two rows need a gap of 2, which is already more than the limit of 1. The scale stops at 0
  // instead of going negative, and the reported height is cut to 1.
  const flat = layout([square, square, square, square], { maxHeight: 1 });
  expect(flat.height).toBe(1);
  expect(flat.tiles.every((tile) => tile.height === 0)).toBe(true);
});
