/*
 * Publishes the user's camera in a media room and moves it to another device when the settings
 * change. Starting, stopping and replacing go through one `CaptureSwitch`, whose callback keeps
 * `track` up to date and passes it on to the owner. `close` ends both the capture and the
 * subscription to the settings.
 */
import { LocalVideoTrack, Track } from 'livekit-client';
import { subscribeAudioSettings } from '../../audio/audio-settings';
import { openCameraStream } from '../../audio/camera';
import { CaptureSwitch } from '../../audio/live/capture-switch';
import type { Publisher } from '../../audio/live/published-capture';
import { stopTracks } from '../../core/stop-tracks';

/** The user's camera in a media room. */
export class Camera {
  private readonly capture: CaptureSwitch<LocalVideoTrack>;
  private track: LocalVideoTrack | null = null;
  private readonly unsubscribe: () => void;

  constructor(
    publisher: Publisher,
    /** Gets what the user sees of it, or null at its end. */
    changed: (track: LocalVideoTrack | null) => void,
  ) {
    this.capture = new CaptureSwitch(publisher, (track) => {
      this.track = track;
      changed(track);
    });
    this.unsubscribe = subscribeAudioSettings((next, previous) => {
      if (next.cameraDeviceId !== previous.cameraDeviceId) this.changeDevice().catch(() => {});
    });
  }

  start(): Promise<void> {
    return this.capture.start(openCameraStream, async (capture) => {
      // The last argument tells LiveKit that the application provides the media track, so LiveKit
      // does not manage the device by itself.
      const track = new LocalVideoTrack(pictureOf(capture.stream), undefined, true);
      await capture.publish(track, { source: Track.Source.Camera, name: 'camera', simulcast: true });
      return track;
    });
  }

  stop(): void {
    this.capture.stop();
  }

  close(): void {
    this.unsubscribe();
    this.stop();
  }

  private async changeDevice(): Promise<void> {
    const { track } = this;
    if (!track) return;
    const stream = await openCameraStream();
    // The camera may have been stopped or started anew while the device was opening. The new
    // stream then belongs to nobody and has to be stopped, or the device would stay on.
    if (this.track !== track) return stopTracks(stream);
    await this.capture.replace(stream, () => track.replaceTrack(pictureOf(stream), true));
  }
}

/**
 * Needs a stream with a video track. The hint asks the encoder to prefer smooth movement to sharp
 * detail.
 */
function pictureOf(stream: MediaStream): MediaStreamTrack {
  const picture = stream.getVideoTracks()[0]!;
  picture.contentHint = 'motion';
  return picture;
}
