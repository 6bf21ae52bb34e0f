import { isPlainRecord } from '@nadri/shared/values';
import { createStore } from 'zustand/vanilla';
import { guardedLocalStorage } from '../core/guarded-storage';
import { readStoredJson } from '../core/stored-json';

export const noiseSuppressionModes = ['off', 'standard'] as const;
export type NoiseSuppressionMode = (typeof noiseSuppressionModes)[number];

export const DEFAULT_DEVICE = 'default';

/** The user's choices on this computer, for calls, recordings and everything that plays. */
export interface AudioSettings {
  readonly inputDeviceId: string;
  readonly outputDeviceId: string;
  readonly cameraDeviceId: string;
  readonly noiseSuppression: NoiseSuppressionMode;
  /** The microphone stays silent below it. */
  readonly microphoneSensitivityDbfs: number;
  readonly echoCancellation: boolean;
  readonly autoGainControl: boolean;
  readonly allowGameMode: boolean;
  /** How loud other people are, as a factor from 0 to 5. */
  readonly outputVolume: number;
}

export const sensitivityMinDbfs = -90;
export const sensitivityMaxDbfs = -30;
export const defaultSensitivityDbfs = -30;

export const defaultAudioSettings: AudioSettings = {
  inputDeviceId: DEFAULT_DEVICE,
  outputDeviceId: DEFAULT_DEVICE,
  cameraDeviceId: DEFAULT_DEVICE,
  noiseSuppression: 'standard',
  microphoneSensitivityDbfs: defaultSensitivityDbfs,
  echoCancellation: true,
  autoGainControl: true,
  allowGameMode: false,
  outputVolume: 1,
};

const SETTINGS_KEY = 'nadri.audio-settings.v1';

export function clampSensitivityDbfs(value: unknown): number {
  if (!Number.isFinite(value)) return defaultSensitivityDbfs;
  return Math.min(sensitivityMaxDbfs, Math.max(sensitivityMinDbfs, Math.round(value as number)));
}

const modeOf = (value: unknown): NoiseSuppressionMode => (value === 'off' ? 'off' : 'standard');
const deviceOf = (value: unknown): string => (typeof value === 'string' && value ? value : DEFAULT_DEVICE);

/** The stored settings, with defaults for missing or invalid values. */
export function readAudioSettings(): AudioSettings {
  const stored = readStoredJson(guardedLocalStorage, SETTINGS_KEY);
  if (!isPlainRecord(stored)) return defaultAudioSettings;
  const noiseSuppression = modeOf(stored['noiseSuppression']);
  const processing = (value: unknown) =>
    typeof value === 'boolean' ? value : noiseSuppression === 'standard';
  const { outputVolume } = stored;
  return {
    inputDeviceId: deviceOf(stored['inputDeviceId']),
    outputDeviceId: deviceOf(stored['outputDeviceId']),
    cameraDeviceId: deviceOf(stored['cameraDeviceId']),
    noiseSuppression,
    microphoneSensitivityDbfs: clampSensitivityDbfs(stored['microphoneSensitivityDbfs']),
    echoCancellation: processing(stored['echoCancellation']),
    autoGainControl: processing(stored['autoGainControl']),
    allowGameMode: stored['allowGameMode'] === true,
    outputVolume: typeof outputVolume === 'number' ? Math.min(5, Math.max(0, outputVolume)) : 1,
  };
}

const settings = createStore<AudioSettings>(() => readAudioSettings());

export const getAudioSettings = (): AudioSettings => settings.getState();

/** The listener gets the new and the previous settings. Returns a function that unsubscribes it. */
export const subscribeAudioSettings = (
  listener: (next: AudioSettings, previous: AudioSettings) => void,
): (() => void) =>
  settings.subscribe((next, previous) => {
    try {
      listener(next, previous);
    } catch (error) {
      // The other listeners must hear of the change, too.
      console.error('[audio] a change of the settings was not applied', error);
    }
  });

type DeviceChoice = 'inputDeviceId' | 'outputDeviceId' | 'cameraDeviceId';

const replacementListeners = new Set<(choices: readonly DeviceChoice[]) => void>();

/** Calls the listener after the system's devices have taken the place of chosen ones. */
export function onDevicesReplaced(listener: (choices: readonly DeviceChoice[]) => void): () => void {
  replacementListeners.add(listener);
  return () => replacementListeners.delete(listener);
}

/** Returns to the system's devices, because the chosen ones are gone or don't work. */
export function replaceDevices(...choices: DeviceChoice[]): AudioSettings {
  const replaced = choices.filter((choice) => getAudioSettings()[choice] !== DEFAULT_DEVICE);
  const next = updateAudioSettings(Object.fromEntries(replaced.map((choice) => [choice, DEFAULT_DEVICE])));
  if (replaced.length > 0) for (const listener of [...replacementListeners]) listener(replaced);
  return next;
}

export function updateAudioSettings(patch: Partial<AudioSettings>): AudioSettings {
  const previous = getAudioSettings();
  const merged = { ...previous, ...patch };
  const next: AudioSettings = {
    ...merged,
    noiseSuppression: modeOf(merged.noiseSuppression),
    microphoneSensitivityDbfs: clampSensitivityDbfs(merged.microphoneSensitivityDbfs),
  };
  const names = Object.keys(next) as (keyof AudioSettings)[];
  const changed = names.filter((name) => next[name] !== previous[name]).map((name) => [name, next[name]]);
  if (changed.length === 0) return previous;
  try {
    // Another tab may have stored other choices in the meantime.
    const stored = { ...readAudioSettings(), ...Object.fromEntries(changed) };
    localStorage.setItem(SETTINGS_KEY, JSON.stringify(stored));
  } catch {
    // The choice holds until the page is loaded again.
  }
  settings.setState(next, true);
  return next;
}
