/*
 * Holds the sidebar layout in React state and lets the user change it on a separator by pointer,
 * arrow keys or double click. The separator keeps no width of its own: it passes each new layout
 * to onChange and draws what comes back. A drag is remembered from pointer down until the pointer
 * is released, cancelled or loses its capture.
 */
import { type KeyboardEvent, type PointerEvent, useEffect, useRef, useState } from 'react';
import { guardedLocalStorage } from '../../core/guarded-storage';
import type { WorkspaceName } from './navigation';
import {
  COLLAPSED_WIDTH,
  effectiveSidebarWidth,
  MIN_WIDTH,
  maxSidebarWidth,
  readSidebarLayout,
  resetSidebarLayout,
  resizeSidebar,
  saveSidebarLayout,
  type WorkspaceSidebarLayout,
  widthAfterKey,
} from './sidebar-layout';
import styles from './sidebar-resizer.module.css';

/**
 * Storage is read once, on the first render. The layout is written back after mounting and after
 * each change, also during a drag.
 */
export function useSidebarLayout() {
  const [layout, setLayout] = useState(() => readSidebarLayout(guardedLocalStorage));
  useEffect(() => saveSidebarLayout(layout, guardedLocalStorage), [layout]);
  return [layout, setLayout] as const;
}

/**
 * Renders again on every resize, so that the limits follow the window.
 */
function useWindowWidth(): number {
  const [width, setWidth] = useState(window.innerWidth);
  useEffect(() => {
    const update = () => setWidth(window.innerWidth);
    window.addEventListener('resize', update);
    return () => window.removeEventListener('resize', update);
  }, []);
  return width;
}

interface SidebarResizerProps {
  layout: WorkspaceSidebarLayout;
  workspace: WorkspaceName;
  onChange: (layout: WorkspaceSidebarLayout) => void;
}

export function SidebarResizer({ layout, workspace, onChange }: SidebarResizerProps) {
  const windowWidth = useWindowWidth();
  /** Every step is counted from where the drag began, so that the collapsed strip can be left again. */
  const drag = useRef<{ startX: number; startWidth: number; layout: WorkspaceSidebarLayout } | null>(null);
  const [resizing, setResizing] = useState(false);
  const width = effectiveSidebarWidth(layout, workspace, windowWidth);

  function begin(event: PointerEvent<HTMLElement>) {
    // Only the main button starts a drag.
    if (event.button !== 0 || event.detail > 1) return;
    event.preventDefault();
    // Focused by hand because the default action is cancelled; the arrow keys then work right
    // after a press.
    event.currentTarget.focus();
    // Moves keep arriving here when the pointer runs ahead of the separator.
    event.currentTarget.setPointerCapture(event.pointerId);
    // Starts from the width shown, which may be less than the saved one, so that the separator
    // doesn't jump.
    drag.current = { startX: event.clientX, startWidth: width, layout };
    setResizing(true);
  }

  function move(event: PointerEvent) {
    if (!drag.current) return;
    // From 320, a pointer 200 px to the left asks for 120 and collapses the messenger. Coming back
    // to 100 px left asks for 220, which opens it at 240.
    const requested = drag.current.startWidth + event.clientX - drag.current.startX;
    onChange(resizeSidebar(drag.current.layout, workspace, requested, windowWidth));
  }

  // May run twice for one drag, as releasing the pointer also ends its capture; the second call
  // changes nothing.
  function end() {
    drag.current = null;
    setResizing(false);
  }

  function resizeByKey(event: KeyboardEvent) {
    if (event.key !== 'ArrowLeft' && event.key !== 'ArrowRight') return;
    event.preventDefault();
    const requested = widthAfterKey(event.key, layout, workspace, windowWidth);
    onChange(resizeSidebar(layout, workspace, requested, windowWidth));
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a line between two texts can't be moved
    <div
      role="separator"
      aria-label="Изменить ширину сайдбара"
      aria-orientation="vertical"
      aria-valuemin={workspace === 'community' ? MIN_WIDTH.community : COLLAPSED_WIDTH}
      aria-valuemax={maxSidebarWidth(workspace, windowWidth)}
      aria-valuenow={width}
      tabIndex={0}
      className={styles.resizer}
      data-resizing={resizing || undefined}
      onPointerDown={begin}
      onPointerMove={move}
      onPointerUp={end}
      onPointerCancel={end}
      onLostPointerCapture={end}
      onKeyDown={resizeByKey}
      onDoubleClick={(event) => {
        event.preventDefault();
        // Without this, a later move could overwrite the reset with a width counted from the old
        // layout.
        end();
        onChange(resetSidebarLayout(layout, workspace));
      }}
    />
  );
}
