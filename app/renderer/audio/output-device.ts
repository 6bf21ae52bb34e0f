import {
  DEFAULT_DEVICE,
  getAudioSettings,
  subscribeAudioSettings,
  updateAudioSettings,
} from './audio-settings';

export const outputSinkId = ({ outputDeviceId } = getAudioSettings()): string =>
  outputDeviceId === DEFAULT_DEVICE ? '' : outputDeviceId;

/**
 * Plays on the device that the user has chosen, also after another choice. An element that an audio context has taken
 * over is heard where that context plays. Returns a function that ends it.
 */
export function attachOutputSink(output: HTMLMediaElement | AudioContext): () => void {
  if (!('setSinkId' in output)) return () => {};
  const setSinkId = output.setSinkId as (deviceId: string) => Promise<void>;
  let isAttached = true;
  const apply = async () => {
    const deviceId = outputSinkId();
    try {
      await setSinkId.call(output, deviceId);
    } catch {
      // The device is gone, unless another was chosen meanwhile.
      if (isAttached && deviceId && deviceId === outputSinkId()) {
        updateAudioSettings({ outputDeviceId: DEFAULT_DEVICE });
      }
    }
  };
  const unsubscribe = subscribeAudioSettings((next, previous) => {
    if (next.outputDeviceId !== previous.outputDeviceId) void apply();
  });
  const devices = navigator.mediaDevices as MediaDevices | undefined;
  devices?.addEventListener('devicechange', apply);
  if (outputSinkId()) void apply();
  return () => {
    isAttached = false;
    unsubscribe();
    devices?.removeEventListener('devicechange', apply);
  };
}
