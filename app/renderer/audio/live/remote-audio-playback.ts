/*
 * Plays remote audio tracks, with one path per key in a shared map. `connect` starts a native
 * element, then `reconcile` decides from volume and game mode whether the path needs an audio
 * graph. `enhance` builds that graph muted and hands over once `waitForSignal` has measured a
 * sound; `fallBack` leads back to the native element. A path can be removed or its graph dropped
 * during an await, so later steps compare the path with the map, or the graph with the path,
 * before they go on. The graphs share one AudioContext, which opens on first need and stays open
 * until `clear` is told to close it.
 */
import { classifyMediaError } from '../media-errors';
import { clampVolumePercent, volumePercentToGain } from './voice-filters';
import { VoiceGraph } from './voice-graph';

const SIGNAL_PROBE_INTERVAL_MS = 50;
const DEFAULT_SIGNAL_TIMEOUT_MS = 1_500;
/**
 * A peak on the scale where full level is 1, so 0.0001 is -80 dB: digital silence stays below it,
 * quiet speech doesn't.
 */
const SIGNAL_PEAK_THRESHOLD = 0.0001;

export interface RemotePlaybackOptions {
  /** In percent; above 100 the sound is processed. */
  volume: number;
  muted: boolean;
  deafened: boolean;
  /**
   * A factor from 0 to 1, not a percentage like `volume`; values outside are clamped.
   */
  outputVolume: number;
  sinkId: string;
  /** False once the track is no longer needed. */
  isCurrent?(): boolean;
  /** Returns a new element that plays the track. */
  attachNative?(): HTMLMediaElement;
  /**
   * Optional in the type, yet `connect` refuses a track unless both this and `attachNative` are
   * given.
   */
  detachNative?(element: HTMLMediaElement): void;
}

export type RemoteAudioIssueCode =
  | 'duplicate_track_connection'
  | 'remote_track_subscribed'
  | 'remote_track_native_started'
  | 'remote_track_native_play_failed'
  | 'remote_track_connect_failed'
  | 'remote_track_enhanced_signal_timeout'
  | 'remote_track_enhanced_started'
  | 'remote_track_fallback_started'
  | 'remote_track_cleanup'
  | 'participant_volume_apply_failed'
  | 'game_filter_apply_failed'
  | 'audio_graph_create_failed'
  | 'audio_graph_cleanup_failed'
  | 'audio_context_not_running'
  | 'audio_sink_fallback_default'
  | 'audio_sink_unavailable';

type PlayResult = 'pending' | 'success' | 'failed';
type CleanupReason = 'track_unsubscribed' | 'track_replaced' | 'room_cleanup';

export interface RemoteAudioDiagnostics {
  readonly trackReadyState: MediaStreamTrackState;
  readonly trackMuted: boolean;
  readonly trackEnabled: boolean;
  readonly elementHasSrcObject: boolean;
  readonly elementPaused: boolean;
  readonly elementMuted: boolean;
  readonly elementAutoplay: boolean;
  readonly elementIsConnected: boolean;
  readonly elementReadyState: number;
  readonly elementVolume: number;
  readonly sinkId: string;
  readonly playResult?: PlayResult;
  readonly cleanupReason?: CleanupReason;
}

type IssueReporter = (
  code: RemoteAudioIssueCode,
  error?: unknown,
  diagnostics?: RemoteAudioDiagnostics,
) => void;

/** The audio graph that processes one track. */
interface Enhancement {
  readonly graph: VoiceGraph;
  readonly source: MediaStreamAudioSourceNode;
  /**
   * Listens at the graph's output, ahead of the element, so it measures sound even while the
   * element is muted.
   */
  readonly analyser: AnalyserNode;
  readonly element: HTMLAudioElement;
  /** Something was heard on it, and the native element has fallen silent. */
  hasTakenOver: boolean;
}

/**
 * The object itself identifies a connection: a change of options keeps it, another track under the
 * same key gets a new one.
 */
interface RemoteAudioPath {
  readonly key: string;
  readonly track: MediaStreamTrack;
  readonly native: HTMLMediaElement;
  /**
   * Replaced as a whole on a change, so code that resumes after an await must read it from the
   * path again.
   */
  options: RemotePlaybackOptions;
  enhancement: Enhancement | null;
}

