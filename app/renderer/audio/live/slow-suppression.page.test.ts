/*
 * Checks what LiveMicrophone does while the download for its noise suppression hangs. Browser
 * audio, the microphone and fetch are replaced by stubs, and time is faked so that seconds pass at
 * once. Each opening of the microphone leaves an entry in captures, which shows whether the
 * system's suppression was requested and whether the track has been stopped since.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { LiveMicrophone } from './live-microphone';
import './rnnoise-enhancer';

/** One for each time that the microphone was opened. */
let captures: { isSuppressing: boolean; isOpen: boolean }[];
/**
 * Rejects the pending download; set when fetch is called.
 */
let endDownload: () => void;
let microphone: LiveMicrophone;

/**
 * The track is a real EventTarget, so code under test can add listeners to it.
 */
function streamOf(stop = () => {}, settings: MediaTrackSettings = {}) {
  const track = Object.assign(new EventTarget(), { stop, getSettings: () => settings, readyState: 'live' });
  return { getTracks: () => [track], getAudioTracks: () => [track] };
}

class Node {
  port = { postMessage() {} };
  /**
   * Returns its argument as the real method does, so that calls can be chained.
   */
  connect = (next: unknown) => next;
  disconnect() {}
}

beforeEach(() => {
  vi.useFakeTimers();
  captures = [];
  const mediaDevices = Object.assign(new EventTarget(), {
    async getUserMedia({ audio }: { audio: MediaTrackConstraints }) {
      const capture = { isSuppressing: audio.noiseSuppression === true, isOpen: true };
      captures.push(capture);
      return streamOf(() => {
        // Stopping the track is what marks a capture as closed.
        capture.isOpen = false;
      });
    },
  });
  vi.stubGlobal('navigator', { mediaDevices });
  vi.stubGlobal(
    'AudioContext',
    class {
      sampleRate = 48_000;
      audioWorklet = { addModule: async () => {} };
      createMediaStreamSource = () => new Node();
      createMediaStreamDestination = () => ({ stream: streamOf() });
      resume = async () => {};
      close = async () => {};
    },
  );
  vi.stubGlobal('AudioWorkletNode', Node);
  Object.assign(URL, { createObjectURL: () => 'blob:', revokeObjectURL() {} });
  vi.stubGlobal(
    'fetch',
    vi.fn(
      () =>
        new Promise((_, reject) => {
          endDownload = () => reject(new Error('aborted'));
        }),
    ),
  );
  const options = { replaceTrack: async () => {}, onSuppression() {}, onMessage() {}, onFailure() {} };
  microphone = new LiveMicrophone(options);
});
afterEach(async () => {
  microphone.close();
  // Settles the hanging request, and the next line lets its handlers run while the stubs are still
  // in place.
  endDownload();
  await vi.advanceTimersByTimeAsync(0);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

it("goes on with the system's noise suppression while the own one is still being downloaded", async () => {
  const opening = microphone.open();
  await vi.waitFor(() => expect(fetch).toHaveBeenCalled());
  // No stream is offered while the download is still undecided.
  expect(microphone.stream).toBeNull();
  await vi.advanceTimersByTimeAsync(5_000);
  await opening;
  // The first capture, without the system's suppression, is given up for a second one that has it.
  expect(captures).toEqual([
    { isSuppressing: false, isOpen: false },
    { isSuppressing: true, isOpen: true },
  ]);
});

it('closes the microphone at once although its noise suppression is still being downloaded', async () => {
  const opening = microphone.open();
  await vi.waitFor(() => expect(fetch).toHaveBeenCalled());
  microphone.close();
  const closed = [{ isSuppressing: false, isOpen: false }];
  expect(captures).toEqual(closed);
  // Well past the five seconds of the test above, to show that the fallback doesn't open the
  // microphone again after closing.
  await vi.advanceTimersByTimeAsync(10_000);
  await opening;
  expect(captures).toEqual(closed);
});
