/*
 * Publishes one account's services through three contexts, so that components below can ask for
 * just the part they use. The viewer host sits innermost, which lets it read all of them, as the
 * children can.
 */
import type { ReactNode } from 'react';
import { type MediaServices, MediaServicesContext } from '../attachments/media-services';
import { type Uploads, UploadsContext } from '../attachments/uploads/uploads-context';
import { MediaViewerHost } from '../attachments/viewer/media-viewer-host';
import { LinkPreviewContext, type LinkPreviewServices } from './link-preview/link-preview-services';

interface AccountMediaProps {
  /**
   * Should stay the same object between redraws, because a new one redraws every component that
   * reads the media context.
   */
  services: MediaServices & { readonly uploads: Uploads; readonly linkPreviews: LinkPreviewServices };
  children: ReactNode;
}

/** Provides everything inside with the account's pictures, videos, link previews and uploads. */
export function AccountMedia({ services, children }: AccountMediaProps) {
  return (
    <MediaServicesContext value={services}>
      <UploadsContext value={services.uploads}>
        <LinkPreviewContext value={services.linkPreviews}>
          <MediaViewerHost>{children}</MediaViewerHost>
        </LinkPreviewContext>
      </UploadsContext>
    </MediaServicesContext>
  );
}