const isSilenced = ({ muted, deafened }: RemotePlaybackOptions) => muted || deafened;
/**
 * A media element throws on a volume outside 0 to 1, so 1.3 becomes 1 and -0.2 becomes 0.
 */
const elementVolume = ({ outputVolume }: RemotePlaybackOptions) => Math.min(1, Math.max(0, outputVolume));

/**
 * Plays the participants of a room. Each begins on an element of its own, which works everywhere but can't amplify, and
 * moves to an audio graph when its options need one and something is heard there. If that fails, the element goes on.
 */
export class RemoteAudioPlayback {
  /**
   * A path counts as in use exactly as long as it is in here.
   */
  private readonly paths = new Map<string, RemoteAudioPath>();
  private context: AudioContext | null = null;
  /**
   * Kept apart from the paths because graphs built later start with it too.
   */
  private gameMode = false;

  constructor(
    private readonly reportIssue: IssueReporter = () => {},
    private readonly signalTimeoutMs = DEFAULT_SIGNAL_TIMEOUT_MS,
    /** "default" for the system's device, null when there is none. */
    private readonly onOutputFallback: (target: 'default' | null) => void = () => {},
  ) {}

  /** Never rejects: failures are reported. */
  async connect(key: string, track: MediaStreamTrack, options: RemotePlaybackOptions): Promise<void> {
    const known = this.paths.get(key);
    // A second element for the same track would play it twice, so the options go to the existing
    // path instead.
    if (known?.track === track) {
      this.reportIssue('duplicate_track_connection');
      return this.applyParticipantSettings(key, options);
    }
    // Runs before the check below: the earlier track under this key stops even when the new one is
    // no longer needed.
    this.remove(key, undefined, 'track_replaced');
    if (options.isCurrent?.() === false) return;
    if (!options.attachNative || !options.detachNative) {
      this.reportIssue('remote_track_connect_failed', new Error('LiveKit attach is unavailable'));
      return;
    }
    let native: HTMLMediaElement;
    try {
      native = options.attachNative();
    } catch (error) {
      this.reportIssue('remote_track_connect_failed', error);
      return;
    }
    const path: RemoteAudioPath = { key, track, native, options, enhancement: null };
    this.configureNative(path);
    if (!native.isConnected) document.body.append(native);
    // The path isn't in the map yet, so it is released directly and no cleanup is reported.
    if (options.isCurrent?.() === false) {
      this.release(path);
      return;
    }
    this.paths.set(key, path);
    this.report('remote_track_subscribed', path, 'pending');
    try {
      await this.applySink(native, options.sinkId, track);
      await native.play();
      this.report('remote_track_native_started', path, 'success');
    } catch (error) {
      // Removing a path pauses its element, which rejects a pending `play()`; that is no failure
      // to report.
      if (!this.isConnected(path)) return;
      this.report('remote_track_native_play_failed', path, 'failed', error);
    }
    // Also after a failed start: `reconcile` may play through a graph, or try the paused element
    // once more.
    await this.reconcile(path);
  }

  /** An empty change tries the audio graph again: before, the participant may have been too quiet for it. */
  async applyParticipantSettings(key: string, change: Partial<RemotePlaybackOptions>): Promise<void> {
    const path = this.paths.get(key);
    if (!path) return;
    path.options = { ...path.options, ...change };
    await this.reconcile(path);
  }

