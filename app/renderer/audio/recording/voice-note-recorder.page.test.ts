import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { claimMicrophone } from '../live/microphone-claim';
import { VoiceNoteRecorder } from './voice-note-recorder';
import { pickVoiceRecordingFormat, reduceWaveform } from './voice-recording';

class PlayedRecorder extends EventTarget {
  static all: PlayedRecorder[] = [];
  static readonly isTypeSupported = () => true;
  state = 'inactive';

  constructor() {
    super();
    PlayedRecorder.all.push(this);
  }

  start() {
    this.state = 'recording';
  }

  stop() {
    // Changes the state without an event, so that a test can act between the request to stop and
    // the end of the sound.
    this.state = 'inactive';
  }

  /** The engine delivers the end of the sound a little after `stop`. */
  deliver(bytes = 'sound') {
    // The data has to come before the stop event, because the recorder builds its file on that
    // event.
    this.dispatchEvent(Object.assign(new Event('dataavailable'), { data: new Blob([bytes]) }));
    this.dispatchEvent(new Event('stop'));
  }
}

class PlayedContext {
  state = 'running';
  /**
   * The samples stay untouched, since the tests here do not look at the live levels.
   */
  createAnalyser = () => ({ fftSize: 0, getByteTimeDomainData: () => {} });
  createMediaStreamSource = () => ({ connect: () => {} });
  close = async () => {};
}

function makeMicrophone() {
  const track = { stop: vi.fn() };
  const stream = { getTracks: () => [track] } as unknown as MediaStream;
  return { stream, track };
}

beforeEach(() => {
  PlayedRecorder.all = [];
  vi.stubGlobal('MediaRecorder', PlayedRecorder);
  vi.stubGlobal('AudioContext', PlayedContext);
  // The recorder checks that getUserMedia exists before it starts, but the stream comes from the
  // function given to its constructor.
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia: () => {} } });
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

test('a recording can be listened to, is sent once, and leaves no open microphone', async () => {
  const { stream, track } = makeMicrophone();
  const send = vi.fn();
  // With the clock held at 0 the measured length is 0 seconds, so the duration is raised to the
  // minimum of 0.1.
  vi.spyOn(performance, 'now').mockReturnValue(0);
  const recorder = new VoiceNoteRecorder(async () => stream, send);
  await recorder.start();
  recorder.stop();
  recorder.stop();
  PlayedRecorder.all[0]?.deliver();
  const { phase, preview } = recorder.state.getState();
  expect([phase, preview?.duration, preview?.file.name]).toEqual([
    'preview',
    0.1,
    expect.stringMatching(/^voice-\d+\.weba$/),
  ]);
  expect(track.stop).toHaveBeenCalled();
  recorder.finish();
  // The first call has cleared the preview, so this one finds nothing to send.
  recorder.finish();
  expect(send.mock.calls).toEqual([[preview]]);

  await recorder.start();
  // The recording is still running: this marks it for sending and stops it. The second call must
  // not send it twice, and nothing is sent before the sound is delivered.
  recorder.finish();
  recorder.finish();
  expect(send).toHaveBeenCalledTimes(1);
  // A sent recording is delivered although the screen was left.
  recorder.leave();
  PlayedRecorder.all[1]?.deliver();
  expect(send).toHaveBeenCalledTimes(2);
  expect(recorder.state.getState().phase).toBe('idle');
});

test('a cancelled recording is neither kept nor sent, even when its data arrives late', async () => {
  const send = vi.fn();
  const recorder = new VoiceNoteRecorder(async () => makeMicrophone().stream, send);
  await recorder.start();
  recorder.finish();
  // Cancelling takes back the wish to send that finish has just noted.
  recorder.cancel();
  PlayedRecorder.all[0]?.deliver();
  expect([send.mock.calls.length, recorder.state.getState().phase]).toEqual([0, 'idle']);
});

test('a microphone that opens after its attempt was cancelled is closed at once', async () => {
  const microphones = [makeMicrophone(), makeMicrophone(), makeMicrophone()];
  const answers: ((stream: MediaStream) => void)[] = [];
  const recorder = new VoiceNoteRecorder(() => new Promise((resolve) => answers.push(resolve)), vi.fn());
  // The second start cancels the first while both microphones are still opening.
  const attempts = [recorder.start(), recorder.start()];
  // The answers come in reverse order: the current attempt gets its microphone first, then the
  // outdated one is closed on arrival.
  answers[1]?.(microphones[1]!.stream);
  answers[0]?.(microphones[0]!.stream);
  await Promise.all(attempts);
  expect(microphones.map(({ track }) => track.stop.mock.calls.length)).toEqual([1, 0, 0]);
  expect(recorder.state.getState().phase).toBe('recording');

  // Starting again drops the running recording and closes its microphone; the cancel that follows
  // makes the third one outdated before it opens.
  const left = recorder.start();
  recorder.cancel();
  answers[2]?.(microphones[2]!.stream);
  await left;
  expect(microphones.every(({ track }) => track.stop.mock.calls.length > 0)).toBe(true);
  // Just the second attempt got as far as recording.
  expect(PlayedRecorder.all).toHaveLength(1);
});

test('a call ends the recording and keeps it unsent', async () => {
  const send = vi.fn();
  const recorder = new VoiceNoteRecorder(async () => makeMicrophone().stream, send);
  await recorder.start();
  claimMicrophone();
  // One that has just begun goes on for a moment, so that there is something to keep.
  await vi.waitFor(() => expect(PlayedRecorder.all[0]?.state).toBe('inactive'));
  PlayedRecorder.all[0]?.deliver();
  // The kept preview must outlast a further call. If the recorder were still subscribed, it would
  // find no running take and cancel, which clears the preview.
  claimMicrophone();
  expect([send.mock.calls.length, recorder.state.getState().phase]).toEqual([0, 'preview']);
});

test.each([
  ['a browser', 'для этого сайта'],
  [
    'the desktop application',
    'Доступ к микрофону запрещён. Разрешите его в настройках системы и попробуйте снова.',
  ],
])('a refused microphone shows its reason in %s', async (edition, text) => {
  // Stubbed after the import, so the expected sentence is one that is chosen at the moment of the
  // error, not with the constants.
  if (edition !== 'a browser') vi.stubGlobal('desktopApi', {});
  const refuse = () => Promise.reject(new DOMException('', 'NotAllowedError'));
  const recorder = new VoiceNoteRecorder(refuse, vi.fn());
  await recorder.start();
  expect(recorder.state.getState()).toMatchObject({
    phase: 'idle',
    error: expect.stringContaining(text),
  });
});

test('a waveform has few bars, however long the recording', () => {
  // Two levels give two bars, and 0.12345 is rounded to three decimals.
  expect(reduceWaveform([0.2, 0.12345])).toEqual([0.2, 0.123]);
  // The last of the 48 bars covers the levels from 97,916 on, so a single loud one at the very end
  // still shows at full height.
  const long = reduceWaveform(Array.from({ length: 100_000 }, (_, index) => (index === 99_999 ? 1 : 0.1)));
  expect([long.length, long[0], long.at(-1)]).toEqual([48, 0.1, 1]);
  expect(pickVoiceRecordingFormat((type) => type.startsWith('audio/ogg'))?.extension).toBe('ogg');
});
