import type { MouseEvent } from 'react';

const EDGE_PX = 8;

/** Opens the context menu around a "more" button, at the button's lower right corner. */
export function openContextMenuFrom(event: MouseEvent<HTMLElement>, trigger?: Element | null): void {
  event.preventDefault();
  event.stopPropagation();
  const button = event.currentTarget;
  const { right, bottom } = button.getBoundingClientRect();
  (trigger ?? button.closest('[data-slot="context-menu-trigger"]'))?.dispatchEvent(
    new window.MouseEvent('contextmenu', {
      bubbles: true,
      cancelable: true,
      clientX: Math.min(window.innerWidth - EDGE_PX, right),
      clientY: Math.min(window.innerHeight - EDGE_PX, bottom),
    }),
  );
}
