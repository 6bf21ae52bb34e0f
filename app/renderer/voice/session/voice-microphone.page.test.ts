/*
 * Drives `VoiceMicrophone` with a stubbed capture chain, a stubbed publish call and a bare event
 * target in place of the media devices. A test decides through the shared `open` spy what the next
 * opening yields. Settings and device events are handled without a promise to await, so their
 * results are polled for or given a moment.
 */
import type { LocalParticipant } from 'livekit-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { updateAudioSettings } from '../../audio/audio-settings';
import { MicrophoneChain } from '../../audio/live/microphone-chain';
import { VoiceMicrophone } from './voice-microphone';

const track = () =>
  Object.assign(new EventTarget(), {
    kind: 'audio',
    readyState: 'live',
    enabled: true,
    getConstraints: () => ({}),
    getSettings: () => ({}),
  });

const working = () =>
  ({
    isLive: true,
    track: track(),
    setEnabled() {},
    setThreshold() {},
    close() {},
  }) as unknown as MicrophoneChain;
const refusal = (name: string) => new DOMException('', name);

/**
 * Publishing gives the track a sender. The next device is swapped in on the same published track,
 * which needs one.
 */
const publishTrack = vi.fn(async (published: object) =>
  Object.assign(published, { sender: { replaceTrack: async () => {} } }),
) as unknown as LocalParticipant['publishTrack'];
const mediaDevices = new EventTarget();
const open = vi.spyOn(MicrophoneChain, 'open');
let microphone: VoiceMicrophone;

beforeEach(() => {
  vi.stubGlobal('navigator', { mediaDevices });
  vi.stubGlobal('MediaStream', class {});
  open.mockReset().mockImplementation(async () => working());
  microphone = new VoiceMicrophone({ publishTrack }, { changed() {} });
  // The wish to be heard comes before any capture exists; it is applied once the track has been
  // published.
  microphone.setOpen(true);
});
afterEach(() => {
  microphone.close();
  localStorage.clear();
  vi.unstubAllGlobals();
});

test('warns while the former microphone goes on in place of one that was refused', async () => {
  await microphone.open();
  // Only the next opening is refused, so the choice of `laptop` further down succeeds and clears
  // the trouble.
  open.mockRejectedValueOnce(refusal('NotAllowedError'));
  updateAudioSettings({ inputDeviceId: 'headset' });
  await vi.waitFor(() => expect(microphone.hasTrouble).toBe(true));
  expect(microphone.isHeard).toBe(true);
  updateAudioSettings({ inputDeviceId: 'laptop' });
  await vi.waitFor(() => expect(microphone.hasTrouble).toBe(false));
});

test('takes the microphone that is chosen after none could be opened', async () => {
  open.mockRejectedValueOnce(refusal('NotReadableError'));
  await microphone.open();
  expect([microphone.hasTrouble, microphone.isHeard]).toEqual([true, false]);
  updateAudioSettings({ inputDeviceId: 'usb' });
  await vi.waitFor(() => expect([microphone.hasTrouble, microphone.isHeard]).toEqual([false, true]));
});

test('does not open the microphone of a listener when devices change', async () => {
  mediaDevices.dispatchEvent(new Event('devicechange'));
  // An opening could begin only after the event has been dispatched, so it gets some time to show
  // up.
  await new Promise((resolve) => setTimeout(resolve, 5));
  expect(open).not.toHaveBeenCalled();
});
