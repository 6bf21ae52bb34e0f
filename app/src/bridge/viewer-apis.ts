/*
 * Turns the bridge calls of the two viewer pages into plain functions, so a page never handles
 * channel names. Requests bring an answer back, `send` brings none, and `on` passes on what the
 * host pushes.
 */
import type { BridgeCalls } from './bridge-calls';
import type { DesktopImageViewerState } from './types';

export type ImageViewerApi = ReturnType<typeof createImageViewerApi>;
export type StreamViewerApi = ReturnType<typeof createStreamViewerApi>;

/** The object `imageViewer` of the image viewer's page. */
export function createImageViewerApi({ request, send, on }: BridgeCalls<'image-viewer'>) {
  return {
    getState: () => request('image-viewer:get-state'),
    // The state carries no item addresses, so the page asks for each one by its id.
    getImageSource: (attachmentId: string) => request('image-viewer:get-image-source', attachmentId),
    saveOriginal: (attachmentId: string) => request('image-viewer:save-original', attachmentId),
    setActiveIndex: (activeIndex: number) => request('image-viewer:set-active-index', activeIndex),
    close: () => send('image-viewer:close'),
    onState: (callback: (state: DesktopImageViewerState) => void) => on('image-viewer:state', callback),
  };
}

/** The object `streamViewer` of a stream viewer's page. */
export function createStreamViewerApi({ request, on }: BridgeCalls<'stream-viewer'>) {
  return {
    onFrame: (callback: (frame: Uint8Array<ArrayBuffer>) => void) => on('stream-viewer:frame', callback),
    onEnded: (callback: () => void) => on('stream-viewer:ended', callback),
    // No stream id is needed, since the host goes by the window that called.
    toggleFullscreen: () => request('stream-viewer:toggle-fullscreen'),
  };
}
