import { stopTracks } from '../../core/stop-tracks';
import type { AudioSettings } from '../audio-settings';
import { openCapture } from './open-capture';
import type { RnnoiseEnhancer, RnnoiseMetrics } from './rnnoise-enhancer';
import { createMicrophoneSensitivityGate, type MicrophoneSensitivityGate } from './sensitivity-gate';

interface ChainListeners {
  onMetrics(metrics: RnnoiseMetrics): void;
  /** The noise suppression has failed; may be called repeatedly. */
  onSuppressionFailed(reason: string): void;
  /** The microphone is gone. */
  onEnded(): void;
}

interface ChainOptions extends ChainListeners {
  settings: AudioSettings;
  /** Leaves the suppression of noise to the system. */
  withoutRnnoise?: boolean;
  /** Ends the capture that this one replaces; called only when both can't be open together. */
  release?: () => void;
  /** Closes the microphone at once, also while its processing is still loading. */
  signal: AbortSignal;
}

/** One open microphone with noise suppression and the sensitivity gate. */
export class MicrophoneChain {
  private constructor(
    private readonly capture: MediaStream,
    private readonly enhancer: RnnoiseEnhancer | null,
    private readonly gate: MicrophoneSensitivityGate,
    readonly settings: AudioSettings,
    /** Why the system suppresses the noise instead of RNNoise. */
    readonly fallbackReason: string | null,
  ) {}

  static async open({
    settings,
    withoutRnnoise,
    release,
    signal,
    ...listeners
  }: ChainOptions): Promise<MicrophoneChain> {
    const usesRnnoise = settings.noiseSuppression === 'standard' && !withoutRnnoise;
    // After the system's own suppression RNNoise works badly.
    let capture = await openCapture(
      usesRnnoise ? { ...settings, noiseSuppression: 'off' } : settings,
      release,
    );
    let enhancer: RnnoiseEnhancer | null = null;
    let fallbackReason: string | null = null;
    const stop = () => stopTracks(capture);
    signal.addEventListener('abort', stop);
    try {
      signal.throwIfAborted();
      if (usesRnnoise) {
        try {
          const { createRnnoiseEnhancer } = await import('./rnnoise-enhancer');
          enhancer = await createRnnoiseEnhancer(capture, listeners.onMetrics, listeners.onSuppressionFailed);
        } catch (error) {
          signal.throwIfAborted();
          fallbackReason = error instanceof Error ? error.message : String(error);
          stopTracks(capture);
          capture = await openCapture(settings, release);
          signal.throwIfAborted();
        }
      }
      const gate = await createMicrophoneSensitivityGate(
        enhancer?.stream ?? capture,
        settings.microphoneSensitivityDbfs,
      );
      capture.getAudioTracks()[0]?.addEventListener('ended', listeners.onEnded);
      return new MicrophoneChain(capture, enhancer, gate, settings, fallbackReason);
    } catch (error) {
      void enhancer?.close();
      stopTracks(capture);
      throw error;
    } finally {
      signal.removeEventListener('abort', stop);
    }
  }

  get stream(): MediaStream {
    return this.gate.stream;
  }

  get track(): MediaStreamTrack {
    return this.gate.stream.getAudioTracks()[0]!;
  }

  /** Whether the microphone is still there. */
  get isLive(): boolean {
    return this.capture.getAudioTracks()[0]?.readyState === 'live';
  }

  get isSuppressing(): boolean {
    return this.enhancer !== null;
  }

  setEnabled(enabled: boolean): void {
    for (const track of [...this.capture.getAudioTracks(), this.track]) track.enabled = enabled;
  }

  setThreshold(thresholdDbfs: number): void {
    this.gate.setThreshold(thresholdDbfs);
  }

  /** Switches the system's microphone light off at once. */
  stopCapture(): void {
    stopTracks(this.capture);
  }

  async close(): Promise<void> {
    this.stopCapture();
    await Promise.allSettled([this.gate.close(), this.enhancer?.close()]);
  }
}
