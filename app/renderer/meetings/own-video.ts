/*
 * Publishes one picture of the user's, with any sound captured alongside it, and leaves holding,
 * replacing and ending the capture to CaptureSwitch.
 */
import { LocalVideoTrack, Track } from 'livekit-client';
import { CaptureSwitch } from '../audio/live/capture-switch';
import { publishSound } from '../audio/live/publish-sound';
import type { Publisher } from '../audio/live/published-capture';

/** The user's camera or shared screen in a meeting. */
export class OwnVideo {
  private readonly capture: CaptureSwitch<{ readonly hasSound: boolean }>;

  constructor(
    private readonly source: Track.Source.Camera | Track.Source.ScreenShare,
    publisher: Publisher,
    changed: (isOn: boolean, hasSound: boolean) => void,
  ) {
    this.capture = new CaptureSwitch(publisher, (shown) => changed(shown !== null, shown?.hasSound ?? false));
  }

  start(open: () => Promise<MediaStream>): Promise<void> {
    return this.capture.start(open, async (capture) => {
      // `open` has to ask for video, since the `!` below relies on a first video track.
      const [picture] = capture.stream.getVideoTracks();
      await capture.publish(new LocalVideoTrack(picture!, undefined, true), { source: this.source });
      // Published after the picture; the result decides the `hasSound` that `changed` receives.
      return { hasSound: await publishSound(capture, { source: Track.Source.ScreenShareAudio }) };
    });
  }

  stop(): void {
    this.capture.stop();
  }
}
