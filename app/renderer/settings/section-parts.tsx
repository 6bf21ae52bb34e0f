import { type ReactNode, useEffect, useId, useRef } from 'react';
import styles from './section-parts.module.css';

/** What a section is called and what it is for. */
export function SettingsSectionHeader({ title, children }: { title: string; children: ReactNode }) {
  return (
    <header className={styles.header}>
      <h2>{title}</h2>
      <p>{children}</p>
    </header>
  );
}

interface SettingsCardProps {
  title: string;
  description?: ReactNode;
  /** At the right end of the title. */
  action?: ReactNode;
  children?: ReactNode;
}

export function SettingsCard({ title, description, action, children }: SettingsCardProps) {
  const id = useId();
  return (
    <section className={styles.card} aria-labelledby={id}>
      <div className={styles.cardHead}>
        <h3 id={id}>{title}</h3>
        {action}
      </div>
      {description && <p className={styles.description}>{description}</p>}
      {children && <div className={styles.content}>{children}</div>}
    </section>
  );
}

/** The label of a switch or checkbox with a line on what it does. */
export function OptionText({ title, children }: { title: string; children?: ReactNode }) {
  return (
    <span className={styles.option}>
      <span>{title}</span>
      {children && <small>{children}</small>}
    </span>
  );
}

export function Hint({ children }: { children: ReactNode }) {
  return <p className={styles.hint}>{children}</p>;
}

/** Fields side by side where there is room. */
export function FieldGrid({ children }: { children: ReactNode }) {
  return <div className={styles.grid}>{children}</div>;
}

/** Names and values in two columns. */
export function Facts({ facts }: { facts: readonly (readonly [name: string, value: string])[] }) {
  return (
    <dl className={styles.facts}>
      {facts.map(([name, value]) => (
        <div key={name}>
          <dt>{name}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Scrolls into view when it appears, as the button that caused it may be far away. */
export function Shown({ at, children }: { at: 'center' | 'nearest'; children: ReactNode }) {
  const element = useRef<HTMLDivElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: only when it appears
  useEffect(() => {
    element.current?.scrollIntoView({ block: at });
  }, []);
  return <div ref={element}>{children}</div>;
}
