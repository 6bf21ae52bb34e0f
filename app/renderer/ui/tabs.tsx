/*
 * Wraps Base UI's tabs in the app's styles and adds one behaviour: the list keeps its selected tab
 * scrolled into view. The list finds that tab by the `data-slot` that the trigger sets and the
 * `data-active` that Base UI puts on it.
 */
import { Tabs as TabsParts } from '@base-ui/react/tabs';
import { type ComponentProps, type Ref, useEffect, useRef } from 'react';
import styles from './tabs.module.css';

/**
 * Base UI also takes a function as `className`; only strings are allowed here, because `join`
 * couldn't merge a function.
 */
type WithClassName<Props> = Omit<Props, 'className'> & { className?: string };

const join = (...names: (string | undefined)[]) => names.filter(Boolean).join(' ');

export function Tabs({ className, ...rest }: WithClassName<ComponentProps<typeof TabsParts.Root>>) {
  return <TabsParts.Root className={join(styles.tabs, className)} {...rest} />;
}

interface TabsListProps extends WithClassName<ComponentProps<typeof TabsParts.List>> {
  variant?: 'default' | 'line';
  ref?: Ref<HTMLDivElement>;
}

export function TabsList({ className, variant = 'default', ref, ...rest }: TabsListProps) {
  const list = useRef<HTMLDivElement | null>(null);
  useEffect(() => {
    const element = list.current!;
    const showSelected = () =>
      element
        .querySelector('[data-slot="tabs-trigger"][data-active]')
        ?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
    // The observer reports only later changes, so the tab selected at the start is shown by hand.
    // The attribute sits on the tabs, not on the list, hence `subtree`.
    showSelected();
    const observer = new MutationObserver(showSelected);
    observer.observe(element, { subtree: true, attributeFilter: ['data-active'] });
    return () => observer.disconnect();
  }, []);
  return (
    <TabsParts.List
      ref={(element) => {
        // The element serves both the effect above and the caller's ref. A cleanup function
        // returned by the caller's ref is handed on to React.
        list.current = element;
        if (typeof ref === 'function') return ref(element);
        if (ref) ref.current = element;
      }}
      data-slot="tabs-list"
      data-variant={variant}
      data-horizontal-gesture="true"
      className={join(styles.list, className)}
      {...rest}
    />
  );
}

export function TabsTrigger({ className, ...rest }: WithClassName<ComponentProps<typeof TabsParts.Tab>>) {
  return <TabsParts.Tab data-slot="tabs-trigger" className={join(styles.tab, className)} {...rest} />;
}

export function TabsContent({ className, ...rest }: WithClassName<ComponentProps<typeof TabsParts.Panel>>) {
  return <TabsParts.Panel data-slot="tabs-content" className={join(styles.panel, className)} {...rest} />;
}