  /** Rejects with the first failure after all have been tried. */
  async setOutputDevice(sinkId: string): Promise<void> {
    const results = await Promise.allSettled(
      [...this.paths.values()].map(async (path) => {
        // Stored before the sinks are set, so that a graph still being built picks up the new
        // device when it reaches `applySink`.
        path.options = { ...path.options, sinkId };
        const elements = [path.native, ...(path.enhancement ? [path.enhancement.element] : [])];
        await Promise.all(elements.map((element) => this.applySink(element, sinkId, path.track)));
      }),
    );
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) throw failed.reason;
  }

  async setGameMode(gameMode: boolean): Promise<void> {
    // Set first, because `reconcile` and new graphs read the field, not the argument.
    this.gameMode = gameMode;
    await Promise.all(
      [...this.paths.values()].map(async (path) => {
        try {
          path.enhancement?.graph.setGameMode(gameMode);
        } catch (error) {
          await this.fallBack(path, 'game_filter_apply_failed', error);
          // Going on to `reconcile` would build a new graph at once, right after this one has
          // failed.
          return;
        }
        await this.reconcile(path);
      }),
    );
  }

  /** With a track only when that one still plays. */
  remove(key: string, track?: MediaStreamTrack, reason: CleanupReason = 'track_unsubscribed'): void {
    const path = this.paths.get(key);
    if (!path || (track && track !== path.track)) return;
    // Leaves the map before anything is released, so that steps still waiting on this path find it
    // disconnected and give up.
    this.paths.delete(key);
    // The snapshot is taken before `release` pauses and detaches the element, so it shows the
    // state while playing.
    this.reportIssue('remote_track_cleanup', undefined, {
      ...diagnose(path.track, path.native),
      cleanupReason: reason,
    });
    this.release(path);
  }

  async clear(closeContext: boolean): Promise<void> {
    for (const key of [...this.paths.keys()]) this.remove(key, undefined, 'room_cleanup');
    const { context } = this;
    if (!closeContext || !context) return;
    // Cleared before the await, so that a track connected during the closing opens a new context
    // instead of using this one.
    this.context = null;
    this.gameMode = false;
    // Closing changes the state too, and the handler would then drop the graphs of paths connected
    // in the meantime.
    context.onstatechange = null;
    if (context.state === 'closed') return;
    await context.close().catch((error) => this.reportIssue('audio_graph_cleanup_failed', error));
  }

  private isConnected(path: RemoteAudioPath): boolean {
    // Compares the object, not just the key: after a replacement the key is there again, but with
    // another path.
    return this.paths.get(path.key) === path;
  }

  /** Applies the options and the game mode to a path. */
  private async reconcile(path: RemoteAudioPath): Promise<void> {
    if (!this.isConnected(path)) return;
    // At 100 percent the element is enough, at 101 a graph is needed; in game mode even a quiet
    // participant gets one.
    const isEnhanced = this.gameMode || clampVolumePercent(path.options.volume) > 100;
    // A graph that exists but hasn't been heard yet isn't built again; it just gets the new
    // settings below.
    if (isEnhanced && !path.enhancement) {
      // The native element stays audible until the graph takes over, so the new options must reach
      // it as well.
      this.configureNative(path);
      await this.enhance(path);
      return;
    }
    // Must come before `configureNative`, which keeps the element muted as long as a graph that
    // has taken over is attached.
    if (!isEnhanced) this.dropEnhancement(path);
    try {
      this.configureEnhancement(path);
    } catch (error) {
      await this.fallBack(path, 'participant_volume_apply_failed', error);
      return;
    }
    this.configureNative(path);
    // It may be paused because the browser refused an earlier start; a change of settings is
    // another chance.
    if (!path.native.paused) return;
    await path.native.play().catch((error) => {
      this.report('remote_track_native_play_failed', path, 'failed', error);
    });
  }

  private configureNative({ native, options, enhancement }: RemoteAudioPath): void {
    native.autoplay = true;
    native.setAttribute('playsinline', '');
    // Once the graph has taken over, both elements would sound together without this.
    native.muted = isSilenced(options) || (enhancement?.hasTakenOver ?? false);
    // The gain is capped at 1, so above 100 percent the element plays at the plain output volume
    // until the graph takes over.
    native.volume = elementVolume(options) * Math.min(1, volumePercentToGain(options.volume));
  }

  /** Also before it is heard, so that moving a slider doesn't build one graph after another. */
  private configureEnhancement({ options, enhancement }: RemoteAudioPath): void {
    if (!enhancement) return;
    const { graph, element, hasTakenOver } = enhancement;
    graph.setGain(volumePercentToGain(options.volume));
    element.volume = elementVolume(options);
    // The element runs muted during the probe, so the participant isn't heard twice.
    element.muted = !hasTakenOver || isSilenced(options);
  }

  private async enhance(path: RemoteAudioPath): Promise<void> {
    // Stays null when the context or the graph can't be created. The path has none then either, so
    // the comparison in the catch branch holds and the path falls back.
    let enhancement: Enhancement | null = null;
    try {
      const context = this.openContext();
      enhancement = this.buildEnhancement(context, path);
      // Attached before the first await, so that changes made meanwhile configure this graph, or
      // drop it, rather than build a second one.
      path.enhancement = enhancement;
      this.configureEnhancement(path);
      if (context.state !== 'running') await context.resume();
      if (context.state !== 'running') {
        // Reported, but not given up yet: the context may still start while the element does. The
        // check after `play()` decides.
        this.reportIssue('audio_context_not_running', new Error(`AudioContext is ${context.state}`));
      }
      await this.applySink(enhancement.element, path.options.sinkId, path.track);
      await enhancement.element.play();
      if (context.state !== 'running') throw new Error(`AudioContext remained ${context.state}`);
      const isHeard = await this.waitForSignal(path, enhancement);
      // Whoever dropped this graph has already taken care of the path, perhaps with a newer graph,
      // so nothing may be touched here.
      if (path.enhancement !== enhancement) return;
      if (path.options.isCurrent?.() === false) {
        this.dropEnhancement(path);
      } else if (isHeard) {
        // Both calls below read this flag. They run without an await in between, so the native
        // element is muted and the graph's unmuted in one go.
        enhancement.hasTakenOver = true;
        this.configureNative(path);
        this.configureEnhancement(path);
        this.report('remote_track_enhanced_started', path, 'success');
      } else {
        // Reported before the drop, since `report` describes the graph's element only while the
        // graph is attached.
        this.report('remote_track_enhanced_signal_timeout', path, 'failed');
        this.dropEnhancement(path);
        await this.restoreNative(path);
      }
    } catch (error) {
      // The options have changed in the meantime.
      if (path.enhancement === enhancement) await this.fallBack(path, 'remote_track_connect_failed', error);
    }
  }

  /**
   * The track runs through the graph to the analyser for measuring, and through the graph's stream
   * to a new element for playing. The native element keeps its own hold on the track.
   */
  private buildEnhancement(context: AudioContext, path: RemoteAudioPath): Enhancement {
    const graph = new VoiceGraph(context, this.gameMode);
    const analyser = new AnalyserNode(context, { fftSize: 512 });
    const source = context.createMediaStreamSource(new MediaStream([path.track]));
    source.connect(graph.input);
    graph.output.connect(analyser);
    const element = new Audio();
    element.autoplay = true;
    element.srcObject = graph.stream;
    const enhancement = { graph, source, analyser, element, hasTakenOver: false };
    element.onerror = () => {
      if (path.enhancement !== enhancement) return;
      void this.fallBack(path, 'remote_track_connect_failed', new Error('Web Audio playback failed'));
    };
    return enhancement;
  }

  /**
   * Returns false on silence, but also when the track has ended or the graph was dropped;
   * `enhance` checks for the drop itself. At 48 kHz, for example, 512 samples last about 10.7 ms,
   * so a probe hears just a slice of the 50 ms between two.
   */
  private async waitForSignal(path: RemoteAudioPath, enhancement: Enhancement): Promise<boolean> {
    const { analyser } = enhancement;
    const samples = new Float32Array(analyser.fftSize);
    const deadline = Date.now() + this.signalTimeoutMs;
    // Probes at least once, even with a limit of 0. With 1500 ms there are up to about 30 probes.
    do {
      if (path.enhancement !== enhancement || path.track.readyState === 'ended') return false;
      analyser.getFloatTimeDomainData(samples);
      if (samples.some((sample) => Math.abs(sample) > SIGNAL_PEAK_THRESHOLD)) return true;
      await new Promise((resolve) => setTimeout(resolve, SIGNAL_PROBE_INTERVAL_MS));
    } while (Date.now() < deadline);
    return false;
  }

  private openContext(): AudioContext {
    // A suspended context is reused, and `enhance` resumes it; a closed one can't be revived.
    if (this.context && this.context.state !== 'closed') return this.context;
    try {
      const context = new AudioContext({ latencyHint: 'interactive' });
      context.onstatechange = () => {
        // Running again doesn't bring dropped graphs back; the next `reconcile` of a path builds a
        // new one.
        if (context.state === 'running') return;
        const error = new Error(`AudioContext is ${context.state}`);
        for (const path of this.paths.values()) {
          if (path.enhancement) void this.fallBack(path, 'audio_context_not_running', error);
        }
      };
      this.context = context;
      return context;
    } catch (error) {
      this.reportIssue('audio_graph_create_failed', error);
      // `enhance` catches this and falls back, so a failed context yields a second report for the
      // path.
      throw error;
    }
  }

  private async fallBack(path: RemoteAudioPath, code: RemoteAudioIssueCode, error: unknown): Promise<void> {
    // Done even for a path already removed. For one in use, it lets `configureNative` unmute the
    // native element.
    this.dropEnhancement(path);
    if (!this.isConnected(path)) return;
    this.report(code, path, undefined, error);
    await this.restoreNative(path);
  }

  private async restoreNative(path: RemoteAudioPath): Promise<void> {
    this.configureNative(path);
    try {
      await path.native.play();
      this.report('remote_track_fallback_started', path, 'success');
    } catch (error) {
      this.report('remote_track_native_play_failed', path, 'failed', error);
    }
  }

  private async applySink(element: HTMLMediaElement, sinkId: string, track: MediaStreamTrack): Promise<void> {
    // The platform names the system's device with an empty string.
    const wanted = sinkId === 'default' ? '' : sinkId;
    if (!('setSinkId' in element)) {
      // Without `setSinkId` the sound goes to the system's device anyway, so it's a fallback only
      // if another was wanted.
      if (wanted) this.onOutputFallback('default');
      return;
    }
    try {
      await element.setSinkId(wanted);
    } catch (firstError) {
      try {
        await element.setSinkId('');
      } catch (error) {
        this.onOutputFallback(null);
        this.reportIssue('audio_sink_unavailable', error, diagnose(track, element));
        // Lets `setOutputDevice` reject; `connect` reports it as a failed start, and `enhance`
        // falls back.
        throw error;
      }
      // Browsers allow other devices only together with the microphone; the choice holds until then.
      if (classifyMediaError(firstError) === 'permission-denied') return;
      this.onOutputFallback('default');
      this.reportIssue('audio_sink_fallback_default', firstError, diagnose(track, element));
    }
  }

  private dropEnhancement(path: RemoteAudioPath): void {
    const { enhancement } = path;
    // Detached first, which also tells a running `enhance` or `waitForSignal` to stop. A second
    // call finds null and does nothing.
    path.enhancement = null;
    if (!enhancement) return;
    const { graph, source, element } = enhancement;
    element.onerror = null;
    element.pause();
    element.srcObject = null;
    source.disconnect();
    // The shared context stays open for the other paths.
    graph.close();
  }

  private release(path: RemoteAudioPath): void {
    const { native, options } = path;
    this.dropEnhancement(path);
    try {
      native.pause();
      options.detachNative?.(native);
    } catch (error) {
      // An error in detaching is reported, not thrown, so the element still leaves the document
      // below.
      this.reportIssue('audio_graph_cleanup_failed', error);
    }
    native.remove();
  }

  private report(
    code: RemoteAudioIssueCode,
    { track, native, enhancement }: RemoteAudioPath,
    playResult?: PlayResult,
    error?: unknown,
  ): void {
    // The prefix covers the start and the timeout of a graph; other codes describe the native
    // element.
    const element = code.startsWith('remote_track_enhanced') && enhancement ? enhancement.element : native;
    this.reportIssue(code, error, { ...diagnose(track, element), ...(playResult && { playResult }) });
  }
}

function diagnose(track: MediaStreamTrack, element: HTMLMediaElement): RemoteAudioDiagnostics {
  return {
    trackReadyState: track.readyState,
    trackMuted: track.muted,
    trackEnabled: track.enabled,
    elementHasSrcObject: element.srcObject !== null,
    elementPaused: element.paused,
    elementMuted: element.muted,
    elementAutoplay: element.autoplay,
    elementIsConnected: element.isConnected,
    elementReadyState: element.readyState,
    elementVolume: element.volume,
    sinkId: safeSinkId(element.sinkId),
  };
}

/** Reports contain a device id only in its known form, so that no other data gets into them. */
export function safeSinkId(sinkId: string | undefined): string {
  if (!sinkId) return 'default';
  // At most 128 characters: "speaker-1" is kept, while "My Speakers (USB)" has spaces and becomes
  // "selected".
  return /^[a-z\d][\w.:-]{0,127}$/i.test(sinkId) ? sinkId : 'selected';
}
