/*
 * Opens a video stream without sound from the camera in the settings. It first checks that a
 * camera is listed at all, then requests the chosen one by its exact id, and asks for the default
 * one only after an error that means the device is unavailable.
 */
import { DEFAULT_DEVICE, getAudioSettings, replaceDevices } from './audio-settings';
import { isDeviceUnavailableError } from './microphone';

/** Falls back to the system's camera when the chosen one is gone. */
export async function openCameraStream({ cameraDeviceId } = getAudioSettings()): Promise<MediaStream> {
  const { mediaDevices } = navigator;
  // A failed listing gives null and doesn't prevent the attempt; only a list without cameras does.
  const devices = await mediaDevices.enumerateDevices().catch(() => null);
  if (devices && !devices.some(({ kind }) => kind === 'videoinput')) {
    throw new DOMException('No camera devices found', 'NotFoundError');
  }
  const open = (deviceId: string) =>
    mediaDevices.getUserMedia({
      audio: false,
      video: {
        ...(deviceId !== DEFAULT_DEVICE && { deviceId: { exact: deviceId } }),
        width: { ideal: 1280 },
        height: { ideal: 720 },
        frameRate: { ideal: 30, max: 30 },
        facingMode: { ideal: 'user' },
      },
    });
  try {
    return await open(cameraDeviceId);
  } catch (error) {
    // Other errors, such as a refusal, keep the user's choice.
    if (cameraDeviceId === DEFAULT_DEVICE || !isDeviceUnavailableError(error)) throw error;
    replaceDevices('cameraDeviceId');
    return open(DEFAULT_DEVICE);
  }
}
