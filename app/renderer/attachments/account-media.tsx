import type { ReactNode } from 'react';
import { type MediaServices, MediaServicesContext } from './media-services';
import { type Uploads, UploadsContext } from './uploads/uploads-context';
import { MediaViewerHost } from './viewer/media-viewer-host';

interface AccountMediaProps {
  services: MediaServices & { readonly uploads: Uploads };
  children: ReactNode;
}

/** Lets everything inside show the account's pictures and videos, open them, and see what is being uploaded. */
export function AccountMedia({ services, children }: AccountMediaProps) {
  return (
    <MediaServicesContext value={services}>
      <UploadsContext value={services.uploads}>
        <MediaViewerHost>{children}</MediaViewerHost>
      </UploadsContext>
    </MediaServicesContext>
  );
}
