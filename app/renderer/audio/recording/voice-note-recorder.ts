/*
 * Records voice notes from a microphone and publishes the progress in a store that a screen can
 * follow. start opens the microphone and builds a take, which holds all that belongs to one
 * recording; stop or finish asks the engine to end it. The result is put together in complete,
 * when the engine reports its stop, and is then sent or offered as a preview. Since microphones
 * and engines answer late, a counter marks outdated attempts and the current take marks whose
 * result still counts.
 */
import { createStore } from 'zustand/vanilla';
import { stopTracks } from '../../core/stop-tracks';
import { onMicrophoneClaimed } from '../live/microphone-claim';
import { microphoneErrorText } from '../media-errors';
import { MicrophonePostponedError } from '../microphone';
import {
  loudnessOf,
  pickVoiceRecordingFormat,
  reduceWaveform,
  type VoiceRecording,
  type VoiceRecordingFormat,
} from './voice-recording';

const TIME_SLICE_MS = 250;
const LEVEL_INTERVAL_MS = 50;
/**
 * Levels are at least 50 ms apart, so 96 of them cover about 4.8 seconds or more.
 */
const SHOWN_LEVELS = 96;
const SHORTEST_SECONDS = 0.1;

export interface VoiceNoteRecorderState {
  /** "finishing": the last part of the sound is still to come. */
  readonly phase: 'idle' | 'starting' | 'recording' | 'finishing' | 'preview';
  /** Seconds. */
  readonly elapsed: number;
  /** How loud the last seconds were. */
  readonly samples: readonly number[];
  readonly preview: VoiceRecording | null;
  readonly error: string | null;
}

const IDLE: VoiceNoteRecorderState = { phase: 'idle', elapsed: 0, samples: [], preview: null, error: null };

/**
 * What belongs to a single recording. Late events hold on to their own take, so they cannot mix
 * their data into a newer one.
 */
interface Take {
  readonly stream: MediaStream;
  readonly recorder: MediaRecorder;
  readonly format: VoiceRecordingFormat;
  readonly meter: AudioContext;
  readonly startedAt: number;
  readonly chunks: Blob[];
  readonly levels: number[];
  frame: number;
}

/** Records one voice note at a time. The result of a cancelled attempt is dropped, and its microphone closed. */
export class VoiceNoteRecorder {
  readonly state = createStore<VoiceNoteRecorderState>(() => IDLE);
  /**
   * Raised by each cancel, and so by each start; a start that finds another number after waiting
   * is outdated.
   */
  private attempt = 0;
  private take: Take | null = null;
  /**
   * Set by finish while the sound is still coming, read and cleared in complete.
   */
  private sendsWhenStopped = false;
  /**
   * Listens for calls from the start until the take completes, the start fails or it is cancelled.
   * A claim that comes before the microphone is open finds no take to stop and cancels the
   * attempt.
   */
  private unsubscribe: (() => void) | undefined;

  constructor(
    private readonly openMicrophone: () => Promise<MediaStream>,
    private readonly send: (recording: VoiceRecording) => void,
    private readonly unsupportedText = 'Запись голосовых сообщений не поддерживается в этой версии приложения.',
  ) {}

  async start(): Promise<void> {
    this.cancel();
    // Read after cancel has raised the counter, so it is this attempt's own number.
    const { attempt } = this;
    const hasCapture = typeof MediaRecorder === 'function' && !!navigator.mediaDevices?.getUserMedia;
    const format = hasCapture
      ? pickVoiceRecordingFormat((type) => MediaRecorder.isTypeSupported(type))
      : undefined;
    if (!format) {
      this.state.setState({ error: this.unsupportedText });
      return;
    }
    this.state.setState({ phase: 'starting' });
    // The recording ends there and is kept, unsent.
    this.unsubscribe = onMicrophoneClaimed(() => (this.take ? this.stop() : this.cancel()));
    let stream: MediaStream | undefined;
    try {
      stream = await this.openMicrophone();
      // The user may have cancelled or started again while the microphone was opening. Its stream
      // belongs to nobody then and has to be closed here.
      if (attempt !== this.attempt) return stopTracks(stream);
      this.take = this.record(stream, format);
      this.state.setState({ phase: 'recording' });
    } catch (error) {
      // The microphone opened but recording failed: no take was stored, so nothing else would
      // close the stream.
      if (stream) stopTracks(stream);
      if (attempt !== this.attempt) return;
      this.unsubscribe?.();
      // Putting the question off is the user's choice and shows no error.
      const isPostponed = error instanceof MicrophonePostponedError;
      this.state.setState({ ...IDLE, error: isPostponed ? null : microphoneErrorText(error) });
    }
  }

