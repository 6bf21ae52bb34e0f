/*
 * Runs a microphone through an AudioWorklet and hands the processed sound out as a new stream.
 * `createRnnoiseEnhancer` opens a context, loads the worklet and the WASM binary, connects the
 * nodes and waits in `listen` until the processor has reported its start. A failure up to then
 * closes what was opened and rejects; a later one goes to `onFatal`. Messages from the processor
 * update one metrics object, of which callers get copies.
 */
import rnnoiseUrl from 'virtual:rnnoise-wasm-url';
import { stopTracks } from '../../core/stop-tracks';
import { within } from '../../core/time-limit';
import { loadWorklet } from './load-worklet';
import { rnnoiseWorkletSource } from './rnnoise-worklet';

const SAMPLE_RATE = 48_000;
/**
 * Applies separately to the wait for the binary and to the processor's start, so both together may
 * take longer.
 */
const START_LIMIT_MS = 5_000;
/**
 * Much longer than the start limit: a start that gives up doesn't cancel the download, and a later
 * one can use its result.
 */
const DOWNLOAD_LIMIT_MS = 300_000;

const NOTHING_MEASURED = {
  /** In frames of 10 ms. */
  inputFrames: 0,
  outputFrames: 0,
  /** In samples. */
  drops: 0,
  underruns: 0,
  overruns: 0,
  queueDepth: 0,
  queueDepthPeak: 0,
  /** For one frame. */
  processingAvgMs: 0,
  processingP95Ms: 0,
  processingMaxMs: 0,
  initMs: 0,
  memoryBytes: 0,
  fallbackCount: 0,
};

export type RnnoiseMetrics = typeof NOTHING_MEASURED & {
  inputSettings: MediaTrackSettings;
  outputSettings: MediaTrackSettings;
};

/** The microphone without noise. */
export interface RnnoiseEnhancer {
  readonly stream: MediaStream;
  readonly track: MediaStreamTrack;
  metrics(): RnnoiseMetrics;
  /** Doesn't stop the incoming stream. */
  close(): Promise<void>;
}

let module: Promise<ArrayBuffer> | null = null;

/** It is large, so it may be loaded before it is needed. */
export function loadRnnoise(): Promise<ArrayBuffer> {
  // Keeping the promise lets simultaneous callers share one download. After a failure it is
  // cleared, so that the next call tries again.
  module ??= fetchRnnoise().catch((error) => {
    module = null;
    throw error;
  });
  return module;
}

async function fetchRnnoise(): Promise<ArrayBuffer> {
  const response = await fetch(rnnoiseUrl, { signal: AbortSignal.timeout(DOWNLOAD_LIMIT_MS) });
  // `fetch` also resolves for an error status such as 404, whose body is no WASM.
  if (!response.ok) throw new Error(`RNNoise WASM returned HTTP ${response.status}`);
  return response.arrayBuffer();
}

/** `onFatal` may be called repeatedly once the enhancer has failed. */
export async function createRnnoiseEnhancer(
  input: MediaStream,
  onMetrics: (metrics: RnnoiseMetrics) => void,
  onFatal: (reason: string) => void,
): Promise<RnnoiseEnhancer> {
  const [inputTrack] = input.getAudioTracks();
  if (!inputTrack) throw new Error('RNNoise input track is missing');
  const context = new AudioContext({ latencyHint: 'interactive', sampleRate: SAMPLE_RATE });
  const metrics: RnnoiseMetrics = {
    ...NOTHING_MEASURED,
    inputSettings: inputTrack.getSettings(),
    outputSettings: {},
  };
  // Declared outside the `try`, so that `close` can clean up after a start that got only halfway.
  let node: AudioWorkletNode | undefined;
  let output: MediaStream | undefined;
  let isClosed = false;
  const close = async () => {
    if (isClosed) return;
    // Set before any await: a second call returns at once, without waiting for the context to
    // close.
    isClosed = true;
    if (node) {
      node.port.postMessage({ type: 'stop' });
      node.disconnect();
      // The engine keeps the node as long as the page, and with it whatever its listeners refer to.
      node.port.onmessage = null;
      node.onprocessorerror = null;
    }
    stopTracks(output);
    await context.close().catch(() => {});
  };
  try {
    // A frame of 10 ms has 480 samples at 48 kHz but 441 at 44.1 kHz.
    if (context.sampleRate !== SAMPLE_RATE) {
      throw new Error(`RNNoise requires 48 kHz audio; AudioContext opened at ${context.sampleRate} Hz`);
    }
    await loadWorklet(context, rnnoiseWorkletSource);
    // Over a slow network it may take minutes, and the user must be heard now.
    const wasmBinary = await within(START_LIMIT_MS, loadRnnoise());
    node = new AudioWorkletNode(context, 'nadri-rnnoise', {
      numberOfInputs: 1,
      numberOfOutputs: 1,
      outputChannelCount: [1],
      channelCount: 1,
      channelCountMode: 'explicit',
      channelInterpretation: 'speakers',
      processorOptions: { wasmBinary },
    });
    const destination = new MediaStreamAudioDestinationNode(context, {
      channelCount: 1,
      channelCountMode: 'explicit',
    });
    output = destination.stream;
    const [track] = output.getAudioTracks();
    if (!track) throw new Error('RNNoise output track is missing');
    metrics.outputSettings = track.getSettings();
    // Without a connection to the speakers the context may be suspended.
    const silence = new GainNode(context, { gain: 0 });
    // `connect` returns its target, so this reads from the microphone through the processor to the
    // output stream.
    context.createMediaStreamSource(input).connect(node).connect(destination);
    node.connect(silence).connect(context.destination);

    // Called without an await since the node was created, so none of its messages or errors can be
    // missed.
    const started = listen(node, metrics, { onMetrics, onFatal });
    // Both at once: a suspended context doesn't run the processor, so waiting for its start first
    // could end in the time limit.
    await Promise.all([context.resume(), started]);
    return { stream: output, track, metrics: () => ({ ...metrics }), close };
  } catch (error) {
    await close();
    throw error;
  }
}

interface Listeners {
  onMetrics(metrics: RnnoiseMetrics): void;
  onFatal(reason: string): void;
}

/** Resolves when the suppressed sound flows; later failures go to the listener. */
function listen(
  node: AudioWorkletNode,
  metrics: RnnoiseMetrics,
  { onMetrics, onFatal }: Listeners,
): Promise<void> {
  return new Promise((resolve, reject) => {
    // These two may arrive in either order. While one is missing, a failure rejects the start;
    // afterwards it goes to `onFatal`.
    const missing = new Set(['ready', 'primed']);
    const limit = setTimeout(() => reject(new Error('RNNoise initialization timed out')), START_LIMIT_MS);
    const fail = (reason: string) => {
      clearTimeout(limit);
      if (missing.size > 0) reject(new Error(reason));
      else onFatal(reason);
    };
    node.onprocessorerror = () => fail('RNNoise AudioWorklet processor error');
    node.port.onmessage = ({ data: { type, ...fields } }) => {
      if (type === 'fatal') return fail(fields.reason || 'RNNoise AudioWorklet failed');
      // Fields of start messages are merged as well, not just those of "metrics".
      Object.assign(metrics, fields);
      // Returns before the start is checked, so measurements alone never count as started.
      if (type === 'metrics') return onMetrics({ ...metrics });
      missing.delete(type);
      if (missing.size > 0) return;
      clearTimeout(limit);
      resolve();
    };
  });
}
