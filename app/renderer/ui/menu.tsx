import { ContextMenu as ContextMenuParts } from '@base-ui/react/context-menu';
import { Menu as MenuParts } from '@base-ui/react/menu';
import { Check, ChevronRight } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { MODAL_GESTURE_BOUNDARY } from './gesture-boundary';
import { usePopupLayer } from './layers';
import styles from './menu.module.css';

/** Opens from its `MenuTrigger`. */
export function Menu(props: Omit<MenuParts.Root.Props, 'actionsRef'>) {
  return <MenuParts.Root {...props} {...usePopupLayer(false, props)} />;
}

export const MenuTrigger = MenuParts.Trigger;

/** Opens where its `ContextMenuTrigger` was clicked with the right button or held. */
export function ContextMenu(props: Omit<ContextMenuParts.Root.Props, 'actionsRef'>) {
  return <ContextMenuParts.Root {...props} {...usePopupLayer(false, props)} />;
}

export const ContextMenuTrigger = ContextMenuParts.Trigger;

interface MenuContentProps {
  className?: string;
  /** Where a menu without a trigger opens, such as the place of a long press. */
  point?: { readonly x: number; readonly y: number };
  /** The name of a menu without a trigger. */
  label?: string;
  /** Which end of the trigger the menu lines up with. */
  align?: 'start' | 'end';
  alignOffset?: number;
  /** Gives what gets the focus afterwards, in place of the trigger; false leaves it where it is. */
  finalFocus?: () => HTMLElement | null | false;
  children: ReactNode;
}

export function MenuContent({
  className,
  point,
  label,
  align = 'start',
  alignOffset,
  finalFocus,
  children,
}: MenuContentProps) {
  return (
    <MenuParts.Portal>
      <MenuParts.Positioner
        className={styles.positioner}
        anchor={point && { getBoundingClientRect: () => new DOMRect(point.x, point.y) }}
        align={align}
        alignOffset={alignOffset}
        sideOffset={point ? 0 : 6}
        collisionPadding={8}
      >
        <MenuParts.Popup
          {...{ [MODAL_GESTURE_BOUNDARY]: '' }}
          aria-label={label}
          className={[styles.menu, className].filter(Boolean).join(' ')}
          finalFocus={finalFocus}
        >
          {children}
        </MenuParts.Popup>
      </MenuParts.Positioner>
    </MenuParts.Portal>
  );
}

interface MenuItemProps extends Omit<ComponentProps<typeof MenuParts.Item>, 'className'> {
  icon?: ReactNode;
  /** Such an item comes last, after a `MenuSeparator`. */
  danger?: boolean;
}

export function MenuItem({ icon, danger, children, ...item }: MenuItemProps) {
  return (
    <MenuParts.Item className={styles.item} data-danger={danger || undefined} {...item}>
      {icon}
      <span className={styles.label}>{children}</span>
    </MenuParts.Item>
  );
}

/** A menu's first lines: many small choices side by side. */
export function MenuGrid({ label, children }: { label: string; children: ReactNode }) {
  return (
    <MenuParts.Group aria-label={label} className={styles.grid}>
      {children}
    </MenuParts.Group>
  );
}

export function MenuGridItem(item: Omit<ComponentProps<typeof MenuParts.Item>, 'className'>) {
  return <MenuParts.Item className={styles.cell} {...item} />;
}

interface MenuCheckItemProps {
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
  children: ReactNode;
}

export function MenuCheckItem({ onChange, children, ...item }: MenuCheckItemProps) {
  return (
    <MenuParts.CheckboxItem className={styles.item} onCheckedChange={onChange} {...item}>
      <span className={styles.label}>{children}</span>
      <MenuParts.CheckboxItemIndicator className={styles.trailing} render={<Check aria-hidden="true" />} />
    </MenuParts.CheckboxItem>
  );
}

interface MenuSliderProps {
  label: string;
  value: number;
  min: number;
  max: number;
  step: number;
  /** The value as people read it, such as "120%". */
  valueText: string;
  onChange: (value: number) => void;
}

/** A value on a scale; the arrow keys change it while the line is chosen. */
export function MenuSlider({ label, value, min, max, step, valueText, onChange }: MenuSliderProps) {
  return (
    <MenuParts.Item
      className={[styles.item, styles.slider].join(' ')}
      closeOnClick={false}
      role="slider"
      aria-label={label}
      aria-valuemin={min}
      aria-valuemax={max}
      aria-valuenow={value}
      aria-valuetext={valueText}
      onKeyDown={(event) => {
        const steps = { ArrowRight: 1, ArrowLeft: -1, PageUp: 10, PageDown: -10 }[event.key];
        if (!steps) return;
        onChange(Math.min(max, Math.max(min, value + steps * step)));
        // The left arrow would close the menu.
        event.stopPropagation();
      }}
    >
      <input
        type="range"
        tabIndex={-1}
        aria-hidden="true"
        {...{ value, min, max, step }}
        style={{ '--filled': `${((value - min) / (max - min)) * 100}%` } as React.CSSProperties}
        onChange={({ target }) => onChange(target.valueAsNumber)}
      />
      <span aria-hidden="true">{valueText}</span>
    </MenuParts.Item>
  );
}

export function MenuLabel({ children }: { children: ReactNode }) {
  return <div className={styles.heading}>{children}</div>;
}

export function MenuSeparator() {
  return <MenuParts.Separator className={styles.separator} />;
}

interface SubMenuProps {
  label: ReactNode;
  icon?: ReactNode;
  disabled?: boolean;
  children: ReactNode;
}

export function SubMenu({ label, icon, disabled, children }: SubMenuProps) {
  return (
    <MenuParts.SubmenuRoot disabled={disabled}>
      <MenuParts.SubmenuTrigger className={styles.item}>
        {icon}
        <span className={styles.label}>{label}</span>
        <ChevronRight className={styles.trailing} aria-hidden="true" />
      </MenuParts.SubmenuTrigger>
      <MenuContent alignOffset={-6}>{children}</MenuContent>
    </MenuParts.SubmenuRoot>
  );
}
