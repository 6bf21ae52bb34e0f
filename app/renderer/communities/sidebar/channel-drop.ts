/*
 * Works out from pointer coordinates and measured boxes where a dragged person, channel, pinned
 * channel or category would land, and where to draw the line that shows it. dropTarget hands
 * categories and pinned channels to their own helpers and handles people and ordinary channels
 * itself. Moves of channels and categories are tried on the community's structure first, and one
 * that comes to nothing yields null. The result describes the move for the caller to carry out.
 */
import type { Community } from '@nadri/api-client';
import {
  type ChannelPlace,
  type Placement,
  sortedCategories,
  withCategoryMoved,
  withChannelMoved,
} from '../channel-order';

/** How far from a category's section a channel may be dropped to leave the categories. */
const GAP_PX = 18;

export interface Box {
  readonly left: number;
  readonly right: number;
  readonly top: number;
  readonly bottom: number;
}

/** One section of the list as it lies on the screen. */
export interface SectionBox extends Box {
  readonly id: string;
  readonly kind: 'pinned' | 'uncategorized' | 'category';
  readonly header: Box | null;
  readonly rows: readonly (Box & { readonly channelId: string })[];
}

export type Dragged =
  | { readonly kind: 'channel'; readonly id: string }
  | { readonly kind: 'pinned'; readonly id: string }
  | { readonly kind: 'category'; readonly id: string }
  /** Somebody in a voice channel, by their user id. */
  | { readonly kind: 'person'; readonly id: string };

export type Drop =
  | { readonly kind: 'channel'; readonly place: ChannelPlace }
  | { readonly kind: 'pinned'; readonly targetId: string }
  | { readonly kind: 'category'; readonly neighbourId: string; readonly placement: Placement }
  | { readonly kind: 'person'; readonly channelId: string };

export interface DropTarget {
  readonly drop: Drop;
  /** Where a line shows the place; a section or channel is marked as a whole instead. */
  readonly line: { readonly left: number; readonly width: number; readonly top: number } | null;
  /**
   * The section or channel to mark as a whole: a channel for a dragged person, a category for a
   * channel dropped on its header.
   */
  readonly insideId: string | null;
}

/**
 * The right and bottom edges are outside, so a point on the border of two touching boxes belongs
 * to one of them.
 */
const holds = ({ left, right, top, bottom }: Box, x: number, y: number) =>
  x >= left && x < right && y >= top && y < bottom;

/**
 * The line is 8 px shorter than the box at either end: a box from 0 to 200 gives left 8 and width
 * 184, and one under 16 px wide gives width 0.
 */
const lineAt = ({ left, right }: Box, top: number) => ({
  left: left + 8,
  width: Math.max(0, right - left - 16),
  top,
});

/** Where something dragged would land; null where it would change nothing. */
export function dropTarget(
  community: Pick<Community, 'categories' | 'channels'>,
  pinnedIds: readonly string[],
  sections: readonly SectionBox[],
  dragged: Dragged,
  x: number,
  y: number,
  /** The channels that a dragged person may be moved to. */
  destinationIds: readonly string[] = [],
): DropTarget | null {
  if (dragged.kind === 'person') {
    const row = sections.flatMap(({ rows }) => rows).find((one) => holds(one, x, y));
    if (!row || !destinationIds.includes(row.channelId)) return null;
    return { drop: { kind: 'person', channelId: row.channelId }, line: null, insideId: row.channelId };
  }
  if (dragged.kind === 'category') return categoryTarget(community, sections, dragged.id, x, y);
  if (dragged.kind === 'pinned') return pinnedTarget(pinnedIds, sections, dragged.id, x, y);

  // Tries the move first, so a place that would leave the channel where it is gives null and shows
  // no line.
  const target = (place: ChannelPlace, line: DropTarget['line'], insideId: string | null = null) =>
    withChannelMoved(community, dragged.id, place)
      ? { drop: { kind: 'channel' as const, place }, line, insideId }
      : null;
  const outside: ChannelPlace = { categoryId: null };

  const section = sections.find((one) => holds(one, x, y));
  if (!section) {
    // Between sections, a near edge of a category stands for leaving the categories. With a
    // category from 100 to 200, y = 210 is 10 px below it and counts, while y = 225 is 25 px away
    // and doesn't.
    const edges = sections
      .filter(({ kind, left, right }) => kind === 'category' && x >= left && x < right)
      .flatMap((box) => [
        { box, edge: box.top, distance: box.top - y },
        { box, edge: box.bottom, distance: y - box.bottom },
      ])
      .filter(({ distance }) => distance >= 0 && distance <= GAP_PX);
    const nearest = edges.reduce<(typeof edges)[number] | undefined>(
      (best, edge) => (best && best.distance <= edge.distance ? best : edge),
      undefined,
    );
    return nearest ? target(outside, lineAt(nearest.box, nearest.edge)) : null;
  }
  if (section.kind === 'pinned') return null;
  if (section.kind === 'category' && section.header && holds(section.header, x, y)) {
    return target({ categoryId: section.id }, null, section.id);
  }
  const row = section.rows.find((one) => holds(one, x, y));
  if (!row) return null;
  const isLower = y >= (row.top + row.bottom) / 2;
  // Below the middle of a category's last row the channel leaves the categories, so the line goes
  // under the whole section instead of under the row.
  if (isLower && section.kind === 'category' && row === section.rows.at(-1)) {
    return target(outside, lineAt(section, section.bottom));
  }
  const placement = isLower ? 'after' : 'before';
  const categoryId = section.kind === 'category' ? section.id : null;
  return target(
    { categoryId, beside: { channelId: row.channelId, placement } },
    lineAt(row, isLower ? row.bottom : row.top),
  );
}

/** A category takes the place of the one it is dropped on. */
function categoryTarget(
  community: Pick<Community, 'categories' | 'channels'>,
  sections: readonly SectionBox[],
  categoryId: string,
  x: number,
  y: number,
): DropTarget | null {
  const section = sections.find((one) => one.kind === 'category' && holds(one, x, y));
  if (!section) return null;
  const ids = sortedCategories(community).map(({ id }) => id);
  // Dragged down, it goes after the target; dragged up, before it. In the order A, B, C, dropping
  // A on C gives 'after' and C on A gives 'before'.
  const placement = ids.indexOf(section.id) > ids.indexOf(categoryId) ? 'after' : 'before';
  if (!withCategoryMoved(community, categoryId, section.id, placement)) return null;
  const top = placement === 'after' ? section.bottom : section.top;
  return {
    drop: { kind: 'category', neighbourId: section.id, placement },
    line: lineAt(section, top),
    insideId: null,
  };
}

function pinnedTarget(
  pinnedIds: readonly string[],
  sections: readonly SectionBox[],
  channelId: string,
  x: number,
  y: number,
): DropTarget | null {
  const rows = sections.find(({ kind }) => kind === 'pinned')?.rows ?? [];
  const row = rows.find((one) => holds(one, x, y));
  if (!row || row.channelId === channelId) return null;
  // The drop names only the target; the side is for the line, and follows from which of the two
  // comes first in the pinned order.
  const isBelow = pinnedIds.indexOf(row.channelId) > pinnedIds.indexOf(channelId);
  return {
    drop: { kind: 'pinned', targetId: row.channelId },
    line: lineAt(row, isBelow ? row.bottom : row.top),
    insideId: null,
  };
}
