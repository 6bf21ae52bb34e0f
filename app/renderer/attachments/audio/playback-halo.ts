/*
 * Turns the sound of a media element into three CSS variables on a host element. `start` routes
 * the element through a Web Audio graph and begins a frame loop that reads the spectrum, gets its
 * bands, smooths them into levels and writes these when they have changed enough. `stop` ends the
 * loop and clears the host but keeps the graph for the next `start`, while `dispose` closes the
 * graph too. With reduced motion, fixed levels are written once and no loop runs.
 */
import { attachOutputSink } from '../../audio/output-device';
import { type AudioBands, analyzeAudioBands } from './analyze-audio-bands';
import './playback-halo.css';

const ANALYSIS_INTERVAL_MS = 1000 / 30;
const WRITE_THRESHOLD = 0.004;
const NAMES = ['low', 'high', 'punch'] as const;

type HaloLevels = Record<(typeof NAMES)[number], number>;

const REST: HaloLevels = { low: 0, high: 0, punch: 0 };
/**
 * Differs by 1 from a level of 0, so the first comparison in `draw` passes the threshold and the
 * variables are written even in silence.
 */
const UNWRITTEN: HaloLevels = { low: -1, high: -1, punch: -1 };
/** A steady glow where the sound isn't analysed, and a fainter one where it can't be. */
const STEADY: HaloLevels = { low: 0.28, high: 0.28, punch: 0 };
const FAINT: HaloLevels = { low: 0.24, high: 0.24, punch: 0 };

/** Rises quickly, most of all with a beat, and fades slowly. */
function smoothHaloLevels(levels: HaloLevels, bands: AudioBands): HaloLevels {
  const { low, high, lowAttack, highAttack } = bands;
  const move = (value: number, target: number, attack: number, beat: number) => {
    // The share of the way covered in one analysis. With a `beat` of 0.5 and an attack above 0.05,
    // a value goes from 0.2 to 0.5 when the target is 0.8; back from 0.8 towards 0.2, the first
    // step ends at 0.728.
    const factor = target <= value ? 0.12 : attack > 0.05 ? beat : 0.38;
    return value + (target - value) * factor;
  };
  const punch = Math.min(1, lowAttack * 0.35 + highAttack * 0.65);
  return {
    low: move(levels.low, Math.min(1, low * 0.78 + lowAttack * 0.36), lowAttack, 0.5),
    high: move(levels.high, Math.min(1, high * 0.96 + highAttack * 0.62), highAttack, 0.68),
    punch: levels.punch + (punch - levels.punch) * (punch > levels.punch ? 0.72 : 0.22),
  };
}

interface Graph {
  readonly context: AudioContext;
  readonly analyser: AnalyserNode;
  spectrum: Uint8Array<ArrayBuffer>;
  previous: Uint8Array<ArrayBuffer>;
  readonly dispose: () => void;
}

/** From then on the element is heard only through the graph. */
function buildGraph(element: HTMLMediaElement): Graph {
  const context = new AudioContext();
  const detachSink = attachOutputSink(context);
  const source = context.createMediaElementSource(element);
  const analyser = context.createAnalyser();
  analyser.fftSize = 4096;
  analyser.smoothingTimeConstant = 0.22;
  // Bytes span these decibels: -72 and below reads as 0, -12 and above as 255.
  analyser.minDecibels = -72;
  analyser.maxDecibels = -12;
  // The analyser hands the sound on unchanged. Without the link to `destination` the element would
  // be silent.
  source.connect(analyser).connect(context.destination);
  return {
    context,
    analyser,
    spectrum: new Uint8Array(analyser.frequencyBinCount),
    previous: new Uint8Array(analyser.frequencyBinCount),
    dispose() {
      detachSink();
      source.disconnect();
      analyser.disconnect();
      void context.close();
    },
  };
}

/** Lets an element glow while a medium plays. */
export class PlaybackHalo {
  private graph: Graph | null = null;
  private frame = 0;
  private isRunning = false;
  private hasPrevious = false;
  private analysedAt = 0;
  private levels = REST;
  private written = UNWRITTEN;

  constructor(
    private readonly media: HTMLMediaElement,
    private readonly host: HTMLElement,
  ) {}

  async start(): Promise<void> {
    if (this.isRunning) return;
    this.isRunning = true;
    this.host.dataset['audioHaloActive'] = 'true';
    const isStill = matchMedia('(prefers-reduced-motion: reduce)').matches;
    try {
      // An element can be given to `createMediaElementSource` once, so later starts use the same
      // graph.
      if (!isStill) this.graph ??= buildGraph(this.media);
      // Also needed when `isStill` holds but a graph exists from before: the element is silent
      // while its context is suspended.
      if (this.graph?.context.state === 'suspended') await this.graph.context.resume();
    } catch {
      if (this.isRunning) this.write(FAINT);
      return;
    }
    // `stop` may have been called while the context was resuming.
    if (!this.isRunning) return;
    if (isStill) this.write(STEADY);
    else this.frame = requestAnimationFrame(this.draw);
  }

  stop(): void {
    this.isRunning = false;
    cancelAnimationFrame(this.frame);
    this.hasPrevious = false;
    this.analysedAt = 0;
    this.levels = REST;
    this.written = UNWRITTEN;
    delete this.host.dataset['audioHaloActive'];
    for (const name of NAMES) this.host.style.removeProperty(`--audio-halo-${name}`);
    const context = this.graph?.context;
    if (context?.state === 'running') void context.suspend();
  }

  dispose(): void {
    this.stop();
    this.graph?.dispose();
    this.graph = null;
  }

  private readonly draw = (now: number): void => {
    const { graph } = this;
    if (!this.isRunning || !graph) return;
    // Requested before the interval check, so a skipped frame doesn't end the loop.
    this.frame = requestAnimationFrame(this.draw);
    if (now - this.analysedAt < ANALYSIS_INTERVAL_MS) return;
    this.analysedAt = now;
    const { analyser, context, spectrum, previous } = graph;
    analyser.getByteFrequencyData(spectrum);
    // On the first analysis after a start, `previous` holds zeros or the spectrum from before the
    // last stop, which is nothing to compare with.
    const known = this.hasPrevious ? previous : null;
    const bands = analyzeAudioBands(spectrum, known, context.sampleRate, analyser.fftSize);
    // The two arrays change places, so the next reading overwrites the older one and nothing is
    // allocated per frame.
    graph.spectrum = previous;
    graph.previous = spectrum;
    this.hasPrevious = true;
    this.levels = smoothHaloLevels(this.levels, bands);
    // Compared with what was last written, not with the last level, so that slow changes add up
    // until they are written.
    if (NAMES.some((name) => Math.abs(this.levels[name] - this.written[name]) >= WRITE_THRESHOLD)) {
      this.write(this.levels);
    }
  };

  private write(levels: HaloLevels): void {
    this.written = levels;
    for (const name of NAMES) this.host.style.setProperty(`--audio-halo-${name}`, levels[name].toFixed(3));
  }
}
