/*
 * Computes sidebar widths without touching the page; callers pass in the storage and the window's
 * width. A layout is never changed in place: resizing and resetting return a new one. The saved
 * width and the shown width differ, since a small window limits only what is shown. Key presses
 * are first turned into a requested width, which then goes through the same resizing as a drag.
 */
import type { WorkspaceName } from './navigation';

export interface WorkspaceSidebarLayout {
  readonly messengerWidth: number;
  /** To a strip with the avatars. */
  readonly messengerCollapsed: boolean;
  readonly communityWidth: number;
}

const STORAGE_KEY = 'nadri.workspace-sidebar-layout';
const DEFAULT_WIDTH = 320;
/**
 * The community's minimum equals its default, so that sidebar can only be made wider than it
 * starts.
 */
export const MIN_WIDTH = { messenger: 240, community: 320 };
const MAX_WIDTH = 640;
export const COLLAPSED_WIDTH = 72;
/** A messenger sidebar made narrower than this collapses. */
const COLLAPSE_BELOW = 160;

const defaultLayout: WorkspaceSidebarLayout = {
  messengerWidth: DEFAULT_WIDTH,
  messengerCollapsed: false,
  communityWidth: DEFAULT_WIDTH,
};

/**
 * If max is below min, min wins.
 */
function clamp(value: number, min: number, max: number): number {
  return Math.min(Math.max(min, max), Math.max(min, value));
}

/**
 * Falls back to the defaults when there is no storage, when reading throws or when the text isn't
 * JSON. Valid JSON of another shape, such as 7 or null, has none of the fields and ends up with
 * the same values.
 */
export function readSidebarLayout(storage: Pick<Storage, 'getItem'> | undefined): WorkspaceSidebarLayout {
  let stored: Partial<Record<keyof WorkspaceSidebarLayout, unknown>> | null;
  try {
    stored = JSON.parse(storage?.getItem(STORAGE_KEY) ?? 'null');
  } catch {
    return defaultLayout;
  }
  const width = (value: unknown, min: number) =>
    clamp(Number.isFinite(value) ? (value as number) : DEFAULT_WIDTH, min, MAX_WIDTH);
  return {
    messengerWidth: width(stored?.messengerWidth, MIN_WIDTH.messenger),
    messengerCollapsed: stored?.messengerCollapsed === true,
    communityWidth: width(stored?.communityWidth, MIN_WIDTH.community),
  };
}

export function saveSidebarLayout(
  layout: WorkspaceSidebarLayout,
  storage: Pick<Storage, 'setItem'> | undefined,
): void {
  try {
    storage?.setItem(STORAGE_KEY, JSON.stringify(layout));
  } catch {
    // The sidebar is as wide as it is until the next start.
  }
}

/**
 * The width the user chose, regardless of the window. Only the messenger can be collapsed.
 */
export function sidebarWidth(layout: WorkspaceSidebarLayout, workspace: WorkspaceName): number {
  if (workspace === 'community') return layout.communityWidth;
  return layout.messengerCollapsed ? COLLAPSED_WIDTH : layout.messengerWidth;
}

export function resetSidebarLayout(
  layout: WorkspaceSidebarLayout,
  workspace: WorkspaceName,
): WorkspaceSidebarLayout {
  return workspace === 'community'
    ? { ...layout, communityWidth: DEFAULT_WIDTH }
    : { ...layout, messengerWidth: DEFAULT_WIDTH, messengerCollapsed: false };
}

/** What the chat beside the sidebar leaves, though never less than the sidebar needs. */
export function maxSidebarWidth(workspace: WorkspaceName, windowWidth: number): number {
  // The limit drops when a window grows past the threshold: 1199 leaves 899, cut to 640, but 1200
  // leaves 560.
  const left = windowWidth - (windowWidth >= 1200 ? 640 : 300);
  return clamp(left, MIN_WIDTH[workspace], MAX_WIDTH);
}

/**
 * The layout itself stays as it is, so a sidebar of 640 shown at 500 in a window of 800 px gets
 * its width back when the window grows.
 */
export function effectiveSidebarWidth(
  layout: WorkspaceSidebarLayout,
  workspace: WorkspaceName,
  windowWidth: number,
): number {
  return Math.min(sidebarWidth(layout, workspace), maxSidebarWidth(workspace, windowWidth));
}

export function resizeSidebar(
  layout: WorkspaceSidebarLayout,
  workspace: WorkspaceName,
  requested: number,
  windowWidth: number,
): WorkspaceSidebarLayout {
  // The collapse check below must use the requested width, since the clamped one is never under
  // 240. Collapsing leaves messengerWidth alone.
  const width = clamp(requested, MIN_WIDTH[workspace], maxSidebarWidth(workspace, windowWidth));
  if (workspace === 'community') return { ...layout, communityWidth: width };
  if (requested < COLLAPSE_BELOW) return { ...layout, messengerCollapsed: true };
  return { ...layout, messengerCollapsed: false, messengerWidth: width };
}

const KEY_STEP = 16;

/** The width that an arrow key on the separator asks for. */
export function widthAfterKey(
  key: 'ArrowLeft' | 'ArrowRight',
  layout: WorkspaceSidebarLayout,
  workspace: WorkspaceName,
  windowWidth: number,
): number {
  const width = effectiveSidebarWidth(layout, workspace, windowWidth);
  const isMessenger = workspace === 'messenger';
  if (key === 'ArrowRight') {
    // A plain step from the strip would ask for 72 + 16 = 88, which is still below 160 and would
    // leave it collapsed.
    return isMessenger && layout.messengerCollapsed ? MIN_WIDTH.messenger : width + KEY_STEP;
  }
  // At the minimum a plain step would ask for 224 and be raised to 240 again. Asking for 159
  // collapses the sidebar instead.
  return isMessenger && width <= MIN_WIDTH.messenger ? COLLAPSE_BELOW - 1 : width - KEY_STEP;
}