  readonly dismissError = (): void => this.state.setState({ error: null });

  /** The recording can then be listened to. */
  stop(): void {
    const { take } = this;
    if (!take || this.state.getState().phase !== 'recording') return;
    this.state.setState({ phase: 'finishing' });
    // The engine makes an empty file of less.
    const rest = SHORTEST_SECONDS - secondsSince(take);
    if (rest <= 0) take.recorder.stop();
    else setTimeout(() => take.recorder.state !== 'inactive' && take.recorder.stop(), rest * 1000);
  }

  /** Sends the recording, also when it is still running. */
  finish(): void {
    const { phase, preview } = this.state.getState();
    if (preview) {
      // Cleared before sending, so that a second call finds no preview.
      this.state.setState(IDLE);
      this.send(preview);
    } else if (phase === 'recording' || phase === 'finishing') {
      this.sendsWhenStopped = true;
      this.stop();
    }
  }

  /** Called when the screen is left: an unsent recording is dropped. */
  leave(): void {
    if (!this.sendsWhenStopped) this.cancel();
  }

  /** Stops and drops the recording. */
  cancel(): void {
    this.attempt += 1;
    this.unsubscribe?.();
    this.sendsWhenStopped = false;
    const { take } = this;
    // Cleared before the recorder stops: its stop event comes later, and complete drops a take
    // that is no longer the current one.
    this.take = null;
    if (take) {
      if (take.recorder.state !== 'inactive') take.recorder.stop();
      release(take);
    }
    this.state.setState(IDLE);
  }

  private record(stream: MediaStream, format: VoiceRecordingFormat): Take {
    const recorder = new MediaRecorder(stream, { mimeType: format.mimeType });
    const meter = new AudioContext();
    const analyser = meter.createAnalyser();
    analyser.fftSize = 256;
    meter.createMediaStreamSource(stream).connect(analyser);
    const startedAt = performance.now();
    const take: Take = { stream, recorder, format, meter, startedAt, chunks: [], levels: [], frame: 0 };
    // Parts arrive in order while recording, the last one just before the stop event, and are
    // joined in complete.
    recorder.addEventListener('dataavailable', ({ data }) => {
      if (data.size > 0) take.chunks.push(data);
    });
    // Also when the microphone was unplugged.
    recorder.addEventListener('stop', () => this.complete(take));
    try {
      recorder.start(TIME_SLICE_MS);
    } catch (error) {
      // The take is not returned, so the meter would stay open; the stream is closed by start.
      void meter.close();
      throw error;
    }
    this.measure(take, analyser);
    return take;
  }

  private measure(take: Take, analyser: AnalyserNode): void {
    const samples = new Uint8Array(analyser.fftSize);
    // Makes the first frame measure at once.
    let measuredAt = Number.NEGATIVE_INFINITY;
    const step = (now: number) => {
      // The newest request is kept in the take, so that release can cancel it and end the loop.
      take.frame = requestAnimationFrame(step);
      if (now - measuredAt < LEVEL_INTERVAL_MS) return;
      measuredAt = now;
      analyser.getByteTimeDomainData(samples);
      take.levels.push(loudnessOf(samples));
      this.state.setState({
        elapsed: secondsSince(take),
        samples: reduceWaveform(take.levels.slice(-SHOWN_LEVELS)),
      });
    };
    take.frame = requestAnimationFrame(step);
  }

  private complete(take: Take): void {
    const duration = Math.max(SHORTEST_SECONDS, secondsSince(take));
    // Comes before the check below, so that a take that was dropped lets go of its microphone as
    // well.
    release(take);
    if (this.take !== take) return;
    this.take = null;
    this.unsubscribe?.();
    const { chunks, format, levels } = take;
    const isSent = this.sendsWhenStopped;
    this.sendsWhenStopped = false;
    this.state.setState(IDLE);
    // Without any sound there is nothing to keep, and the state stays idle.
    if (chunks.length === 0) return;
    const type = format.mimeType;
    const file = new File(chunks, `voice-${Date.now()}.${format.extension}`, { type });
    const recording = { file, duration, waveform: reduceWaveform(levels) };
    if (isSent) this.send(recording);
    else this.state.setState({ phase: 'preview', preview: recording });
  }
}

const secondsSince = ({ startedAt }: Take): number => (performance.now() - startedAt) / 1000;

function release({ stream, meter, frame }: Take): void {
  cancelAnimationFrame(frame);
  stopTracks(stream);
  if (meter.state !== 'closed') void meter.close();
}
