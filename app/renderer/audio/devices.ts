import { SingleRun } from '../core/single-run';
import { type AudioSettings, DEFAULT_DEVICE, getAudioSettings, replaceDevices } from './audio-settings';

export type DeviceInfo = Pick<MediaDeviceInfo, 'kind' | 'deviceId' | 'label'>;

const UNNAMED: Record<MediaDeviceKind, string> = {
  audioinput: 'Микрофон',
  videoinput: 'Камера',
  audiooutput: 'Динамик',
};

export interface DeviceOption {
  readonly deviceId: string;
  readonly label: string;
}

/** What can be chosen beside the system's own device. Devices have no id before the user has granted access. */
export function deviceOptions(devices: readonly DeviceInfo[], kind: MediaDeviceKind): DeviceOption[] {
  return devices
    .filter((device) => device.kind === kind && device.deviceId && device.deviceId !== DEFAULT_DEVICE)
    .map(({ deviceId, label }, index) => ({ deviceId, label: label || `${UNNAMED[kind]} ${index + 1}` }));
}

/** Aliases of the system's current device; they don't show which devices exist. */
const STAND_INS: Record<MediaDeviceKind, readonly string[]> = {
  audioinput: [DEFAULT_DEVICE, 'communications'],
  audiooutput: [],
  videoinput: [DEFAULT_DEVICE],
};

const CHOICES = {
  audioinput: 'inputDeviceId',
  audiooutput: 'outputDeviceId',
  videoinput: 'cameraDeviceId',
} as const;

/** Returns to the system's device wherever the chosen one is gone. */
export function reconcileAudioDevices(devices: readonly DeviceInfo[]): AudioSettings {
  const settings = getAudioSettings();
  const gone = (Object.keys(CHOICES) as MediaDeviceKind[]).filter((kind) => {
    const ids = devices.filter((device) => device.kind === kind).map(({ deviceId }) => deviceId);
    // Browsers name the cameras only once a camera is allowed, and so for each kind.
    const isListed = ids.some((id) => id && !STAND_INS[kind].includes(id));
    return isListed && !ids.includes(settings[CHOICES[kind]]);
  });
  return replaceDevices(...gone.map((kind) => CHOICES[kind]));
}

const refreshing = new SingleRun(async () => {
  reconcileAudioDevices(await navigator.mediaDevices.enumerateDevices().catch(() => []));
});

/** Looks which devices there are now. All players ask at the same time. */
export const refreshDevices = (): Promise<void> => refreshing.run();
