/*
 * Renders a group of toggles that share one look. The group writes its options to data attributes
 * for the styles and passes them through a context, from which its items read them. What the group
 * sets wins over what an item sets.
 */
import { Toggle } from '@base-ui/react/toggle';
import { ToggleGroup as ToggleGroupRoot } from '@base-ui/react/toggle-group';
import { type ComponentProps, type CSSProperties, createContext, useContext } from 'react';
import styles from './toggle-group.module.css';

interface ToggleLook {
  variant?: 'default' | 'outline';
  size?: 'default' | 'sm' | 'lg';
}

interface ToggleGroupOptions extends ToggleLook {
  /** In steps of 4 px; 0 joins the items into one control. */
  spacing?: number;
  orientation?: 'horizontal' | 'vertical';
}

const GroupOptions = createContext<ToggleGroupOptions>({
  variant: 'default',
  size: 'default',
  spacing: 2,
  orientation: 'horizontal',
});

/**
 * `style` is left out because the group sets `--gap` there, and `rest`, which is spread later,
 * would replace it.
 */
interface ToggleGroupProps<Value extends string>
  extends Omit<ComponentProps<typeof ToggleGroupRoot<Value>>, 'className' | 'orientation' | 'style'>,
    ToggleGroupOptions {
  className?: string;
}

/**
 * `variant` and `size` get no default here: as undefined they leave the choice to the items.
 */
export function ToggleGroup<Value extends string>({
  className,
  variant,
  size,
  spacing = 2,
  orientation = 'horizontal',
  children,
  ...rest
}: ToggleGroupProps<Value>) {
  return (
    <ToggleGroupRoot<Value>
      data-slot="toggle-group"
      data-variant={variant}
      data-size={size}
      data-spacing={spacing}
      data-orientation={orientation}
      orientation={orientation}
      style={{ '--gap': spacing } as CSSProperties}
      className={[styles.group, className].filter(Boolean).join(' ')}
      {...rest}
    >
      <GroupOptions value={{ variant, size, spacing, orientation }}>{children}</GroupOptions>
    </ToggleGroupRoot>
  );
}

interface ToggleGroupItemProps extends Omit<ComponentProps<typeof Toggle>, 'className'>, ToggleLook {
  className?: string;
}

export function ToggleGroupItem({
  className,
  variant = 'default',
  size = 'default',
  ...rest
}: ToggleGroupItemProps) {
  // With no `size` on the group and "sm" on the item, `group.size ?? size` gives "sm"; with "lg"
  // on the group it gives "lg".
  const group = useContext(GroupOptions);
  return (
    <Toggle
      data-slot="toggle-group-item"
      data-variant={group.variant ?? variant}
      data-size={group.size ?? size}
      data-spacing={group.spacing}
      className={[styles.item, className].filter(Boolean).join(' ')}
      {...rest}
    />
  );
}
