import { createContext, useContext } from 'react';
import type { DesktopImageViewerOpenPayload } from '../../src/bridge/types';
import type { ServiceFetch } from '../content/fetch-attachment-blob';
import type { AttachmentBlobCache } from './blobs/attachment-blob-cache';
import type { VideoElementPool } from './video/video-element-pool';

/** Loads, saves and opens pictures and videos; one for each account, and one for the viewer window. */
export interface MediaServices {
  readonly blobs: AttachmentBlobCache;
  readonly videos: VideoElementPool;
  readonly fetch: ServiceFetch;
  /** Nothing adds the account's token to what media elements load, and nobody knows whether a download succeeds. */
  readonly inBrowser: boolean;
  /** Resolves with false when the user cancelled the dialog. */
  save(url: string, name: string): Promise<boolean>;
  /** For a failure whose place has left the screen. */
  showError?(text: string): void;
  /** Null on platforms without a viewer window. */
  readonly openViewerWindow: ((payload: DesktopImageViewerOpenPayload) => Promise<boolean>) | null;
}

export const MediaServicesContext = createContext<MediaServices | null>(null);

export function useMediaServices(): MediaServices {
  const services = useContext(MediaServicesContext);
  if (!services) throw new Error('This element belongs inside the workspace');
  return services;
}
