import { type ReactNode, useRef, useState } from 'react';
import styles from './list-menu.module.css';
import { ContextMenu, ContextMenuTrigger, MenuContent } from './menu';

interface ListMenuProps {
  className?: string;
  /** What was pressed; null where there is no menu. */
  keyOf: (target: Element) => string | null;
  /** The menu's items; null or false when there are none. */
  items: (key: string) => ReactNode;
  /** Gets the focus afterwards. */
  rowOf?: (key: string) => HTMLElement | null;
  children: ReactNode;
}

/** One context menu for all rows inside, whose items are those of the row it was opened on. */
export function ListMenu({ className = styles.area, keyOf, items, rowOf, children }: ListMenuProps) {
  const [key, setKey] = useState<string | null>(null);
  const pressed = useRef<string | null>(null);
  /** The finger that opened the menu by resting on a row: its release is neither a click nor a press elsewhere. */
  const heldByTouch = useRef(false);
  const notePressed = (target: EventTarget) => {
    pressed.current = target instanceof Element ? keyOf(target) : null;
  };
  const content = key !== null && items(key);

  return (
    <ContextMenu
      onOpenChange={(open, details) => {
        if (!open) {
          if (heldByTouch.current && details.event.type.startsWith('mouse')) details.cancel();
          return;
        }
        if (pressed.current === null || !items(pressed.current)) {
          details.cancel();
          return;
        }
        if (details.event.type.startsWith('touch')) {
          heldByTouch.current = true;
          const release = () => {
            heldByTouch.current = false;
          };
          window.addEventListener('pointerdown', release, { once: true, capture: true });
        }
        setKey(pressed.current);
      }}
    >
      <ContextMenuTrigger
        data-slot="context-menu-trigger"
        className={className}
        onPointerDownCapture={(event) => notePressed(event.target)}
        onContextMenuCapture={(event) => notePressed(event.target)}
        onClickCapture={(event) => {
          if (!heldByTouch.current) return;
          event.preventDefault();
          event.stopPropagation();
        }}
      >
        {children}
      </ContextMenuTrigger>
      {content && (
        <MenuContent finalFocus={() => openedDialog() ?? rowOf?.(key) ?? null}>{content}</MenuContent>
      )}
    </ContextMenu>
  );
}

/** An item may have opened a dialog, which has the focus by the time the menu is gone. */
function openedDialog(): HTMLElement | null {
  const { activeElement } = document;
  return activeElement instanceof HTMLElement && activeElement.closest('[aria-modal="true"]')
    ? activeElement
    : null;
}
