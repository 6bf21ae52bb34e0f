/**
 * Computes one loudness value per call from the latest 256 samples of a stream. The context,
 * analyser and buffer are kept between calls; only the source node is exchanged when another
 * stream object is passed.
 */
const SAMPLES = 256;

/** Measures how loud a stream is, one at a time. */
export class LevelMeter {
  private readonly context = new AudioContext();
  private readonly analyser = new AnalyserNode(this.context, { fftSize: SAMPLES, smoothingTimeConstant: 0 });
  private readonly samples = new Float32Array(SAMPLES);
  private stream: MediaStream | null = null;
  private source: MediaStreamAudioSourceNode | null = null;

  /** The root mean square of the newest samples. */
  measure(stream: MediaStream | null): number {
    if (!stream) return 0;
    if (stream !== this.stream) {
      // Otherwise the analyser would get the sum of both streams.
      this.source?.disconnect();
      this.source = this.context.createMediaStreamSource(stream);
      this.source.connect(this.analyser);
      this.stream = stream;
    }
    this.analyser.getFloatTimeDomainData(this.samples);
    // Samples that are all 0.5 or -0.5 give 0.5, silence gives 0.
    return Math.sqrt(this.samples.reduce((sum, sample) => sum + sample * sample, 0) / SAMPLES);
  }

  close(): void {
    this.source?.disconnect();
    void this.context.close();
  }
}
