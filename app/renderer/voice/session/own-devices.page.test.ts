/*
 * Tests what becomes of the user's choices of devices and of volumes for single people when the
 * surroundings change under them. Browser parts are replaced by small fakes whose answers a test
 * changes midway: the list of devices, the microphone request, an audio element. The last tests go
 * through localStorage, which two controls share as two tabs would.
 */
import type { RemoteAudioTrack } from 'livekit-client';
import { afterEach, expect, test, vi } from 'vitest';
import { getAudioSettings, updateAudioSettings } from '../../audio/audio-settings';
import { openMicrophoneStream } from '../../audio/microphone';
import { ChannelControls } from './channel-controls';
import { ChosenDevices } from './chosen-devices';
import { audioOf, loadParticipantAudio } from './participant-audio';
import { RemoteVoices } from './remote-voices';

afterEach(() => {
  // Volumes for people are kept here, so what one test has stored would otherwise be loaded by the
  // next.
  localStorage.clear();
  vi.unstubAllGlobals();
});

test('warns when the chosen headset is gone, until devices come or another one is chosen', async () => {
  // The closure reads the variable at each call, so a step changes what is plugged in by assigning
  // it. It is declared further down, but nobody asks for the list before that.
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
    // The list has to change before the event, as a listener may ask for it at once.
    devices = next;
    // Systems report one change several times.
    for (let times = 0; times < 2; times += 1) mediaDevices.dispatchEvent(new Event('devicechange'));
    await settle();
    return chosen.isMissing;
  };
  expect(chosen.isMissing).toBe(false);
  expect(await change(speakers)).toBe(true);
  // The setting itself falls back, so the second report of the same change finds 'default' chosen
  // and must still leave the warning in place.
  expect(getAudioSettings().outputDeviceId).toBe('default');
  expect(await change([...speakers, device('headset')])).toBe(false);
  // The headset is present again here. Giving it up for another device is a choice and must not
  // look like a loss.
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
  // Only the first request fails. The next one gets the stream, so opening succeeds although the
  // chosen device is busy.
  getUserMedia.mockRejectedValueOnce(new DOMException('', 'NotReadableError'));
  await openMicrophoneStream();
  expect([getAudioSettings().inputDeviceId, chosen.isMissing]).toEqual(['default', true]);
  updateAudioSettings({ inputDeviceId: 'laptop' });
  expect(chosen.isMissing).toBe(false);
  chosen.close();
});

test('keeps the chosen headphones until a browser allows them', async () => {
  updateAudioSettings({ outputDeviceId: 'headset' });
  let isAllowed = false;
  const element = Object.assign(new Audio(), {
    sinkId: '',
    play: async () => {},
    async setSinkId(deviceId: string) {
      // An empty id means the default output and is accepted even without permission.
      if (deviceId && !isAllowed) throw new DOMException('', 'NotAllowedError');
      element.sinkId = deviceId;
    },
  });
  const voices = new RemoteVoices({
    wishes: () => ({ participantAudio: {}, deafened: false, gameMode: false }),
    record() {},
  });
  const track = { mediaStreamTrack: {}, attach: () => element, detach() {} };
  voices.play('boris', track as unknown as RemoteAudioTrack);
  // Lets the refused attempt end first. The choice of the headset has to outlive it, because
  // apply() reads the setting again.
  await new Promise((resolve) => setTimeout(resolve, 5));
  isAllowed = true;
  voices.apply();
  await vi.waitFor(() => expect(element.sinkId).toBe('headset'));
  voices.close();
});

test('keeps what the user has chosen for people in another tab', () => {
  class Controls extends ChannelControls {}
  const tab = () => new Controls({} as ConstructorParameters<typeof Controls>[0]);
  const [first, second] = [tab(), tab()];
  first.setParticipantMuted('boris', true);
  second.setParticipantVolume('vera', 50);
  // The second tab never heard that boris was muted. Storing 70 must change his volume alone and
  // keep the other tab's mute, while this tab's own state goes on saying that he is not muted.
  second.setParticipantVolume('boris', 70);
  const stored = { boris: { muted: true, volume: 70 }, vera: { muted: false, volume: 50 } };
  expect(loadParticipantAudio()).toEqual(stored);
  expect(second.state.getState().participantAudio['boris']?.muted).toBe(false);
});

test.each([
  ['nothing', null],
  ['null', 'null'],
  ['no JSON', '{'],
  ['an entry that is null', '{"boris":null}'],
  ['other types', '{"boris":{"volume":"x","muted":"yes"}}'],
])('hears everybody as they are when the device has stored %s', (_name, stored) => {
  // Null stands for a device that has stored nothing, so the key is not written at all.
  if (stored) localStorage.setItem('nadri.voice.participant-audio.v1', stored);
  expect(audioOf(loadParticipantAudio(), 'boris')).toEqual({ volume: 100, muted: false });
});
