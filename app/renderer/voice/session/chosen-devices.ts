/*
 * Keeps a flag that tells whether a chosen microphone or output has been replaced, and calls
 * `changed` when it flips. A new choice by the user clears it, a reported replacement sets it, and
 * a growing device list clears it too. `close` removes the listeners.
 */
import { onDevicesReplaced, subscribeAudioSettings } from '../../audio/audio-settings';
import { reconcileAudioDevices } from '../../audio/devices';

const CHOICES = ['inputDeviceId', 'outputDeviceId'] as const;

/** Notices when the system's microphone or headphones have replaced those that the user has chosen. */
export class ChosenDevices {
  isMissing = false;
  private count = 0;
  private readonly stops: readonly (() => void)[];

  constructor(private readonly changed: () => void) {
    this.stops = [
      subscribeAudioSettings((next, previous) => {
        if (CHOICES.some((choice) => next[choice] !== previous[choice])) this.show(false);
      }),
      onDevicesReplaced((choices) => {
        if (CHOICES.some((choice) => choices.includes(choice))) this.show(true);
      }),
    ];
    navigator.mediaDevices.addEventListener('devicechange', this.list);
    void this.list();
  }

  close(): void {
    for (const stop of this.stops) stop();
    navigator.mediaDevices.removeEventListener('devicechange', this.list);
  }

  /**
   * An arrow function in a field, so that adding and removing the listener use the same function.
   */
  private readonly list = async () => {
    const devices = await navigator.mediaDevices.enumerateDevices().catch(() => []);
    // A device more may be the missing one. This comes before the reconciling, so a replacement
    // reported from there still shows.
    if (devices.length > this.count) this.show(false);
    this.count = devices.length;
    // Browsers leave the ids empty until access is granted, and such a list cannot be matched with
    // the choices.
    if (devices.some(({ deviceId }) => deviceId)) reconcileAudioDevices(devices);
  };

  private show(isMissing: boolean): void {
    if (this.isMissing === isMissing) return;
    this.isMissing = isMissing;
    this.changed();
  }
}
