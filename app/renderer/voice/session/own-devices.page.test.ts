import { afterEach, expect, test, vi } from 'vitest';
import { getAudioSettings, updateAudioSettings } from '../../audio/audio-settings';
import { openMicrophoneStream } from '../../audio/microphone';
import { ChosenDevices } from './chosen-devices';
import { audioOf, loadParticipantAudio } from './participant-audio';

afterEach(() => {
  localStorage.clear();
  vi.unstubAllGlobals();
});

test('warns when the chosen headset is gone, until devices come or another one is chosen', async () => {
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => devices });
  vi.stubGlobal('navigator', { mediaDevices });
  const device = (deviceId: string, kind = 'audiooutput') => ({ deviceId, kind });
  const speakers = [device('speakers'), device('default', 'audioinput'), device('laptop', 'audioinput')];
  let devices = [...speakers, device('headset')];
  updateAudioSettings({ outputDeviceId: 'headset' });
  const chosen = new ChosenDevices(() => {});
  const settle = () => new Promise((resolve) => setTimeout(resolve, 5));
  await settle();
  const change = async (next: typeof devices) => {
    devices = next;
    // Systems report one change several times.
    for (let times = 0; times < 2; times += 1) mediaDevices.dispatchEvent(new Event('devicechange'));
    await settle();
    return chosen.isMissing;
  };
  expect(chosen.isMissing).toBe(false);
  expect(await change(speakers)).toBe(true);
  expect(getAudioSettings().outputDeviceId).toBe('default');
  expect(await change([...speakers, device('headset')])).toBe(false);
  updateAudioSettings({ outputDeviceId: 'headset' });
  updateAudioSettings({ outputDeviceId: 'default' });
  await settle();
  expect(chosen.isMissing).toBe(false);
  chosen.close();
});

test('warns when the chosen microphone is taken by another program', async () => {
  const getUserMedia = vi.fn(async () => new EventTarget());
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices: async () => [], getUserMedia });
  vi.stubGlobal('navigator', { mediaDevices });
  const chosen = new ChosenDevices(() => {});
  updateAudioSettings({ inputDeviceId: 'studio' });
  getUserMedia.mockRejectedValueOnce(new DOMException('', 'NotReadableError'));
  await openMicrophoneStream();
  expect([getAudioSettings().inputDeviceId, chosen.isMissing]).toEqual(['default', true]);
  updateAudioSettings({ inputDeviceId: 'laptop' });
  expect(chosen.isMissing).toBe(false);
  chosen.close();
});

test.each([
  ['nothing', null],
  ['null', 'null'],
  ['no JSON', '{'],
  ['an entry that is null', '{"boris":null}'],
  ['other types', '{"boris":{"volume":"x","muted":"yes"}}'],
])('hears everybody as they are when the device has stored %s', (_name, stored) => {
  if (stored) localStorage.setItem('nadri.voice.participant-audio.v1', stored);
  expect(audioOf(loadParticipantAudio(), 'boris')).toEqual({ volume: 100, muted: false });
});
