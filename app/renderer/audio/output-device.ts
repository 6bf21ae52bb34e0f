import { DEFAULT_DEVICE, getAudioSettings, replaceDevices, subscribeAudioSettings } from './audio-settings';
import { refreshDevices } from './devices';
import { classifyMediaError } from './media-errors';

export const outputSinkId = ({ outputDeviceId } = getAudioSettings()): string =>
  outputDeviceId === DEFAULT_DEVICE ? '' : outputDeviceId;

/** Plays on the chosen device, or on the system's own when that one is gone; then it is no longer chosen. */
export async function applyOutputSink(
  output: HTMLMediaElement | AudioContext,
  isOpen = () => true,
): Promise<void> {
  if (!('setSinkId' in output)) return;
  const deviceId = outputSinkId();
  try {
    await output.setSinkId(deviceId);
  } catch (error) {
    // Browsers allow other devices only together with the microphone; the choice holds until then.
    if (!deviceId || !isOpen() || classifyMediaError(error) === 'permission-denied') return;
    // Another one may have been chosen in the meantime.
    if (deviceId === outputSinkId()) replaceDevices('outputDeviceId');
    await applyOutputSink(output, isOpen);
  }
}

/**
 * Plays on the device that the user has chosen, also after another choice. An element that an audio context has taken
 * over is heard where that context plays. Returns a function that ends it.
 */
export function attachOutputSink(output: HTMLMediaElement | AudioContext): () => void {
  let isAttached = true;
  const apply = () => void applyOutputSink(output, () => isAttached);
  const unsubscribe = subscribeAudioSettings((next, previous) => {
    if (next.outputDeviceId !== previous.outputDeviceId) apply();
  });
  const followDevices = async () => {
    // What plays on a device that is unplugged falls silent without an error.
    await refreshDevices();
    if (isAttached) apply();
  };
  const devices = navigator.mediaDevices as MediaDevices | undefined;
  devices?.addEventListener('devicechange', followDevices);
  if (outputSinkId()) apply();
  return () => {
    isAttached = false;
    unsubscribe();
    devices?.removeEventListener('devicechange', followDevices);
  };
}
