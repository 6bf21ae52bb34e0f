import { LocalVideoTrack, Track } from 'livekit-client';
import { subscribeAudioSettings } from '../../audio/audio-settings';
import { openCameraStream } from '../../audio/camera';
import { stopTracks } from '../../audio/live/load-worklet';
import { PublishedCapture, type Publisher } from '../../audio/live/published-capture';

/** The user's camera in a media room. */
export class Camera {
  /** Changes with each start and stop, so that a slow start notices that it is no longer wanted. */
  private wish: object | null = null;
  private capture: PublishedCapture | null = null;
  private track: LocalVideoTrack | null = null;
  private readonly unsubscribe: () => void;

  constructor(
    private readonly publisher: Publisher,
    /** Gets what the user sees of it, or null at its end. */
    private readonly changed: (track: LocalVideoTrack | null) => void,
  ) {
    this.unsubscribe = subscribeAudioSettings((next, previous) => {
      if (next.cameraDeviceId !== previous.cameraDeviceId) this.switch().catch(() => {});
    });
  }

  async start(): Promise<void> {
    if (this.wish) return;
    const wish = {};
    this.wish = wish;
    try {
      const stream = await openCameraStream();
      if (this.wish !== wish) return stopTracks(stream);
      this.capture = new PublishedCapture(stream, this.publisher);
      const track = new LocalVideoTrack(this.prepare(stream), undefined, true);
      await this.capture.publish(track, { source: Track.Source.Camera, name: 'camera', simulcast: true });
      if (this.wish !== wish) return;
      this.track = track;
      this.changed(track);
    } catch (error) {
      if (this.wish !== wish) return;
      this.stop();
      throw error;
    }
  }

  stop(): void {
    if (!this.wish) return;
    this.wish = null;
    this.capture?.end();
    this.capture = null;
    this.track = null;
    this.changed(null);
  }

  close(): void {
    this.unsubscribe();
    this.stop();
  }

  /** Shows the newly chosen camera in the place of the former one. */
  private async switch(): Promise<void> {
    const { track, capture } = this;
    if (!track || !capture) return;
    const stream = await openCameraStream();
    if (this.track !== track) return stopTracks(stream);
    const former = capture.stream;
    capture.stream = stream;
    try {
      await track.replaceTrack(this.prepare(stream), true);
    } finally {
      stopTracks(former);
    }
  }

  private prepare(stream: MediaStream): MediaStreamTrack {
    const track = stream.getVideoTracks()[0]!;
    track.contentHint = 'motion';
    track.addEventListener('ended', () => {
      if (this.capture?.stream === stream) this.stop();
    });
    return track;
  }
}
