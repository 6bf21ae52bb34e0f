import type { RemoteVideoTrack } from 'livekit-client';
import type { PlatformAdapter } from '../../platform/platform';
import type { VideoStream } from '../voice-channel';

const FRAME_MS = 100;
const MAX_WIDTH = 1280;
const MAX_HEIGHT = 720;
const JPEG_QUALITY = 0.78;

type ViewerPlatform = Pick<
  PlatformAdapter,
  'openStreamViewer' | 'sendStreamViewerFrame' | 'endStreamViewer' | 'onStreamViewerClosed'
>;

interface Pump {
  readonly track: VideoStream['track'];
  stop(): void;
}

/** Shared screens in windows of their own, which get their pictures from here. */
export class StreamViewers {
  /** The streams that have a window, also after their end. */
  private readonly windows = new Set<string>();
  /** By stream. */
  private readonly pumps = new Map<string, Pump>();

  constructor(private readonly platform: ViewerPlatform) {}

  start(): () => void {
    const unsubscribe = this.platform.onStreamViewerClosed((id) => {
      this.windows.delete(id);
      this.stop(id);
    });
    return () => {
      unsubscribe();
      this.keep([]);
      this.windows.clear();
    };
  }

  async open(stream: VideoStream, title: string, channelName: string): Promise<void> {
    const { id, track } = stream;
    const isOpen = await this.platform
      .openStreamViewer({ streamId: id, title, channelName })
      .catch(() => false);
    if (!isOpen) return;
    this.windows.add(id);
    if (this.pumps.has(id)) return;
    if (track.mediaStreamTrack.readyState === 'ended') this.platform.endStreamViewer(id);
    else this.feed(stream);
  }

  private feed({ id, track }: VideoStream): void {
    const stop = pumpFrames(track, (frame) => this.platform.sendStreamViewerFrame(id, frame));
    this.pumps.set(id, { track, stop });
  }

  private stop(id: string): void {
    this.pumps.get(id)?.stop();
    this.pumps.delete(id);
  }

  /** Ends the windows of all other streams, until those come back. */
  keep(streams: readonly VideoStream[]): void {
    for (const id of this.windows) {
      const pump = this.pumps.get(id);
      // All screens that the user shares one after another have the same id.
      const stream = streams.find((one) => one.id === id && (pump || !one.local));
      if (stream?.track === pump?.track) continue;
      this.stop(id);
      // After an interruption the same stream comes on a new track.
      if (stream) this.feed(stream);
      else this.platform.endStreamViewer(id);
    }
  }
}

export function frameSize(width: number, height: number): { width: number; height: number } {
  const [fullWidth, fullHeight] = [width || MAX_WIDTH, height || MAX_HEIGHT];
  const scale = Math.min(1, MAX_WIDTH / fullWidth);
  const scaled = (length: number) => Math.max(1, Math.round(length * scale));
  return { width: scaled(fullWidth), height: scaled(fullHeight) };
}

/** Returns a function that stops it. */
function pumpFrames(track: VideoStream['track'], send: (frame: Uint8Array) => void): () => void {
  // Not the one of the page, which may be hidden or gone.
  const video = Object.assign(document.createElement('video'), { muted: true });
  video.srcObject = new MediaStream([track.mediaStreamTrack]);
  video.play().catch(() => {});
  const release = demandFullSize(track);
  const canvas = new OffscreenCanvas(1, 1);
  // Each picture is read back at once: in the page's memory that takes a third of the time.
  const context = canvas.getContext('2d', { willReadFrequently: true });
  let isBusy = false;
  let isOver = false;

  const grab = async () => {
    if (isBusy || video.readyState < HTMLMediaElement.HAVE_CURRENT_DATA) return;
    isBusy = true;
    try {
      Object.assign(canvas, frameSize(video.videoWidth, video.videoHeight));
      context?.drawImage(video, 0, 0, canvas.width, canvas.height);
      const picture = await canvas.convertToBlob({ type: 'image/jpeg', quality: JPEG_QUALITY });
      const frame = new Uint8Array(await picture.arrayBuffer());
      if (!isOver) send(frame);
    } catch {
      // The next picture follows soon.
    } finally {
      isBusy = false;
    }
  };
  void grab();
  const timer = setInterval(() => void grab(), FRAME_MS);
  return () => {
    isOver = true;
    clearInterval(timer);
    video.srcObject = null;
    release();
  };
}

/** Keeps the stream coming in a useful size, also while the main window shows it small or not at all. */
function demandFullSize(track: VideoStream['track']): () => void {
  if (!('observeElementInfo' in track)) return () => {};
  const remote: RemoteVideoTrack = track;
  const viewer = {
    element: {},
    width: () => MAX_WIDTH,
    height: () => MAX_HEIGHT,
    visible: true,
    // Counts as seen while the main window is minimised, too.
    pictureInPicture: true,
    visibilityChangedAt: undefined,
    observe() {},
    stopObserving() {},
  };
  remote.observeElementInfo(viewer);
  return () => remote.stopObservingElementInfo(viewer);
}
