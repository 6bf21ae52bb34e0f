import { createRoot } from 'react-dom/client';
import type { ImageViewerApi } from '../src/bridge/viewer-apis';
import { AttachmentBlobCache } from './attachments/blobs/attachment-blob-cache';
import { type MediaServices, MediaServicesContext } from './attachments/media-services';
import { VideoElementPool } from './attachments/video/video-element-pool';
import { ImageViewerWindowApp } from './attachments/viewer/image-viewer-window-app';

declare const imageViewer: ImageViewerApi;

/** This window holds no token: the host adds it to requests for attachments. */
const services: MediaServices = {
  blobs: new AttachmentBlobCache({
    async load(url, signal) {
      const response = await fetch(url, { credentials: 'include', cache: 'no-store', signal });
      if (!response.ok) throw new Error(`Attachment download ${response.status}`);
      return response.blob();
    },
  }),
  videos: new VideoElementPool(),
  inBrowser: false,
  fetch,
  save: async () => false,
  openViewerWindow: null,
};

const root = document.getElementById('image-viewer-root');
if (!root) throw new Error('Image viewer root is missing');
createRoot(root).render(
  <MediaServicesContext value={services}>
    <ImageViewerWindowApp viewer={imageViewer} />
  </MediaServicesContext>,
);
