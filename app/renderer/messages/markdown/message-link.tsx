import type { MouseEvent, ReactNode } from 'react';
import { isSafeMessageLink } from '../../content/markdown/document';

export type OpenLink = (url: string) => unknown;

interface MessageLinkProps {
  href: string;
  /** The text of the link. */
  label: string;
  openLink?: OpenLink;
  children: ReactNode;
}

/** A link from a message; one to anything but a web page or an address for letters is plain text. */
export function MessageLink({ href, label, openLink, children }: MessageLinkProps) {
  if (!isSafeMessageLink(href)) return children;
  const open = (event: MouseEvent) => {
    if (!openLink || event.button > 1) return;
    event.preventDefault();
    openLink(href);
  };
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      // A text may name another address than the one that opens.
      title={label === href ? undefined : href}
      onClick={open}
      onAuxClick={open}
    >
      {children}
    </a>
  );
}
