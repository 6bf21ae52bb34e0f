/*
 * Mounts the React viewer into its own window and hands it the media services that it works with.
 * The cache of blobs and the pool of video elements are created once here and live as long as the
 * window.
 */
import { unlessSilent } from '@nadri/api-client/unless-silent';
import { createRoot } from 'react-dom/client';
import type { ImageViewerApi } from '../src/bridge/viewer-apis';
import { AttachmentBlobCache } from './attachments/blobs/attachment-blob-cache';
import { type MediaServices, MediaServicesContext } from './attachments/media-services';
import { VideoElementPool } from './attachments/video/video-element-pool';
import { ImageViewerWindowApp } from './attachments/viewer/image-viewer-window-app';
import { readAttachmentBlob } from './content/fetch-attachment-blob';

declare const imageViewer: ImageViewerApi;

/** This window holds no token: the host adds it to requests for attachments. */
const services: MediaServices = {
  blobs: new AttachmentBlobCache({
    // Loading passes on the caller's signal and silence limit, whereas the general `fetch` below
    // is wrapped once with the default.
    load: (url, signal, silenceMs) => readAttachmentBlob(url, fetch, signal, silenceMs),
  }),
  videos: new VideoElementPool(),
  inBrowser: false,
  fetch: unlessSilent(fetch),
  // Saves nothing and answers false.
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
