/*
 * Wraps the kit's popover and makes it a non-modal layer, so that Escape closes it only while it
 * is on top, and a dialog opening over it closes it.
 */
import { Popover as PopoverParts } from '@base-ui/react/popover';
import type { ReactNode } from 'react';
import { MODAL_GESTURE_BOUNDARY } from './gesture-boundary';
import { usePopupLayer } from './layers';
import styles from './popover.module.css';

export function Popover(props: Omit<PopoverParts.Root.Props, 'actionsRef'>) {
  // The hook's props come last because its onOpenChange must replace the caller's. It passes
  // changes on to that one, except for Escape, which it leaves to the layer stack.
  return <PopoverParts.Root {...props} {...usePopupLayer(false, props)} />;
}

export const PopoverTrigger = PopoverParts.Trigger;

interface PopoverContentProps {
  /** Read out when it opens. */
  label: string;
  className?: string;
  side?: 'top' | 'bottom' | 'left' | 'right';
  align?: 'start' | 'center' | 'end';
  children: ReactNode;
}

export function PopoverContent({ label, className, side, align = 'start', children }: PopoverContentProps) {
  return (
    <PopoverParts.Portal>
      <PopoverParts.Positioner
        className={styles.positioner}
        side={side}
        align={align}
        sideOffset={8}
        collisionPadding={8}
      >
        <PopoverParts.Popup
          {...{ [MODAL_GESTURE_BOUNDARY]: '' }}
          aria-label={label}
          className={[styles.popover, className].filter(Boolean).join(' ')}
        >
          {children}
        </PopoverParts.Popup>
      </PopoverParts.Positioner>
    </PopoverParts.Portal>
  );
}
