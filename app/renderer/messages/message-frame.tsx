/*
 * Lays out a message from three `div` wrappers that add their own class and a `data-slot` name. A
 * given class is added to the own one, while the other props are spread last, so a caller can
 * replace even `data-slot`.
 */
import type { ComponentProps } from 'react';
import styles from './message-frame.module.css';

type DivProps = ComponentProps<'div'>;

function classes(own: string | undefined, given: string | undefined): string {
  return given ? `${own} ${given}` : `${own}`;
}

/** One message: its avatar, then its content. The user's own messages stand at the end. */
export function MessageFrame({
  align = 'start',
  className,
  ...rest
}: DivProps & { align?: 'start' | 'end' }) {
  return (
    <div data-slot="message" data-align={align} className={classes(styles.frame, className)} {...rest} />
  );
}

export function MessageFrameAvatar({ className, ...rest }: DivProps) {
  return <div data-slot="message-avatar" className={classes(styles.avatar, className)} {...rest} />;
}

export function MessageFrameContent({ className, ...rest }: DivProps) {
  return <div data-slot="message-content" className={classes(styles.content, className)} {...rest} />;
}
