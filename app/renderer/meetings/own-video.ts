import { LocalAudioTrack, LocalVideoTrack, Track } from 'livekit-client';
import { stopTracks } from '../audio/live/load-worklet';
import { PublishedCapture, type Publisher } from '../audio/live/published-capture';

/** The user's camera or shared screen in a meeting. */
export class OwnVideo {
  /** Changes with each start and stop, so that a slow start notices that it is no longer wanted. */
  private wish: object | null = null;
  private capture: PublishedCapture | null = null;

  constructor(
    private readonly source: Track.Source.Camera | Track.Source.ScreenShare,
    private readonly publisher: Publisher,
    private readonly changed: (isOn: boolean, hasSound: boolean) => void,
  ) {}

  async start(open: () => Promise<MediaStream>): Promise<void> {
    if (this.wish) return;
    const wish = {};
    this.wish = wish;
    try {
      const stream = await open();
      if (this.wish !== wish) return stopTracks(stream);
      const capture = new PublishedCapture(stream, this.publisher);
      this.capture = capture;
      const [picture] = stream.getVideoTracks();
      picture!.addEventListener('ended', () => this.wish === wish && this.stop());
      await capture.publish(new LocalVideoTrack(picture!, undefined, true), { source: this.source });
      const hasSound = this.wish === wish && (await publishSound(capture));
      if (this.wish === wish) this.changed(true, hasSound);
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
    this.changed(false, false);
  }
}

/** Without its sound a screen is shared all the same. */
async function publishSound(capture: PublishedCapture): Promise<boolean> {
  const [sound] = capture.stream.getAudioTracks();
  if (!sound) return false;
  const track = new LocalAudioTrack(sound, undefined, true);
  try {
    await capture.publish(track, { source: Track.Source.ScreenShareAudio });
    return true;
  } catch {
    capture.withdraw(track);
    return false;
  }
}
