import {
  type AudioSettings,
  DEFAULT_DEVICE,
  getAudioSettings,
  subscribeAudioSettings,
} from '../../audio/audio-settings';
import { type DeviceInfo, reconcileAudioDevices } from '../../audio/devices';

const CHOICES = ['inputDeviceId', 'outputDeviceId'] as const;

/** Notices when the microphone or the headphones that the user has chosen are gone, and others are used. */
export class ChosenDevices {
  isMissing = false;
  private count = 0;
  private readonly unsubscribe: () => void;

  constructor(private readonly changed: () => void) {
    this.unsubscribe = subscribeAudioSettings((next, previous) => void this.compare(next, previous));
    navigator.mediaDevices.addEventListener('devicechange', this.list);
    void this.list();
  }

  close(): void {
    this.unsubscribe();
    navigator.mediaDevices.removeEventListener('devicechange', this.list);
  }

  private readonly list = async () => {
    const devices = await listDevices();
    if (devices.length > this.count) this.show(false);
    this.count = devices.length;
    // Another part may have returned to the system's device before; `compare` notices that as well.
    if (devices.some(({ deviceId }) => deviceId)) reconcileAudioDevices(devices);
  };

  private async compare(next: AudioSettings, previous: AudioSettings): Promise<void> {
    const changes = CHOICES.filter((choice) => next[choice] !== previous[choice]);
    if (changes.length === 0) return;
    const devices = await listDevices();
    if (getAudioSettings() !== next) return;
    const isGone = (id: string) => !devices.some(({ deviceId }) => deviceId === id);
    this.show(changes.some((choice) => next[choice] === DEFAULT_DEVICE && isGone(previous[choice])));
  }

  private show(isMissing: boolean): void {
    if (this.isMissing === isMissing) return;
    this.isMissing = isMissing;
    this.changed();
  }
}

const listDevices = (): Promise<DeviceInfo[]> => navigator.mediaDevices.enumerateDevices().catch(() => []);
