import { LocalAudioTrack, type TrackPublishOptions } from 'livekit-client';
import type { PublishedCapture } from './published-capture';

/** Publishes the sound of a shared screen. Returns whether it has any; without it, the screen is shared all the same. */
export async function publishSound(
  capture: PublishedCapture,
  options: TrackPublishOptions,
): Promise<boolean> {
  const [sound] = capture.stream.getAudioTracks();
  if (!sound) return false;
  const track = new LocalAudioTrack(sound, undefined, true);
  try {
    await capture.publish(track, options);
    return true;
  } catch (error) {
    console.warn('[voice] screen-share audio publication failed; continuing without audio', error);
    capture.withdraw(track);
    return false;
  }
}
