/*
 * Checks that a playing output moves to the system's device when the chosen headphones are
 * unplugged, using a small model of an audio element and a replaced list of devices.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getAudioSettings, updateAudioSettings } from './audio-settings';
import { attachOutputSink } from './output-device';

afterEach(() => vi.unstubAllGlobals());

/** Like the engine: a device that is set already is not looked for again, and one that is gone only falls silent. */
class Output {
  sinkId = '';
  constructor(private readonly present: ReadonlySet<string>) {}
  async setSinkId(sinkId: string): Promise<void> {
    // This makes the loss silent: applying the headphones again succeeds although they are gone,
    // so the change must be noticed from the list of devices.
    if (sinkId === this.sinkId) return;
    if (sinkId && !this.present.has(sinkId)) throw new DOMException('', 'NotFoundError');
    this.sinkId = sinkId;
  }
}

test('a call goes on over the speakers when the chosen headphones are unplugged', async () => {
  const present = new Set(['headphones', 'speakers']);
  const enumerateDevices = async () => [...present].map((deviceId) => ({ kind: 'audiooutput', deviceId }));
  const mediaDevices = Object.assign(new EventTarget(), { enumerateDevices });
  vi.stubGlobal('navigator', { mediaDevices });
  updateAudioSettings({ outputDeviceId: 'headphones' });
  const output = new Output(present);
  const detach = attachOutputSink(output as unknown as HTMLMediaElement);
  await vi.waitFor(() => expect(output.sinkId).toBe('headphones'));

  // Removed before the event, because the list is read again in answer to it.
  present.delete('headphones');
  mediaDevices.dispatchEvent(new Event('devicechange'));
  // Both have to change: the output plays on the empty id, and the setting no longer names the
  // headphones. Reading the devices and applying the new one are asynchronous, hence the wait of
  // up to two seconds.
  await vi.waitFor(
    () => expect([output.sinkId, getAudioSettings().outputDeviceId]).toEqual(['', 'default']),
    2_000,
  );
  detach();
});
