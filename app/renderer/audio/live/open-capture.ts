import { stopTracks } from '../../core/stop-tracks';
import type { AudioSettings } from '../audio-settings';
import { microphoneConstraints, openMicrophoneStream } from '../microphone';

/** A value that the platform doesn't report counts as applied. */
function hasProcessing(stream: MediaStream, settings: AudioSettings): boolean {
  const [track] = stream.getAudioTracks();
  if (!track) return false;
  const actual = track.getSettings();
  const wanted = microphoneConstraints(settings);
  return (['noiseSuppression', 'echoCancellation', 'autoGainControl'] as const).every(
    (name) => actual[name] === undefined || actual[name] === wanted[name],
  );
}

/**
 * Opens the microphone with the processing of these settings. A microphone that is open already hands its own
 * processing on, so then `release` ends the earlier capture, and there is a short silence.
 */
export async function openCapture(settings: AudioSettings, release?: () => void): Promise<MediaStream> {
  const stream = await openMicrophoneStream(settings);
  if (hasProcessing(stream, settings)) return stream;
  stopTracks(stream);
  release?.();
  // It may still differ when another part of the page uses the microphone: being heard matters more.
  return openMicrophoneStream(settings);
}
