/*
 * Plays the other person at the volume set in the audio settings. A track goes to a plain element
 * and also through an analyser into the voice graph, whose stream feeds a second element. The
 * analyser is polled until it carries sound; then the two elements swap which one is muted.
 * `applyVolume` alone sets volume, mute and gain, and runs after a change of track, route or
 * volume.
 */
import { getAudioSettings, subscribeAudioSettings } from '../audio/audio-settings';
import { VoiceGraph } from '../audio/live/voice-graph';
import { attachOutputSink } from '../audio/output-device';

const PROBE_INTERVAL_MS = 100;
/**
 * The sample amplitude from which a signal counts as sound; full scale is 1.
 */
const AUDIBLE = 0.001;

export const maxRemoteVolume = 5;

/**
 * Values outside the range are cut, so 7 gives 5 and -1 gives 0. NaN and the infinities give 1,
 * the normal volume.
 */
export const clampRemoteVolume = (value: number): number =>
  Number.isFinite(value) ? Math.min(maxRemoteVolume, Math.max(0, value)) : 1;

/** Hearing is not linear: what lies above 100 % is squared. */
export function remoteVolumeGain(volume: number): number {
  const clamped = clampRemoteVolume(volume);
  // So 0.5 stays 0.5, 2 becomes 4 and 5 becomes 25. At 1 both branches agree, and the volume
  // doesn't jump there.
  return clamped <= 1 ? clamped : clamped ** 2;
}

/**
 * Plays the other person. It begins on a plain element, which works everywhere, and moves to the processed way, which can
 * amplify, once something is heard there. The plain element keeps playing, muted: without it the graph gets no sound.
 */
export class CallPlayback {
  private readonly context = new AudioContext({ latencyHint: 'interactive' });
  private readonly plain = new Audio();
  private readonly processed = new Audio();
  private readonly analyser = new AnalyserNode(this.context, { fftSize: 2048 });
  private readonly graph: VoiceGraph;
  private readonly undo: (() => void)[];
  private source: MediaStreamAudioSourceNode | null = null;
  private probe: ReturnType<typeof setInterval> | undefined;
  private isProcessed = false;

  constructor(gameMode: boolean) {
    this.graph = new VoiceGraph(this.context, gameMode);
    // The analyser sits ahead of the graph, so it hears the track even while the graph's gain is
    // 0.
    this.analyser.connect(this.graph.input);
    this.processed.srcObject = this.graph.stream;
    this.undo = [
      attachOutputSink(this.plain),
      attachOutputSink(this.processed),
      subscribeAudioSettings((next, previous) => {
        if (next.outputVolume !== previous.outputVolume) this.applyVolume();
      }),
    ];
    this.applyVolume();
  }

  async play(track: MediaStreamTrack): Promise<void> {
    clearInterval(this.probe);
    const stream = new MediaStream([track]);
    this.plain.srcObject = stream;
    // A new track begins on the plain element again, until it has been heard on the way to the
    // graph.
    this.isProcessed = false;
    this.applyVolume();
    this.source?.disconnect();
    this.source = this.context.createMediaStreamSource(stream);
    this.source.connect(this.analyser);
    try {
      await Promise.all([this.context.resume(), this.plain.play(), this.processed.play()]);
    } catch {
      // The plain element starts as soon as the page may play.
      return;
    }
    // During the wait another `play` or `close` may have changed the stream; then this call must
    // not start a probe.
    if (this.plain.srcObject === stream) this.probeSignal();
  }

  setGameMode(gameMode: boolean): void {
    this.graph.setGameMode(gameMode);
  }

  close(): void {
    clearInterval(this.probe);
    // The subscriptions go first, so that no later settings change reaches a closed graph.
    for (const undo of this.undo) undo();
    for (const element of [this.plain, this.processed]) {
      element.pause();
      element.srcObject = null;
    }
    this.source?.disconnect();
    this.graph.close();
    void this.context.close().catch(() => {});
  }

  private probeSignal(): void {
    clearInterval(this.probe);
    const samples = new Float32Array(this.analyser.fftSize);
    this.probe = setInterval(() => {
      this.analyser.getFloatTimeDomainData(samples);
      // Silence keeps the probe running without a time limit. Until it succeeds, a volume above
      // 100 % sounds like 100 %.
      if (!samples.some((sample) => Math.abs(sample) >= AUDIBLE)) return;
      clearInterval(this.probe);
      this.isProcessed = true;
      this.applyVolume();
    }, PROBE_INTERVAL_MS);
  }

  private applyVolume(): void {
    const volume = clampRemoteVolume(getAudioSettings().outputVolume);
    // An element throws on a volume above 1, so 2.5 is capped here and amplified only in the
    // graph.
    this.plain.volume = Math.min(1, volume);
    this.plain.muted = this.isProcessed || volume === 0;
    this.processed.muted = !this.isProcessed || volume === 0;
    this.graph.setGain(this.isProcessed ? remoteVolumeGain(volume) : 0);
  }
}
