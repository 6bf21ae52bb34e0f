/*
 * Checks how audio settings survive bad stored values, several tabs, failing microphones and
 * changed device lists. The settings live in a module-level store that reads localStorage once,
 * when the module is loaded. A new start or a second tab is therefore imitated by loading the
 * modules again over the same storage, and what a test stores beforehand must be there before the
 * import.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

const KEY = 'nadri.audio-settings.v1';

/** As after a start of the page with these stored settings. */
async function startPage(stored?: string) {
  // Without this the import would return the modules already loaded, with the state of an earlier
  // start. The two modules imported below share one settings store.
  vi.resetModules();
  if (stored !== undefined) localStorage.setItem(KEY, stored);
  return { ...(await import('./audio-settings')), ...(await import('./microphone')) };
}

beforeEach(() => localStorage.clear());
afterEach(() => vi.unstubAllGlobals());

// Each row holds the stored text and how the result differs from the defaults. Switching the
// suppression off also turns off echo cancellation and gain control where they aren't stored.
// Math.round takes -45.5 up to -45, and a volume of 7 is cut to 5. Values of a wrong type and an
// empty device id count as missing.
test.each([
  ['not JSON', {}],
  ['null', {}],
  [
    '{"noiseSuppression":"off"}',
    { noiseSuppression: 'off', echoCancellation: false, autoGainControl: false },
  ],
  [
    '{"microphoneSensitivityDbfs":-45.5,"outputVolume":7}',
    { microphoneSensitivityDbfs: -45, outputVolume: 5 },
  ],
  ['{"inputDeviceId":"","outputVolume":"2","allowGameMode":1}', {}],
])('stored %s is read as what makes sense', async (stored, changes) => {
  const { getAudioSettings, defaultAudioSettings } = await startPage(stored);
  expect(getAudioSettings()).toEqual({ ...defaultAudioSettings, ...changes });
});

test('what was chosen in another tab stays chosen', async () => {
  // Both tabs start from empty storage, so the second one doesn't know of the headset in its own
  // state. An update must write only the changed names over what is stored now, or the second tab
  // would bring back the default microphone.
  const [first, second] = [await startPage(), await startPage()];
  first.updateAudioSettings({ inputDeviceId: 'headset' });
  second.updateAudioSettings({ outputVolume: 0.5 });
  const { getAudioSettings } = await startPage();
  expect(getAudioSettings()).toMatchObject({ inputDeviceId: 'headset', outputVolume: 0.5 });
});

test('a missing microphone is replaced by the default one, a refused one is not', async () => {
  const { openMicrophoneStream, getAudioSettings, updateAudioSettings } = await startPage();
  const chosen = { inputDeviceId: 'headset' };
  // Only the first request fails; the later ones return undefined, which is enough here.
  const getUserMedia = vi.fn().mockRejectedValueOnce(new DOMException('', 'NotFoundError'));
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } });
  updateAudioSettings(chosen);
  await openMicrophoneStream();
  // The default device is requested without any deviceId constraint, hence the undefined in the
  // second call.
  expect(getUserMedia.mock.calls.map(([{ audio }]) => audio.deviceId)).toEqual([
    { exact: 'headset' },
    undefined,
  ]);
  // The replacement must reach both the current state and the storage, or the missing headset
  // would be back after the next start.
  expect([getAudioSettings().inputDeviceId, JSON.parse(localStorage.getItem(KEY)!).inputDeviceId]).toEqual([
    'default',
    'default',
  ]);

  updateAudioSettings(chosen);
  // A refusal says nothing about the device, so the error is passed on and the choice is kept.
  getUserMedia.mockRejectedValueOnce(new DOMException('', 'NotAllowedError'));
  await expect(openMicrophoneStream()).rejects.toThrow();
  expect(getAudioSettings().inputDeviceId).toBe('headset');
});

test('the first use of the microphone is explained until the user agrees', async () => {
  const { ensureMicrophoneOnboarding, setMicrophoneOnboardingPrompt } = await startPage();
  // Resolves as long as no prompt has been set.
  await ensureMicrophoneOnboarding();
  const prompt = vi.fn().mockResolvedValueOnce(false).mockResolvedValueOnce(true);
  setMicrophoneOnboardingPrompt(prompt);
  await expect(ensureMicrophoneOnboarding()).rejects.toMatchObject({ name: 'AbortError' });
  await ensureMicrophoneOnboarding();
  // The agreement has to outlast a new start: the same prompt is set again, but its count stays at
  // two, one refusal and one consent.
  const next = await startPage();
  next.setMicrophoneOnboardingPrompt(prompt);
  await next.ensureMicrophoneOnboarding();
  expect(prompt).toHaveBeenCalledTimes(2);
});

// A choice is dropped only if the list shows a real device of the same kind and lacks the chosen
// one. Empty ids, the alias 'communications' and devices of other kinds prove nothing, so the
// headset stays chosen.
test.each([
  ['is gone', [{ kind: 'audioinput', deviceId: 'desk' }], 'default'],
  ['is there', [{ kind: 'audioinput', deviceId: 'headset' }], 'headset'],
  ['is not named yet', [{ kind: 'audioinput', deviceId: 'communications' }], 'headset'],
  [
    'has no name while only the camera is allowed',
    [
      { kind: 'audioinput', deviceId: '' },
      { kind: 'videoinput', deviceId: 'camera' },
    ],
    'headset',
  ],
  ['is of another kind than those listed', [{ kind: 'videoinput', deviceId: 'camera' }], 'headset'],
] as const)('a chosen microphone that %s', async (_, devices, expected) => {
  const { updateAudioSettings, getAudioSettings } = await startPage();
  // Imported after startPage() and without another reset, so that it works on the same settings
  // store.
  const { reconcileAudioDevices } = await import('./devices');
  updateAudioSettings({ inputDeviceId: 'headset' });
  reconcileAudioDevices(devices.map((device) => ({ ...device, label: '' })));
  expect(getAudioSettings().inputDeviceId).toBe(expected);
});
