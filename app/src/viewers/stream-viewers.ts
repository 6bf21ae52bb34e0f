/*
 * Opens a window for a stream, or brings forward the one it already has, and passes frames and the
 * end of the stream on to its page. A map from stream key to window is the shared state: open()
 * fills it and the closed event empties it and tells the main page. Load failures and crashes
 * destroy the window.
 */
import type { PlatformWindow } from '@nadri/desktop-platform/platform';
import type { StreamViewerOpenPayload } from '../bridge/types';
import type { HostContext, StreamViewerService } from '../host-services';

const LONGEST_STREAM_ID = 160;
const LONGEST_NAME = 200;

/** Windows that each show one watched stream, fed by the main page picture by picture. */
export class StreamViewers implements StreamViewerService {
  private readonly windows = new Map<string, PlatformWindow>();

  constructor(private readonly context: Pick<HostContext, 'platform' | 'bridgeScript' | 'sendToMain'>) {}

  owns(window: PlatformWindow): boolean {
    return [...this.windows.values()].includes(window);
  }

  open({ streamId, ...names }: StreamViewerOpenPayload): boolean {
    const title = names.title.trim() || 'Участник';
    const channelName = names.channelName.trim() || 'Голосовой канал';
    // The same shortened key goes to the map, to the page's query and back to the main page when
    // the window closes.
    const key = streamId.slice(0, LONGEST_STREAM_ID);
    const existing = this.live(key);
    if (existing) {
      existing.show();
      existing.focus();
      return true;
    }
    const window = this.context.platform.windows.create({
      width: 960,
      height: 600,
      minWidth: 480,
      minHeight: 320,
      title: `${title} · ${channelName}`,
      backgroundColor: '#080b2d',
      show: true,
      titleBar: 'system',
      refuseFileDrops: true,
      bridgeScript: this.context.bridgeScript('stream-viewer'),
    });
    this.windows.set(key, window);
    // Without its page the window shows nothing; closed, it can be opened again.
    window.on('load-fail', () => window.destroy());
    window.on('crashed', () => window.destroy());
    window.on('closed', () => {
      // If the stream was opened again after this window was destroyed but before its event came,
      // the map holds the newer window, whose entry must stay.
      if (this.windows.get(key) !== window) return;
      this.windows.delete(key);
      this.context.sendToMain('stream-viewer:closed', key);
    });
    const query = {
      streamId: key,
      title: title.slice(0, LONGEST_NAME),
      channelName: channelName.slice(0, LONGEST_NAME),
    };
    // A failed load is reported by its event.
    window.loadPage('stream-viewer.html', query).catch(() => {});
    return true;
  }

  sendFrame(streamId: string, frame: Uint8Array<ArrayBuffer>): void {
    // Without a live window for the stream the frame is dropped.
    this.live(streamId)?.send('stream-viewer:frame', frame);
  }

  end(streamId: string): void {
    this.live(streamId)?.send('stream-viewer:ended');
  }

  endAll(): void {
    // This just tells the pages; the windows stay open and in the map until they are closed.
    for (const key of this.windows.keys()) this.end(key);
  }

  toggleFullscreen(window: PlatformWindow): boolean {
    const on = !window.isFullScreen;
    window.setFullScreen(on);
    return on;
  }

  closeAll(): void {
    // Loops over a copy, as the closed handlers delete entries from the map.
    for (const window of [...this.windows.values()]) window.close();
  }

  private live(key: string): PlatformWindow | undefined {
    const window = this.windows.get(key);
    return window?.isDestroyed ? undefined : window;
  }
}
