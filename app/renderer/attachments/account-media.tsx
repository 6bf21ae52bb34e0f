import type { ReactNode } from 'react';
import { type MediaServices, MediaServicesContext } from './media-services';
import { MediaViewerHost } from './viewer/media-viewer-host';

/** Lets everything inside show the account's pictures and videos, and open them. */
export function AccountMedia({ services, children }: { services: MediaServices; children: ReactNode }) {
  return (
    <MediaServicesContext value={services}>
      <MediaViewerHost>{children}</MediaViewerHost>
    </MediaServicesContext>
  );
}
