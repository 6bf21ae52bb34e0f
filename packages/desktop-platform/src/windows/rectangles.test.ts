/*
 * Checks where a window ends up when it or one of its corners is dragged.
 */
import { expect, test } from 'vitest';
import { moveByEdge } from './rectangles';

const START = { x: 100, y: 100, width: 800, height: 600 };
const SMALLEST = { width: 360, height: 480 };

// In the fourth row the width stops at 360, so x becomes 100 + 800 - 360 = 540 and the right edge
// stays at 900.
test.each([
  [null, 10, 20, { x: 110, y: 120, width: 800, height: 600 }],
  ['se', 50, -20, { x: 100, y: 100, width: 850, height: 580 }],
  ['nw', 50, 20, { x: 150, y: 120, width: 750, height: 580 }],
  // At the smallest size the opposite edges stay where they were.
  ['nw', 1000, 1000, { x: 540, y: 220, width: 360, height: 480 }],
  ['se', -1000, -1000, { x: 100, y: 100, width: 360, height: 480 }],
] as const)('moved by %s', (edge, dx, dy, expected) => {
  expect(moveByEdge(START, edge, dx, dy, SMALLEST)).toEqual(expected);
});
