/*
 * Checks that sound follows the chosen output device and falls back to the system's own when that
 * device is gone. The outputs are Audio elements whose setSinkId is replaced by one that refuses
 * in a given way. The chosen device lives in the shared audio settings, which are not reset
 * between tests, so the tests of devices first choose their own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getAudioSettings, subscribeAudioSettings, updateAudioSettings } from './audio-settings';
import { SystemSoundPlayer } from './live/system-sounds';
import { applyOutputSink, attachOutputSink } from './output-device';

afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

// A refused permission is no sign that the device is gone, so applyOutputSink must return without
// replacing the choice.
test('a speaker that a browser does not allow yet stays chosen', async () => {
  updateAudioSettings({ outputDeviceId: 'headset' });
  const setSinkId = async () => {
    throw new DOMException('No permission to use requested device', 'SecurityError');
  };
  await applyOutputSink(Object.assign(new Audio(), { setSinkId }));
  expect(getAudioSettings().outputDeviceId).toBe('headset');
});

test('a call goes on over the speakers when the chosen headphones are unplugged', async () => {
  const present = new Set(['headphones', 'speakers']);
  const enumerateDevices = async () => [...present].map((deviceId) => ({ kind: 'audiooutput', deviceId }));
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices });
  vi.stubGlobal('navigator', { mediaDevices });
  updateAudioSettings({ outputDeviceId: 'headphones' });
  const output = Object.assign(new Audio(), {
    sinkId: '',
    // Rejects for a device that is absent, but accepts the empty id, which stands for the system's
    // own device.
    async setSinkId(deviceId: string) {
      // A device that is set already is not looked for again.
      if (deviceId === output.sinkId) return;
      if (deviceId && !present.has(deviceId)) throw new DOMException('', 'NotFoundError');
      output.sinkId = deviceId;
    },
  });
  // A device is already chosen, so attaching applies it at once, without waiting for a change of
  // the settings.
  const detach = attachOutputSink(output);
  await vi.waitFor(() => expect(output.sinkId).toBe('headphones'));
  present.delete('headphones');
  // Setting the same id again does not fail here, so the fallback cannot come from a rejected
  // setSinkId. The choice has to return to the default while the devices are read again, and that
  // change then applies the empty id.
  mediaDevices.dispatchEvent(new Event('devicechange'));
  await vi.waitFor(() => expect([output.sinkId, getAudioSettings().outputDeviceId]).toEqual(['', 'default']));
  detach();
});

test("a call rings on the system's device when the chosen one was unplugged", async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  Object.assign(URL, { createObjectURL: () => 'blob:', revokeObjectURL: () => {} });
  updateAudioSettings({ outputDeviceId: 'headset' });
  const audio = new Audio();
  const played = vi.spyOn(audio, 'play').mockResolvedValue();
  const setSinkId = vi.fn(async (deviceId: string) => {
    // Refuses "headset" and accepts the empty id, so the last call shows whether the fallback was
    // tried.
    if (deviceId) throw new DOMException('', 'NotFoundError');
  });
  await new SystemSoundPlayer(async () => new Uint8Array()).play('incoming', {
    element: Object.assign(audio, { setSinkId }),
  });
  expect(played).toHaveBeenCalled();
  expect([setSinkId.mock.lastCall, getAudioSettings().outputDeviceId]).toEqual([[''], 'default']);
});

test('a listener of the settings that fails leaves the others alone', () => {
  const reported = vi.spyOn(console, 'error').mockImplementation(() => {});
  const changed = vi.fn();
  const stops = [
    subscribeAudioSettings(() => {
      throw new Error('closed');
    }),
    subscribeAudioSettings(changed),
  ];
  updateAudioSettings({ outputVolume: 2 });
  for (const stop of stops) stop();
  expect([changed.mock.calls.length, reported.mock.calls.length]).toEqual([1, 1]);
});
