import type { LucideIcon } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import styles from './offer.module.css';

interface OfferProps extends Omit<ComponentProps<'section'>, 'title'> {
  icon: LucideIcon;
  /** "soft" beside an offer of more weight, "off" for what is switched off. */
  tone?: 'soft' | 'off';
  title: string;
  text: string;
  /** Its buttons. */
  children: ReactNode;
}

/** Something that the user may want to set up, over the application. */
export function Offer({ icon: Icon, tone, title, text, children, ...section }: OfferProps) {
  return (
    <div className={styles.frame}>
      <section className={styles.offer} {...section}>
        <span className={styles.icon} data-tone={tone}>
          <Icon size={20} aria-hidden="true" />
        </span>
        <div className={styles.text}>
          <b>{title}</b>
          <p>{text}</p>
        </div>
        <div className={styles.actions}>{children}</div>
      </section>
    </div>
  );
}
