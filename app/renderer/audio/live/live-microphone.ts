import { type AudioSettings, getAudioSettings, subscribeAudioSettings } from '../audio-settings';
import { MicrophoneChain } from './microphone-chain';
import { claimMicrophone } from './microphone-claim';
import type { RnnoiseMetrics } from './rnnoise-enhancer';

export interface SuppressionState {
  readonly active: boolean;
  readonly metrics?: RnnoiseMetrics;
  readonly fallbackReason?: string;
}

interface LiveMicrophoneOptions {
  /** Sends this track from now on. */
  replaceTrack(track: MediaStreamTrack): Promise<void>;
  onSuppression(state: SuppressionState | undefined): void;
  /** A message for the user; null removes it. */
  onMessage(message: string | null): void;
  onFailure(error: unknown): void;
}

const CAPTURE_SETTINGS = [
  'inputDeviceId',
  'noiseSuppression',
  'echoCancellation',
  'autoGainControl',
] as const satisfies (keyof AudioSettings)[];

/** Loads the noise suppression early, so that the user is heard sooner. Doesn't open the microphone. */
export function prepareMicrophone(): void {
  if (getAudioSettings().noiseSuppression === 'off') return;
  // A failure shows when the microphone is opened.
  import('./rnnoise-enhancer').then(({ loadRnnoise }) => loadRnnoise()).catch(() => {});
}

/** The user's microphone while others hear it. Follows the settings, and goes on when a device or the suppression fails. */
export class LiveMicrophone {
  private chain: MicrophoneChain | null = null;
  /** Open already, but not yet sent. */
  private nextChain: MicrophoneChain | null = null;
  /** Switches run one after another. */
  private work: Promise<void> = Promise.resolve();
  private isEnabled = false;
  private readonly closing = new AbortController();
  private fallbackReason: string | undefined;
  private readonly unsubscribe: () => void;
  private readonly findMicrophone = () => {
    if (this.chain?.isLive === false) this.restart();
  };

  constructor(private readonly options: LiveMicrophoneOptions) {
    claimMicrophone();
    this.unsubscribe = subscribeAudioSettings((next, previous) => {
      if (next.microphoneSensitivityDbfs !== previous.microphoneSensitivityDbfs) {
        this.chain?.setThreshold(next.microphoneSensitivityDbfs);
      }
      if (CAPTURE_SETTINGS.some((name) => next[name] !== previous[name])) {
        this.fallbackReason = undefined;
        this.restart();
      }
    });
    navigator.mediaDevices.addEventListener('devicechange', this.findMicrophone);
  }

  private get isClosed(): boolean {
    return this.closing.signal.aborted;
  }

  /** Rejects when no microphone can be opened. After `close()` nothing stays open. */
  open(): Promise<void> {
    const opening = this.work.then(async () => {
      if (this.chain || this.isClosed) return;
      try {
        await this.install(await this.build());
      } catch (error) {
        if (!this.isClosed) throw error;
      }
    });
    this.work = opening.catch(() => {});
    return opening;
  }

  get stream(): MediaStream | null {
    return this.chain?.stream ?? null;
  }

  /** False before it is open, and after it was lost. */
  get isWorking(): boolean {
    return this.chain?.isLive ?? false;
  }

  setEnabled(enabled: boolean): void {
    this.isEnabled = enabled;
    this.chain?.setEnabled(enabled);
    this.nextChain?.setEnabled(enabled);
  }

  close(): void {
    this.closing.abort();
    this.unsubscribe();
    navigator.mediaDevices.removeEventListener('devicechange', this.findMicrophone);
    void this.chain?.close();
    void this.nextChain?.close();
    this.chain = null;
  }

  private async build(settings = getAudioSettings(), release?: () => void): Promise<MicrophoneChain> {
    const { onSuppression } = this.options;
    // The listeners may be called before the chain is there.
    let chain: MicrophoneChain | undefined;
    chain = await MicrophoneChain.open({
      settings,
      withoutRnnoise: this.fallbackReason !== undefined,
      ...(release && { release }),
      signal: this.closing.signal,
      onMetrics: (metrics) => {
        // The suppression still processes the silence of a lost microphone.
        if (chain?.isLive && this.chain === chain) onSuppression({ active: true, metrics });
      },
      onSuppressionFailed: (reason) => {
        if (!chain || this.chain !== chain || this.fallbackReason !== undefined) return;
        this.fallbackReason = reason;
        this.restart('Шумоподавление переключено на системную обработку микрофона');
      },
      onEnded: () => {
        if (chain && this.chain === chain) this.restart();
      },
    });
    return chain;
  }

  private async install(chain: MicrophoneChain): Promise<void> {
    if (this.isClosed) return chain.close();
    const { onSuppression, onMessage, replaceTrack } = this.options;
    const { chain: previous } = this;
    chain.setEnabled(this.isEnabled);
    this.nextChain = chain;
    try {
      await replaceTrack(chain.track);
    } catch (error) {
      await chain.close();
      throw error;
    } finally {
      this.nextChain = null;
    }
    if (this.isClosed) return chain.close();
    this.chain = chain;
    chain.setThreshold(getAudioSettings().microphoneSensitivityDbfs);
    void previous?.close();
    // It may have been unplugged while its processing was loading.
    if (!chain.isLive) this.restart();
    const fallbackReason = chain.fallbackReason ?? this.fallbackReason;
    if (chain.isSuppressing) onSuppression({ active: true });
    else onSuppression(fallbackReason === undefined ? undefined : { active: false, fallbackReason });
    if (chain.fallbackReason) {
      onMessage('Шумоподавление недоступно: используется системная обработка микрофона');
    } else if (previous) {
      onMessage(null);
    }
  }

  private restart(message?: string): void {
    this.work = this.work.then(async () => {
      const { chain } = this;
      if (!chain || this.isClosed) return;
      try {
        await this.install(await this.build(getAudioSettings(), () => chain.stopCapture()));
        if (message && !this.isClosed) this.options.onMessage(message);
      } catch (error) {
        // The earlier microphone may have been closed for the new one.
        if (!chain.isLive) await this.reopen(chain).catch(() => {});
        if (!this.isClosed) this.options.onFailure(error);
      }
    });
  }

  private async reopen({ settings }: MicrophoneChain): Promise<void> {
    if (!this.isClosed) await this.install(await this.build(settings));
  }
}
