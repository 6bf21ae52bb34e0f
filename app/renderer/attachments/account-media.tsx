/*
 * Hands one services object down through three contexts, so that components deep inside get what
 * they need without passing it on as properties. The viewer's host sits innermost, around the
 * children, so both it and they can read all three.
 */
import type { ReactNode } from 'react';
import { LinkPreviewContext, type LinkPreviewServices } from '../messages/link-preview/link-preview-services';
import { type MediaServices, MediaServicesContext } from './media-services';
import { type Uploads, UploadsContext } from './uploads/uploads-context';
import { MediaViewerHost } from './viewer/media-viewer-host';

interface AccountMediaProps {
  /**
   * The whole object serves as the media services; uploads and link previews are also given out
   * separately, each in its own context.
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
