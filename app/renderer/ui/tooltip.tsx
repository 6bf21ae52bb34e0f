import { Tooltip as TooltipParts } from '@base-ui/react/tooltip';
import type { ReactElement } from 'react';
import styles from './tooltip.module.css';

interface TooltipProps {
  text: string;
  side?: 'top' | 'bottom' | 'left' | 'right';
  /** One button or link. Screen readers don't read the tooltip: without a text of its own it needs an `aria-label`. */
  children: ReactElement<Record<string, unknown>>;
}

export function Tooltip({ text, side, children }: TooltipProps) {
  return (
    <TooltipParts.Root disableHoverablePopup>
      <TooltipParts.Trigger render={children} />
      <TooltipParts.Portal>
        <TooltipParts.Positioner
          className={styles.positioner}
          side={side}
          sideOffset={6}
          collisionPadding={8}
        >
          <TooltipParts.Popup className={styles.tooltip}>{text}</TooltipParts.Popup>
        </TooltipParts.Positioner>
      </TooltipParts.Portal>
    </TooltipParts.Root>
  );
}
