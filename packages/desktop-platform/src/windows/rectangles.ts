import type { Rectangle } from '../platform';

/**
 * Bounds after the pointer moved a window (no edge) or some of its edges, for example "nw". The opposite edges stay
 * where they are, also when the window is as small as it may be.
 */
export function moveByEdge(
  start: Rectangle,
  edge: string | null,
  dx: number,
  dy: number,
  smallest: { width: number; height: number },
): Rectangle {
  if (edge === null) return { ...start, x: start.x + dx, y: start.y + dy };
  const widthChange = edge.includes('e') ? dx : edge.includes('w') ? -dx : 0;
  const heightChange = edge.includes('s') ? dy : edge.includes('n') ? -dy : 0;
  const width = Math.max(smallest.width, start.width + widthChange);
  const height = Math.max(smallest.height, start.height + heightChange);
  return {
    x: edge.includes('w') ? start.x + start.width - width : start.x,
    y: edge.includes('n') ? start.y + start.height - height : start.y,
    width,
    height,
  };
}

/** The rectangle moved into another by the shortest way, and cut where it is larger. */
export function moveInto(inner: Rectangle, outer: Rectangle): Rectangle {
  const width = Math.min(inner.width, outer.width);
  const height = Math.min(inner.height, outer.height);
  return {
    x: Math.min(Math.max(inner.x, outer.x), outer.x + outer.width - width),
    y: Math.min(Math.max(inner.y, outer.y), outer.y + outer.height - height),
    width,
    height,
  };
}

/** Area that two rectangles share. */
export function overlap(one: Rectangle, other: Rectangle): number {
  const width = Math.min(one.x + one.width, other.x + other.width) - Math.max(one.x, other.x);
  const height = Math.min(one.y + one.height, other.y + other.height) - Math.max(one.y, other.y);
  return Math.max(0, width) * Math.max(0, height);
}
