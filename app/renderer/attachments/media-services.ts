import { createContext, useContext } from 'react';
import type { DesktopImageViewerOpenPayload } from '../../src/bridge/types';
import type { ServiceFetch } from '../content/fetch-attachment-blob';
import type { AttachmentBlobCache } from './blobs/attachment-blob-cache';
import type { VideoElementPool } from './video/video-element-pool';

/** What pictures and videos are loaded, saved and opened with; one for each account, and one for the viewer window. */
export interface MediaServices {
  readonly blobs: AttachmentBlobCache;
  readonly videos: VideoElementPool;
  readonly fetch: ServiceFetch;
  /** Resolves with false when the user chose no place. */
  save(url: string, name: string): Promise<boolean>;
  /** Null where there is no window of its own for media. */
  readonly openViewerWindow: ((payload: DesktopImageViewerOpenPayload) => Promise<boolean>) | null;
}

export const MediaServicesContext = createContext<MediaServices | null>(null);

export function useMediaServices(): MediaServices {
  const services = useContext(MediaServicesContext);
  if (!services) throw new Error('This element belongs inside the workspace');
  return services;
}
