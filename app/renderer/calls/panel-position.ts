/**
 * Works out where the call panel may stand in the visible window and remembers its place in
 * session storage. The bounds apply to the top left corner and already allow for the panel's size,
 * so clamping only compares coordinates. Failing storage is tolerated: reading gives null and
 * writing does nothing.
 */
export interface Position {
  readonly x: number;
  readonly y: number;
}

export interface Bounds {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

const STORAGE_KEY = 'nadri.call-panel-position.v1';
const MARGIN = 8;
const UNMEASURED = { width: 360, height: 64 };

/** Kept until the window closes. */
export function readCallPanelPosition(): Position | null {
  try {
    const stored = JSON.parse(sessionStorage.getItem(STORAGE_KEY) ?? 'null');
    // A missing entry parses to null and fails here, as do coordinates that aren't numbers.
    const isPosition = Number.isFinite(stored?.x) && Number.isFinite(stored?.y);
    return isPosition ? { x: stored.x, y: stored.y } : null;
  } catch {
    return null;
  }
}

export function storeCallPanelPosition(position: Position): void {
  try {
    sessionStorage.setItem(STORAGE_KEY, JSON.stringify(position));
  } catch {
    // The panel starts in its corner next time.
  }
}

/** Where the panel's top left corner may be. */
export function panelBounds(panel: HTMLElement): Bounds {
  const viewport = window.visualViewport;
  const { offsetLeft = 0, offsetTop = 0, width = innerWidth, height = innerHeight } = viewport ?? {};
  const root = getComputedStyle(document.documentElement);
  const length = (property: string) => Number.parseFloat(root.getPropertyValue(property)) || 0;
  const inset = (side: string) => length(`--safe-area-${side}`);
  // An element that isn't displayed measures 0, so the assumed size steps in.
  const size = {
    width: panel.offsetWidth || UNMEASURED.width,
    height: panel.offsetHeight || UNMEASURED.height,
  };
  const left = offsetLeft + inset('left') + MARGIN;
  // The system draws its own buttons over the title bar.
  const top = offsetTop + Math.max(inset('top'), length('--window-top')) + MARGIN;
  // In a window 1000 wide without insets, a panel of 360 gets left 8 and right 632. In one 300
  // wide, right would be negative and is raised to left.
  return {
    left,
    top,
    right: Math.max(left, offsetLeft + width - inset('right') - MARGIN - size.width),
    bottom: Math.max(top, offsetTop + height - inset('bottom') - MARGIN - size.height),
  };
}

export const clampPosition = ({ x, y }: Position, { left, top, right, bottom }: Bounds): Position => ({
  x: Math.max(left, Math.min(right, x)),
  y: Math.max(top, Math.min(bottom, y)),
});
