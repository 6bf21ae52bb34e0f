import type { LinkPreview } from '@nadri/api-client';
import { createContext, useContext } from 'react';

/** What link cards need from the account. */
export interface LinkPreviewServices {
  /** Asks the service, which thereby learns the link: for plain chats only. */
  getLinkPreview(url: string): Promise<LinkPreview>;
  /** Reads the page from this device; null when there is nothing to show. */
  fetchLocalPreview(url: string): Promise<LinkPreview | null>;
  openLink(url: string): unknown;
}

export const LinkPreviewContext = createContext<LinkPreviewServices | null>(null);

export function useLinkPreviewServices(): LinkPreviewServices {
  const services = useContext(LinkPreviewContext);
  if (!services) throw new Error('This element belongs inside the workspace');
  return services;
}
