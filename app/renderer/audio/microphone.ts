import { type AudioSettings, DEFAULT_DEVICE, getAudioSettings, replaceDevices } from './audio-settings';

const ONBOARDING_KEY = 'nadri.microphone-onboarding.v1';

/** Resolves with true when the user goes on to the system's own question. */
type OnboardingPrompt = () => Promise<boolean>;

let prompt: OnboardingPrompt | null = null;
let isOnboarded: boolean | undefined;

/** Registers what explains the very first use of the microphone. Returns a function that removes it. */
export function setMicrophoneOnboardingPrompt(next: OnboardingPrompt): () => void {
  prompt = next;
  return () => {
    prompt = null;
  };
}

function wasOnboarded(): boolean {
  try {
    return JSON.parse(localStorage.getItem(ONBOARDING_KEY) ?? '{}')?.completed === true;
  } catch {
    return false;
  }
}

/** The user wants to answer later; nothing has failed. */
export class MicrophonePostponedError extends DOMException {
  constructor() {
    super('Доступ к микрофону отложен. Повторите действие, когда будете готовы.', 'AbortError');
  }
}

export async function ensureMicrophoneOnboarding(): Promise<void> {
  isOnboarded ??= wasOnboarded();
  if (isOnboarded || !prompt) return;
  if (!(await prompt())) throw new MicrophonePostponedError();
  isOnboarded = true;
  try {
    localStorage.setItem(ONBOARDING_KEY, JSON.stringify({ completed: true }));
  } catch {
    // The user is asked again after the next start.
  }
}

export function microphoneConstraints(settings = getAudioSettings()): MediaTrackConstraints {
  const { inputDeviceId, echoCancellation, noiseSuppression, autoGainControl } = settings;
  return {
    ...(inputDeviceId !== DEFAULT_DEVICE && { deviceId: { exact: inputDeviceId } }),
    echoCancellation,
    noiseSuppression: noiseSuppression === 'standard',
    autoGainControl,
    channelCount: { ideal: 1 },
    sampleRate: { ideal: 48_000 },
  };
}

export const isDeviceUnavailableError = (error: unknown): boolean =>
  ['NotFoundError', 'OverconstrainedError', 'NotReadableError'].includes(
    String((error as Partial<DOMException> | undefined)?.name),
  );

/** Falls back to the system's microphone when the chosen one is gone. */
export async function openMicrophoneStream(given?: AudioSettings): Promise<MediaStream> {
  await ensureMicrophoneOnboarding();
  const settings = given ?? getAudioSettings();
  const open = (chosen: AudioSettings) =>
    navigator.mediaDevices.getUserMedia({ audio: microphoneConstraints(chosen), video: false });
  try {
    return await open(settings);
  } catch (error) {
    if (settings.inputDeviceId === DEFAULT_DEVICE || !isDeviceUnavailableError(error)) throw error;
    replaceDevices('inputDeviceId');
    return open({ ...settings, inputDeviceId: DEFAULT_DEVICE });
  }
}
